/*
 * Ties the data source and column types to their sheets, icons, pages and commands.
 * addSourceSheets() registers one kind object for several object types, and the handler tables
 * pair each command with what it does and, where needed, a test of whether it is available.
 * Inserting a column is shared by sources and columns: both lead to insertColumn(), which prepares
 * a new column, runs its sheet and then shows the result in the active view.
 */
#include "builder/windows/sheets/sources/sourcesheet.h"

#include <algorithm>

#include "builder/windows/dialogs/columns/modifycolumns.h"
#include "builder/windows/dialogs/modelwizard/modelwizard.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/sheets/sources/columnsheet.h"
#include "builder/windows/sheets/sources/sourcepage.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "builder/windows/shell/objectsheet.h"
#include "builder/windows/views/sources/sourcepages.h"

namespace windows {

const char* sourceIcon(const LwObject& source) {
    const Edit<LwDataSource> settings(source.as<LwDataSource>());
    // Status Neither selects the "off" variant of the icon, for local and server sources alike.
    const bool isRead = settings->status != SourceStatus::Neither;
    if (settings->onServer) return isRead ? "data-source-server" : "data-source-server-off";
    return isRead ? "data-source" : "data-source-off";
}

std::string AnySourceKind::name(const LwObject&) const {
    return textOf(MessageId::KindDataSource);
}
std::string AnySourceKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::DataSourceNameLabel);
}
std::span<const ObjectHandler> DataSourceKind::commands() const {
    return sourceCommands();
}
std::vector<PageMaker> DataSourceKind::pages(const LwObject&) const {
    return {page<SourcePage>("Source", 140), page<SourceTimingPage>("General", 139)};
}
std::vector<ViewerPageMaker> DataSourceKind::viewerPages(const LwObject& source) const {
    return sourcePages(source);
}
LwObject DataSourceKind::make(const LwObject&, BuilderWindow& window) const {
    return addSource(window);
}

// ---- Commands

// It begins behind the others, which matters where columns have fixed widths.
void insertColumn(const LwObject& object, BuilderWindow& window) {
    // The command can come from a column or from the source itself. If the object isn't a column,
    // the cast gives an empty one and the object is taken as the source.
    const auto column = object.as<LwColumn>();
    const LwDataSource source = column ? column.source() : object.as<LwDataSource>();
    Edit<LwColumn> made = source.newColumn();
    for (const LwColumn& each : source.columns()) {
        const Edit<LwColumn> other(each);
        // The new offset is the furthest end of the existing columns, and a width of 0 counts as
        // 1. With columns at 1 with width 5 and at 6 with width 0, the ends are 6 and 7, so the
        // new one begins at 7 unless its own offset was already larger.
        made->offset = std::max(made->offset, other->offset + std::max(other->width, 1u));
    }
    const bool isOfPackage = source.kind() == ObjectType::PackageQuery;
    // Columns of a package query are edited with the attribute sheet instead.
    const ObjectKind& kind = window.registry().kind(isOfPackage ? ObjectType::Attribute : ObjectType::Column);
    // The sheet takes over the edit, so made can't be used from here on; the finished column is
    // fetched from the sheet.
    ObjectSheet sheet(window, kind, editedCopy(kind, std::move(made)));
    if (!sheet.run()) return;
    // There may be no active view, and then nothing has to be revealed.
    if (ModelView* view = window.activeView()) view->reveal(sheet.edited().object());
}

namespace {

bool isKelvaneModel(const LwObject& source) {
    return Edit<LwDataSource>(source.as<LwDataSource>())->type == SourceType::PackageRecord;
}

}  // namespace

std::span<const ObjectHandler> sourceCommands() {
    // Static, because the returned span only points at the array and doesn't keep it alive.
    static const ObjectHandler handlers[] = {
        {ShowScope, [](const LwObject& source, BuilderWindow& window) { window.showScope(source); },
         [](const LwObject& source, BuilderWindow&) { return desktop::CommandState(!isKelvaneModel(source)); }},
        {GenerateFromSource,
         [](const LwObject& source, BuilderWindow& window) {
             generateCategories(window.document().model(), {.source = source.as<LwDataSource>()});
         },
         [](const LwObject& source, BuilderWindow&) {
             // Categories can be generated only from a source that isn't set to the server and
             // isn't a package record.
             const bool isHere = !Edit<LwDataSource>(source.as<LwDataSource>())->onServer;
             return desktop::CommandState(isHere && !isKelvaneModel(source));
         }},
        {desktop::Separator},
        {ModifyColumns,
         [](const LwObject& source, BuilderWindow& window) { modifyColumns(window, source.as<LwDataSource>()); },
         [](const LwObject& source, BuilderWindow&) {
             return desktop::CommandState(canModifyColumns(source.as<LwDataSource>()));
         }},
        {InsertColumn, insertColumn,
         [](const LwObject& source, BuilderWindow&) { return desktop::CommandState(!isKelvaneModel(source)); }},
    };
    return handlers;
}

std::span<const ObjectHandler> columnCommands() {
    // This entry has no test of its own, unlike the same command for sources.
    static const ObjectHandler handlers[] = {{InsertColumn, insertColumn}};
    return handlers;
}

void addSourceSheets(Registry& registry) {
    // Static, so that the kinds are still there after this function has returned; the object types
    // in each loop share one of them.
    static const DataSourceKind source;
    static const ColumnKind column;
    for (const ObjectType type : {ObjectType::Source, ObjectType::CrosstabQuery, ObjectType::DatabaseQuery,
                                  ObjectType::FileQuery, ObjectType::DefinitionQuery})
        registry.add(type, source);
    for (const ObjectType type : {ObjectType::Column, ObjectType::CalculatedColumn}) registry.add(type, column);
}

}  // namespace windows
