/*
 * Holds what objects of different kinds have in common: ids, names and tags, parents, and data
 * kept beside an object. Descriptions, tags and partitions lie in side records found by the
 * object's id, and a missing record stands for the empty value. Reports and drill-through limits
 * lie in lists of the root and name their object by id, so they are found by searching. Asking for
 * a name or parent goes to the object's family first and then to the cases built in here.
 * deleteObject clears the attached data before it drops the object.
 */
#include "builder/engine/model/object.h"

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/expression.h"
#include "builder/engine/model/columnname.h"
#include "builder/engine/model/fields.h"
#include "builder/engine/model/pendingprocess.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/family.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::size_t LongestDescription = 3999;
constexpr ObjectId LastId = 4'294'967'294u;

// The parent that the record itself names.
Ref<Object> parentInRecord(Ref<Object> object) {
    // Covers types whose record names a single parent. A cube without a group, a query without a
    // parent and a user class without one belong to the root; types not listed give nothing.
    switch (object->type) {
        case ObjectType::Association:
            return UniqueObject(as<Association>(object)->owner);
        case ObjectType::CalculationDefinition:
            return as<CalculationDefinition>(object)->dimension;
        case ObjectType::CategorySet:
            return as<CategorySet>(object)->owner;
        case ObjectType::CubeDefinition:
            if (const auto cube = as<Cube>(object); cube && cube->group) return cube->group;
            return root();
        case ObjectType::CurrencyTable:
        case ObjectType::Currency:
            return modelCurrencyTables.empty(root()) ? Ref<Object>() : Ref<Object>(root());
        case ObjectType::ConversionRate:
            return as<ConversionRate>(object)->table;
        case ObjectType::Query:
            if (const auto query = as<Query>(object); query && query->parent) return query->parent;
            return root();
        case ObjectType::SignOn:
        case ObjectType::Dimension:
        case ObjectType::Measure:
            return root();
        case ObjectType::Column:
            return as<Column>(object)->query;
        case ObjectType::Filter:
            return as<Filter>(object)->query;
        case ObjectType::UserClass:
            if (const auto parent = as<UserClass>(object)->parent) return parent;
            return root();
        case ObjectType::View:
            return as<View>(object)->dimension;
        default:
            return {};
    }
}

// An object can have several parents. What follows `previous` among those that the links name; without one, the first.
template <class Links, class Link, class Parent>
Ref<Object> parentAfter(Links links, Ref<Parent> Link::*parent, Ref<Object> previous) {
    // With parents A, B and C, an empty previous gives A, B gives C, and C gives nothing. A
    // previous that isn't among the links gives nothing either.
    bool passed = !previous;
    for (Ref<Link> link : links) {
        if (passed) return (*link).*parent;
        passed = ((*link).*parent).number == previous.number;
    }
    return {};
}

}  // namespace

// Cuts to LongestName first and then strips spaces and line ends from the end; spaces in front
// stay. Text of blanks alone gives an empty name, since find_last_not_of returns npos and npos + 1
// is 0.
std::string NormalizeName(std::string_view text) {
    if (text.size() > LongestName) {
        text = platform::cutAtCharacter(text, LongestName);
        const auto message = language::Message(MessageId::LongTextTruncated);
        BatchLogFile_LogMessage(message.text, 4);
    }
    // Scripts read names from files, with the ends of their lines.
    return std::string(text.substr(0, text.find_last_not_of(" \r\n") + 1));
}

// Changes double quotes just when the text holds a single quote as well, so the result never has
// both. Without a single quote the text comes back as it was.
std::string ReplaceDoublequotes(std::string_view text) {
    std::string result(text);
    if (result.find('\'') != std::string::npos)
        for (char& c : result)
            if (c == '"') c = '\'';
    return result;
}

Tag TagStore(std::string_view text) {
    return internTag(NormalizeName(text));
}
void TagRemove(Tag tag) {
    releaseTag(tag);
}
Tag TagAddReference(Tag tag) {
    return recordstore::shareTag(tag);
}

