// The sheet of a data source, and what can be done to sources and their columns.
#pragma once

#include "builder/windows/shell/objectkind.h"

namespace windows {

// Tells whether a build reads it at all, and whether that happens on a server.
const char* sourceIcon(const LwObject& source);

// What data sources, packages and the queries made from them have in common.
class AnySourceKind : public EditedKind<LwDataSource> {
  public:
    std::string name(const LwObject&) const override;
    const char* icon(const LwObject& source) const override { return sourceIcon(source); }
    std::string nameLabel(const LwObject&) const override;
};

class DataSourceKind : public AnySourceKind {
  public:
    std::span<const ObjectHandler> commands() const override;
    std::vector<PageMaker> pages(const LwObject&) const override;
    std::vector<ViewerPageMaker> viewerPages(const LwObject& source) const override;
    bool canInsert(const LwObject&) const override { return true; }
    LwObject make(const LwObject& selected, BuilderWindow& window) const override;
};

std::span<const ObjectHandler> sourceCommands();
// Asks for a new column of this source, or of that which has this column.
void insertColumn(const LwObject& object, BuilderWindow& window);
std::span<const ObjectHandler> columnCommands();

}  // namespace windows
