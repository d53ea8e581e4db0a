// The sheet of a dimension. A new one that is to show time gets its levels when the sheet ends.
#pragma once

#include "builder/windows/sheets/shared/allocationpage.h"
#include "builder/windows/sheets/shared/elementfield.h"

namespace windows {

// How a new time dimension begins.
struct DateLevels {
    bool decided = false;
    bool standard = true;  // year, quarter and month, filled from a column
    SourceElement source{};
};

class DimensionCopy : public PlaceCopy<LwDimension> {
  public:
    using PlaceCopy::PlaceCopy;
    void update() override;

    DateLevels levels;
};

class DimensionKind : public EditedKind<LwDimension> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject& dimension) const override;
    std::span<const ObjectHandler> commands() const override;
    std::vector<PageMaker> pages(const LwObject& dimension) const override;
    std::unique_ptr<EditedObject> copy(Edit<LwDimension> edit) const override;
    bool canInsert(const LwObject&) const override { return true; }
    std::unique_ptr<EditedObject> insert(const LwObject& selected, BuilderWindow& window) const override;
};

}  // namespace windows
