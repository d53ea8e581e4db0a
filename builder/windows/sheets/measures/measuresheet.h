// The sheet of a measure or a folder of measures.
#pragma once

#include "builder/windows/sheets/measures/measurechoices.h"
#include "builder/windows/shell/objectkind.h"

namespace windows {

// While the user tries out types it keeps what was said for each of them; only what goes with the last one is stored.
class MeasureCopy : public EditCopy<LwMeasure> {
  public:
    explicit MeasureCopy(Edit<LwMeasure> copy) : EditCopy(std::move(copy)), type(typeOf(*edit)) {}
    bool isChanged() const override { return result().isChanged(); }
    void verify() override;
    void update() override;

    MeasureType type;

  private:
    Edit<LwMeasure> result() const;
};

class MeasureKind : public EditedKind<LwMeasure> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject& measure) const override;
    std::span<const ObjectHandler> commands() const override;
    std::string nameLabel(const LwObject&) const override;
    std::vector<PageMaker> pages(const LwObject&) const override;
    std::unique_ptr<EditedObject> copy(Edit<LwMeasure> edit) const override;
    bool canInsert(const LwObject&) const override { return true; }
    std::unique_ptr<EditedObject> insert(const LwObject& selected, BuilderWindow& window) const override;
};

}  // namespace windows
