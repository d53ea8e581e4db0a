/*
 * Turns the items in focus, together with what the model already has, into candidates, and makes
 * dimensions, levels and measures of those that are included. refresh() rebuilds both lists: the
 * model's own come first, then what the service evaluates; they are merged, earlier choices are
 * carried over and new names made unique. apply() goes the other way under one savepoint:
 * dimensions, measures, queries, and last the decimals that the queries' columns give. Package and
 * model meet by the reference of an item. Paths hold places in their candidate's list of levels,
 * so that list must keep its order.
 */
#include "builder/modelaccess/packagebrowser.h"

#include <algorithm>
#include <set>

#include "builder/language/messages.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/operation.h"
#include "builder/modelaccess/packageadapter.h"
#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/savepoint.h"

namespace modelaccess {
namespace {

std::string nameOf(const std::string& reference) {
    return packageService().name(reference);
}
PackageEntry entryOf(const std::string& reference) {
    return {reference, nameOf(reference), packageService().qualifiedName(reference)};
}
std::vector<PackageEntry> entriesOf(const std::vector<std::string>& references) {
    std::vector<PackageEntry> entries;
    for (const std::string& reference : references) entries.push_back(entryOf(reference));
    return entries;
}

// ---- From the package's content to candidates

struct Period {
    MessageId name;
    DateFunction function;
};
// PackagePeriod is the index into this table, so the rows must follow its order, with None first.
// A new period needs its row at the same place.
constexpr Period Periods[] = {{MessageId::None, DateFunction::None},
                              {MessageId::LevelYear, DateFunction::Year},
                              {MessageId::LevelQuarter, DateFunction::Quarter},
                              {MessageId::LevelMonth, DateFunction::Month},
                              {MessageId::LevelWeek, DateFunction::Week},
                              {MessageId::LevelDay, DateFunction::Day}};

Association itemOf(AssociationRole role, const std::string& reference) {
    return {.role = role,
            .type = AssociationType::PackageItem,
            .label = packageService().qualifiedName(reference),
            .reference = reference};
}

// The item is the level's source where it has one, otherwise the level itself. Levels that share
// an item are later taken for the same level, whatever their own references are.
LevelCandidate candidateOf(const PackageLevel& level) {
    LevelCandidate candidate{.item = level.source.empty() ? level.reference : level.source};
    const Period& period = Periods[static_cast<std::size_t>(level.period)];
    const bool isDate = level.period != PackagePeriod::None;
    candidate.settings.name = isDate ? language::LoadStringT(period.name) : nameOf(level.reference);
    candidate.settings.period.function = period.function;
    candidate.settings.unique = !isDate;  // rows of measures name only the lowest level
    // What names a period orders it, too.
    const std::pair<AssociationRole, std::string> items[] = {
        {AssociationRole::Source, candidate.item},
        {isDate ? AssociationRole::OrderBy : AssociationRole::Label, level.label},
        {AssociationRole::Tag, level.shortName},
        {AssociationRole::OrderBy, level.order},
        {AssociationRole::Description, level.description}};
    // Empty references are skipped. A plain level with just a label gets Source and Label; a
    // period with both label and order gets Source and two OrderBy, the label's first.
    for (const auto& [role, reference] : items)
        if (!reference.empty()) candidate.settings.associations.push_back(itemOf(role, reference));
    return candidate;
}

// Each hierarchy becomes a path, the first one primary, and levels with the same item are listed
// once. Line > Type > Product and Line > Brand > Product give the levels Line, Type, Product,
// Brand and the paths 0, 1, 2 and 0, 3, 2.
DimensionCandidate candidateOf(const PackageDimension& dimension) {
    DimensionCandidate candidate;
    for (const PackageHierarchy& hierarchy : dimension.hierarchies) {
        PathCandidate& path = candidate.paths.emplace_back();
        path.settings.primary = candidate.paths.size() == 1;
        for (const PackageLevel& level : hierarchy.levels) {
            LevelCandidate made = candidateOf(level);
            const auto known = std::ranges::find(candidate.levels, made.item, &LevelCandidate::item);
            // For an unknown item this is the size of the list, which is the place that
            // push_back() below gives it. It has to be taken before that call, which may
            // invalidate the iterator.
            const auto place = static_cast<std::size_t>(known - candidate.levels.begin());
            if (level.reference == hierarchy.joiningLevel) path.joining = place;
            candidate.settings.time |= level.period != PackagePeriod::None;
            // The first level names the path. A period's own name, such as that of a year,
            // wouldn't tell one date from another, so the item's name is taken instead. This must
            // precede the move of the made level below.
            if (path.levels.empty())
                path.settings.name = level.period == PackagePeriod::None ? made.settings.name : nameOf(made.item);
            if (known == candidate.levels.end()) candidate.levels.push_back(std::move(made));
            path.levels.push_back(place);
        }
    }
    if (!candidate.paths.empty()) candidate.settings.name = candidate.paths.front().settings.name;
    return candidate;
}

// The scope is kept as items, by the same rule as for levels, so that it can be compared with
// LevelCandidate::item. A level that occurs in two hierarchies is listed twice.
MeasureCandidate candidateOf(const PackageMeasure& measure, const PackageContent& content) {
    MeasureCandidate candidate{.item = measure.reference};
    candidate.settings.name = nameOf(measure.reference);
    candidate.settings.associations = {itemOf(AssociationRole::Source, measure.reference)};
    for (const PackageDimension& dimension : content.dimensions)
        for (const PackageHierarchy& hierarchy : dimension.hierarchies)
            for (const PackageLevel& level : hierarchy.levels)
                if (std::ranges::find(measure.scope, level.reference) != measure.scope.end())
                    candidate.scope.push_back(level.source.empty() ? level.reference : level.source);
    return candidate;
}

// ---- What the model has

std::string sourceItem(const std::vector<Association>& associations) {
    for (const Association& each : associations)
        if (each.type == AssociationType::PackageItem && each.role == AssociationRole::Source) return each.reference;
    // Empty tells the callers that no package item is the source; what the package yields then
    // isn't recognized in it.
    return {};
}

// All levels are Fixed, since they are in the model already. The existing handles are kept, so
// that DimensionMaker adds to this dimension instead of making a second one.
DimensionCandidate candidateOf(const LwDimension& dimension) {
    DimensionCandidate candidate{.settings = *Edit<LwDimension>(dimension), .existing = dimension};
    for (const LwLevel& level : dimension.levels()) {
        const Edit<LwLevel> edit(level);
        candidate.levels.push_back({sourceItem(edit->associations), *edit, Choice::Fixed, level});
    }
    for (const LwDrillDown& drillDown : dimension.drillDowns()) {
        PathCandidate path{.settings = *Edit<LwDrillDown>(drillDown)};
        for (const LwLevel& level : drillDown.levels()) {
            // Compared by handle and not by item, because several levels may have no package item
            // and would all look alike.
            const auto place = std::ranges::find(candidate.levels, level, &LevelCandidate::existing);
            path.levels.push_back(static_cast<std::size_t>(place - candidate.levels.begin()));
        }
        candidate.paths.push_back(std::move(path));
    }
    return candidate;
}

// Names that nobody has yet: "Products", "Products(2)".
void makeUnique(std::vector<DimensionCandidate>& dimensions, const LwModel& model) {
    std::set<std::string> taken;
    for (const LwDimension& dimension : model.dimensions()) taken.insert(dimension.name());
    // Each name that is given joins the taken ones, so two new candidates can't get the same. With
    // "Products" and "Products(2)" taken, a further "Products" tries (2), fails, and becomes
    // "Products(3)". The number is always put after the wanted name, not after the last attempt.
    for (DimensionCandidate& candidate : dimensions) {
        if (candidate.existing) continue;
        const std::string wanted = candidate.settings.name;
        for (int number = 2; !taken.insert(candidate.settings.name).second; ++number)
            candidate.settings.name = wanted + "(" + std::to_string(number) + ")";
    }
}

}  // namespace

// ---- Looking

PackageBrowser::PackageBrowser(const LwDataSource& package)
    : package_(package), model_(package.parent().as<LwModel>()) {
    // Called just for its exception when the application has no package service.
    packageService();
    // generateQueries() opens the package before it makes queries, which is why nothing else here
    // has to open it.
    if (!isOpen(package)) generateQueries(package, Queries::Missing);
}

PackageEntry PackageBrowser::rootFolder() const {
    return entryOf(packageService().rootFolder());
}
std::vector<PackageEntry> PackageBrowser::folders(const PackageEntry& folder, PackageItems items,
                                                  PackageGrouping grouping) const {
    return entriesOf(packageService().folders(folder.reference, items, grouping));
}
std::vector<PackageEntry> PackageBrowser::items(const PackageEntry& folder, PackageItems items,
                                                PackageGrouping grouping) const {
    return entriesOf(packageService().items(folder.reference, items, grouping));
}

// Walks the folders depth first, a folder before those below it, with a stack in place of
// recursion.
std::vector<PackageEntry> PackageBrowser::itemsBeside(const std::string& reference) const {
    std::vector<PackageEntry> waiting{rootFolder()};
    while (!waiting.empty()) {
        const PackageEntry folder = std::move(waiting.back());
        waiting.pop_back();
        std::vector<PackageEntry> items = this->items(folder);
        if (std::ranges::find(items, reference, &PackageEntry::reference) != items.end()) return items;
        const std::vector<PackageEntry> below = folders(folder);
        // Added in reverse, so that the first subfolder is on top of the stack and is looked at
        // next.
        waiting.insert(waiting.end(), below.rbegin(), below.rend());
    }
    return {};
}

void PackageBrowser::setFocus(std::vector<std::string> items) {
    focus_.items = std::move(items);
    refresh();
}
void PackageBrowser::setFocus(const std::vector<PackageEntry>& items) {
    std::vector<std::string> references;
    for (const PackageEntry& item : items) references.push_back(item.reference);
    setFocus(std::move(references));
}

bool PackageBrowser::design() {
    setFocus(items(rootFolder(), PackageItems::Measures, PackageGrouping::AllInOne));
    // Set after the focus, so a refresh that throws leaves the flag as it was.
    return designing_ = !focus_.items.empty();
}
void PackageBrowser::endDesign() {
    designing_ = false;
    // The type is spelled out because empty braces would fit both overloads of setFocus().
    setFocus(std::vector<std::string>());
}
// Differs from an empty focus, which still lists the model's own when showsModel is set: here both
// lists stay empty until the next refresh(). The design flag isn't touched.
void PackageBrowser::clear() {
    focus_.items.clear();
    dimensions_.clear();
    measures_.clear();
}

// Works on local lists and replaces the members at the very end, so the old lists can still supply
// the user's choices.
void PackageBrowser::refresh() {
    // The model comes first: what it has stays fixed when the package yields it again.
    std::vector<DimensionCandidate> dimensions;
    for (const LwDimension& dimension : model_.dimensions()) dimensions.push_back(candidateOf(dimension));
    std::vector<MeasureCandidate> measures;
    for (const LwMeasure& measure : model_.measures()) {
        const Edit<LwMeasure> edit(measure);
        // The scope starts empty; addPackage() fills it in when the focus yields the same measure.
        measures.push_back({sourceItem(edit->associations), *edit, {}, Choice::Fixed, measure});
    }
    std::set<std::string> items;
    if (showsPackage && !focus_.items.empty()) items = addPackage(dimensions, measures);
    mergeDimensions(dimensions);
    mergeMeasures(measures);
    if (!showsModel) {  // but for what the focus yields
        // Done after merging, so that what the package yields again is still recognized as the
        // model's. Without a focus the set of items is empty and everything that exists is
        // dropped. One matching level is enough to keep a dimension.
        std::erase_if(dimensions, [&](const DimensionCandidate& each) {
            return each.existing && std::ranges::none_of(each.levels, [&](const LevelCandidate& level) {
                       return items.contains(level.item);
                   });
        });
        std::erase_if(measures,
                      [&](const MeasureCandidate& each) { return each.existing && !items.contains(each.item); });
    }
    keepChoices(dimensions_, dimensions);
    keepChoices(measures_, measures);
    // Takes the names from the model, not from the list, so a dimension that was just hidden still
    // blocks its name.
    makeUnique(dimensions, model_);
    dimensions_ = std::move(dimensions);
    measures_ = std::move(measures);
}

// Adds what the focus yields, and gives the package's items of all that.
std::set<std::string> PackageBrowser::addPackage(std::vector<DimensionCandidate>& dimensions,
                                                 std::vector<MeasureCandidate>& measures) {
    // Both options are public fields that can change unnoticed, so they are copied right before
    // each evaluation.
    focus_.rule = rule;
    focus_.suppressAlternates = suppressAlternates;
    const std::optional<PackageContent> content = packageService().evaluate(focus_);
    // Ends the transaction before the result is looked at, so a failed evaluation doesn't leave it
    // open.
    packageService().endTransaction();
    if (!content) {
        const std::string reason = packageService().error();
        raise(reason.empty() ? Outcome(MessageId::CannotConnectToPackage)
                             : Outcome(MessageId::PackageServiceError, reason));
    }
    std::set<std::string> items;
    for (const PackageDimension& dimension : content->dimensions) {
        dimensions.push_back(candidateOf(dimension));
        for (const LevelCandidate& level : dimensions.back().levels) items.insert(level.item);
    }
    for (const PackageMeasure& measure : content->measures) {
        MeasureCandidate made = candidateOf(measure, *content);
        // Has to come before the moves below, which may empty the candidate.
        items.insert(made.item);
        // One that the model has gets the scope that only the package knows.
        const auto known = std::ranges::find(measures, made.item, &MeasureCandidate::item);
        if (known == measures.end())
            measures.push_back(std::move(made));
        else
            known->scope = std::move(made.scope);
    }
    return items;
}

// ---- Into the model

namespace {

// Makes one dimension of what is included in its candidate.
class DimensionMaker {
  public:
    // The levels start as the model's handles, place by place as in the candidate; an empty handle
    // means that the level isn't there yet.
    DimensionMaker(const LwModel& model, const DimensionCandidate& candidate)
        : model_(model), candidate_(candidate), dimension_(candidate.existing), levels_(candidate.levels.size()) {
        for (std::size_t i = 0; i < levels_.size(); ++i) levels_[i] = candidate.levels[i].existing;
    }

