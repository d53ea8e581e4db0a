/*
 * Runs a table of checks over the records of the store and returns the first fault as text. The
 * checks ask whether lists and owners agree, whether an owner names the same thing twice, whether
 * categories and diagram nodes have what they need, and whether walks along parents, successors or
 * references end. They remember what they met in Notes, an array with a value for each record,
 * sized from the store's pages. They run in parallel, so they read the records and write nothing
 * but their own answer.
 */
#include "builder/engine/model/modelfaults.h"

#include <algorithm>
#include <array>
#include <functional>

#include "builder/engine/dimension/categoryset.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/special.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/association.h"
#include "builder/engine/model/columnname.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

// A value for each record of type T.
template <class T, class Value>
class Notes {
  public:
    // Finds the range of pages that hold records of T. The loop runs from the last page down to
    // page 1, so the last hit is the lowest. With T on pages 5 and 7, firstPage_ is 5, end is 8
    // and there is room for three pages, page 6 included. resize sets the values to zero, which
    // the checks read as not yet met.
    Notes() {
        const auto& pages = recordstore::detail::pages;
        recordstore::Number end = 0;
        for (recordstore::Number index = pages.count; index-- > 1;) {
            if (pages.first[index].lineage[recordstore::detail::depth<T>()] != recordstore::detail::typeId<T>) continue;
            end = std::max(end, index + 1);
            firstPage_ = index;
        }
        values_.resize(std::size_t{end - firstPage_} << recordstore::detail::SlotBits);
    }
    // A record's number has its page above the SlotBits, so taking off the start of the first page
    // gives the index. The record must be a T that existed when the notes were made.
    Value& operator[](Ref<T> record) { return values_[record.number - (firstPage_ << recordstore::detail::SlotBits)]; }

  private:
    recordstore::Number firstPage_ = 0;
    std::vector<Value> values_;
};

template <class T>
std::string nameOf(Ref<T> record) {
    std::string name(T::recordName());
    if constexpr (std::is_base_of_v<Object, T>) name += " '" + record->name.str() + "'";
    return name + " (" + std::to_string(record.number) + ")";
}

// Each member lies in the list of one owner, which is the one that it names. The store has seen to it that every list
// comes back to where it began.
template <class Head, class Member>
std::string faultOf(const List<Head, Member>& list, std::type_identity_t<Ref<Head> (*)(Ref<Member>)> ownerOf = {}) {
    // The first pass goes through the owners' lists and marks what it meets. A member is at fault
    // if it was met before, if the list doesn't know it, or if it names another owner.
    Notes<Member, char> met;
    std::string fault;
    recordstore::forEach<Head>([&](Ref<Head> owner) {
        for (Ref<Member> member : list.of(owner)) {
            if (!fault.empty()) return;
            if (met[member] != 0 || !list.contains(member) || (ownerOf && ownerOf(member) != owner))
                fault = nameOf(member);
            met[member] = 1;
        }
    });
    // The second pass needs ownerOf: it looks for members that name an owner and count as listed
    // but weren't met in the lists.
    if (!ownerOf) return fault;
    recordstore::forEach<Member>([&](Ref<Member> member) {
        if (fault.empty() && list.contains(member) && met[member] == 0 && ownerOf(member)) fault = nameOf(member);
    });
    return fault;
}

// Members are asked for by what they name: the one behind the first that names it would come again and again.
template <class Head, class Member, class Named>
std::string repetitionIn(const List<Head, Member>& list, Ref<Named> Member::*named) {
    // Holds the number of the owner that last named a record. If owner 7 names A, B and A, the
    // second A finds 7 and is a fault. Owner 9 naming A later also finds 7, which isn't its own
    // number, and writes 9. This works because one owner's list is finished before the next
    // begins.
    Notes<Named, recordstore::Number> namedBy;
    std::string fault;
    recordstore::forEach<Head>([&](Ref<Head> owner) {
        for (Ref<Member> member : list.of(owner)) {
            if (!fault.empty()) return;
            if (!((*member).*named)) continue;
            recordstore::Number& by = namedBy[(*member).*named];
            if (by == owner.number) fault = nameOf(member);
            by = owner.number;
        }
    });
    return fault;
}