// Compares after normalizing, so "Total " for a field that holds "Total" changes nothing and
// returns false.
bool TagUpdate(Tag& field, std::string_view text) {
    const std::string name = NormalizeName(text);
    if (field.view() == name) return false;
    setTag(field, name);
    return true;
}

std::string TagGetValue(Tag tag) {
    return tag.str();
}
bool TagEquals(Tag tag, std::string_view text) {
    return tag.view() == NormalizeName(text);
}
std::string TagShorten(std::string_view text, std::size_t bytes) {
    return std::string(platform::cutAtCharacter(text, bytes));
}

std::string TagMakeUniqueName(std::string_view base) {
    const std::string wanted = NormalizeName(base);
    std::string name = wanted;
    // A tag stored for another purpose blocks the name too. The counter lives in the root and goes
    // up with each try: with "Total" taken and the counter at 6, the next try is "Total~7". The
    // suffix goes on wanted, not on the last try, so suffixes don't pile up, and wanted is
    // shortened to leave room for it.
    while (findTag(name)) {
        const std::string suffix = "~" + std::to_string(++edit(root()).nameCounter);
        name = TagShorten(wanted, LongestName - suffix.size()) + suffix;
    }
    return name;
}

// Goes up by two, so new ids keep the parity of highestId: after 101 comes 103. Returns 0 on
// failure, with the error set by fail.
ObjectId ObjectCreateUniqueId() {
    const ObjectId highest = root()->highestId;
    if (highest >= LastId - 1) return fail(MessageId::IdNotAllocated), 0;
    // Raised before the search for a holder, so that after a clash the next call tries a further
    // id and not the same one.
    edit(root()).highestId = highest + 2;
    if (UniqueObject(highest + 2)) return fail(MessageId::CannotAllocateObject), 0;
    return highest + 2;
}

ObjectId ObjectUniqueId(Ref<Object> object) {
    return object ? object->id : 0;
}

Ref<Object> UniqueObject(ObjectId id) {
    return id == RootId ? Ref<Object>(root()) : objectsById.find({0, id});
}

void ObjectSetType(Ref<Object> object, ObjectType type) {
    edit(object).type = type;
}

Outcome ObjectSetUniqueId(Ref<Object> object, ObjectId id) {
    // The root keeps its id, and 0 for an object that has an id changes nothing. 0 for an object
    // without one asks for a new id.
    if (object->id == RootId || (id == 0 && object->id != 0)) return MessageId::None;
    if (id == 0) {
        id = ObjectCreateUniqueId();
        if (id == 0) return session().error;
    } else if (const Ref<Object> holder = UniqueObject(id); id == RootId || (holder && holder != object)) {
        return fail(MessageId::IdNotAllocated);
    }
    // The index goes by id, so the object is taken out under the old id and put back under the new
    // one. Changed in place, it would stay filed under the old.
    objectsById.remove(object);
    edit(object).id = id;
    objectsById.add(object);
    // A higher odd id given from outside lifts the counter, so ObjectCreateUniqueId goes on above
    // it.
    if (id % 2 == 1 && id > root()->highestId) edit(root()).highestId = id;
    return MessageId::None;
}

void ObjectRemoveUniqueId(Ref<Object> object) {
    objectsById.remove(object);
    edit(object).id = 0;
}

Ref<Object> ObjectNextObject(Ref<Object> previous) {
    return recordstore::nextRecord<Object>(previous);
}

// deleteObject looks for side data of a category just when this flag is set. Side data given to a
// category without the flag would stay behind after its deletion.
void markSideData(ObjectId object) {
    const Ref<Category> category = as<Category>(UniqueObject(object));
    if (category && !category->flags.hasSideData) edit(category).flags.hasSideData = 1;
}