    // Paths are made in order, and levels made for one count as there for the next. A shared level
    // is therefore made once, and later paths can join at it.
    void make() {
        if (!dimension_) makeDimension();
        for (const PathCandidate& path : candidate_.paths)
            if (const LwDrillDown drillDown = drillDownOf(path)) makeLevels(path, drillDown);
        if (candidate_.settings.time && !candidate_.existing) createRelativeTimes(dimension_);
    }

  private:
    bool isWanted(std::size_t level) const { return candidate_.levels[level].choice == Choice::Included; }
    bool isThere(std::size_t level) const { return bool(levels_[level]); }

    void makeDimension() {
        Edit<LwDimension> edit = model_.newDimension();
        edit->name = candidate_.settings.name;
        edit->time = candidate_.settings.time;
        dimension_ = edit.update();
    }

    // The first path takes the dimension's own. Others begin where they meet it: at the first level that is there.
    LwDrillDown drillDownOf(const PathCandidate& path) {
        // A path with nothing new to make yields an empty handle, and make() passes over it, so no
        // drill-down without new levels arises.
        const bool anything =
            std::ranges::any_of(path.levels, [this](std::size_t level) { return isWanted(level) && !isThere(level); });
        if (!anything) return {};
        // The first path is told by its address, so the caller must pass the element of
        // candidate_.paths itself, not a copy.
        if (&path == &candidate_.paths.front()) {
            const LwDrillDown primary = dimension_.primaryDrillDown();
            // A primary drill-down that the model already had keeps its name.
            if (!candidate_.existing && !path.settings.name.empty()) primary.rename(path.settings.name);
            return primary;
        }
        const auto meets = std::ranges::find_if(path.levels, [this](std::size_t level) { return isThere(level); });
        Edit<LwDrillDown> edit = dimension_.newDrillDown();
        edit->name = path.settings.name;
        // With Line, Type and Product made, the path Line > Brand > Product joins at Line. If none
        // of its levels is there, the join level stays unset.
        if (meets != path.levels.end()) edit->joinLevel = levels_[*meets];
        return edit.update();
    }

