/*
 * Turns the associations and reports of an object into lists of plain values, and makes the
 * object's records match such a list. Both setters work the same way: they remove the records that
 * the wanted list no longer names, create those that have no identity yet, and then write every
 * wanted entry, old or new. They stop at the first failure and leave what was done so far in
 * place, so the caller has to undo it.
 */
#include "builder/modelaccess/ownedlists.h"

#include <algorithm>

#include "builder/engine/model/association.h"
#include "builder/engine/session/session.h"

namespace modelaccess {

using engine::as;
using engine::Object;
using engine::Ref;

Association readAssociation(Ref<engine::Association> record) {
    return {.object = handleOf<LwAssociation>(record),
            .role = record->role,
            .type = record->kind,
            .label = record->label.str(),
            .reference = record->reference.str(),
            .context = handleOf<LwDrillDown>(engine::AssociationContext(record)),
            .description = engine::UniqueDescription(record->id)};
}

Outcome writeAssociation(Ref<engine::Association> record, const Association& wanted) {
    engine::AssociationSetType(record, wanted.type);
    engine::AssociationSetRole(record, wanted.role);
    engine::UniqueSetDescription(record->id, wanted.description);
    // An empty reference is replaced by the label: an association with the label Region and no
    // reference is stored with Region as both.
    return engine::AssociationUpdate(record,
                                     {.context = recordOrNone<Object>(wanted.context),
                                      .reference = wanted.reference.empty() ? wanted.label : wanted.reference,
                                      .label = wanted.label},
                                     false);
}

std::vector<Association> associationsOf(Ref<Object> owner) {
    // The walk begins with a null reference and ends when the engine gives null again.
    std::vector<Association> found;
    for (Ref<engine::Association> one; (one = engine::UniqueNextAssociationFiltered(owner->id, one));)
        found.push_back(readAssociation(one));
    return found;
}

// A level's first source column replaces the categories that were made by hand.
Outcome makeAssociation(Ref<Object> owner, const Association& wanted, Ref<engine::Association>& made) {
    made = engine::AssociationCreate(0, owner, wanted.type, wanted.role);
    // The engine returns no record on failure and leaves the reason in the session.
    if (!made) return engine::session().error;
    // Null for owners of other kinds, for which creating the record is enough.
    const Ref<engine::Level> level = as<engine::Level>(owner);
    return level && wanted.role == AssociationRole::Source
               ? engine::LevelAddSourceAssociation(level, made, wanted.type, true)
               : MessageId::None;
}

Outcome setAssociations(Ref<Object> owner, const std::vector<Association>& wanted) {
    // The loop goes through a copy of the list, so deleting records doesn't disturb it. Entries
    // are matched by their object, so one with a changed label is kept and rewritten, not deleted
    // and made anew.
    for (const Association& old : associationsOf(owner)) {
        if (std::ranges::find(wanted, old.object, &Association::object) != wanted.end()) continue;
        TRY(engine::AssociationDelete(recordOf<engine::Association>(old.object), false));
    }
    for (const Association& each : wanted) {
        Ref<engine::Association> record;
        if (each.object)
            record = recordOf<engine::Association>(each.object);
        else
            TRY(makeAssociation(owner, each, record));
        // A new record is written, too, because creating it sets only type and role; label,
        // reference, context and description come from here.
        TRY(writeAssociation(record, each));
    }
    return MessageId::None;
}

std::vector<Report> reportsOf(Ref<Object> owner) {
    std::vector<Report> found;
    for (Ref<engine::Report> one; (one = engine::ObjectNextReport(owner, one));) {
        Report report{.stored = one.number, .name = one->name.str(), .description = one->description.str()};
        // Limits are kept for the whole model, not for each report, so all of them are gone
        // through and those of this report picked out.
        for (Ref<engine::DrillThroughLimit> limit : engine::modelDrillThroughLimits.of(engine::ApplicationId()))
            if (limit->report == one) report.excluded.push_back(Record::handle(engine::UniqueObject(limit->object)));
        found.push_back(std::move(report));
    }
    return found;
}

Outcome setReports(Ref<Object> owner, const std::vector<Report>& wanted) {
    // Reports are matched by their stored number, so renaming one keeps its record.
    for (const Report& old : reportsOf(owner))
        if (std::ranges::find(wanted, old.stored, &Report::stored) == wanted.end())
            engine::ObjectRemoveReport(Ref<engine::Report>(old.stored));
    for (const Report& each : wanted) {
        Ref<engine::Report> report(each.stored);
        if (!report)
            report = engine::ObjectAddReport(owner, each.name, each.description);
        else if (!engine::isA<engine::Report>(report.number))
            return MessageId::ObjectNotFound;
        if (!report) return MessageId::OperationNotAllowed;  // two of one name
        engine::ObjectUpdateReport(report, each.name, each.description);
        // Read again, so that a report just made is found as well. Only differences are applied:
        // with A and B excluded before and B and C wanted, A's limit is deleted, B's stays and C's
        // is created.
        const auto before = reportsOf(owner);
        for (const LwObject& object : std::ranges::find(before, report.number, &Report::stored)->excluded)
            if (std::ranges::find(each.excluded, object) == each.excluded.end())
                engine::ObjectReportDeleteDrillThruLimit(report, Record::of(object));
        for (const LwObject& object : each.excluded)
            if (!engine::ObjectReportFindDrillThruLimit(report, Record::of(object)))
                TRY(engine::ObjectReportCreateDrillThruLimit(report, Record::of(object)));
    }
    return MessageId::None;
}

}  // namespace modelaccess
