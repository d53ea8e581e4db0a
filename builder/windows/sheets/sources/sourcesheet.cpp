#include "builder/windows/sheets/sources/sourcesheet.h"

#include "builder/windows/dialogs/modelwizard/modelwizard.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/views/map/levelcommands.h"
#include "builder/windows/views/sources/sourcepages.h"

namespace windows {

std::string DataSourceKind::name(const LwObject&) const {
    return textOf(MessageId::KindDataSource);
}
std::string DataSourceKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::DataSourceNameLabel);
}
std::span<const ObjectHandler> DataSourceKind::commands() const {
    return scopeCommands();
}
std::vector<ViewerPageMaker> DataSourceKind::viewerPages(const LwObject& source) const {
    return sourcePages(source);
}
LwObject DataSourceKind::make(const LwObject&, BuilderWindow& window) const {
    return addSource(window);
}

void addSourceSheets(Registry& registry) {
    static const DataSourceKind source;
    for (const ObjectType type : {ObjectType::Source, ObjectType::CrosstabQuery, ObjectType::DatabaseQuery,
                                  ObjectType::FileQuery, ObjectType::DefinitionQuery})
        registry.add(type, source);
}

}  // namespace windows
