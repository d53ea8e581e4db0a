// A cube as the test driver keeps it: plain containers, searched from end to end.
#pragma once

#include <algorithm>
#include <map>
#include <set>
#include <string>
#include <vector>

#include "dataserver/api/records.h"
#include "dataserver/util/summary.h"
#include "dataserver/util/value.h"

namespace testdriver {

// Keeps one cube's records, links, texts and rows, and answers lookups by scanning them. The tree
// is stored just once, as ordered lists of children by parent; parents, counts and ancestry are
// worked out from it when asked, so a change of links needs no second update. total() builds on
// that ancestry to decide which rows belong to a cell, and on the order of `measures` to pick the
// value in each row.
struct LinkTo {
    QmdsId child;
    qmds::Link kind;
};

// `values` runs parallel to Cube::measures: the value at index 1 belongs to the second measure, so
// reordering the measures means reordering the values in the rows too.
struct Row {
    std::vector<QmdsId> categories;
    std::vector<QmdsValue> values;
};

struct Cube {
    std::vector<QmdsDimension> dimensions;
    std::vector<QmdsLevel> levels;
    std::map<QmdsId, QmdsCategory> categories;
    std::vector<QmdsMeasure> measures;
    std::map<QmdsId, std::vector<LinkTo>> links;  // by parent, in the order that readers see
    // The key is an object's id and the kind of text. Dimensions and categories share this map, so
    // their ids must differ.
    std::map<std::pair<QmdsId, unsigned>, std::string> texts;
    std::map<QmdsId, std::uint32_t> classes;
    std::vector<QmdsCurrency> currencies;
    std::vector<QmdsExchangeRate> rates;
    std::uint32_t flags = 0;
    QmdsCubeStatus status{};
    std::vector<Row> rows;
    // total() looks here before it looks in `categories`, so a group wins over a category with the
    // same id.
    std::map<QmdsId, std::vector<QmdsId>> groups;  // categories that stand for one, by the id that they got

    template <class Record>
    static Record* find(std::vector<Record>& records, QmdsId id) {
        // The first match wins. The pointer leads into the vector and dies when the vector grows
        // or is replaced.
        const auto found =
            std::find_if(records.begin(), records.end(), [&](const auto& each) { return each.id == id; });
        return found == records.end() ? nullptr : &*found;
    }

    QmdsId measureDimension() const {
        for (const auto& dimension : dimensions)
            if ((dimension.flags & qmds::FlagMeasure) != 0) return dimension.id;
        return 0;
    }

    std::vector<QmdsId> children(QmdsId parent, qmds::Link kind) const {
        std::vector<QmdsId> ids;
        if (const auto found = links.find(parent); found != links.end())
            for (const auto& link : found->second)
                if (link.kind == kind) ids.push_back(link.child);
        return ids;
    }
    // Searches the lists of all parents, so the result is ordered by parent id, not by when the
    // links were made.
    std::vector<QmdsId> parents(QmdsId child, qmds::Link kind) const {
        std::vector<QmdsId> ids;
        for (const auto& [parent, list] : links)
            for (const auto& link : list)
                if (link.child == child && link.kind == kind) ids.push_back(parent);
        return ids;
    }

    // As far as two bytes reach.
    static std::uint16_t countOf(std::size_t size) {
        // 100,000 becomes 65,535; the cast alone would wrap it to 34,464.
        return static_cast<std::uint16_t>(std::min<std::size_t>(size, UINT16_MAX));
    }
    // The record with its counts of links.
    QmdsCategory counted(QmdsCategory record) const {
        using qmds::Link;
        // The record is a copy, and the counts stored in it are overwritten, so they need not be
        // kept up to date.
        record.children = countOf(children(record.id, Link::Main).size());
        record.alternateChildren = countOf(children(record.id, Link::Alternate).size());
        record.parents = countOf(parents(record.id, Link::Main).size());
        record.alternateParents = countOf(parents(record.id, Link::Alternate).size());
        return record;
    }

    bool isBelow(QmdsId upper, QmdsId lower) const {
        // A category counts as below itself, which lets a row match its own category. The climb
        // follows main links only and relies on their having no loop.
        if (upper == lower) return true;
        const auto above = parents(lower, qmds::Link::Main);
        return std::any_of(above.begin(), above.end(), [&](QmdsId each) { return isBelow(upper, each); });
    }

    // Puts `child` before `next` among the children of `parent`; 0 is the last place.
    void link(QmdsId parent, QmdsId child, QmdsId next, qmds::Link kind) {
        auto& list = links[parent];
        // The search goes by id alone, whatever the kind of link. With Tea and Ale in the list,
        // Mead before Ale gives Tea, Mead, Ale; an id that is not in the list also means the last
        // place.
        const auto place =
            std::find_if(list.begin(), list.end(), [&](const LinkTo& each) { return each.child == next; });
        list.insert(place, {child, kind});
    }
    bool unlink(QmdsId parent, QmdsId child, qmds::Link kind) {
        return std::erase_if(links[parent],
                             [&](const LinkTo& each) { return each.child == child && each.kind == kind; }) > 0;
    }

    // The sum over all rows below the named categories.
    QmdsValue total(const std::vector<QmdsId>& cell) const {
        // A cell that names no measure reads the first one; if it names several, the last one
        // counts.
        std::size_t column = 0;
        std::vector<QmdsId> slices;
        for (const auto id : cell) {
            const auto measure =
                std::find_if(measures.begin(), measures.end(), [&](const auto& each) { return each.id == id; });
            if (measure != measures.end())
                column = static_cast<std::size_t>(measure - measures.begin());
            else
                slices.push_back(id);
        }
        // Starting from missing instead of zero keeps "no rows" apart from a sum of 0.
        qmds::Number sum = qmds::Number::absent(qmds::State::Missing);
        for (const auto& row : rows) {
            // Each slice must be met by some category of the row; without slices every row counts.
            const bool counts = std::all_of(slices.begin(), slices.end(), [&](QmdsId slice) {
                if (const auto group = groups.find(slice); group != groups.end())
                    return std::any_of(row.categories.begin(), row.categories.end(), [&](QmdsId each) {
                        // A row below several members still counts once.
                        return std::any_of(group->second.begin(), group->second.end(),
                                           [&](QmdsId member) { return isBelow(member, each); });
                    });
                const auto category = categories.find(slice);
                // Unknown ids and categories of the measure dimension, such as the root above the
                // measures, narrow nothing.
                if (category == categories.end() || category->second.dimension == measureDimension()) return true;
                return std::any_of(row.categories.begin(), row.categories.end(),
                                   [&](QmdsId each) { return isBelow(slice, each); });
            });
            if (!counts || column >= row.values.size() || !qmds::isPresent(row.values[column].state)) continue;
            const auto value = qmds::unpack(row.values[column]);
            // The first value is taken as it is; from the second on the sum is a real number, so 3
            // and 4 give 7.0.
            sum = sum.present() ? qmds::Number::ofReal(sum.toDouble() + value.toDouble()) : value;
        }
        return qmds::pack(sum);
    }
};

}  // namespace testdriver
