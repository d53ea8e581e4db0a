// The order of children by their order values. It is kept by one stable sort when an operation ends.
#include <algorithm>
#include <charconv>

#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/diagram.h"
#include "builder/engine/dimension/treeedit.h"

namespace engine {
namespace {

constexpr int SortRank = 10;  // among the work at the end of an operation

// How the order values of a child's level compare.
struct Comparison {
    // The defaults mean ascending text, which also holds for a child whose level is not on the
    // path. ParentSortKids uses the equality to decide which levels can be sorted together.
    bool numbers = false, descending = false;
    friend bool operator==(Comparison, Comparison) = default;
};
Comparison comparisonOf(Ref<Category> child, Ref<Category> drillPath) {
    const Ref<DrillMembership> place = membershipOf(child->level, drillPath);
    if (!place) return {};
    // Storage types 2 to 4 compare as numbers and all others as text. wantedOrder draws the same
    // line, so the two must change together.
    return {place->storage >= 2 && place->storage <= 4,
            LevelSortFlag(child->level, drillPath) == SortDirection::Descending};
}

// Whole numbers of 64 bits and all others keep their full precision.
long double numberIn(std::string_view text) {
    std::int64_t whole = 0;
    const char* end = text.data() + text.size();
    // Only a text that is a whole number to its last character ends here. "12.5" stops at the
    // point and is read again below, as is a number too large for 64 bits.
    if (const auto read = std::from_chars(text.data(), end, whole); read.ptr == end && read.ec == std::errc())
        return static_cast<long double>(whole);
    // A text that does not start with a number leaves this at 0, so such children sort together
    // with a real zero.
    double number = 0;
    std::from_chars(text.data(), end, number);
    return number;
}

// The text is only a view of the link's order value, so that value must not change while these
// objects are in use.
struct OrderValue {
    long double number = 0;
    std::string_view text;
    Ref<CategoryLink> link;
};
OrderValue orderValue(Ref<CategoryLink> link, Comparison comparison) {
    const std::string_view text = link->order.view();
    // The number is read once for each link, which spares the sort from reading it at every
    // comparison.
    return {comparison.numbers ? numberIn(text) : 0, text, link};
}

struct Before {
    Comparison comparison;
    bool operator()(const OrderValue& a, const OrderValue& b) const {
        // Descending order swaps the two sides instead of negating the result. Equal values thus
        // stay equal: 3 and 3 give false both ways, as the sort demands, and keep their places.
        const OrderValue &first = comparison.descending ? b : a, &second = comparison.descending ? a : b;
        return comparison.numbers ? first.number < second.number : first.text < second.text;
    }
};

}  // namespace

Ref<Category> drillPathBelow(Ref<Category> parent) {
    return parent->kind == CategoryKind::Drill ? parent : LevelDrill(parent->level);
}

void refreshOrder(Ref<CategoryLink> link) {
    const Ref<Category> child = link->child;
    if (!child->level) return;
    const Ref<DrillMembership> place = membershipOf(child->level, drillPathBelow(link->parent));
    // Values from a column cannot be worked out from the category, so they stay as they are.
    if (!place || place->orderFrom == OrderFrom::Column) return;
    Tag order;
    // With no order, or for a category that stands for no period, the empty value remains and
    // clears an older one. A missing label is replaced by the source value. Sorting is left to the
    // caller.
    if (place->orderFrom != OrderFrom::Nothing && !isNoPeriod(child))
        order = place->orderFrom == OrderFrom::Label && child->label ? child->label : child->sourceValue;
    if (link->order != order) setTag(edit(link).order, order);
}

// Looks only at the two neighbours, which is enough when the others were in order before. A sort
// is put off to the end of the operation only if one neighbour is on the wrong side.
void keepSorted(Ref<CategoryLink> link) {
    const Ref<Category> parent = link->parent;
    const Ref<Category> drillPath = CategoryPrimary(parent) ? drillPathBelow(parent) : Ref<Category>();
    if (!drillPath || !link->child->level) return;
    const Comparison comparison = comparisonOf(link->child, drillPath);
    const auto inOrder = [&](Ref<CategoryLink> a, Ref<CategoryLink> b) {
        // A missing neighbour, equal values or another level never call for a sort. Otherwise b
        // must not come before a: ascending, 5 then 7 is in order and 7 then 5 is not.
        return !a || !b || a->order == b->order || a->child->level != b->child->level ||
               !Before{comparison}(orderValue(b, comparison), orderValue(a, comparison));
    };
    const Ref<ParentPart> part = parent->part;
    if (inOrder(childrenOf.previous(part, link), link) && inOrder(link, childrenOf.next(part, link))) return;
    ChangeScope::later(SortRank, "sort children", parent->id, [parent] {
        // The parent may be gone by the time this runs, so its number is tested again first.
        if (isA<Category>(parent.number)) ParentSortKids(parent);
        return MessageId::None;
    });
}

void ParentSortKids(Ref<Category> parent) {
    if (!parent || !parent->part || !CategoryPrimary(parent)) return;
    const Ref<Category> drillPath = drillPathBelow(parent);
    if (!drillPath) return;
    std::vector<Ref<CategoryLink>> order;
    order.reserve(parent->part->childCount);
    std::vector<OrderValue> values;
    std::vector<std::size_t> places;
    Ref<Level> level;  // whose order counts; children that compare in another way keep their places
    Comparison comparison;
    for (Ref<CategoryLink> link : childrenOf.of(parent->part)) {
        const Ref<Level> its = link->child->level;
        // The first child whose level lies on this path settles the level and the comparison for
        // all the others.
        if (its && !level && LevelOnDrill(its, drillPath)) {
            level = its;
            comparison = comparisonOf(link->child, drillPath);
        }
        if (its && level &&
            (its == level || (LevelOnDrill(its, drillPath) && comparisonOf(link->child, drillPath) == comparison))) {
            values.push_back(orderValue(link, comparison));
            // Remembers the position the link is about to get. With a special child at 0 and
            // regular ones at 1 and 2, places holds 1 and 2, and only those two are filled again
            // after the sort.
            places.push_back(order.size());
        }
        order.push_back(link);
    }
    const Before before{comparison};
    // When nothing is out of order the children are not arranged anew and no update is noted.
    if (std::is_sorted(values.begin(), values.end(), before)) return;
    std::stable_sort(values.begin(), values.end(), before);
    for (std::size_t i = 0; i < values.size(); ++i) order[places[i]] = values[i].link;
    childrenOf.arrange(parent->part, order);
    DiagramObserver::childrenSorted(parent);
    ObjectNoteUpdate(parent, UpdateAction::ChildrenSorted);
}

std::string CategoryGetOrderValue(Ref<Category> category, Ref<Category> drillPath) {
    if (!category) return {};
    // Without a path the first parent's link answers; a category with no link gives an empty text.
    const Ref<CategoryLink> link = drillPath ? linkOn(category, drillPath) : parentsOf.first(category);
    return link ? link->order.str() : std::string();
}

void CategorySetOrderValue(Ref<Category> category, Ref<Category> drillPath, std::string_view value) {
    if (!category) return;
    const std::string order = NormalizeName(value);
    ChangeScope scope;
    for (Ref<CategoryLink> link : parentsOf.of(category)) {
        // With a path, only the link lying on it gets the value; without one, every parent link
        // does.
        if (drillPath && linkOn(category, drillPath) != link) continue;
        if (link->order.view() == order) continue;
        setTag(edit(link).order, order);
        noteChanged(category);
        keepSorted(link);
    }
    scope.finish();
}

// ---- The order of a level

SortDirection LevelSortFlag(Ref<Level> level, Ref<Category> drillPath) {
    const Ref<DrillMembership> place = membershipOf(level, drillPath);
    // A stored direction counts only while the level is ordered by values; otherwise the answer is
    // None whatever the membership holds.
    return place && place->orderFrom >= OrderFrom::SourceValue ? place->direction : SortDirection::None;
}

std::uint8_t LevelStoreType(Ref<Level> level, Ref<Category> drillPath) {
    // Lies outside the range 2 to 4 that compares as numbers, so a level without an order is
    // treated as text.
    constexpr std::uint8_t AsText = 5;
    const Ref<DrillMembership> place = membershipOf(level, drillPath);
    return place && place->orderFrom >= OrderFrom::SourceValue ? place->storage : AsText;
}

namespace {

void sortParents(Ref<Level> level, Ref<Category> drillPath) {
    Ref<Category> last;
    // Categories of one parent often follow each other, so remembering the last parent avoids
    // asking again for the same sort. The work is registered just as in keepSorted.
    for (Ref<Category> category : categoriesOf.of(level))
        if (const Ref<CategoryLink> link = linkOn(category, drillPath); link && link->parent != last) {
            last = link->parent;
            ChangeScope::later(SortRank, "sort children", last->id, [last] {
                if (isA<Category>(last.number)) ParentSortKids(last);
                return MessageId::None;
            });
        }
}

void refreshOrders(Ref<Level> level, Ref<Category> drillPath) {
    for (Ref<Category> category : categoriesOf.of(level))
        if (const Ref<CategoryLink> link = linkOn(category, drillPath)) refreshOrder(link);
    // The sorts run at the end of the operation, when every value on this path has been renewed.
    sortParents(level, drillPath);
}

// What the order-by association of this drill path, or else the model's default, says.
OrderFrom wantedOrder(Ref<Level> level, Ref<DrillMembership> place) {
    const Ref<Association> source = LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::Source);
    for (Ref<Association> order;
         (order = LevelNextAssociation(level, order, AssociationType::None, AssociationRole::OrderBy));) {
        // An association that belongs to another path says nothing about this one, so the search
        // goes on.
        if (AssociationCorrectOrderByContext(order, AssociationContext(order)) != Ref<Object>(place->drillPath))
            continue;
        // If the order-by column is the source column itself, the order can be taken from the
        // categories' source values.
        return source && order->reference == source->reference ? OrderFrom::SourceValue : OrderFrom::Column;
    }
    // The default by label applies only outside time dimensions and only where values compare as
    // text.
    const bool asTexts = place->storage < 2 || place->storage > 4;
    return ApplicationGetOrderByDefault() && !level->dimension->time && asTexts ? OrderFrom::Label : OrderFrom::Nothing;
}

}  // namespace

