// Drill-through: the reports, cubes and programs that show the detail behind a cell, and the text by which such a
// target finds that detail: the cell's categories as a context, or as conditions of a database query.
//
// Where the targets stand: in texts of kind 7 of the measure and of the cube, and in the file that points to the cube.
// Each is a list of fields separated by commas; a target is two fields in double quotes, its file and a description.
// Other fields are ids that only the builder reads, but for the last one of a pointer file, which may name the database
// columns of the cube's levels: LEVEL_MAP:level=column:level=column.
#pragma once

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/api/query/queryrun.h"

namespace qmds::api {

struct DrillTarget {
    std::string file;
    std::string description;
};
struct DrillTargets {
    std::vector<DrillTarget> targets;
    std::map<std::string, std::string, std::less<>> columns;  // by level
};
DrillTargets parseDrillTargets(std::string_view text);

class DrillThrough {
  public:
    explicit DrillThrough(Connection& connection)
        : connection_(connection), number_(connection.number), run_(connection) {}

    // One record for each target; the records are drawn where they are written.
    std::string list(QmdsId measure, std::uint16_t& count) const;
    // The conditions that select a cell's rows, for categories that end with 0.
    std::string conditions(const QmdsId* cell) const;

  private:
    std::string text(QmdsId object, unsigned kind) const;
    std::string key(QmdsId category) const;
    std::string column(const QmdsCategory& category) const;
    std::string condition(const QmdsCategory& category, unsigned depth) const;
    std::string membersCondition(const QmdsCategory& special, unsigned depth) const;
    std::string dateCondition(const QmdsCategory& category) const;
    QmdsId leaf(QmdsId category, bool last) const;
    DrillTargets pointerFileTargets() const;

    Connection& connection_;
    QmdsConnection number_;
    QueryRun run_;
};

}  // namespace qmds::api