void deleteObject(Ref<Object> object) {
    if (object->type == ObjectType::Association) bindAssociation(as<Association>(object), true);
    const Ref<Category> category = as<Category>(object);
    if (category && !category->flags.hasSideData) {
        objectsById.remove(object);
    } else if (const ObjectId id = object->id) {
        while (const Ref<Report> report = ObjectNextReport(object, {})) ObjectRemoveReport(report);
        UniqueSetPartition(id, 0);
        dropSideRecord<Description>(id);
        dropSideRecord<ObjectTag>(id);
        dropSideRecord<Share>(id);
        dropSideRecord<OrphanReference>(id);
        dropSideRecord<PendingCube>(id);
        dropItemOf(id);
        // Limits belonging to the object's own reports are gone by now; these are the ones that
        // other objects' reports place on it.
        for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(root())) {
            if (limit->object != id) continue;
            modelDrillThroughLimits.remove(root(), limit);
            drop(limit);
        }
        objectsById.remove(object);
    }
    drop(object);
}

Ref<Object> ObjectNextParent(Ref<Object> object, Ref<Object> previous) {
    if (!object) return {};
    if (const auto& nextParent = familyOf(object).nextParent) return nextParent(object, previous);
    if (object->type == ObjectType::Category)
        return parentAfter(parentsOf.of(as<Category>(object)), &CategoryLink::parent, previous);
    if (object->type == ObjectType::Level)
        return parentAfter(membershipsOf.of(as<Level>(object)), &DrillMembership::drillPath, previous);
    // The remaining types have at most one parent, so a previous one means the walk is over.
    return previous ? Ref<Object>() : parentInRecord(object);
}

std::string ObjectGetNameEx(Ref<Object> object) {
    if (!object) return {};
    if (const auto& name = familyOf(object).name) return name(object);
    switch (object->type) {
        case ObjectType::CubeDefinition:
        case ObjectType::Query:
        case ObjectType::SignOn:
        case ObjectType::Dimension:
        case ObjectType::Column:
        case ObjectType::Level:
        case ObjectType::Measure:
        case ObjectType::UserClass:
        case ObjectType::View:
            return object->name.str();
        default:
            return {};
    }
}

void ObjectSetNameEx(Ref<Object> object, std::string_view name) {
    if (const auto& setName = familyOf(object).setName) setName(object, name);
}

Outcome ObjectEditNameEx(Ref<Object> owner, Ref<Object> object, std::string_view name) {
    const auto& checkName = familyOf(object).checkName;
    return checkName ? checkName(owner, object, name) : MessageId::None;
}

std::string UniqueDescription(ObjectId object) {
    const Ref<Description> description = sideRecordOf<Description>(object);
    return description ? description->text.str() : std::string();
}

// Turns each kind of line break into \r\n and returns whether the stored text changed. "a\nb"
// grows from three bytes to four, so the length is limited again after the loop. The first cut
// loses nothing that the second would keep, because the loop never makes the text shorter. An
// empty text drops the record.
bool UniqueSetDescription(ObjectId object, std::string_view text) {
    std::string lines;
    text = platform::cutAtCharacter(text, LongestDescription);
    for (std::size_t i = 0; i < text.size(); ++i) {
        if (text[i] != '\r' && text[i] != '\n') {
            lines += text[i];
            continue;
        }
        lines += "\r\n";
        if (text[i] == '\r' && i + 1 < text.size() && text[i + 1] == '\n') ++i;
    }
    const std::string_view stored = platform::cutAtCharacter(lines, LongestDescription);
    if (UniqueDescription(object) == stored) return false;
    if (stored.empty())
        dropSideRecord<Description>(object);
    else
        setText(edit(makeSideRecord<Description>(object)).text, stored);
    return true;
}

std::string UniqueGetTag(ObjectId object) {
    const Ref<ObjectTag> record = sideRecordOf<ObjectTag>(object);
    return record ? record->tag.str() : std::string();
}

bool UniqueSetTag(ObjectId object, std::string_view text) {
    const std::string tag = NormalizeName(text);
    if (UniqueGetTag(object) == tag) return false;
    if (tag.empty())
        dropSideRecord<ObjectTag>(object);
    else
        setTag(edit(makeSideRecord<ObjectTag>(object)).tag, tag);
    return true;
}

std::uint16_t UniquePartition(ObjectId object) {
    const Ref<Partition> partition = sideRecordOf<Partition>(object);
    return partition ? partition->number : 0;
}

