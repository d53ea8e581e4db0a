// The sheets of categories of every kind, and of drill paths.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

LwDimension dimensionOf(const Edit<LwCategory>& category);  // in which it lies, or will lie

// Regular, calculated and root categories; as another instance those outside the levels.
class CategoryObject : public EditedKind<LwCategory> {
  public:
    explicit CategoryObject(bool special) : special_(special) {}
    std::string name(const LwObject& category) const override;
    const char* icon(const LwObject& category) const override;
    std::string nameLabel(const LwObject&) const override;
    std::string emptyName(const LwObject& category) const override;
    std::string titleName(const LwObject& category, const std::string& name) const override;
    std::string titleText(const LwObject& category, TitleText text) const override;
    std::vector<PageMaker> pages(const LwObject& category) const override;
    std::unique_ptr<EditedObject> copy(Edit<LwCategory> edit) const override;

  private:
    const bool special_;
};

class DrillDownKind : public EditedKind<LwDrillDown> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject&) const override { return "drill-path"; }
    std::span<const ObjectHandler> commands() const override;
    std::string nameLabel(const LwObject&) const override;
    std::string emptyName(const LwObject&) const override;
    std::string titleName(const LwObject& path, const std::string& name) const override;
    std::vector<PageMaker> pages(const LwObject& path) const override;
};

}  // namespace windows
