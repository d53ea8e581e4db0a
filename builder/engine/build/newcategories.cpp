// How a build makes, links and moves categories, and keeps their texts up to date.
#include "builder/engine/build/categoryfinder.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/session/batchlog.h"
#include "platform/result.h"

namespace engine {
namespace {

using Fate = CategoryFinder::Fate;

// Categories made from a value or date get MadeNow, by which refresh sees that a label may still
// be missing. A new orphanage only gets UsedNow.
constexpr std::uint32_t MadeNow = 2, UsedNow = 1;  // generation states

// "Stationery, Notebooks": from a category up to the root, without it.
std::string pathOf(Ref<Category> category) {
    std::string path;
    for (; category && category->kind != CategoryKind::Root; category = CategoryParent(category)) {
        // A drill category ends the path just as the root does, so neither shows up in the text.
        if (category->kind == CategoryKind::Drill) break;
        if (!path.empty()) path += ", ";
        path += CategoryGetLabelOrCode(category);
    }
    return path;
}

// Callers set label and flags before this, so that sorting and the diagram meet a finished
// category.
void announce(Ref<CategoryLink> link) {
    keepSorted(link);
    DiagramObserver::categoryAdded(link);
    noteChanged(link->child);
}

}  // namespace

// The category under which those of `level` hang whose parents the source leaves out: `parent` itself when it is right
// above. Else its key orphanage in each level between; null when there is none, or when one can't be made.
Ref<Category> CategoryFinder::holder(const FedPath& path, Ref<Category> parent, Ref<Level> level, bool create) {
    // With levels Year, Quarter and Month, a month fed right under 2024 finds Quarter in between:
    // the loop takes or makes the orphanage of 2024 in Quarter, and the month hangs there. When
    // `level` is next below the parent, the loop doesn't run.
    Ref<Level> between = DrillNextLevel(path.drillPath, parent->level);
    for (; between && between != level; between = DrillNextLevel(path.drillPath, between)) {
        Ref<Category> orphanage = ParentGetKeyOrphanage(parent);
        if (!orphanage && create) orphanage = makeOrphanage(path, parent, between);
        if (!orphanage) return {};
        parent = orphanage;
    }
    return parent;
}

// Where drill paths meet, what lacks a parent on both of them has one orphanage below the two.
Ref<Category> CategoryFinder::shareOrphanage(const FedPath& path, Ref<Category> parent, Ref<Category> orphanage) {
    // Only a key orphanage that isn't yet on this drill path can be shared. Null makes
    // makeOrphanage go on with a name of its own.
    if (!orphanage->flags.keyOrphanage || linkOn(orphanage, path.drillPath)) return {};
    if (const Outcome error = ParentLinkCategory(parent, orphanage); error != MessageId::None) {
        fail(error);
        return {};
    }
    ParentSetKeyOrphanage(parent, orphanage);
    return orphanage;
}

Ref<Category> CategoryFinder::makeOrphanage(const FedPath& path, Ref<Category> parent, Ref<Level> level) {
    // In a unique level the name is built from the parent's label or code, else from its key name.
    // Under a drill category the label of the root replaces it.
    std::string name = parent->kind == CategoryKind::Drill || level->unique ? CategoryGetLabelOrCode(parent)
                                                                            : CategoryGetKeyName(parent);
    if (parent->kind == CategoryKind::Drill) name = CategoryGetLabelOrCode(CategoryRoot(parent));
    // Below another orphanage the name is taken over as it is. So the orphanage of 2024 in Quarter
    // gets the OrphansOf text, and the one below it in Month repeats that text and doesn't wrap it
    // a second time.
    if (!parent->flags.keyOrphanage) name = Message(MessageId::OrphansOf, name).text;
    // In a unique level a name may stand only once. One that is there already is either shared or
    // avoided by building the name from the parent's code.
    if (const Ref<Category> other = level->unique ? findInUniqueLevel(level, name) : Ref<Category>()) {
        if (const Ref<Category> shared = shareOrphanage(path, parent, other)) return shared;
        name = Message(MessageId::OrphansOf, CategoryGetCode(parent)).text;  // two have the same label
    }
    const Ref<Category> made = makeCategory({parent, level}, name, name);
    if (!made) {
        fail(session().error);
        return {};
    }
    Category& fields = edit(made);
    setTag(fields.label, name);
    fields.flags.generation = UsedNow;
    fields.flags.keyOrphanage = 1;
    fields.flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    // From here on holder finds this orphanage through the parent; without it the next row with
    // the same gap would make another.
    ParentSetKeyOrphanage(parent, made);
    announce(parentsOf.first(made));
    return made;
}

Fate CategoryFinder::make(const FedPath& path, Ref<Category> parent, const FedLevel& fed, const Value& value,
                          Ref<Category>& category) {
    // Gaps between the parent and the level are filled first, so `above` is the direct parent of
    // what is made.
    const Ref<Category> above = holder(path, parent, fed.level, true);
    if (!above) return Fate::Failed;
    Outcome error = MessageId::None;
    // A leaf must become a parent before it gets its first child.
    if (above->kind == CategoryKind::Leaf) error = changeKind(above, CategoryKind::Parent);
    if (error == MessageId::None) {
        category = makeCategory({above, fed.level}, value.text, value.text);
        if (!category) error = session().error;
    }
    if (error != MessageId::None) {
        Message_PutMessage({MessageId::CannotCreateCategory, value.text, DimensionGetName(categories_.dimension())});
        return fail(error);
    }
    Category& fields = edit(category);
    setTag(fields.label, value.text);
    fields.flags.generation = MadeNow;
    fields.flags.blanks = value.blank;
    const LevelStatus status = fed.level->status;
    // Clipped is tested first and gives Filtered. A blank value in a level that is neither clipped
    // nor suppressed is still suppressed when the level's retention says so.
    if (status == LevelStatus::Clipped)
        fields.flags.inclusion = static_cast<std::uint32_t>(Inclusion::Filtered);
    else if (status == LevelStatus::Suppressed || (value.blank && LevelRetention(fed.level) == Inclusion::Suppress))
        fields.flags.inclusion = static_cast<std::uint32_t>(Inclusion::Suppress);
    announce(parentsOf.first(category));
    made_ = true;
    return Fate::Found;
}

// The calendar makes date categories: those of the period, or with all of its dates where the level wants them.
Fate CategoryFinder::makeDate(const FedPath& path, Ref<Category> parent, const FedLevel& fed, const Value& value,
                              Ref<Category>& category) {
    const Ref<Category> above = holder(path, parent, fed.level, true);
    if (!above) return Fate::Failed;
    const Ref<Dimension> dimension = categories_.dimension();
    // The period is worked out from the row's date, with the dimension's low and high values
    // handed in as its limits.
    const calc::Period period = path.calendar.period(fed.level->dateFunction, value.date, DimensionLowValue(dimension),
                                                     DimensionHighValue(dimension));
    if (above->kind == CategoryKind::Leaf)
        if (const Outcome error = changeKind(above, CategoryKind::Parent); error != MessageId::None) return fail(error);
    if (const Outcome error = generateDates(above, fed.level, period.first, period.last, path.drillPath);
        error != MessageId::None)
        return fail(error);
    // generateDates hands back no category, so the one for this row is looked up by its text. If
    // it isn't among those generated, the row fails.
    category = known(path, parent, fed, value.text);
    if (!category) {
        const Outcome error(MessageId::CannotCreateCategory, value.text, DimensionGetName(dimension));
        Message_PutMessage(error);
        return fail(error);
    }
    edit(category).flags.generation = MadeNow;
    made_ = true;
    return Fate::Found;
}

Outcome CategoryFinder::moveTo(const FedPath& path, Ref<Category> parent, Ref<Category> category) {
    const Ref<Category> above = holder(path, parent, category->level, true);
    if (!above) return session().error;
    const Ref<CategoryLink> link = linkOn(category, path.drillPath);
    // The order is copied as text before the move and set on the link that is looked up
    // afterwards, so the category keeps its order under the new parent and the old `link` isn't
    // used again.
    const std::string order = link->order.str();
    TRY(moveLink(link, above, {}));
    setTag(edit(linkOn(category, path.drillPath)).order, order);
    // The mark is only taken away when the new parent is a real category; below an orphanage it
    // stays as it was.
    if (!above->flags.keyOrphanage && category->flags.belowKeyOrphanage) edit(category).flags.belowKeyOrphanage = 0;
    changed_ = true;
    return MessageId::None;
}

Fate CategoryFinder::refuseLocked(const FedLevel& fed, const std::string& value) {
    const Message message(MessageId::LevelLockedNoCategory, DimensionGetName(categories_.dimension()),
                          LevelGetEffectiveName(fed.level), value, MessageId::KeepShowingMessage);
    // The message is shown for each refused value until the user answers No. From then on the
    // refusals go to the log, and the value is discarded either way.
    if (findings_.lockedToLog) {
        constexpr int LogLevel = 3;
        BatchLogFile_LogMessage(message.text, LogLevel);
    } else if (Message_PutMessage(message, {}, Answer::Yes) == Answer::No) {
        findings_.lockedToLog = true;
    }
    return Fate::Discarded;
}

// A unique value comes on a second path: the first such case is shown, all are counted.
Fate CategoryFinder::conflict(Ref<Category> parent, const FedLevel& fed, Ref<CategoryLink> existing) {
    if (findings_.conflicts++ == 0) {
        Message_PutMessage({MessageId::SourceValueInTwoPaths, LevelGetEffectiveName(fed.level),
                            CategoryGetKeyName(existing->child), pathOf(parent), pathOf(existing->parent)});
    }
    // When cubes are built the conflict ends in an error; a run that only makes categories goes on
    // with Found.
    return findings_.buildsCubes ? fail(MessageId::UniquenessViolation) : Fate::Found;
}

// Takes a category's texts from the row: those that it lacks, and those that its level keeps up to date.
void CategoryFinder::refresh(const FedLevel& fed, RowPlace place, Ref<Category> category, bool made) {
    const Ref<Level> level = fed.level;
    // Made by another source of this build, which had no label for it.
    const bool unlabelled = category->flags.generation == MadeNow && category->label == category->sourceValue;
    bool changed = false;
    // The label is read for a new category, for one that this build made without a label, for one
    // without any, or where the level refreshes labels. An empty text in the row leaves the old
    // label.
    if (fed.label.column && (made || unlabelled || LevelRefreshLabels(level) || !category->label)) {
        const std::string label = textIn(fed.label, place);
        if (!label.empty() && label != category->label.view()) {
            CategorySetLabel(category, label);
            changed = true;
        }
    }
    if (fed.shortName.column && (LevelRefreshTags(level) || UniqueGetTag(category->id).empty()))
        changed |= UniqueSetTag(category->id, textIn(fed.shortName, place));
    if (fed.description.column && (LevelRefreshDescriptions(level) || UniqueDescription(category->id).empty())) {
        constexpr std::size_t LongestDescription = 3999;
        changed |= UniqueSetDescription(category->id, textIn(fed.description, place, LongestDescription));
    }
    if (fed.code.column) {
        const std::string code = textIn(fed.code, place);
        const std::string_view has = category->name.view();
        // A name such as "A10~2" counts as code "A10" with an ending that keeps it apart, so later
        // rows with "A10" don't set the code again.
        if (!code.empty() && has != code && !has.starts_with(code + "~")) {
            setCode(category, code);
            changed = true;
            // Code that didn't come out as asked is counted, and the dimension of the first case
            // is kept.
            if (category->name.view() != code && findings_.changedCodes++ == 0)
                findings_.changedCodesIn = categories_.dimension();
        }
    }
    for (const OrderColumn& order : fed.orders) {
        const Ref<CategoryLink> link = linkOn(category, order.drillPath);
        // Categories that aren't on this drill path have no link to order there.
        if (!link || isNoPeriod(category)) continue;
        // Where the order is that of a text which the category has, it follows that.
        const bool byLabel = order.text.column == fed.label.column;
        const std::string value = order.text.column == fed.source.column ? CategoryGetKeyName(category)
                                  : byLabel                              ? CategoryGetLabel(category)
                                                                         : textIn(order.text, place);
        if (value.empty() || value == link->order.view()) continue;
        setTag(edit(link).order, value);
        keepSorted(link);
        changed = true;
    }
    if (!changed) return;
    noteChanged(category);
    // Changes to a new category don't count here, as made_ already stands for it.
    changed_ |= !made;
}

}  // namespace engine
