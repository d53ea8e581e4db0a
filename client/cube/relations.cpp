// How categories lie in the tree of their dimension.
#include <algorithm>
#include <unordered_set>

#include "client/cube/state.h"
#include "platform/text/text.h"

namespace cube {

Relation Cube::relation(QmdsId first, QmdsId second) const {
    std::uint16_t relation = 0;
    state_->connection.call(qmdsRelationOf, first, second, &relation);
    return Relation(relation);
}

// Asks with room for 32 ids. A longer path, say of 40, reports its count, and a second query with
// room for 40 fetches it whole. A failed query gives an empty path.
std::vector<QmdsId> Cube::path(QmdsId category, QmdsId target) const {
    constexpr std::uint32_t usual = 32;
    std::vector<QmdsId> ids(usual);
    std::uint32_t count = usual;
    const auto ask = [&] {
        // The size is read at each call, so the second query sees the enlarged buffer.
        return state_->connection.ask(qmdsGetAncestorsInPath, category, target, static_cast<std::uint32_t>(ids.size()),
                                      ids.data(), &count);
    };
    if (!ask()) return {};
    if (count > ids.size()) {
        ids.resize(count);
        if (!ask()) return {};
    }
    // The count may differ from the room that was given; the smaller of the two keeps the result
    // within what was filled.
    ids.resize(std::min<std::size_t>(count, ids.size()));
    return ids;
}

// Walks upwards from the category, which counts as within itself. A category can be reached by
// several parents, so `seen` keeps it from being looked at twice and ends the walk even if links
// run in a circle.
bool Cube::isWithin(QmdsId category, QmdsId top) const {
    if (category == top) return true;
    std::unordered_set<QmdsId> seen{category};
    std::vector<QmdsId> open{category};
    while (!open.empty()) {
        const Categories parents = this->parents(open.back());
        open.pop_back();
        for (const QmdsId parent : parents.ids()) {
            if (parent == top) return true;
            if (seen.insert(parent).second) open.push_back(parent);
        }
    }
    return false;
}

namespace {

// Depth first. What was looked through once isn't entered again.
class NameSearch {
  public:
    // The name isn't copied and must outlive the search.
    explicit NameSearch(std::string_view name) : name_(name) {}

    // A child is compared before the search goes below it, and main links are followed before
    // alternate ones, so this order decides which of several equal names is found. The starting
    // category isn't compared itself. An empty category means no match.
    Category below(const Category& category) {
        for (const Link link : {Link::Main, Link::Alternate})
            for (const Category child : category.children(link)) {
                if (!seen_.insert(child.id()).second) continue;
                if (isNamed(child, Text::LongName) || isNamed(child, Text::ShortName)) return child;
                if (const Category found = below(child)) return found;
            }
        return {};
    }

  private:
    bool isNamed(const Category& category, Text kind) const {
        return platform::equalIgnoringCase(category.text(kind), name_);
    }

    std::string_view name_;
    std::unordered_set<QmdsId> seen_;
};

}  // namespace

Category Cube::findNamed(QmdsId below, std::string_view name) const {
    return NameSearch(name).below(category(below));
}

// Depth first, in the order of the children: a folder gives the first measure found anywhere below
// it, a measure gives itself, and a tree without measures gives an empty category.
Category Cube::firstMeasure(QmdsId category) const {
    const Category start(*this, category);
    if (start.isMeasure()) return start;
    for (const Category child : start.children())
        if (const Category found = firstMeasure(child.id())) return found;
    return {};
}

// ---- Categories

namespace {

using LevelList = QmdsStatus (*)(QmdsConnection, const QmdsId*, std::uint16_t, QmdsId*, std::uint16_t, std::uint16_t*);

std::vector<Level> levelsAround(const Cube& cube, const Connection& connection, QmdsId category, LevelList list) {
    // No category can have more levels around it than the cube has, so this room is enough.
    std::vector<QmdsId> ids(cube.levels().size());
    std::uint16_t count = 0;
    std::vector<Level> levels;
    if (ids.empty() ||
        !connection.ask(list, &category, std::uint16_t{1}, ids.data(), static_cast<std::uint16_t>(ids.size()), &count))
        return levels;
    for (const QmdsId id : std::span(ids).first(std::min<std::size_t>(ids.size(), count)))
        levels.emplace_back(cube, id);
    return levels;
}

// Each way from the top down to a category, in front of `below`. `above` guards against damaged links in circles.
void collectPaths(const Category& category, const std::string& below, std::vector<QmdsId>& above,
                  std::vector<std::string>& paths) {
    const Categories parents = category.allParents();
    // Only a category without parents completes a path. For C below B below A, the text grows from
    // "" to "/B" to "/A/B"; C's own name isn't part of it.
    if (parents.empty()) paths.push_back(below);
    // Holds just the chain being followed, not all that was seen: a category shared by two paths
    // must be entered for both.
    above.push_back(category.id());
    for (const Category parent : parents)
        if (std::ranges::find(above, parent.id()) == above.end())
            collectPaths(parent, '/' + parent.text(Text::LongName) + below, above, paths);
    above.pop_back();
}

}  // namespace

std::vector<Level> Category::levels() const {
    if (id_ == 0) return {};
    constexpr std::size_t most = 1000;
    auto& known = cube_->state_->levelsBelow;
    if (const auto found = known.find(id_); found != known.end()) return found->second;
    // Emptying the whole map bounds its size without any record of use; what is needed again is
    // simply asked for again.
    if (known.size() == most) known.clear();
    std::vector<Level> below = levelsAround(*cube_, cube_->state_->connection, id_, qmdsGetChildLevels);
    std::erase(below, level());  // the server begins with the category's own
    return known[id_] = std::move(below);
}

std::vector<Level> Category::levelsAbove() const {
    return id_ == 0 ? std::vector<Level>() : levelsAround(*cube_, cube_->state_->connection, id_, qmdsGetParentLevels);
}

std::vector<std::string> Category::paths() const {
    std::vector<std::string> paths;
    std::vector<QmdsId> above;
    // A root has no paths. Without this check it would get one empty text.
    if (id_ != 0 && !allParents().empty()) collectPaths(*this, "", above, paths);
    return paths;
}

}  // namespace cube