// Keeps modelPartitions sorted by number. 0 means no partition and has no record, so setting it
// just removes the old one.
void UniqueSetPartition(ObjectId object, std::uint16_t number) {
    if (UniquePartition(object) == number) return;
    if (const Ref<Partition> old = sideRecordOf<Partition>(object)) {
        modelPartitions.remove(root(), old);
        dropSideRecord<Partition>(object);
    }
    if (number == 0) return;
    // Searches from the end for the last record whose number isn't greater. Into 1, 3, 3, 5 a new
    // 3 goes behind the second 3; if every number is greater, the new record becomes the first.
    Ref<Partition> before = modelPartitions.last(root());
    while (before && before->number > number) before = modelPartitions.previous(root(), before);
    const Ref<Partition> partition = makeSideRecord<Partition>(object);
    edit(partition).number = number;
    if (before)
        modelPartitions.addAfter(root(), before, partition);
    else
        modelPartitions.addFirst(root(), partition);
}

// Report names are unique within an object: a name already in use gives an empty result, not the
// existing report.
Ref<Report> ObjectAddReport(Ref<Object> object, std::string_view name, std::string_view description) {
    if (ObjectFindReportByName(object, name)) return {};
    const Ref<Report> report = make<Report>();
    edit(report).object = object->id;
    ObjectUpdateReport(report, name, description);
    modelReports.addLast(root(), report);
    return report;
}

Ref<Report> ObjectFindReportByName(Ref<Object> object, std::string_view name) {
    for (Ref<Report> report = ObjectNextReport(object, {}); report; report = ObjectNextReport(object, report))
        if (TagEquals(report->name, name)) return report;
    return {};
}

Ref<Report> ObjectNextReport(Ref<Object> object, Ref<Report> previous) {
    // Reports of different objects share one list, so those of others are skipped. previous must
    // still be in the list; deleteObject, which removes as it goes, therefore asks for the first
    // one each time.
    do previous = modelReports.next(root(), previous);
    while (previous && previous->object != object->id);
    return previous;
}

void ObjectUpdateReport(Ref<Report> report, std::string_view name, std::string_view description) {
    TagUpdate(edit(report).name, name);
    TagUpdate(edit(report).description, description);
}

std::string ObjectReportGetReportName(Ref<Report> report) {
    return report->name.str();
}
std::string ObjectReportGetDescription(Ref<Report> report) {
    return report->description.str();
}

void ObjectRemoveReport(Ref<Report> report) {
    // The limits hold a reference to the report, so they go first; otherwise they would point to a
    // dropped record.
    for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(root())) {
        if (limit->report != report) continue;
        modelDrillThroughLimits.remove(root(), limit);
        drop(limit);
    }
    modelReports.remove(root(), report);
    drop(report);
}

Outcome ObjectReportCreateDrillThruLimit(Ref<Report> report, Ref<Object> object) {
    const bool allowed = object->type == ObjectType::Level || object->type == ObjectType::Dimension;
    // An unsuitable object and a limit that already exists both end here with None, so the caller
    // can't tell them from success. This keeps one limit at most for a report and an object, and
    // ObjectReportFindDrillThruLimit can stop at the first match.
    if (!allowed || ObjectReportFindDrillThruLimit(report, object)) return MessageId::None;
    const Ref<DrillThroughLimit> limit = make<DrillThroughLimit>();
    edit(limit).report = report;
    edit(limit).object = object->id;
    modelDrillThroughLimits.addLast(root(), limit);
    return MessageId::None;
}

Ref<DrillThroughLimit> ObjectReportFindDrillThruLimit(Ref<Report> report, Ref<Object> object) {
    for (Ref<DrillThroughLimit> limit : modelDrillThroughLimits.of(root()))
        if (limit->report == report && limit->object == object->id) return limit;
    return {};
}

void ObjectReportDeleteDrillThruLimit(Ref<Report> report, Ref<Object> object) {
    if (const Ref<DrillThroughLimit> limit = ObjectReportFindDrillThruLimit(report, object)) {
        modelDrillThroughLimits.remove(root(), limit);
        drop(limit);
    }
}

}  // namespace engine
