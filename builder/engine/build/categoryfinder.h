// Finds the category of a source row in one dimension, and makes what is missing: row by row, in the order of the
// source. What it answers depends on the texts of its columns alone, so that others may remember it (dimensionfeed.h).
//
// A row is followed down each drill path whose levels the source feeds, from the top. A value is looked up below the
// category of the level above; in a unique level also anywhere else. Where the source leaves a level out, new
// categories hang below a key orphanage of that level: "Orphans of ...".
#pragma once

#include <optional>
#include <vector>

#include "builder/engine/build/categorynumbers.h"
#include "builder/engine/build/oddvalues.h"
#include "builder/engine/dimension/dategeneration.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/sources/datasource.h"

namespace engine {

// A row of the block in hand; `element` of the record's time array.
struct RowPlace {
    std::size_t row = 0;
    unsigned element = 0;

    // By its number in the block, when each record makes so many rows.
    static RowPlace of(std::size_t number, unsigned elements) {
        if (elements == 1) return {number, 0};
        return {number / elements, static_cast<unsigned>(number % elements)};
    }
};

// What a pass over a source learns besides categories, for its report.
struct PassFindings {
    bool buildsCubes = false;  // a unique value on two paths ends the pass; else it is counted
    std::uint32_t row = 0;     // counted from 1
    std::uint32_t conflicts = 0;
    std::uint32_t unknownCodes = 0;
    std::uint32_t changedCodes = 0;  // were taken, so that the category got another one
    Ref<Dimension> changedCodesIn;
    OddValues odd;
    bool lockedToLog = false;  // the user wants no more messages about locked levels
};

class CategoryFinder {
  public:
    // The query's source is open.
    CategoryFinder(Ref<Query> query, CategoryNumbers& categories, PassFindings& findings);

    // Whether the source feeds the dimension at all.
    bool hasLevels() const { return codeColumn_.column || !levels_.empty(); }
    // The columns whose texts decide what find() answers.
    std::vector<Ref<Column>> columns() const;

    enum class Fate { Found, Discarded, Failed };  // Failed: the session has the error
    // Null when the row reaches no category. `remember`: an equal row gets the same answer, without being asked again.
    Fate find(RowPlace place, Ref<Category>& category, bool& remember);
    // Since the last call: a category was moved or got new texts, so that answers given before may be wrong now.
    bool takeChanged() { return std::exchange(changed_, false); }

  private:
    struct Text {  // a column that gives a level's categories one of their texts
        Ref<Column> column;
        std::optional<ColumnReader> reader;
    };
    struct OrderColumn {
        Ref<Category> drillPath;
        Text text;
    };
    struct FedLevel {
        Ref<Level> level;
        Text source, label, shortName, description, code;
        std::vector<OrderColumn> orders;
    };
    struct FedPath {
        Ref<Category> drillPath;
        calc::Calendar calendar;
        std::vector<std::size_t> levels;
    };
    struct FedRoot {
        Ref<Category> root;
        std::vector<FedPath> paths;
    };
    struct Value {  // of a level in the row
        std::string text;
        std::uint32_t date = 0;
        bool isDate = false;
        bool blank = false;
        bool catchAll = false;    // a date without a place of its own
        bool unreadable = false;  // a text that is no date, or more than a name can hold
    };

    Text text(Ref<Level> level, AssociationRole role) const;
    std::size_t fedLevel(Ref<Level> level);
    const FedRoot* rootOf(Ref<Category> root) const;

    Fate findByCode(RowPlace place, Ref<Category>& category, bool& remember);
    Fate followRoot(const FedRoot& root, RowPlace place, Ref<Category>& deepest, bool& remember);
    Fate followPath(const FedPath& path, RowPlace place, Ref<Category>& deepest, bool& remember);
    Outcome findCatchAll(const FedPath& path, const Value& value, Ref<Category>& category);
    Value read(const FedPath& path, const FedLevel& level, RowPlace place);
    Ref<Category> known(const FedPath& path, Ref<Category> parent, const FedLevel& level, const std::string& value);
    Fate match(const FedPath& path, Ref<Category> parent, const FedLevel& level, const Value& value,
               Ref<Category>& category, bool& remember);
    Fate settle(const FedPath& path, Ref<Category> parent, const FedLevel& level, Ref<Category> category,
                bool& remember);
    Fate make(const FedPath& path, Ref<Category> parent, const FedLevel& level, const Value& value,
              Ref<Category>& category);
    Fate makeDate(const FedPath& path, Ref<Category> parent, const FedLevel& level, const Value& value,
                  Ref<Category>& category);
    Fate refuseLocked(const FedLevel& level, const std::string& value);
    Fate conflict(Ref<Category> parent, const FedLevel& level, Ref<CategoryLink> existing);
    Fate fail(Outcome error);

    Ref<Category> holder(const FedPath& path, Ref<Category> parent, Ref<Level> level, bool create);
    Ref<Category> makeOrphanage(const FedPath& path, Ref<Category> parent, Ref<Level> level);
    Ref<Category> shareOrphanage(const FedPath& path, Ref<Category> parent, Ref<Category> orphanage);
    Outcome moveTo(const FedPath& path, Ref<Category> parent, Ref<Category> category);

    void refresh(const FedLevel& level, RowPlace place, Ref<Category> category, bool made);
    static bool isCut(const Text& text, RowPlace place, const std::string& name);
    std::string textIn(const Text& text, RowPlace place, std::size_t longest = LongestName) const;

    Ref<Query> query_;
    CategoryNumbers& categories_;
    PassFindings& findings_;
    std::vector<FedLevel> levels_;
    std::vector<FedRoot> roots_;
    std::vector<Ref<Category>> found_;  // by level, for the row in hand
    Text codeColumn_;                   // of a pre-summarized source
    std::uint32_t date_ = 0;            // of the row in hand
    bool setsPeriod_, changed_ = false, made_ = false;
};

}  // namespace engine
