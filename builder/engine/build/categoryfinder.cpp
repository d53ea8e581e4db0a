/*
 * Works out once, in the constructor, which roots, drill paths and levels the query's columns
 * feed; find() then goes down these for each row to its deepest category. In followPath(), read()
 * gives a level's value, match() looks it up or has it made, and the result is the parent for the
 * next level. Paths share levels by index into levels_; found_ has the same indexes and holds what
 * the row has met so far, so that a second path joins the first through settle(). A pre-summarized
 * query goes by the category code in its code column instead.
 */
#include "builder/engine/build/categoryfinder.h"

#include <algorithm>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/lineends.h"
#include "builder/engine/session/batchlog.h"
#include "builder/engine/session/paths.h"
#include "platform/result.h"
#include "platform/text/text.h"

namespace engine {

// A cut that keeps characters whole can end up to three bytes short of the limit, as a UTF-8
// character has at most four.
constexpr std::size_t MostBytesOfCharacter = 4;

using Fate = CategoryFinder::Fate;

CategoryFinder::CategoryFinder(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings)
    : query_(query), categories_(categories), findings_(findings), setsPeriod_(SourceSetsCurrentPeriod(query)) {
    const Ref<Dimension> dimension = categories.dimension();
    if (QueryPreSummarized(query)) {
        const Ref<Association> column = DimensionGetAssociationforDataSource(dimension, query, AssociationRole::Source);
        codeColumn_.column = SourceFindElementByAssociation(query, column);
        if (codeColumn_.column) codeColumn_.reader.emplace(columnReader(codeColumn_.column));
        // levels_ and roots_ stay empty here. Without a code column, hasLevels() is then false and
        // find() gives Found with a null category.
        return;
    }
    for (Ref<Category> root; (root = DimensionNextRoot(dimension, root));) {
        FedRoot fed{root, {}};
        for (Ref<Category> drillPath; (drillPath = RootNextMapDrill(root, drillPath));) {
            FedPath path{drillPath, calc::Calendar(calendarSettings(drillPath)), {}};
            for (Ref<Level> level; (level = DrillNextLevel(drillPath, level));)
                if (text(level, AssociationRole::Source).column) path.levels.push_back(fedLevel(level));
            // Paths kept here have at least one level, which findCatchAll() needs for
            // levels.back().
            if (!path.levels.empty()) fed.paths.push_back(std::move(path));
        }
        if (!fed.paths.empty()) roots_.push_back(std::move(fed));
    }
    found_.resize(levels_.size());
}

CategoryFinder::Text CategoryFinder::text(Ref<Level> level, AssociationRole role) const {
    Text text;
    if (const Ref<Association> column = LevelGetAssociationforDataSource(level, query_, role))
        text.column = SourceFindElementByAssociation(query_, column);
    if (text.column) text.reader.emplace(columnReader(text.column));
    return text;
}

// A level on two drill paths gets one entry. With levels A and C on one path and B and C on the
// next, the paths hold the indexes 0, 1 and 2, 1, and the shared 1 lets followPath() see in found_
// where they meet. Indexes also outlast the growth of levels_, which pointers would not.
std::size_t CategoryFinder::fedLevel(Ref<Level> level) {
    const auto known = std::ranges::find(levels_, level, &FedLevel::level);
    if (known != levels_.end()) return static_cast<std::size_t>(known - levels_.begin());
    FedLevel fed{.level = level,
                 .source = text(level, AssociationRole::Source),
                 .label = text(level, AssociationRole::Label),
                 .shortName = text(level, AssociationRole::Tag),
                 .description = text(level, AssociationRole::Description),
                 .code = text(level, AssociationRole::CategoryCode),
                 .orders = {}};
    for (Ref<Association> order;
         (order = LevelNextAssociation(level, order, AssociationType::None, AssociationRole::OrderBy));) {
        const auto drillPath = as<Category>(AssociationCorrectOrderByContext(order, AssociationContext(order)));
        const Ref<Column> column = SourceFindElementByAssociation(query_, order);
        if (drillPath && column) fed.orders.push_back({drillPath, {column, columnReader(column)}});
    }
    levels_.push_back(std::move(fed));
    return levels_.size() - 1;
}

std::vector<Ref<Column>> CategoryFinder::columns() const {
    std::vector<Ref<Column>> columns;
    const auto add = [&columns](const Text& text, bool read) {
        if (text.column && read && std::ranges::find(columns, text.column) == columns.end())
            columns.push_back(text.column);
    };
    add(codeColumn_, true);
    for (const FedLevel& fed : levels_) {
        add(fed.source, true);
        add(fed.label, LevelRefreshLabels(fed.level));
        add(fed.shortName, LevelRefreshTags(fed.level));
        add(fed.description, LevelRefreshDescriptions(fed.level));
        add(fed.code, true);
        for (const OrderColumn& order : fed.orders) add(order.text, true);
    }
    return columns;
}

const CategoryFinder::FedRoot* CategoryFinder::rootOf(Ref<Category> root) const {
    const auto found = std::ranges::find(roots_, root, &FedRoot::root);
    return found == roots_.end() ? nullptr : &*found;
}

Fate CategoryFinder::find(RowPlace place, Ref<Category>& category, bool& remember) {
    category = {};
    remember = true;
    if (codeColumn_.column) return findByCode(place, category, remember);
    if (roots_.empty()) return Fate::Found;
    // Left from the row before, an entry would pass for a category of this one in followPath().
    std::ranges::fill(found_, Ref<Category>());
    date_ = 0;
    const Fate outcome = followRoot(roots_.front(), place, category, remember);
    // Strictly later, so of rows with dates 5, 7 and 7 the second sets the period and the third
    // leaves it. A date_ of 0, when no level gave a date, can never win.
    if (outcome == Fate::Found && date_ > categories_.latestDate && setsPeriod_) {
        categories_.latestDate = date_;
        categories_.latestPeriod = category;
    }
    return outcome;
}

Fate CategoryFinder::findByCode(RowPlace place, Ref<Category>& category, bool& remember) {
    std::string code = textIn(codeColumn_, place);
    if (code.empty()) code = language::LoadStringT(MessageId::BlankSubstitute);
    const Ref<Dimension> dimension = categories_.dimension();
    category = DimensionFindCategoryByCatCode(dimension, code);
    if (!category) category = DimensionFindCategoryByCatCode(dimension, ReplaceDoublequotes(onOneLine(code)));
    if (category) {
        markUsed(category);
        return Fate::Found;
    }
    remember = false;  // each such row is logged
    ++findings_.unknownCodes;
    const Message message(MessageId::CategoryCodeNotInDimension, code, DimensionGetName(dimension), findings_.row,
                          QueryGetName(query_));
    constexpr int LogLevel = 3;
    BatchLogFile_LogMessage(message.text, LogLevel);
    return Fate::Discarded;
}

Fate CategoryFinder::followRoot(const FedRoot& root, RowPlace place, Ref<Category>& deepest, bool& remember) {
    for (const FedPath& path : root.paths)
        if (const Fate outcome = followPath(path, place, deepest, remember); outcome != Fate::Found) return outcome;
    // A row can end at another root, which has drill paths of its own; the row goes on down those.
    // The comparison with root.root keeps a root from following itself without end.
    if (deepest && deepest->kind == CategoryKind::Root && deepest != root.root)
        if (const FedRoot* below = rootOf(deepest)) return followRoot(*below, place, deepest, remember);
    return Fate::Found;
}

Fate CategoryFinder::followPath(const FedPath& path, RowPlace place, Ref<Category>& deepest, bool& remember) {
    Ref<Category> parent = path.drillPath;
    for (const std::size_t index : path.levels) {
        const FedLevel& fed = levels_[index];
        // From here on the paths are one.
        if (const Ref<Category> met = found_[index]) return settle(path, parent, fed, met, remember);
        const Value value = read(path, fed, place);
        Ref<Category> category;
        if (value.unreadable) remember = false;  // each such row counts
        if (value.catchAll) {
            if (const Outcome error = findCatchAll(path, value, category); error != MessageId::None) return fail(error);
        } else if (const Fate outcome = match(path, parent, fed, value, category, remember); outcome != Fate::Found) {
            return outcome;
        }
        if (category->flags.calculated || CategoryClipped(category)) return Fate::Discarded;
        markUsed(category);
        // The greater distance is the deeper level. On a tie the category of the earlier path
        // stays.
        if (!deepest || LevelDistance(category->level) > LevelDistance(deepest->level)) deepest = category;
        // A catch-all date stays out, so that it cannot become the current period.
        if (value.isDate && !value.catchAll) date_ = value.date;
        // made_ is read and cleared in one go, so that it does not carry over to the next level or
        // row.
        refresh(fed, place, category, std::exchange(made_, false));
        // The path ends at a catch-all; a root is followed further by followRoot(). Neither enters
        // found_, so the next path looks it up anew.
        if (value.catchAll || category->kind == CategoryKind::Root) return Fate::Found;
        found_[index] = parent = category;
    }
    return Fate::Found;
}

// What is no date of the dimension lies at its first level, or where its drill paths meet, so that each counts it. The
// members of a time-based partitioned cube stand for categories of any level, so then there is one at each, and no row
// is left without a member.
Outcome CategoryFinder::findCatchAll(const FedPath& path, const Value& value, Ref<Category>& category) {
    // Without a last level the loop runs once and stops at the first level. With a joining level
    // Month below Year and Quarter it goes round three times and leaves the Month member in
    // category. Errors aside, the loop has no other end, so last must be a level of this path.
    const Ref<Level> last =
        ApplicationHasVirtualCube() ? levels_[path.levels.back()].level : DrillJoiningLevel(path.drillPath);
    category = path.drillPath;
    Ref<Level> level;
    do {
        level = DrillNextLevel(path.drillPath, level);
        TRY(makeCatchAll(category, level, value.date));
        category = ParentFindKeyKid(category, value.text);
    } while (last && level != last);
    return MessageId::None;
}

CategoryFinder::Value CategoryFinder::read(const FedPath& path, const FedLevel& fed, RowPlace place) {
    Value value;
    const DateFunction function = fed.level->dateFunction;
    if (function > DateFunction::None) {
        Status status;
        Outcome error = MessageId::None;
        const std::uint32_t date = fed.source.reader->date(place.row, place.element, status, error);
        const Ref<Dimension> dimension = categories_.dimension();
        value.date = status == Status::Ok
                         ? calc::dateInRange(date, DimensionLowValue(dimension), DimensionHighValue(dimension))
                         : calc::InvalidDate;
        value.catchAll = value.date == calc::EarlyDate || value.date >= calc::LateDate;
        value.isDate = true;
        // Also a month 15, of days and months that stand the other way round.
        const bool isNoDate = status == Status::Ok && date != 0 && value.date == calc::InvalidDate;
        if ((value.unreadable = status == Status::Error || isNoDate))
            findings_.odd.add(fed.source.column, MessageId::UnreadableDates, findings_.row, textIn(fed.source, place));
        // The key of a date is a number: of the catch-all date itself, or of the period that this
        // path's calendar puts it in.
        value.text = std::to_string(value.catchAll ? value.date : path.calendar.period(function, value.date).code);
        return value;
    }
    value.text = textIn(fed.source, place);
    if (isCut(fed.source, place, value.text)) {
        value.unreadable = true;
        findings_.odd.add(fed.source.column, MessageId::LongValues, findings_.row, value.text);
    }
    // Noted before the substitutes go in, since the text alone no longer tells a blank from a
    // value that reads the same.
    value.blank = value.text.empty();
    if (value.blank) value.text = LevelGetBlankSubstitute(fed.level);
    if (value.text.empty()) value.text = language::LoadStringT(MessageId::BlankSubstitute);
    return value;
}

// Dereferences the reader unasked, so the text must have a column; the constructor keeps only
// levels whose source has one.
std::string CategoryFinder::textIn(const Text& text, RowPlace place, std::size_t longest) const {
    Status status;
    return trimToLength(text.reader->text(place.row, place.element, status), longest + 1);
}

// Whether the source's text goes on where a name ends: others that begin like it give the same category.
bool CategoryFinder::isCut(const Text& text, RowPlace place, const std::string& name) {
    // Spares short names a second read of the source: with a limit of 100, 96 bytes pass here and
    // 97 are compared with the whole text.
    if (name.size() + MostBytesOfCharacter <= LongestName) return false;
    Status status;
    return platform::trim(text.reader->text(place.row, place.element, status)).size() > LongestName;
}

// What the row's value names below the category of the level above.
Ref<Category> CategoryFinder::known(const FedPath& path, Ref<Category> parent, const FedLevel& fed,
                                    const std::string& value) {
    if (parent->kind == CategoryKind::Leaf) return {};
    // Below the parent itself first, then in the orphanage where a source without the levels
    // between may have put it. With false, holder() is asked not to make one.
    Ref<Category> found = ParentFindKeyKid(parent, value);
    if (!found)
        if (const Ref<Category> orphans = holder(path, parent, fed.level, false); orphans && orphans != parent)
            found = ParentFindKeyKid(keyMomOf(orphans), value);
    // A child with the same key on another level does not count.
    return found && found->level == fed.level ? found : Ref<Category>();
}

Fate CategoryFinder::match(const FedPath& path, Ref<Category> parent, const FedLevel& fed, const Value& given,
                           Ref<Category>& category, bool& remember) {
    if ((category = known(path, parent, fed, given.text))) return Fate::Found;
    // As a model that was saved as text has it.
    Value value = given;
    if (!value.isDate) {
        const std::string line = onOneLine(given.text);
        value.text = ReplaceDoublequotes(line);
        // Tells of double quotes only; a line break that was replaced goes unmentioned.
        if (value.text != line) quotesChanged();
        if (value.text != given.text && (category = known(path, parent, fed, value.text))) return Fate::Found;
    }
    // In a unique level the value names the same category wherever it comes.
    if (fed.level->unique)
        if ((category = findInUniqueLevel(fed.level, value.text))) return settle(path, parent, fed, category, remember);
    // Asked only now, as the locks stop new categories and not rows whose category is known.
    if (fed.level->newCategoriesLocked || categories_.dimension()->newCategoriesLocked) {
        remember = false;  // each such row gets its message
        return refuseLocked(fed, value.text);
    }
    return value.isDate ? makeDate(path, parent, fed, value, category) : make(path, parent, fed, value, category);
}

// Puts a category that is known already below the parent that the row gives it on a path, if it may be there.
Fate CategoryFinder::settle(const FedPath& path, Ref<Category> parent, const FedLevel& fed, Ref<Category> category,
                            bool& remember) {
    const Ref<CategoryLink> link = linkOn(category, path.drillPath);
    Outcome error = MessageId::None;
    if (!link) {
        const Ref<Category> above = holder(path, parent, fed.level, true);
        if (!above) return Fate::Failed;
        error = ParentLinkCategory(above, category);
    } else if (const bool parentBelow = parent->level && LevelDistance(parent->level) >= LevelDistance(fed.level);
               !parentBelow && !CategoryIsDescendentOf(category, parent)) {
        // One that was made by hand on another path hangs on this one directly until its parent is known.
        const bool misplaced = link->parent->flags.keyOrphanage || link->parent == path.drillPath;
        // Say a unique level has P below A and a row puts it below B: P moves if the level allows
        // moves, else it stays and the row is a conflict. A misplaced one moves either way.
        if (!misplaced && !LevelUniqueMove(fed.level)) {
            remember = false;  // each such row counts
            return conflict(parent, fed, link);
        }
        error = moveTo(path, parent, category);
    }
    return error == MessageId::None ? Fate::Found : fail(error);
}

Fate CategoryFinder::fail(Outcome error) {
    session().backOut = true;
    // Qualified, as the plain name would call this method again without end.
    engine::fail(error);
    return Fate::Failed;
}

}  // namespace engine
