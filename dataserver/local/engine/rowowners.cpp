#include "dataserver/local/engine/rowowners.h"

#include <algorithm>
#include <bit>
#include <limits>

#include "dataserver/local/build/treepass.h"
#include "dataserver/local/context.h"

namespace local {
Result<RowOwners> RowOwners::make(CubeConnection& cube, std::uint32_t dimension, const Piece& piece) {
    const DimensionEntry* entry = cube.dimensions.find(dimension);
    if (!entry) return fail(Error::NotFound, Location::Dimension, dimension);
    auto categories = categoriesOf(cube, *entry);
    if (!categories) return failed(categories);

    // Children come first, so what a category still finds without an owner is filed at itself.
    RowOwners owners;
    std::vector<std::uint32_t> numbers((piece.rows + WordRows - 1) / WordRows * WordRows);
    RowSet rows;
    for (const CategoryRecord& category : *categories) {
        auto column = readRows(cube, category.id, Plane::Rows, piece);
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
        if (found) owners.categories_.push_back(category.id);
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
