// What the members of an axis are called, what they have of their own, and what can be done with them.
#include <algorithm>

#include "client/grid/axis.h"
#include "client/grid/gridstate.h"
#include "client/grid/totals.h"
#include "client/support/texts/texts.h"

namespace grid {

namespace {

// The way from the top of the dimension: "/Products/Stationery/Notebooks".
std::string pathOf(cube::Category category) {
    std::string path;
    // Follows the first parent only, so a category with several parents still gets one path. Each
    // name goes in front of what is there: "/Notebooks" becomes "/Stationery/Notebooks". The climb
    // ends at a category that tests false.
    for (; category; category = category.parents().front()) path.insert(0, "/" + category.text(cube::Text::LongName));
    return path;
}

}  // namespace

// The home must have been found: group and node are looked up here without a check. The reference
// leads into the members of the shared state.
const Member& Axis::own(const Home& home) const {
    return state_.members[group(home).tree->member(home.node)];
}
const Member& Axis::own(MemberId member) const {
    return state_.members[member];
}

// Gives 0 both for a member that has no home on this axis and for one whose home has no category.
// kind() and expression() treat the two alike.
QmdsId Axis::category(MemberId member) const {
    const Home found = home(member);
    return found ? category(found) : 0;
}

MemberKind Axis::kind(MemberId member) const {
    // The test for 0 keeps member 0 from passing for "Other" while otherMember_ is itself 0.
    if (member != 0 && member == otherMember_) return MemberKind::Other;
    const Member& own = this->own(member);
    // The order of the tests decides: a member with a rank is a Rank even if it has an expression
    // too, and one with an expression is never a Placeholder, whatever its set.
    if (own.rank) return MemberKind::Rank;
    if (own.expression != 0) return facts(member).isForecast() ? MemberKind::Forecast : MemberKind::Calculated;
    return own.set != 0 && category(member) == 0 ? MemberKind::Placeholder : MemberKind::Plain;
}

ExpressionFacts Axis::facts(MemberId member) const {
    const PoolNumber expression = own(member).expression;
    return expression == 0 ? plainFacts : state_.calculations->facts(expression);
}

// An expression of the member's own goes before its category, which is turned into its number in
// the pool. 0 means that it has neither.
PoolNumber Axis::expression(MemberId member) const {
    const PoolNumber made = own(member).expression;
    if (made != 0) return made;
    const QmdsId category = this->category(member);
    return category == 0 ? 0 : state_.pool.number(category);
}

// ---- Labels

std::string Axis::label(MemberId member, LabelKind kind) const {
    if (member != 0 && member == otherMember_) return std::string(support::text(support::TextId::GatheredOther));
    const Member& own = this->own(member);
    // Own gives the member's label even when it is empty; Shown goes on to the name or the
    // category then. Path passes over the label altogether.
    if (kind == LabelKind::Own || (kind == LabelKind::Shown && !own.label.empty())) return own.label;
    const cube::Category category(state_.cube, this->category(member));
    if (!category || own.expression != 0) return own.name;
    return kind == LabelKind::Path ? pathOf(category) : category.label();
}

// Runs from the outermost heading in to level 0 and skips joined levels, so "North" over
// "Notebooks" gives "North.Notebooks".
std::string Axis::fullLabel(Position position, LabelKind kind) const {
    std::string full;
    for (int level = outermost(position); level >= 0; --level) {
        if (joined(position, level)) continue;
        if (!full.empty()) full += '.';
        full += label(at(position, level), kind);
    }
    return full;
}

// Works in two passes, so that the cube is read once for the whole stretch and not once for each
// position. Joined positions keep an empty text, which holds the result in step with the
// positions.
std::vector<std::string> Axis::labels(Span positions, int level) const {
    std::vector<std::string> labels(static_cast<std::size_t>(std::max(positions.count(), 0)));
    std::vector<QmdsId> asked;
    std::vector<std::size_t> places;
    for (std::size_t i = 0; i < labels.size(); ++i) {
        const Position position = positions.first + static_cast<Position>(i);
        if (joined(position, level)) continue;
        const Home found = home(position, level);
        if (!found) {
            labels[i] = label(at(position, level));
            continue;
        }
        const Member& own = this->own(found);
        labels[i] = own.label.empty() ? own.name : own.label;
        // Only a member with neither label nor name, but with a category, has to wait for the
        // cube. asked and places grow together: entry n of one belongs to entry n of the other.
        if (!labels[i].empty() || category(found) == 0) continue;
        asked.push_back(category(found));
        places.push_back(i);
    }
    if (asked.empty()) return labels;
    const cube::TextBlock texts = state_.cube.read(asked, {.texts = {cube::Text::Label}}).texts.front();
    for (std::size_t i = 0; i < places.size(); ++i) labels[places[i]] = texts[i];
    return labels;
}

// ---- Summaries, looks and sizes

// A member that repeats what stands over it, or an Explorer group's owner among its children.
bool Axis::isSummary(const Home& home) const {
    const Group& group = this->group(home);
    const QmdsId category = group.tree->category(home.node);
    const MemberTree::Node above = group.tree->parent(home.node);
    if (own(home).summary) return true;
    if (category == 0) return false;
    // Under another node only the category directly above counts. The owner is compared for top
    // nodes alone, and an owner of 0 can't match, as the category isn't 0 here.
    if (above != MemberTree::NoNode) return group.tree->category(above) == category;
    if (group.owner != category) return false;
    // An owner without children sums up nothing, whatever was worked out beside it.
    MemberTree::Node first = 0;
    while (group.tree->category(first) == 0) ++first;
    // The search ends at this node at the latest, since its category isn't 0. With owner 7 and the
    // categories 0, 12, 7 it stops at node 1, so node 2 is a summary; with 0, 7 it stops at the
    // owner itself, which is none.
    return first != home.node;
}

bool Axis::isSummary(MemberId member) const {
    const Home found = home(member);
    return found && isSummary(found);
}

// Starts with the member itself, so a summary counts as under one. The climb stays within the
// member's own group and doesn't see the headings of outer groups.
bool Axis::underSummary(MemberId member) const {
    for (Home each = home(member); each && each.node != MemberTree::NoNode;
         each.node = group(each).tree->parent(each.node))
        if (isSummary(each)) return true;
    return false;
}

int Axis::outlineDepth(MemberId member) const {
    const Home found = home(member);
    return found ? group(found).tree->depthOf(found.node) - 1 : 0;
}

FormatId Axis::formatAt(Position position) const {
    if (isOther(position, List::Current)) return content_.other.format;
    // Goes from the innermost level outwards and takes the first format, so that of an inner
    // member wins over that of a heading above it.
    for (int level = 0; level < levels(position); ++level)
        if (const FormatId format = own(home(position, level)).format; format != NoFormat) return format;
    return NoFormat;
}

int Axis::extent(MemberId member) const {
    if (kind(member) == MemberKind::Other) return content_.other.extent;
    const Member& own = this->own(member);
    // Every axis but the columns uses the row extent, the layers included.
    return id_ == AxisId::Columns ? own.columnExtent : own.rowExtent;
}

int Axis::levelExtent(Position position, int level) const {
    const Home found = home(position, level);
    // A group lists its levels from its own innermost one, not from level 0 of the axis. If its
    // innermost level is 2, level 3 is entry 1.
    return found ? group(found).levels[level - innermostLevel(found.block, found.group)].extent : NoExtent;
}

namespace {

// The positions of a stretch at which a member stands that has a size, format or blanks of its own. Few members have,
// so they are looked for, and not the positions.
std::vector<Position> positionsWithOwn(const Axis& axis, Span positions) {
    std::vector<Position> found;
    // Stretches are in actual positions, the span asked for in shown ones. So both ends are
    // converted here, and add() converts back and drops what isn't shown within the span.
    const Position first = axis.toActual(positions.first), last = axis.toActual(positions.last);
    const auto add = [&](Position actual) {
        if (const Position shown = axis.toShown(actual); positions.has(shown)) found.push_back(shown);
    };
    axis.forEachMember([&](const Axis::Home& home) {
        const Member& own = axis.own(home);
        const bool isEverywhere = own.format != NoFormat || own.rowExtent != NoExtent || own.columnExtent != NoExtent;
        if (!isEverywhere && own.blanks.empty()) return;
        axis.forEachStretch(home, first, [&](Span stretch) {
            if (stretch.first > last) return false;
            // Suppose a stretch of 3 to 9 and a wanted part of 5 to 7. A format or size gives 5, 6
            // and 7; blanks alone start at 9, past the end, and give nothing.
            const Position end = std::min(stretch.last, last);
            // Blanks stand behind all that a heading stands over.
            for (Position each = isEverywhere ? std::max(stretch.first, first) : stretch.last; each <= end; ++each)
                add(each);
            return true;
        });
    });
    return found;
}

}  // namespace

std::vector<SpecialPosition> Axis::special(Span positions) const {
    const auto endsWithBlanks = [this](Position position) {  // of an outer heading
        for (int level = std::min(ends(position), outermost(position)); level > 0; --level)
            if (const Home outer = home(position, level); outer && !own(outer).blanks.empty()) return true;
        return false;
    };
    std::vector<Position> found = positionsWithOwn(*this, positions);
    if (positions.has(other_)) found.push_back(other_);
    // A position turns up once for each member with something of its own that stands there, in the
    // order of the members. Sorting brings the repeats together, which unique needs.
    std::ranges::sort(found);
    const auto [behind, end] = std::ranges::unique(found);
    found.erase(behind, end);
    std::vector<SpecialPosition> special;
    for (const Position position : found) {
        const MemberId member = at(position, 0);
        // The blanks are pointed to, not copied, so the result must not outlive the members of the
        // state.
        const SpecialPosition each{position, extent(member), formatAt(position), &own(member).blanks};
        // Not every candidate stays. One may have been found through an outer heading's size or
        // through the extent for the other direction, and neither shows in extent(), which asks
        // the innermost member and this axis only.
        if (each.extent != NoExtent || each.format != NoFormat || !each.blanks->empty() ||
            (state_.mode == Mode::Reporter && endsWithBlanks(position)))
            special.push_back(each);
    }
    return special;
}

// ---- What can be done

bool Axis::canRank(MemberId member) const {
    const MemberKind kind = this->kind(member);
    if (kind == MemberKind::Other || kind == MemberKind::Rank || kind == MemberKind::Placeholder) return false;
    const Home found = home(member);
    if (!found || !facts(member).canBeRanked()) return false;
    const MemberTree& tree = *group(found).tree;
    if (ownLeaf(tree, found.node) == MemberTree::NoNode) return false;
    const MemberTree::Node above = tree.parent(found.node);
    // The question is put to the node above, so the member may be a summary itself; only standing
    // beneath one rules it out.
    if (above != MemberTree::NoNode && underSummary(this->member({found.block, found.group, above}))) return false;
    // Being hidden by a ranking is no obstacle to ranking; any other reason is.
    return !(hiddenFor(member) - HideReason::Ranked);
}

// Every leaf at the position has to qualify, not just the innermost. One without a category must
// be plainly calculated, which excludes forecasts, ranks and placeholders, and neither a leaf nor
// a node above it in its group may be a summary.
bool Axis::canHaveOrdinal(Position actual) const {
    std::vector<Home> leaves;
    leavesAt(actual, List::Actual, leaves);
    for (const Home& leaf : leaves) {
        if (category(leaf) == 0) {
            const MemberKind kind = this->kind(member(leaf));
            if (kind != MemberKind::Calculated) return false;
        }
        for (Home each = leaf; each.node != MemberTree::NoNode; each.node = group(each).tree->parent(each.node))
            if (isSummary(each)) return false;
    }
    return !leaves.empty();
}

bool Axis::isRank(Position actual) const {
    std::vector<Home> leaves;
    leavesAt(actual, List::Actual, leaves);
    return std::ranges::any_of(leaves, [this](const Home& leaf) { return own(leaf).rank != nullptr; });
}

bool Axis::canSortBy(MemberId member) const {
    return canRank(member);
}

HideReasons Axis::hiddenAt(Position actual) const {
    HideReasons reasons;
    if (actual < 0 || actual >= total()) return reasons;
    // The marks are indexed by actual position, so the range has to be checked before this.
    if (marks_) reasons = (*marks_)[static_cast<std::size_t>(actual)];
    for (int level = 0; level < levels(actual, List::Actual); ++level)
        if (own(home(actual, level, List::Actual)).hidden) reasons |= HideReason::User;
    return reasons;
}

// For values a member is hidden when all its positions are.
HideReasons Axis::hiddenFor(MemberId member) const {
    HideReasons reasons = own(member).hidden ? HideReason::User : HideReasons();
    const Home found = home(member);
    if (!found || !marks_) return reasons;
    // Starts with every reason set and keeps those that all positions share: marks of {A, B}, {A}
    // and {A, C} leave A. Once nothing is left, both loops stop.
    HideReasons everywhere = HideReasons::ofWord(~0u);
    forEachStretch(found, 0, [&](Span stretch) {
        for (Position position = stretch.first; position <= stretch.last && everywhere; ++position)
            everywhere = everywhere & (*marks_)[static_cast<std::size_t>(position)];
        return static_cast<bool>(everywhere);
    });
    return reasons | everywhere;
}

bool Axis::hasHidden() const {
    // Notes the new version before the answer is worked out. Nothing below may therefore ask
    // hasHidden() again, as it would get the old answer.
    if (std::exchange(hasHiddenOf_, version_) == version_) return hasHidden_;
    const auto isHidden = [this](MemberId member) { return member != 0 && own(member).hidden; };
    const auto hides = [&](const Group& group) {
        for (MemberTree::Node node = 0; node < group.tree->size(); ++node)
            if (isHidden(group.tree->member(node))) return true;
        // Members that the group remembers count too, even if they aren't in its tree.
        return group.remembered && std::ranges::any_of(*group.remembered, isHidden, &Remembered::member);
    };
    hasHidden_ = (gathered_ && content_.other.hidden) || std::ranges::any_of(content_.blocks, [&](const Block& block) {
                     return std::ranges::any_of(block, hides);
                 });
    return hasHidden_;
}

// Reporter groups may mix them.
const std::set<QmdsId>& Axis::dimensions() const {
    if (dimensionsOf_ == version_) return dimensions_;
    dimensions_.clear();
    for (const Block& block : content_.blocks)
        for (const Group& group : block) {
            // A group with an owner names its dimension itself, which saves reading its categories
            // from the cube.
            if (group.owner != 0) {
                dimensions_.insert(group.dimension);
                continue;
            }
            for (const QmdsCategory& record : state_.cube.read(group.tree->categories(), {.records = true}).records)
                if (record.dimension != 0) dimensions_.insert(record.dimension);
        }
    // Set last, when the set is complete. The reference handed out shows the new content once the
    // axis has changed and dimensions() is asked again.
    dimensionsOf_ = version_;
    return dimensions_;
}

bool Axis::holdsTime() const {
    return std::ranges::any_of(state_.cube.dimensions(), [this](const cube::Dimension& each) {
        return each.isTime() && dimensions().contains(each.id());
    });
}
bool Axis::holdsMeasures() const {
    return dimensions().contains(state_.cube.measureDimension().id());
}

bool Axis::endsInSummary() const {
    const Position last = count(List::Actual) - 1;
    const Home found = home(last, outermost(last, List::Actual), List::Actual);
    return found && isSummary(found);
}

std::vector<QmdsId> Axis::gatheredCategories() const {
    std::vector<QmdsId> categories;
    if (!gathered_) return categories;
    const MemberTree& tree = *content_.blocks[0][0].tree;
    categories.reserve(gathered_->count());
    // Bit n stands for leaf n of the first group in the first block: bits 0, 1, 1 give the
    // categories of leaves 1 and 2.
    for (Position position = 0; position < static_cast<Position>(gathered_->size()); ++position)
        if ((*gathered_)[static_cast<std::size_t>(position)]) categories.push_back(tree.category(tree.leaf(position)));
    return categories;
}

}  // namespace grid
