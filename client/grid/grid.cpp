/*
 * Keeps the state of one grid and lets callers alter it in nested changes that are finished or
 * taken back. `begin` stacks a `Backup`; `finish` of the outermost change works the state out
 * anew, then tells selections and host, and `takeBack` puts the backup in place. What was altered
 * gathers in the state's effects, which decide about hints and about the need to restore. Reading
 * a specification or record goes through `readWhole`, which keeps its own backup and leaves either
 * the whole new state or the one before.
 */
#include "client/grid/grid.h"

#include <algorithm>
#include <exception>
#include <tuple>
#include <utility>

#include "client/grid/explorerfill.h"
#include "client/grid/gridarchive.h"
#include "client/grid/gridstate.h"
#include "client/grid/refresh.h"
#include "client/grid/storedform.h"
#include "client/support/xml.h"

namespace grid {

namespace {

// All that a change may alter, as it was. Members, trees and marks are shared, so this costs next to nothing.
struct Backup {
    explicit Backup(const GridState& state)
        : line(state.cube.line()),
          members(state.members.snapshot()),
          mode(state.mode),
          settings(state.settings),
          current(state.current),
          sets(state.sets),
          ranks(state.ranking.results()),
          effects(state.effects) {
        for (const Axis& axis : state.axes) axes.push_back({axis.content(), axis.marks(), axis.gathered()});
    }

    void restore(GridState& state) const {
        state.cube.line() = line;
        state.members.restore(members);
        state.mode = mode;
        state.settings = settings;
        state.current = current;
        state.sets = sets;
        state.ranking.setResults(ranks);
        for (std::size_t i = 0; i < axes.size(); ++i) {
            state.axes[i].setContent(axes[i].content);
            if (axes[i].marks) state.axes[i].setMarks(axes[i].marks);
            if (axes[i].gathered) state.axes[i].setGathered(axes[i].gathered);
        }
    }

    struct AxisBackup {
        AxisContent content;
        Axis::Marks marks;
        Axis::Gathered gathered;
    };
    cube::DimensionLine line;
    MemberTable::Snapshot members;
    Mode mode;
    Settings settings;
    std::array<Place, 3> current;
    std::vector<CategorySet> sets;
    std::shared_ptr<const Ranking::Results> ranks;
    Effects effects;
    std::vector<AxisBackup> axes;
};

}  // namespace

// The other parts are built on `state`, so it must stay declared before them: members are
// initialised in the order of their declaration.
struct Grid::Parts {
    Parts(cube::Cube& cube, Host& host, Mode mode)
        : state(cube, host, mode), cells(state), editor(state), sets(state) {}

