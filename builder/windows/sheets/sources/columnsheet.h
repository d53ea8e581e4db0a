// The sheet of a column: where its values come from, and how they are read.
#pragma once

#include "builder/windows/shell/objectkind.h"
#include "desktop/sheets/form.h"

namespace windows {

class ColumnKind : public EditedKind<LwColumn> {
  public:
    std::string name(const LwObject& column) const override;
    const char* icon(const LwObject& column) const override;
    std::string nameLabel(const LwObject& column) const override;
    std::span<const ObjectHandler> commands() const override;
    std::vector<PageMaker> pages(const LwObject&) const override;
    std::vector<ViewerPageMaker> viewerPages(const LwObject& column) const override;
};

class ColumnPage : public ObjectPage<LwColumn> {
  protected:
    // That it belongs to, also while it is new.
    LwDataSource source() const;
};

class ColumnGeneralPage : public ColumnPage {
    void build() override;
    bool leave() override;
    void addOrigin(desktop::Form& form);
    void chooseOrigin();

    int calculated_ = 0, detail_ = 0;
    std::uint32_t position_ = 1;
};

class ColumnTimePage : public ColumnPage {
    void build() override;
};

class ColumnArrayPage : public ColumnPage {
    void build() override;
};

// The classes that a calculation can work with. None: cancelled.
DataClass askDataClass(QWidget& parent);

}  // namespace windows
