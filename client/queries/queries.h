// A report's saved queries and restrictions by value. A saved query finds its categories anew whenever it runs: as a
// subset on an axis, in the list of subsets, or in a cube that was built anew.
//
//     Queries queries(cube);
//     const Key key = *queries.add(FindQuery{.text = "We", .match = Match::AtStart});
//     const cube::Found& found = queries.run(key);
//     queries.write(reportSettings, references);
//
// Definitions hold ids of the open cube, which outlives the queries; names stand only in files. Nobody is told of a
// change: who makes it does that.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/cube.h"
#include "client/queries/advancedsubset.h"
#include "client/queries/findquery.h"
#include "client/queries/parentagequery.h"
#include "client/queries/valuefilter.h"

namespace support {
class ArchiveReader;
class ArchiveWriter;
}  // namespace support

namespace queries {

using Definition = std::variant<FindQuery, ParentageQuery, AdvancedSubset>;

struct SavedQuery {
    std::string name;   // made from the definition
    std::string alias;  // the user's; begins as the name
    Definition definition;
    // What the last run found; nothing before the first one. Parents only for sets of several levels.
    std::optional<cube::Found> found;

    const std::string& label() const { return alias.empty() ? name : alias; }
};

class Queries {
  public:
    static constexpr std::size_t Most = 256;

    explicit Queries(const cube::Cube& cube) : cube_(&cube) {}
    const cube::Cube& cube() const { return *cube_; }

    // ---- Saved queries, by ascending key
    auto begin() const { return queries_.begin(); }
    auto end() const { return queries_.end(); }
    std::size_t size() const { return queries_.size(); }
    const SavedQuery* find(Key key) const;

    // Takes the lowest free place and names the query after its definition; nothing when all places are taken.
    std::optional<Key> add(Definition definition);
    // The alias follows the definition for as long as the user hasn't given another one.
    void edit(Key key, Definition definition);
    void rename(Key key, std::string alias);  // numbered when another query has it
    bool isAliasFree(std::string_view alias) const;
    bool hasDefaultAlias(Key key) const;
    // False, and nothing happens, while an advanced subset uses the query.
    bool remove(Key key);
    // The advanced subsets that use a find query, or a restriction by value.
    std::vector<Key> usersOf(Key findQuery) const;
    std::vector<Key> usersOfFilter(int valueFilter) const;

    // A query that isn't complete finds nothing. When the cube refuses or the user ends the run, this throws
    // cube::CubeError, and what was found before stays.
    bool isComplete(Key key) const;
    const cube::Found& run(Key key);

    // ---- Restrictions by value
    const std::vector<ValueFilter>& valueFilters() const { return filters_; }
    const ValueFilter* valueFilter(int id) const;
    int add(ValueFilter filter);  // gives its id
    void edit(const ValueFilter& filter);
    void removeFilter(int id);  // subsets are no longer restricted by it

    // ---- The element "QueryList" below the report's settings
    void write(pugi::xml_node settings, References& references) const;
    // Replaces all queries. Throws support::ReadError, and then they are as before. What the cube lacks is told as
    // "dimension/code". `restoring`: for undo and redo, where subsets are numbered from the first one on.
    std::vector<std::string> read(pugi::xml_node settings, References& references, bool restoring = false);

    // The same in an archive. A query without which nothing is lost goes when the cube lacks what it looks for.
    void write(support::ArchiveWriter& archive, References& references) const;
    std::vector<std::string> read(support::ArchiveReader& archive, References& references);

    // ---- The clipboard: one query with all that it uses, and names of their own for what they look for
    static constexpr const char* ClipboardFormat = "Quellmark 6.0 query clipboard format.";
    void copy(Key key, pugi::xml_node parent, References& names) const;
    // The key of the new query; nothing when there is none, or no room for it.
    std::optional<Key> paste(pugi::xml_node parent, References& names);

  private:
    SavedQuery& at(Key key) { return queries_.at(key); }
    bool hasSeveralLevels(const Definition& definition) const;
    template <class Uses>
    std::vector<Key> advancedSubsets(Uses uses) const;
    std::optional<Key> freeKey() const;
    std::string freeName(const std::string& description, const SavedQuery* except) const;
    void readQuery(pugi::xml_node element, FileObjects& objects, int& subset);  // counts the subsets
    void take(Key key, SavedQuery query);
    void take(ValueFilter filter);
    void dropInvalid();
    void mendLinks();

    const cube::Cube* cube_;
    std::map<Key, SavedQuery> queries_;
    std::vector<ValueFilter> filters_;
    int nextFilter_ = 0;  // above all ids that were given
};

}  // namespace queries
