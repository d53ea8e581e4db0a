#include "dataserver/local/check/metadatatables.h"

#include <initializer_list>
#include <span>
#include <unordered_set>

#include "dataserver/cubestore/checksum.h"
#include "dataserver/local/files/extensions.h"
#include "dataserver/local/read/tree.h"
#include "dataserver/local/read/visibility.h"

namespace local {
namespace {

constexpr std::uint32_t TablesVersion = 1;

void put(std::vector<std::uint8_t>& table, std::initializer_list<std::uint32_t> numbers) {
    for (std::uint32_t number : numbers)
        for (int byte = 0; byte < 4; ++byte, number >>= 8) table.push_back(static_cast<std::uint8_t>(number));
}

// Over all that can be said of a category. What only says where its records lie doesn't count.
Result<std::uint32_t> checksumOf(CubeConnection& cube, CategoryRecord category, const ClassSet& denied) {
    std::vector<std::uint8_t> all;
    for (const Link link : {Link::Main, Link::Alternate}) {
        auto children = TRY(cube.links.children(category, link));
        auto parents = TRY(cube.links.parents(category, link));
        for (const auto& ids : {children, parents}) {
            put(all, {static_cast<std::uint32_t>(ids.size())});
            for (const std::uint32_t id : ids) put(all, {id});
        }
    }
    for (std::uint16_t kind = 0; kind < qmds::TextKindCount; ++kind) {
        if (!(category.flags & qmds::textFlag(kind))) continue;
        auto text = TRY(ifPresent(cube.texts.get(category.id, static_cast<TextKind>(kind))));
        if (!text) continue;
        put(all, {kind, static_cast<std::uint32_t>(text->size())});
        all.insert(all.end(), text->begin(), text->end());
    }
    all.insert(all.end(), denied.bits().begin(), denied.bits().end());
    category.partitionList = category.firstChild = category.firstAlternateChild = 0;
    category.firstParent = category.firstAlternateParent = 0;
    return cubestore::checksum(&category, sizeof category, all.data(), all.size());
}

}  // namespace

Result<MetadataTables> MetadataTables::make(CubeConnection& cube, const DimensionEntry& dimension) {
    MetadataTables made;
    made.dimension_ = dimension.id;
    auto& [header, lookup, extract, security, classes, bits] = made.tables_;
    std::vector<CategoryRecord> categories;
    std::unordered_set<std::uint32_t> listed;
    std::vector<std::uint32_t> tops{dimension.root};
    const auto list = [&](const CategoryRecord& category, std::uint32_t depth) -> Result<Next> {
        if (!listed.insert(category.id).second) return Next::Further;
        auto denied = TRY(cube.rights.denied(category.id));
        auto sum = TRY(checksumOf(cube, category, denied));
        std::uint32_t parent = 0;
        for (const Link link : {Link::Main, Link::Alternate}) {
            auto parents = TRY(cube.links.parents(category, link));
            if (parent == 0 && !parents.empty()) parent = parents.front();
            tops.insert(tops.end(), parents.begin(), parents.end());
        }
        put(lookup, {category.id, sum});
        put(extract, {category.id, parent, category.level, depth});
        categories.push_back(category);
        return Next::Further;
    };
    // The tree itself comes first, so that each category stands below its parent. What holds some of them need not hang
    // below the root.
    if (dimension.root != 0) TRY(walkTree(cube, dimension.root, Direction::Down, {Link::Main}, list));
    for (std::size_t i = 0; i < tops.size(); ++i)
        if (tops[i] != 0 && (i == 0 || !listed.contains(tops[i])))
            TRY(walkTree(cube, tops[i], Direction::Down, {Link::Main, Link::Alternate}, list));
    made.categories_ = static_cast<std::uint32_t>(categories.size());
    put(header, {TablesVersion, made.categories_, static_cast<std::uint32_t>(extract.size())});
    if (cube.classes.empty()) return made;

    for (const ClassEntry& one : cube.classes) {
        auto seen = TRY(seenBy(cube, one, dimension, categories));
        const std::size_t begin = bits.size();
        bits.resize(begin + (seen.size() + 7) / 8);
        for (std::size_t i = 0; i < seen.size(); ++i)
            if (seen[i]) bits[begin + i / 8] |= static_cast<std::uint8_t>(1 << i % 8);
        put(classes,
            {one.id, one.number, static_cast<std::uint32_t>(begin), static_cast<std::uint32_t>(bits.size() - begin)});
    }
    put(security, {TablesVersion, static_cast<std::uint32_t>(cube.classes.size()), made.categories_,
                   static_cast<std::uint32_t>(bits.size()), 0, 0});
    return made;
}

Result<bool> MetadataTables::areStored(const CubeConnection& cube) const {
    for (std::uint16_t kind = 1; kind <= Kinds; ++kind) {
        auto stored = TRY(ifPresent(readExtension(cube, {kind, 0, dimension_})));
        if ((stored ? *stored : std::vector<std::uint8_t>()) != table(kind)) return false;
    }
    return true;
}

Result<> MetadataTables::store(const CubeConnection& cube) const {
    for (std::uint16_t kind = 1; kind <= Kinds; ++kind) {
        const ExtensionKey key{kind, 0, dimension_};
        TRY(ifPresent(removeExtension(cube, key)));
        if (!table(kind).empty()) TRY(insertExtension(cube, key, table(kind)));
    }
    return {};
}

}  // namespace local