// Paths can share places, whose values the order of each of them decides: all orders are known before values change.
void refreshOrdering(Ref<Level> level) {
    std::vector<Ref<Category>> changed;
    for (Ref<DrillMembership> place : membershipsOf.of(level)) {
        const OrderFrom wanted = wantedOrder(level, place);
        if (place->orderFrom == wanted) continue;
        edit(place).orderFrom = wanted;
        changed.push_back(place->drillPath);
    }
    for (const Ref<Category> drillPath : changed) refreshOrders(level, drillPath);
}

Outcome LevelSetSortFlag(Ref<Level> level, Ref<Category> drillPath, SortDirection direction) {
    const Ref<DrillMembership> place = membershipOf(level, drillPath);
    if (!place || place->direction == direction) return MessageId::None;
    // The question comes before the change scope opens, so a refusal leaves everything as it was.
    // It is asked only for descending order in a time dimension.
    if (direction == SortDirection::Descending && DimensionTime(level->dimension) &&
        Message_PutMessage(MessageId::SortDatesDescending, level, Answer::Yes) != Answer::Yes)
        return fail(MessageId::SilentCancel);
    ChangeScope scope;
    edit(place).direction = direction;
    noteChanged(level);
    // The direction does not alter the order values, so sorting is enough and nothing is
    // refreshed.
    sortParents(level, drillPath);
    return scope.finish();
}

void LevelSetStoreType(Ref<Level> level, Ref<Category> drillPath, std::uint8_t type) {
    const Ref<DrillMembership> place = membershipOf(level, drillPath);
    if (!place || place->storage == type) return;
    ChangeScope scope;
    edit(place).storage = type;
    // wantedOrder reads the storage type, so the new one must be set first. Where the label
    // default applies, going from 5 to 3 changes the order from Label to Nothing.
    edit(place).orderFrom = wantedOrder(level, place);
    noteChanged(level);
    refreshOrders(level, drillPath);
    scope.finish();
}

void LevelSetDefaultOrdering() {
    ChangeScope scope;
    for (Ref<Level> level : modelLevels.of(session().application)) {
        if (level->dimension->time) continue;
        refreshOrdering(level);
        // The mark is set if the default is on or the level has any order-by association, and it
        // is written only when it differs from the present one.
        const bool ordered = ApplicationGetOrderByDefault() ||
                             LevelNextAssociation(level, {}, AssociationType::None, AssociationRole::OrderBy);
        if (level->orderingPending != ordered) edit(level).orderingPending = ordered;
    }
    scope.finish();
}

}  // namespace engine