    void makeLevels(const PathCandidate& path, const LwDrillDown& drillDown) {
        for (auto level = path.levels.begin(); level != path.levels.end(); ++level) {
            if (!isWanted(*level) || isThere(*level)) continue;
            // A new level goes right before the next one of the path that is there, or to the end.
            // If just Product is there, Line is put before Product, then Type before Product,
            // which gives Line, Type, Product.
            const auto next =
                std::find_if(level, path.levels.end(), [this](std::size_t below) { return isThere(below); });
            Edit<LwLevel> edit =
                next == path.levels.end() ? drillDown.newLevel() : levels_[*next].newLevelBefore(drillDown);
            const LevelSettings& settings = candidate_.levels[*level].settings;
            edit->name = settings.name;
            edit->unique = settings.unique;
            edit->period.function = settings.period.function;
            edit->associations = settings.associations;
            // The order belongs to a drill-down that didn't exist when the candidate was made, so
            // its context can be set only now.
            for (Association& association : edit->associations)
                if (association.role == AssociationRole::OrderBy) association.context = drillDown;
            // Recorded at once, because the search above and the later paths go by it.
            levels_[*level] = edit.update();
        }
    }

    const LwModel& model_;
    const DimensionCandidate& candidate_;
    LwDimension dimension_;
    std::vector<LwLevel> levels_;  // of the model, by place in the candidate
};

LwMeasure makeMeasure(const LwModel& model, const MeasureCandidate& candidate) {
    Edit<LwMeasure> edit = model.newMeasure();
    edit->name = candidate.settings.name;
    edit->associations = candidate.settings.associations;
    edit->storage = MeasureStorage::Float64;  // until the database's column is known
    return edit.update();
}

// A measure keeps what the database has for it.
void followColumns(const LwDataSource& package, const std::vector<LwMeasure>& measures) {
    // Updating a measure could otherwise empty the queries whose columns are being read here.
    const StillQueries still;
    for (const LwMeasure& measure : measures) {
        Edit<LwMeasure> edit(measure);
        const std::string item = sourceItem(edit->associations);
        for (const LwDataSource& query : package.queries())
            for (const LwColumn& column : query.columns()) {
                if (Edit<LwColumn>(column)->referenceName != item) continue;
                // Each matching column writes again, so when several queries have the item, the
                // last one decides.
                edit->decimals = column.measureStorage().decimals;
                edit.update();
            }
    }
}

}  // namespace

void PackageBrowser::apply(const std::vector<DimensionCandidate>& dimensions,
                           const std::vector<MeasureCandidate>& measures) {
    const ChangeGuard together;
    // Without keep() below, an exception undoes everything since here. Declared after the guard,
    // it is destroyed first, so that happens while the guard still holds.
    Savepoint savepoint(model_);
    for (const DimensionCandidate& candidate : dimensions) {
        const Choice choice = choiceOf(candidate);
        if (choice == Choice::Included || choice == Choice::Partly) DimensionMaker(model_, candidate).make();
    }
    std::vector<LwMeasure> made;
    for (const MeasureCandidate& candidate : measures)
        if (candidate.choice == Choice::Included || candidate.choice == Choice::Partly)
            made.push_back(makeMeasure(model_, candidate));
    // Has to precede followColumns(), which reads the columns of these queries, and must stay
    // outside its StillQueries, under which no package queries are made.
    generateQueries(package_);
    followColumns(package_, made);
    savepoint.keep();
    clear();
}

void PackageBrowser::apply() {
    // Passes copies, because DimensionMaker holds references to its candidate and a refresh()
    // during the work would replace the lists.
    apply(std::vector(dimensions_), std::vector(measures_));
}
void PackageBrowser::apply(const DimensionCandidate& dimension) {
    // The braces copy the candidate, which may be an element of dimensions(). The caller's
    // reference to such an element is invalid afterwards, since clear() empties the list.
    apply({dimension}, {});
}
void PackageBrowser::apply(const MeasureCandidate& measure) {
    apply({}, {measure});
}

}  // namespace modelaccess