    GridState state;
    Cells cells;
    Editor editor;
    CategorySets sets;
    std::vector<Backup> open;  // for each open change, the outermost first
    UndoText text;             // of an inner change, where the outermost has none
    std::vector<std::string> missing;
    std::vector<int> unplaced;
    // Not owned: `add` notes the address, and `remove` must be called before the selection dies.
    std::vector<Selection*> selections;
    std::vector<cube::CustomSubset> customSubsets;
};

Grid::Grid(cube::Cube& cube, Host& host, Mode mode) : parts_(std::make_unique<Parts>(cube, host, mode)) {}
// Defined here because the pointer can delete `Parts` only where that type is complete.
Grid::~Grid() = default;

cube::Cube& Grid::cube() const {
    return parts_->state.cube;
}
Host& Grid::host() const {
    return parts_->state.host;
}
void Grid::add(Selection& selection) {
    parts_->selections.push_back(&selection);
}
void Grid::remove(Selection& selection) {
    std::erase(parts_->selections, &selection);
}
Mode Grid::mode() const {
    return parts_->state.mode;
}
const Axis& Grid::axis(AxisId id) const {
    return parts_->state.axis(id);
}
Editor& Grid::edit() {
    return parts_->editor;
}
CategorySets& Grid::sets() {
    return parts_->sets;
}
Cells& Grid::cells() {
    return parts_->cells;
}
const Cells& Grid::cells() const {
    return parts_->cells;
}
const GridState& Grid::state() const {
    return parts_->state;
}
NamePool& Grid::pool() {
    return parts_->state.pool;
}
const Settings& Grid::settings() const {
    return parts_->state.settings;
}

// Only the address is kept, here and in the two below, so the object must outlive the grid's use
// of it.
void Grid::use(queries::Queries& queries) {
    parts_->state.queries = &queries;
}
void Grid::use(Calculations& calculations) {
    parts_->state.calculations = &calculations;
}
void Grid::use(CellFormats& formats) {
    parts_->state.formats = &formats;
}

void Grid::set(const Settings& settings) {
    GridState& state = parts_->state;
    const Settings before = state.settings;
    if (settings == before) return;
    const auto conditions = [](const Settings& each) {
        return std::tuple(each.suppress, each.shares, each.zeroIsEmpty, each.divisionByZeroIsEmpty, each.missingIsEmpty,
                          each.overflowIsEmpty);
    };
    // Any difference alters at least the looks; the tests below add what else follows from it.
    Effects effects = Effect::Looks;
    if (settings.valueMode != before.valueMode) effects |= Effect::Values;
    if (conditions(settings) != conditions(before)) effects |= Effects(Effect::Conditions) | Effect::Hidden;
    const bool fillsAnew =
        settings.calculatedCategories != before.calculatedCategories || settings.showSummary != before.showSummary;
    if (fillsAnew && state.mode == Mode::Explorer) effects |= anyMembers;
    // The effects are announced while the old settings still hold; `refill` comes last, because
    // `fill` is given the state and must find the new ones.
    state.about(effects);
    state.settings = settings;
    if (fillsAnew && state.mode == Mode::Explorer) refill();
}

void Grid::refill() {
    GridState& state = parts_->state;
    for (Axis& axis : state.axes) {
        AxisContent content = axis.content();
        for (Block& block : content.blocks)
            for (Group& group : block) fill(group, state, axis.id());
        axis.setContent(std::move(content));
    }
}

void Grid::touch(Touched what) {
    parts_->state.about(what == Touched::Values ? Effect::Values : Effect::Looks);
}

void Grid::fillByDefault() {
    GridState& state = parts_->state;
    const auto& dimensions = state.cube.dimensions();
    for (const AxisId axis : {AxisId::Rows, AxisId::Columns}) {
        // The number of the axis doubles as the index of its dimension, so the two axes show
        // different ones. A cube with too few dimensions leaves the rest as it is.
        const auto place = static_cast<std::size_t>(axis);
        if (place >= dimensions.size()) return;
        AxisContent content;
        Group group = explorerGroup(dimensions[place].id(), state.cube.line().shown(place).id());
        fill(group, state, axis);
        content.blocks.push_back({std::move(group)});
        state.axis(axis).setContent(std::move(content));
        state.currentOn(axis).position = 0;
    }
}

void Grid::fetchNow() {
    parts_->state.isDataAsked = true;
    parts_->state.host.tell(Hint::Anything);
}

// ---- Places

Place Grid::current(AxisId axis) const {
    return parts_->state.currentOn(axis);
}

void Grid::setCurrent(Place place) {
    GridState& state = parts_->state;
    if (place == state.currentOn(place.axis)) return;
    state.host.tell(Hint::PlaceMoves);
    // Only another position on the layer axis needs a refresh; any other move is just told to the
    // host.
    const bool isOtherLayer = place.axis == AxisId::Layers && place.position != state.currentOn(place.axis).position;
    const Place before = std::exchange(state.currentOn(place.axis), place);
    // With no change open, nobody would call `finish`, so the refresh happens here, under its own
    // backup. Inside a change only the effect is noted and the outermost `finish` does the rest.
    if (isOtherLayer && parts_->open.empty()) {
        const Backup backup(state);
        try {
            state.effects = Effect::Layer;
            refresh();
        } catch (...) {  // the other layer can't be shown
            backup.restore(state);
            // The backup was made after the move and holds the new place, so the old one is put
            // back by hand.
            state.currentOn(place.axis) = before;
            state.effects = {};
            // PlaceMoves was already told, so its counterpart follows on failure, too.
            state.host.tell(Hint::PlaceMoved);
            throw;
        }
        state.effects = {};
    } else if (isOtherLayer) {
        state.effects |= Effect::Layer;
    }
    state.host.tell(Hint::PlaceMoved);
}

void Grid::rankByLine() {
    parts_->state.ranking.renumber();
}

void Grid::setRanks(std::shared_ptr<const Ranking::Results> ranks) {
    parts_->state.ranking.setResults(std::move(ranks));
}

// The first measure found at a current position wins, axis by axis and from level 0 on. Where none
// is shown, the measure of the cube's line applies.
QmdsId Grid::currentMeasure() const {
    const GridState& state = parts_->state;
    for (const Axis& axis : state.axes) {
        const Place place = state.current[static_cast<std::size_t>(axis.id())];
        for (int level = 0; level < axis.levels(place.position); ++level)
            if (const Axis::Home home = axis.home(place.position, level))
                if (const auto category = state.cube.category(axis.category(home)); category && category.isMeasure())
                    return category.id();
    }
    return state.cube.line().measure().id();
}

// ---- Changes

void Grid::begin() {
    Parts& parts = *parts_;
    // An inner change must keep what the outer one has gathered, so only the outermost resets it.
    // This comes before the backup, whose effects `takeBack` compares later.
    if (parts.open.empty()) {
        parts.state.effects = {};
        parts.state.sortAsked = {};
        parts.state.layerBefore = parts.state.currentLayer();
        parts.text = {};
    }
    parts.open.emplace_back(parts.state);
}

void Grid::finish(UndoText text) {
    Parts& parts = *parts_;
    // An inner change only gives up its backup: what it altered stays, and the outer backup still
    // covers it. The last inner text that isn't empty stands in where the outermost has none.
    if (parts.open.size() > 1) {
        if (text) parts.text = text;
        parts.open.pop_back();
        return;
    }
    if (parts.state.effects & anyMembers) parts.sets.forgetGone();
    // The backups are dropped only after this: if it throws, the `Change` is still open and its
    // destructor takes everything back.
    refresh();
    // From here on the change stands; `takeBack` finds nothing open if a view or the host fails.
    parts.open.clear();
    tellViews();
    parts.state.host.changed(text ? text : parts.text);
}

void Grid::takeBack(bool isBrokenOff) {
    Parts& parts = *parts_;
    if (parts.open.empty()) return;  // the change is done; its document failed afterwards
    const Backup backup = std::move(parts.open.back());
    parts.open.pop_back();
    // Equal effects are taken as nothing altered, which spares the restore and the hints.
    if (parts.state.effects != backup.effects) {
        backup.restore(parts.state);
        // Whatever was worked out from the state now discarded must go with it.
        parts.state.calculations->forget();
        if (parts.state.formats != nullptr) parts.state.formats->forget();
        parts.cells.forget();
        if (parts.open.empty()) tellViews();  // they heard that something was about to change
    }
    // The host restores only when an exception ended the outermost change, not when it was merely
    // left without `done`.
    if (isBrokenOff && parts.open.empty()) parts.state.host.restore();
}

void Grid::refresh() {
    // Goes first, so that the refresh can't draw on earlier results. The cells are dropped only
    // where the refresh reports true.
    parts_->state.calculations->forget();
    if (grid::refresh(parts_->state)) parts_->cells.forget();
}

void Grid::tellViews() {
    GridState& state = parts_->state;
    const Effects effects = std::exchange(state.effects, {});
    const bool movedMembers = static_cast<bool>(effects & movingMembers);
    // Before the hints, so that listeners find selections without members that are gone.
    if (movedMembers)
        for (Selection* selection : parts_->selections) selection->dropMissing();
    selectOther();
    // Told in this order. The last entry always applies, so each call ends with a hint, Drilled or
    // Anything.
    const std::pair<bool, Hint> hints[] = {
        {effects.has(Effect::Mode), Hint::ModeChanged},
        {effects.has(Effect::Filter), Hint::Filtered},
        {static_cast<bool>(effects & anyMembers), Hint::MembersChanged},
        {effects.has(Effect::Layers), Hint::LayersChanged},
        {effects.has(Effect::Rows), Hint::RowsChanged},
        {movedMembers, Hint::PlaceMoved},
        {movedMembers, Hint::SelectionChanged},
        {true, effects.has(Effect::Drilled) ? Hint::Drilled : Hint::Anything},
    };
    for (const auto& [applies, hint] : hints)
        if (applies) state.host.tell(hint);
}

// Where "Other" was to be selected as soon as it appears.
void Grid::selectOther() {
    for (Axis& axis : parts_->state.axes) {
        OtherSettings settings = axis.content().other;
        // As long as the members are not gathered, the wish stays in the settings for a later
        // change. It is cleared before the selections act, so it is met once.
        if (!settings.select || !axis.gathered()) continue;
        settings.select = false;
        axis.setOther(settings);
        for (Selection* selection : parts_->selections) selection->select({axis.id(), axis.otherMember()});
    }
}

Change::Change(Grid& grid, UndoText text) : grid_(grid), text_(text) {
    grid_.begin();
}

Change::~Change() {
    if (isOpen_) grid_.takeBack(std::uncaught_exceptions() > 0);
}

void Change::done() {
    grid_.finish(text_);
    isOpen_ = false;
}

// ---- Bundles

std::string Grid::pack(std::span<const MemberRef> members) const {
    // Qualified, because inside the class the member of this name hides the free function.
    return grid::pack(parts_->state, members);
}
std::string Grid::pack(std::span<const QmdsId> categories, AddOptions options) const {
    return grid::pack(parts_->state, categories, options);
}
Bundle Grid::unpack(std::string_view text) {
    return grid::unpack(parts_->state, text);
}

// ---- The stored form

std::vector<cube::CustomSubset>& Grid::customSubsets() {
    return parts_->customSubsets;
}

void Grid::writeCustomSubsets(pugi::xml_node specification) const {
    if (parts_->customSubsets.empty()) return;
    // ReportSettings must be there already, so `writeGrid` goes first; on a missing node pugixml
    // appends nothing.
    pugi::xml_node subsets = specification.child("ReportSettings").append_child("custom_subsets");
    for (const cube::CustomSubset& each : parts_->customSubsets) each.write(subsets);
}

std::vector<std::string> Grid::readCustomSubsets(pugi::xml_node specification) {
    std::vector<cube::CustomSubset>& subsets = parts_->customSubsets;
    for (const pugi::xml_node& element : specification.child("ReportSettings").child("custom_subsets").children())
        subsets.push_back(cube::CustomSubset::read(element));
    return cube::createAll(subsets, parts_->state.cube);
}

void Grid::write(pugi::xml_node specification) {
    parts_->state.pool.beginWriting();
    writeGrid(specification, parts_->state, TextUse::File);
    writeCustomSubsets(specification);
}

void Grid::writeCopy(pugi::xml_node specification) {
    parts_->state.pool.beginWriting();
    writeGrid(specification, parts_->state, TextUse::File, Alike::Joined);
    writeCustomSubsets(specification);
}

void Grid::writeNames(pugi::xml_node connection, const NamePool::NameText& names) {
    parts_->state.pool.write(connection, *parts_->state.calculations, names);
}

void Grid::writeUndo(pugi::xml_node specification) {
    writeGrid(specification, parts_->state, TextUse::Undo);
}

void Grid::writeNames(pugi::xml_node connection) {
    GridState& state = parts_->state;
    const bool isEmpty =
        std::ranges::all_of(state.axes, [](const Axis& axis) { return axis.content().blocks.empty(); });
    state.pool.write(connection, *state.calculations, !isEmpty || state.mode == Mode::Reporter);
}

void Grid::readNames(pugi::xml_node connection) {
    parts_->missing = parts_->state.pool.read(connection, *parts_->state.calculations);
}

const std::vector<std::string>& Grid::missing() const {
    return parts_->missing;
}

bool Grid::lacksSets() const {
    return !parts_->state.setOrders.empty();
}

const std::vector<int>& Grid::unplacedSets() const {
    return parts_->unplaced;
}

void Grid::read(pugi::xml_node specification) {
    GridState& state = parts_->state;
    readWhole([&] {
        // Cleared first, so that `lacksSets` speaks of this reading alone.
        state.setOrders.clear();
        StoredGrid stored = readGrid(specification, state);
        // Mode, settings and line are in place before the groups are filled, because `fill` works
        // from the state.
        state.mode = stored.mode;
        state.settings = stored.settings;
        state.pool.readLine(specification.child("ReportSettings"));
        for (const AxisId id : allAxes) {
            AxisContent& content = stored.axes[static_cast<std::size_t>(id)];
            for (Block& block : content.blocks)
                for (Group& group : block)
                    if (group.owner != 0) fill(group, state, id);
            // Counted after the filling, which makes the trees grow; the error lets `readWhole`
            // restore what was there.
            if (countPositions(content.blocks) > MostPositions)
                throw support::ReadError(
                    "The report is too large: an axis would have more than two billion positions.");
            state.axis(id).setContent(std::move(content));
        }
        state.current = stored.current;
        state.sortAsked = stored.sortAsked;
        state.sets = std::move(stored.sets);
    });
    // Reached only when the reading succeeded; otherwise the selections still fit the restored
    // state.
    for (Selection* selection : parts_->selections) selection->forget();
}

// All of it or nothing.
void Grid::readWhole(const std::function<void()>& read) {
    Parts& parts = *parts_;
    GridState& state = parts.state;
    const Backup before(state);
    try {
        read();
        parts.unplaced = parts.sets.fillPlaces();
        // No change gathered effects here, so they are set by hand to have members and values
        // worked out anew; no hints are sent for them.
        state.effects = anyMembers | Effect::Values;
        refresh();
        state.effects = {};
        state.sortAsked = {};
    } catch (...) {
        before.restore(state);
        state.sortAsked = {};
        throw;
    }
    // Done whatever the refresh reported, since the whole state may be another one now.
    parts.cells.forget();
}

void Grid::writeArchived(pugi::xml_node specification) {
    writeGrid(specification, parts_->state, TextUse::Archive);
    writeCustomSubsets(specification);
}

void Grid::write(support::ArchiveWriter& archive, Record record) {
    if (record == Record::Sets) return writeSetRecord(archive, parts_->state);
    writeSuppressionRecord(archive, parts_->state);
}

void Grid::read(support::ArchiveReader& archive, Record record) {
    GridState& state = parts_->state;
    // Runs under the same kind of backup as a whole specification, so a record that fails leaves
    // the state as it was.
    readWhole([&] { record == Record::Sets ? readSetRecord(archive, state) : readSuppressionRecord(archive, state); });
}

}  // namespace grid
