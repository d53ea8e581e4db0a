#include "dataserver/local/engine/rowowners.h"

#include <bit>
#include <limits>
#include <unordered_set>

#include "dataserver/local/context.h"

namespace local {
namespace {

// Categories of a dimension, those below a category always before it: all that can be reached from its root, by main
// and by alternate links.
class TreeWalk {
  public:
    explicit TreeWalk(CubeConnection& cube) : cube_(cube) {}

    Result<std::vector<std::uint32_t>> from(std::uint32_t root) {
        struct Step {
            std::uint32_t id;
            std::vector<std::uint32_t> children;
        };
        std::vector<Step> path;
        const auto enter = [&](std::uint32_t id) -> Result<> {
            if (!seen_.insert(id).second) return {};
            auto record = cube_.categories.get(id);
            if (!record) return failed(record);
            auto children = cube_.links.children(*record, Link::Main);
            if (!children) return failed(children);
            auto alternate = cube_.links.children(*record, Link::Alternate);
            if (!alternate) return failed(alternate);
            children->insert(children->end(), alternate->begin(), alternate->end());
            path.push_back({id, std::move(*children)});
            return {};
        };
        std::vector<std::uint32_t> order;
        LOCAL_TRY(enter(root));
        while (!path.empty()) {
            if (path.back().children.empty()) {
                order.push_back(path.back().id);
                path.pop_back();
                continue;
            }
            const std::uint32_t child = path.back().children.back();
            path.back().children.pop_back();
            LOCAL_TRY(enter(child));
        }
        return order;
    }

  private:
    CubeConnection& cube_;
    std::unordered_set<std::uint32_t> seen_;
};

}  // namespace

Result<RowOwners> RowOwners::make(CubeConnection& cube, std::uint32_t dimension, const Piece& piece) {
    const DimensionEntry* entry = cube.dimensions.find(dimension);
    if (!entry) return fail(Error::NotFound, Location::Dimension, dimension);
    auto categories = TreeWalk(cube).from(entry->root);
    if (!categories) return failed(categories);

    // Children come first, so what a category still finds without an owner is filed at itself.
    RowOwners owners;
    std::vector<std::uint32_t> numbers((piece.rows + WordRows - 1) / WordRows * WordRows);
    RowSet rows;
    for (const std::uint32_t category : *categories) {
        auto column = readRows(cube, category, Plane::Rows, piece);
        if (!column) return failed(column);
        const auto number = static_cast<std::uint32_t>(owners.categories_.size());
        bool found = false;
        for (unsigned block = 0; block < column->blocks(); ++block) {
            if (column->isEmpty(block)) continue;
            column->load(block, rows);
            std::uint32_t* const first = &numbers[block * std::size_t{cubestore::BlockRows}];
            for (unsigned word = rows.first; word < rows.last; ++word)
                for (Word left = rows.words[word]; left != 0; left &= left - 1) {
                    std::uint32_t& owner = first[word * WordRows + static_cast<unsigned>(std::countr_zero(left))];
                    if (owner != 0) continue;
                    owner = number;
                    found = true;
                }
        }
        if (found) owners.categories_.push_back(category);
    }
    owners.narrow(std::move(numbers));
    LOCAL_TRY(owners.findAbove(cube));
    return owners;
}

void RowOwners::narrow(std::vector<std::uint32_t>&& numbers) {
    if (owners() <= std::numeric_limits<std::uint8_t>::max() + std::size_t{1})
        numbers_ = std::vector<std::uint8_t>(numbers.begin(), numbers.end());
    else if (owners() <= std::numeric_limits<std::uint16_t>::max() + std::size_t{1})
        numbers_ = std::vector<std::uint16_t>(numbers.begin(), numbers.end());
    else
        numbers_ = std::move(numbers);
}

Result<> RowOwners::findAbove(CubeConnection& cube) {
    aboveFrom_ = {0, 0};
    for (std::size_t owner = 1; owner < owners(); ++owner) {
        const std::size_t begin = above_.size();
        above_.push_back(categories_[owner]);
        // Each one found is asked for its parents in turn; there are few, so looking through them is quick.
        for (std::size_t next = begin; next < above_.size(); ++next) {
            auto record = cube.categories.get(above_[next]);
            if (!record) return failed(record);
            auto parents = cube.links.parents(*record, Link::Main);
            if (!parents) return failed(parents);
            for (const std::uint32_t parent : *parents)
                if (std::find(above_.begin() + static_cast<std::ptrdiff_t>(begin), above_.end(), parent) ==
                    above_.end())
                    above_.push_back(parent);
        }
        aboveFrom_.push_back(static_cast<std::uint32_t>(above_.size()));
    }
    return {};
}

std::size_t RowOwners::bytes() const {
    const std::size_t numbers = visit([](const auto& all) { return all.size() * sizeof all[0]; });
    return sizeof *this + numbers + (categories_.size() + above_.size() + aboveFrom_.size()) * sizeof(std::uint32_t);
}

}  // namespace local