// Who goes from record to record comes to an end. `next(record, to)` calls to(other) for each that follows.
template <class T, class Next>
std::string circleOf(Next next) {
    // A topological sort: count the steps that lead to each record, then take away records with
    // none left. For A to B, B to C and C to B the counts are 0, 2 and 1. A goes, B falls to 1,
    // nothing more is free and two records stay behind. next must name the same records in both
    // passes, or the counts don't come out.
    Notes<T, std::uint32_t> before;  // how many are before a record and were not passed yet
    std::vector<Ref<T>> free;
    recordstore::forEach<T>([&](Ref<T> record) {
        next(record, [&](Ref<T> other) {
            if (other) ++before[other];
        });
    });
    std::size_t left = 0;
    recordstore::forEach<T>([&](Ref<T> record) {
        ++left;
        if (before[record] == 0) free.push_back(record);
    });
    while (!free.empty()) {
        const Ref<T> record = free.back();
        free.pop_back();
        --left;
        next(record, [&](Ref<T> other) {
            if (other && --before[other] == 0) free.push_back(other);
        });
    }
    std::string fault;
    if (left != 0)
        recordstore::forEach<T>([&](Ref<T> record) {
            // What is left lies on a circle or is reached from one, so the record named here
            // needn't be part of the circle itself.
            if (before[record] != 0) fault = nameOf(record);
        });
    return fault;
}
template <class T>
std::string circleOf(Ref<T> T::*next) {
    return circleOf<T>([next](Ref<T> record, auto&& to) { to((*record).*next); });
}

Ref<ParentPart> partOf(Ref<Category> category) {
    return category ? category->part : Ref<ParentPart>();
}

// The part that a category's kind needs, which is its own, and its dimension.
std::string faultOfCategories() {
    std::string fault;
    recordstore::forEach<Category>([&](Ref<Category> category) {
        const Ref<ParentPart> part = category->part;
        const CategoryKind kind = category->kind;
        const bool fits = kind == CategoryKind::Drill  ? isA<DrillPart>(part.number)
                          : kind == CategoryKind::Root ? isA<RootPart>(part.number)
                          : kind == CategoryKind::Leaf ? !part
                          : kind != CategoryKind::None ? bool(part)
                                                       : false;
        // The part must also point back to this category, which finds a part shared by two. Kind
        // None is a fault whatever the part.
        if (!fits || (part && part->category != category) || !category->dimension) fault = nameOf(category);
    });
    return fault;
}

std::string faultOfDiagrams() {
    std::string fault;
    recordstore::forEach<CategoryNode>([&](Ref<CategoryNode> node) {
        const bool fits = node->category && node->diagram && (!node->parent || node->parent->diagram == node->diagram);
        if (!fits) fault = nameOf(node);
    });
    recordstore::forEach<LevelNode>([&](Ref<LevelNode> node) {
        if (!node->level || !node->diagram) fault = nameOf(node);
    });
    return fault;
}

std::string circleOfCategories() {
    return circleOf<Category>([](Ref<Category> category, auto&& to) {
        if (category->part)
            for (Ref<CategoryLink> link : childrenOf.of(category->part)) to(link->child);
    });
}
// The root of a sub-dimension lies on a level, and whether its drill paths are primary ones follows from that level's.
std::string circleOfDrillPaths() {
    // Steps from a drill path whose root lies on a level to the drill paths that hold the levels
    // of the root's parents. A parent without a level is itself the next step.
    return circleOf<Category>([](Ref<Category> category, auto&& to) {
        const Ref<Category> root = category->kind == CategoryKind::Drill ? CategoryParent(category) : Ref<Category>();
        if (!root || !root->level) return;
        for (Ref<CategoryLink> link : parentsOf.of(root)) {
            const Ref<Category> parent = link->parent;
            if (!parent || !parent->level)
                to(parent);
            else
                for (Ref<DrillMembership> place : membershipsOf.of(parent->level)) to(place->drillPath);
        }
    });
}
// Two kinds of step count: from a reference to its target, and from a calculation to the items in
// its expression. A calculation that uses itself by way of a reference is found too.
std::string circleOfCalculations() {
    return circleOf<Item>([](Ref<Item> item, auto&& to) {
        if (const auto reference = as<ItemReference>(item)) to(reference->target);
        const auto calculation = as<Calculation>(item);
        if (calculation && calculation->expression)
            for (Ref<ExpressionToken> token : tokensOf.of(calculation->expression)) to(token->item);
    });
}

