// The content of one report: which categories stand on rows, columns and layers, what the user did to them, and the
// values where they meet. It knows no widget, frame or file. One thread uses it.
//
//     Grid grid(cube, host);
//     grid.fillByDefault();
//     {
//         Change change(grid, UndoText::DrillDown);
//         if (grid.edit().drillDown(place) != Outcome::Done) return;
//         change.done();
//     }
//     grid.cells().fetch({0, 39}, {0, 9});
#pragma once

#include <functional>
#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/customsubset.h"
#include "client/grid/axis.h"
#include "client/grid/bundle.h"
#include "client/grid/calculations.h"
#include "client/grid/categorysets.h"
#include "client/grid/cellformats.h"
#include "client/grid/cells.h"
#include "client/grid/change.h"
#include "client/grid/editor.h"
#include "client/grid/host.h"
#include "client/grid/namepool.h"
#include "client/grid/ranking.h"
#include "client/grid/selection.h"
#include "client/grid/settings.h"
#include "client/support/archive.h"
#include "platform/pattern/pattern.h"

namespace grid {

struct TextSeparators {
    std::string column = "\t";
    std::string line = "\n";
    std::string quote;  // put round each heading; none by default
};

struct SearchOptions {
    bool rows = true, columns = true;
    bool backwards = false;
};

class Grid {
  public:
    // An empty report. Cube and host outlive it.
    Grid(cube::Cube& cube, Host& host, Mode mode = Mode::Explorer);
    ~Grid();
    // An Explorer report with the cube's first dimension on its rows and the second one on its columns.
    void fillByDefault();

    // The stored form. write() comes first and writeNames() last; in between others write what refers to the pool, too.
    // Undo texts need no names. Reading goes the other way round. It throws support::ReadError and then leaves the
    // report as it was; member numbers start anew.
    void write(pugi::xml_node specification);    // ReportAxis, ReportSettings
    void writeNames(pugi::xml_node connection);  // DataPool
    // The same for a copy that only this program reads, whose names are written some at a time (NamePool::writeSome).
    void writeCopy(pugi::xml_node specification);
    void writeNames(pugi::xml_node connection, const NamePool::NameText& names);
    // Before the names, which may be those of subsets. What can't be shown in this cube is told.
    std::vector<std::string> readCustomSubsets(pugi::xml_node specification);
    void readNames(pugi::xml_node connection);
    void read(pugi::xml_node specification);
    void writeUndo(pugi::xml_node specification);
    // In an archive sets and suppression have records of their own; the text there leaves out the sets. writeNames()
    // puts in all that was referred to since pool().beginWriting(), so let what follows the text be written once
    // before, for nothing.
    void writeArchived(pugi::xml_node specification);
    enum class Record : std::uint8_t { Sets, Suppression };
    void write(support::ArchiveWriter& archive, Record record);
    void read(support::ArchiveReader& archive, Record record);  // may also throw support::BytesError
    // What the report refers to and the cube lacks, as "dimension/code".
    const std::vector<std::string>& missing() const;
    bool lacksSets() const;  // one has a place, but isn't in the report
    // The queries of sets that couldn't be filled when the report was read; they keep their places.
    const std::vector<int>& unplacedSets() const;

    // What the document hands over; all three outlive the grid.
    void use(queries::Queries& queries);
    void use(Calculations& calculations);
    void use(CellFormats& formats);

    cube::Cube& cube() const;
    Host& host() const;
    Mode mode() const;
    const Axis& axis(AxisId id) const;
    Editor& edit();
    CategorySets& sets();
    Cells& cells();
    const Cells& cells() const;
    NamePool& pool();
    // The report's own subsets, each told from the others by its code. CustomSubset::create() puts new and changed ones
    // into the cube.
    std::vector<cube::CustomSubset>& customSubsets();
    const Settings& settings() const;
    // These two inside a Change. What the grid can't see is told by touch(): other values in the cube or another
    // currency, other formats or exceptions.
    void set(const Settings& settings);
    enum class Touched : std::uint8_t { Values, Formats };
    void touch(Touched what);

    // Asks the cube although data isn't fetched automatically, until the next change.
    void fetchNow();

    // The current place on each axis.
    Place current(AxisId axis) const;
    void setCurrent(Place place);
    QmdsId currentMeasure() const;

    // For a look at another measure of the dimension line: ranks by its values, while nothing moves. Then those of
    // state().ranking are put back.
    void rankByLine();
    void setRanks(std::shared_ptr<const Ranking::Results> ranks);

    // What clipboard and drag carry: members, or categories that shall become members. See bundle.h. A text from
    // somewhere else, or about another cube, unpacks to nothing; a damaged one throws support::ReadError.
    std::string pack(std::span<const MemberRef> members) const;
    std::string pack(std::span<const QmdsId> categories, AddOptions options) const;
    Bundle unpack(std::string_view text);

    // The next heading whose shown label matches: rows, then columns, from a place on and round to it again.
    std::optional<Place> search(const platform::Pattern& pattern, const SearchOptions& options, Place from) const;

    // What the parts of the grid work on, for calculations and formats to look at.
    const GridState& state() const;

    // The current layer with its headings.
    void writeText(std::ostream& out, const TextSeparators& separators = {}) const;

  private:
    friend class Change;
    friend class Selection;
    void add(Selection& selection);
    void remove(Selection& selection);
    void writeCustomSubsets(pugi::xml_node specification) const;
    void readWhole(const std::function<void()>& read);
    void begin();
    void finish(UndoText text);  // of the change opened last
    void takeBack(bool isBrokenOff);
    void refill();
    void refresh();
    void tellViews();
    void selectOther();

    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace grid
