/*
 * Answers what the value objects of a cube are asked, by handing their id to the cube, its state
 * or its connection. An empty object has id 0 and a null cube pointer, so a method either checks
 * the id before it touches the cube or builds on one that does. Lists of categories come back as
 * shared, unchanging Categories.
 */
#include "client/cube/entities.h"

#include <algorithm>

#include "client/cube/state.h"

namespace cube {

std::string Object::text(Text kind) const {
    return id_ == 0 ? std::string() : std::string(cube_->state_->text(id_, kind));
}

// ---- Categories

QmdsCategory Category::record() const {
    // Zeros for an empty category let the tests of flags and links below answer false without a
    // check of their own.
    return id_ == 0 ? QmdsCategory{} : cube_->state_->cache.record(id_);
}

Dimension Category::dimension() const {
    return id_ == 0 ? Dimension() : Dimension(*cube_, record().dimension);
}

// Works for an empty category too: its record has no related one, its parent list is empty, and it
// returns itself.
Category Category::anchor() const {
    if (const QmdsId related = record().related; related != 0) return {*cube_, related};
    const Category parent = parents().front();
    return parent ? parent : *this;
}

Level Category::level() const {
    // A record with level 0 gives an empty Level, because Object drops the cube when the id is 0.
    return id_ == 0 ? Level() : Level(*cube_, record().level);
}

Categories Category::children(Link link) const {
    return id_ == 0 ? Categories() : cube_->children(id_, link);
}

Categories Category::parents(Link link) const {
    return id_ == 0 ? Categories() : cube_->parents(id_, link);
}

namespace {

// Keeps the order of both lists and leaves out of the second what the first has: 7, 3 and 3, 9
// give 7, 3, 9. The search needs a sorted copy, as sorting ids itself would lose that order. If
// one list is empty, the other is returned and its ids stay shared.
Categories joined(const Categories& first, const Categories& second) {
    if (second.empty()) return first;
    if (first.empty()) return second;
    std::vector<QmdsId> ids(first.ids().begin(), first.ids().end());
    std::vector<QmdsId> known = ids;
    std::ranges::sort(known);
    std::ranges::copy_if(second.ids(), std::back_inserter(ids),
                         [&](QmdsId id) { return !std::ranges::binary_search(known, id); });
    return {first.front().cube(), std::move(ids)};
}

}  // namespace

Categories Category::allChildren() const {
    return joined(children(Link::Main), children(Link::Alternate));
}

Categories Category::allParents() const {
    return joined(parents(Link::Main), parents(Link::Alternate));
}

// The record alone answers this, so the list of children needn't be fetched.
bool Category::hasChildren(Link link) const {
    const QmdsCategory own = record();
    return (link == Link::Main ? own.children : own.alternateChildren) != 0;
}

bool Category::hasParents(Link link) const {
    const QmdsCategory own = record();
    return (link == Link::Main ? own.parents : own.alternateParents) != 0;
}

bool Category::isRoot() const {
    const QmdsCategory own = record();
    // The id is checked so that the zeros of an empty or unknown category don't pass for a root.
    return own.id != 0 && own.isRoot();
}

bool Category::isSpecial() const {
    const QmdsCategory own = record();
    // A category with neither kind of parent isn't special, which keeps roots out.
    return own.parents == 0 && own.alternateParents != 0;
}

Categories::Categories(const Cube& cube, std::vector<QmdsId> ids) : cube_(&cube) {
    // An empty list leaves ids_ null, which ids() turns into an empty span.
    if (!ids.empty()) ids_ = std::make_shared<const std::vector<QmdsId>>(std::move(ids));
}

bool Categories::contains(const Category& category) const {
    return std::ranges::find(ids(), category.id()) != ids().end();
}

// ---- Dimensions, levels, measures: their records were read when the cube was opened

Category Dimension::root() const {
    return id_ == 0 ? Category() : cube_->category(cube_->state_->record(*this).rootCategory);
}

Category Dimension::defaultCategory() const {
    if (id_ == 0) return {};
    QmdsCategory record{};
    const bool has = cube_->state_->connection.ask(qmdsGetDefaultCategory, id_, &record);
    // Falls back to the root both when the question has no answer and when the answer has id 0.
    return has && record.id != 0 ? cube_->category(record.id) : root();
}

bool Dimension::isTime() const {
    return id_ != 0 && (cube_->state_->record(*this).flags & qmds::FlagTimeDimension) != 0;
}

bool Dimension::isMeasures() const {
    return id_ != 0 && (cube_->state_->record(*this).flags & qmds::FlagMeasure) != 0;
}

Text Dimension::shownNames() const {
    return id_ != 0 && cube_->state_->showsShortNames(id_) ? Text::ShortName : Text::LongName;
}

Dimension Level::dimension() const {
    return id_ == 0 ? Dimension() : Dimension(*cube_, cube_->state_->record(*this).dimension);
}

bool Level::isUnique() const {
    return id_ != 0 && (cube_->state_->record(*this).flags & qmds::FlagUnique) != 0;
}

QmdsMeasure Measure::record() const {
    return id_ == 0 ? QmdsMeasure{} : cube_->state_->record(*this);
}

Category Measure::category() const {
    // A measure and its category have the same id, so no lookup is needed.
    return id_ == 0 ? Category() : Category(*cube_, id_);
}

bool Measure::isCalculated() const {
    return (record().flags & qmds::FlagCalculated) != 0;
}

bool Measure::canBeConverted() const {
    constexpr std::uint32_t notMoney = qmds::FlagUnique;  // the bit has this meaning for measures
    // The id must be checked here: the zeros of an empty measure lack the bit and would otherwise
    // count as convertible.
    return id_ != 0 && (record().flags & notMoney) == 0;
}

}  // namespace cube
