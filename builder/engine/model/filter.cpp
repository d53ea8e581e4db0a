// Filters of queries, and folders.
#include "builder/engine/model/change.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/services.h"

namespace engine {

// ---- Filters

std::string FilterGetName(Ref<Filter> filter) {
    return textOf(filter, &Filter::name);
}
std::string FilterGetOrgName(Ref<Filter> filter) {
    return textOf(filter, &Filter::originalName);
}
void FilterSetOrgName(Ref<Filter> filter, std::string_view name) {
    changeName(filter, &Filter::originalName, name);
}
Ref<Query> FilterQuery(Ref<Filter> filter) {
    return fieldOf(filter, &Filter::query);
}
void FilterSetQuery(Ref<Filter> filter, Ref<Query> query) {
    change(filter, &Filter::query, query);
}
bool FilterGetBooleanAnd(Ref<Filter> filter) {
    return fieldOf(filter, &Filter::combineWithAnd);
}
void FilterSetBooleanAnd(Ref<Filter> filter, bool on) {
    change(filter, &Filter::combineWithAnd, on);
}
std::string FilterGetExp(Ref<Filter> filter) {
    return filter ? filter->condition.str() : std::string();
}
void FilterAddExp(Ref<Filter> filter, std::string_view condition) {
    if (filter->condition.view() == condition) return;
    setText(edit(filter).condition, condition);
    noteChanged(filter);
}
void FilterDeleteExp(Ref<Filter> filter) {
    FilterAddExp(filter, {});
}

Ref<Filter> FilterCreate(ObjectId id) {
    const Ref<Filter> filter = createObject<Filter>(ObjectType::Filter, id);
    if (filter)
        noteChanged(filter);
    else
        session().backOut = true;
    return filter;
}

void FilterListLink(Ref<Filter> filter, unsigned position) {
    addAt(filtersOf, filter->query, filter, position);
    repaint({VisualKind::ColumnList, VisualKind::DimensionMap, VisualKind::DimensionSheet, VisualKind::LevelSheet,
             VisualKind::MeasureSheet, VisualKind::QueryList});
    QuerySetSQLneedsSynch(filter->query, true);
}

void FilterDelete(Ref<Filter> filter) {
    const Ref<Query> query = filter->query;
    if (query && filtersOf.contains(filter)) QueryRemoveFilter(query, filter);
    ObjectNoteUpdate(filter, UpdateAction::Delete);
    deleteObject(filter);
}

Outcome FilterEditName(Ref<Filter> filter, std::string_view text, Ref<Query> query) {
    const std::string name = cleanName(text);
    if (name.empty()) return fail(MessageId::DataSourceNameNeeded);
    for (Ref<Filter> other : filtersOf.of(query))
        if (other != filter && other->name.view() == name) return fail(MessageId::FilterNameTaken);
    return MessageId::None;
}
Outcome FilterVerify(Ref<Filter> filter, const FilterSettings& settings) {
    return FilterEditName(filter, settings.name, settings.query);
}
Outcome FilterUpdate(Ref<Filter> filter, const FilterSettings& settings) {
    return allOrNothing([&] {
        changeName(filter, &Filter::name, ReplaceDoublequotes(settings.name));
        FilterSetOrgName(filter, settings.originalName);
        FilterSetQuery(filter, settings.query);
        FilterAddExp(filter, settings.condition);
        repaint({VisualKind::ColumnSheet, VisualKind::DimensionMap, VisualKind::CrossReferenceSheet});
        return ApplicationFinishUserAct();
    });
}

// ---- Folders

Ref<Folder> FolderCreate(ObjectId id) {
    return createObject<Folder>(ObjectType::Folder, id);
}

void FolderDelete(Ref<Folder> folder) {
    while (const Ref<FolderItem> item = folderItems.first(folder)) {
        folderItems.remove(folder, item);
        drop(item);
    }
    if (modelFolders.contains(folder)) ApplicationRemoveRootFolder(folder);
    deleteObject(folder);
}

std::string FolderGetName(Ref<Folder> folder) {
    return textOf(folder, &Folder::name);
}
std::uint32_t FolderItemCount(Ref<Folder> folder) {
    return fieldOf(folder, &Folder::itemCount);
}
bool FolderIsExpanded(Ref<Folder> folder) {
    return fieldOf(folder, &Folder::expanded);
}

Ref<Object> FolderNextItem(Ref<Folder> folder, Ref<FolderItem>& cursor) {
    cursor = nextIn(folderItems, folder, cursor);
    return FolderObject(cursor);
}
Ref<Folder> FolderNextSubFolder(Ref<Folder> folder, Ref<Folder> previous) {
    bool passed = !previous;
    for (Ref<FolderItem> item : folderItems.of(folder)) {
        const Ref<Folder> inner = as<Folder>(item->item);
        if (inner && passed) return inner;
        passed = passed || inner == previous;
    }
    return {};
}
Ref<Object> FolderObject(Ref<FolderItem> item) {
    return fieldOf(item, &FolderItem::item);
}

void FolderAddItem(Ref<Folder> folder, Ref<Object> object) {
    const Ref<FolderItem> item = make<FolderItem>();
    edit(item).item = object;
    folderItems.addLast(folder, item);
    ++edit(folder).itemCount;
}
void FolderRemoveItem(Ref<Folder> folder, Ref<Object> object) {
    for (Ref<FolderItem> item : folderItems.of(folder)) {
        if (item->item != object) continue;
        folderItems.remove(folder, item);
        drop(item);
        --edit(folder).itemCount;
    }
}

bool FolderExpand(Ref<Folder> folder) {
    if (!folder->expanded) edit(folder).expanded = true;
    if (folder->itemCount == 0 && folder->packagePath && sourceServices().fillFolder)
        sourceServices().fillFolder(folder);
    return true;
}
bool FolderCollapse(Ref<Folder> folder) {
    if (folder->expanded) edit(folder).expanded = false;
    return true;
}

}  // namespace engine