// Lists given without ownerOf get just the first pass of faultOf. As the checks run side by side,
// none can count on another having passed. Their order decides which fault is reported.
const std::function<std::string()> Checks[] = {
    faultOfCategories,
    [] { return faultOf(categoriesOf, [](Ref<Category> c) { return c->level; }); },
    [] { return faultOf(parentsOf, [](Ref<CategoryLink> l) { return l->child; }); },
    [] { return faultOf(childrenOf, [](Ref<CategoryLink> l) { return partOf(l->parent); }); },
    [] { return faultOf(rootsOf); },
    [] { return faultOf(drillPathsOf); },
    [] { return faultOf(membershipsOf); },
    [] { return faultOf(viewsOf, [](Ref<View> v) { return v->dimension; }); },
    [] { return faultOf(relativeTimesOf); },
    [] { return faultOf(definitionsOf, [](Ref<CalculationDefinition> d) { return d->dimension; }); },
    [] { return faultOf(setsOf); },
    [] { return faultOf(membersOf); },
    [] { return faultOf(referencesOf); },
    [] { return faultOf(tokensOf); },
    [] { return faultOf(modelDimensions); },
    [] { return faultOf(modelLevels); },
    [] { return faultOf(modelMeasures); },
    [] { return faultOf(modelUserClasses); },
    [] { return faultOf(modelCubes); },
    [] { return faultOf(modelSources); },
    [] { return faultOf(modelFolders); },
    [] { return faultOf(modelSignOns); },
    [] { return faultOf(modelSubsets); },
    [] { return faultOf(modelCurrencyTables); },
    [] { return faultOf(modelCurrencies); },
    [] { return faultOf(subClassesOf, [](Ref<UserClass> c) { return c->parent; }); },
    [] { return faultOf(cubesOf, [](Ref<Cube> c) { return c->group; }); },
    [] { return faultOf(columnsOf, [](Ref<Column> c) { return c->query; }); },
    [] { return faultOf(filtersOf, [](Ref<Filter> f) { return f->query; }); },
    [] { return faultOf(packageQueries); },
    [] { return faultOf(folderItems); },
    [] { return faultOf(ratesOf, [](Ref<ConversionRate> r) { return r->currency; }); },
    [] { return faultOf(leafLevelsOf, [](Ref<LeafLevel> l) { return l->measure; }); },
    [] { return faultOf(subsetMeasures, [](Ref<SubsetMeasure> m) { return m->subset; }); },
    [] { return faultOf(subsetDimensions); },
    [] { return faultOf(columnsNamed, [](Ref<Column> c) { return c->boundTo; }); },
    [] { return faultOf(associationsNaming, [](Ref<Association> a) { return a->boundTo; }); },
    [] { return faultOf(associationsOf); },
    [] { return faultOf(allocationsOf); },
    [] { return faultOf(calculationsOf); },
    [] { return faultOf(calculationReferencesOf); },
    faultOfDiagrams,
    [] { return faultOf(childNodes, [](Ref<CategoryNode> n) { return n->parent; }); },
    [] { return faultOf(nodesOfCategory); },
    [] { return faultOf(levelNodesOfDiagram); },
    [] { return faultOf(levelNodesOfLevel, [](Ref<LevelNode> n) { return n->level; }); },
    [] { return faultOf(levelNodesOfCategory, [](Ref<LevelNode> n) { return n->category; }); },
    [] { return circleOf(&CategoryNode::parent); },
    [] { return repetitionIn(membersOf, &CategorySetMember::category); },
    [] { return repetitionIn(membershipsOf, &DrillMembership::drillPath); },
    [] { return repetitionIn(subsetDimensions, &SubsetDimension::dimension); },
    [] { return repetitionIn(subsetMeasures, &SubsetMeasure::measure); },
    [] { return repetitionIn(folderItems, &FolderItem::item); },
    [] { return repetitionIn(parentsOf, &CategoryLink::parent); },
    circleOfCategories,
    circleOfDrillPaths,
    circleOfCalculations,
    [] { return circleOf(&Level::next); },
    [] { return circleOf(&Measure::parent); },
    [] { return circleOf(&UserClass::parent); },
    [] { return circleOf(&SignOn::alias); },
};

}  // namespace

std::string faultOfRecords() {
    std::array<std::string, std::size(Checks)> faults;
    // Each check fills its own place in faults, so they need no lock. With several faults the
    // answer is the earliest in the table, whichever check ends first.
    platform::WorkPool::shared().run(std::size(Checks), [&](std::size_t i, unsigned) { faults[i] = Checks[i](); });
    for (const std::string& fault : faults)
        if (!fault.empty()) return fault;
    return {};
}

}  // namespace engine
