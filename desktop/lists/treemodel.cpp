/*
 * Serves the rows of a RowSource to Qt's views as a tree of branches, each read from the source
 * when it is first needed. An index points to the Branch that holds its row, not to the one below
 * it, so the row's id is found by place alone and the parent through the branch. Changes come in
 * through refresh, which compares what was read with the source and hands the differences to drop,
 * insert and reorder. Each of these tells the views before and after it touches the rows.
 */
#include "desktop/lists/treemodel.h"

#include <algorithm>

#include "desktop/guard.h"
#include "desktop/text.h"

namespace desktop {

TreeModel::TreeModel(RowSource& source)
    : source_(source), root_(std::make_unique<Branch>()), headings_(source.headings()) {}

TreeModel::~TreeModel() = default;

RowId TreeModel::row(const QModelIndex& index) const {
    return index.isValid() ? static_cast<Branch*>(index.internalPointer())->rows[index.row()] : Root;
}

// Makes the branch below a row when it is first wanted, still unread. Its place is kept so that
// indexOf can name the row without a search; setPlaces must correct it whenever rows move.
TreeModel::Branch& TreeModel::branchOf(const QModelIndex& parent) const {
    if (!parent.isValid()) return *root_;
    Branch& above = *static_cast<Branch*>(parent.internalPointer());
    auto& branch = above.below[row(parent)];
    if (!branch) branch.reset(new Branch{.row = row(parent), .parent = &above, .place = parent.row()});
    return *branch;
}

QModelIndex TreeModel::indexOf(const Branch& branch) const {
    return branch.parent ? createIndex(branch.place, 0, branch.parent) : QModelIndex();
}

void TreeModel::read(Branch& branch) const {
    // The mark is set before the source is asked, so a call that comes back here meanwhile finds
    // no rows instead of asking again. After a failure the branch counts as read and empty until
    // closed() clears the mark.
    if (std::exchange(branch.read, true)) return;
    branch.failed = !guarded([&] { branch.rows = source_.children(branch.row); });
}

void TreeModel::closed(const QModelIndex& index) {
    if (Branch& branch = branchOf(index); std::exchange(branch.failed, false)) branch.read = false;
}

QModelIndex TreeModel::index(int place, int column, const QModelIndex& parent) const {
    if (place < 0 || column < 0 || column >= columnCount({})) return {};
    Branch& branch = branchOf(parent);
    read(branch);
    return place < static_cast<int>(branch.rows.size()) ? createIndex(place, column, &branch) : QModelIndex();
}

QModelIndex TreeModel::parent(const QModelIndex& index) const {
    return index.isValid() ? indexOf(*static_cast<Branch*>(index.internalPointer())) : QModelIndex();
}

int TreeModel::rowCount(const QModelIndex& parent) const {
    if (parent.column() > 0) return 0;
    Branch& branch = branchOf(parent);
    read(branch);
    return static_cast<int>(branch.rows.size());
}

int TreeModel::columnCount(const QModelIndex&) const {
    return std::max(1, static_cast<int>(headings_.size()));
}

// Answers without reading the branch, and looks with find rather than branchOf so that no Branch
// is made for a mere question. A failed branch says yes, so it can still be opened and, once
// closed, tried again.
bool TreeModel::hasChildren(const QModelIndex& parent) const {
    if (!parent.isValid()) return true;
    if (parent.column() > 0) return false;
    const auto& below = static_cast<Branch*>(parent.internalPointer())->below;
    if (!below.empty())
        if (const auto found = below.find(row(parent)); found != below.end() && found->second->read)
            return found->second->failed || !found->second->rows.empty();
    return source_.hasChildren(row(parent));
}

QVariant TreeModel::data(const QModelIndex& index, int role) const {
    if (role != Qt::DisplayRole && role != Qt::EditRole && role != Qt::CheckStateRole) return {};
    if (!index.isValid()) return {};  // views copy the current row, also when there is none
    const Look look = source_.look(row(index), index.column());
    if (role != Qt::CheckStateRole) return qt(look.text);
    if (!look.tick) return {};
    return *look.tick == Tick::All ? Qt::Checked : *look.tick == Tick::Some ? Qt::PartiallyChecked : Qt::Unchecked;
}

bool TreeModel::setData(const QModelIndex& index, const QVariant& value, int role) {
    bool taken = false;
    guarded([&] {
        if (role == Qt::EditRole)
            taken = source_.edit(row(index), index.column(), utf8(value.toString()));
        else if (role == Qt::CheckStateRole) {
            source_.tick(row(index), value.toInt() == Qt::Checked);
            taken = true;
        }
    });
    if (taken) emit dataChanged(index, index);
    return taken;
}

QVariant TreeModel::headerData(int section, Qt::Orientation, int role) const {
    if (section >= static_cast<int>(headings_.size())) return {};
    if (role == Qt::DisplayRole) return qt(headings_[section]);
    if (role != Qt::TextAlignmentRole || root_->rows.empty()) return {};
    const Look first = source_.look(root_->rows.front(), section);  // headings stand as their columns do
    return int(Qt::AlignVCenter | (first.right ? Qt::AlignRight : Qt::AlignLeft));
}

// The same for all, since views ask for each row of a branch. What can be edited is asked when somebody tries to.
Qt::ItemFlags TreeModel::flags(const QModelIndex&) const {
    return Qt::ItemIsEnabled | Qt::ItemIsSelectable | Qt::ItemIsEditable | Qt::ItemIsUserCheckable |
           Qt::ItemIsDragEnabled | Qt::ItemIsDropEnabled;
}

// Looks through what is known first, then climbs: the source names the parent, which is found the
// same way, and its branch is read. With only the top read and row 7 below 5 below 2, find(7)
// looks for 5 and that for 2, which is known; then the branches of 2 and 5 are read on the way
// back.
QModelIndex TreeModel::find(RowId row) {
    if (row == Root) return {};
    if (const QModelIndex known = search(*root_, row); known.isValid()) return known;
    const std::optional<RowId> above = source_.parent(row);
    if (!above) return {};
    const QModelIndex parent = find(*above);
    // The top has an invalid index too, so only for other rows does that mean the parent wasn't
    // found.
    if (*above != Root && !parent.isValid()) return {};
    Branch& branch = branchOf(parent);
    read(branch);
    const auto place = std::ranges::find(branch.rows, row);
    return place == branch.rows.end() ? QModelIndex() : createIndex(int(place - branch.rows.begin()), 0, &branch);
}

QModelIndex TreeModel::search(Branch& branch, RowId row) const {
    read(*root_);
    const auto place = std::ranges::find(branch.rows, row);
    if (place != branch.rows.end()) return createIndex(static_cast<int>(place - branch.rows.begin()), 0, &branch);
    for (const auto& [id, below] : branch.below)
        if (const QModelIndex found = search(*below, row); found.isValid()) return found;
    return {};
}

// Strikes off all known rows in one walk through the branches and looks up just the rest one by
// one. The result doesn't keep the order asked for, and a row given twice comes once.
QModelIndexList TreeModel::find(std::span<const RowId> rows) {
    std::unordered_set<RowId> wanted(rows.begin(), rows.end());
    QModelIndexList found;
    read(*root_);
    search(*root_, wanted, found);
    for (const RowId row : std::vector(wanted.begin(), wanted.end()))  // in branches that were never open
        if (const QModelIndex index = find(row); index.isValid()) found.append(index);
    return found;
}

void TreeModel::search(Branch& branch, std::unordered_set<RowId>& rows, QModelIndexList& found) const {
    for (std::size_t place = 0; place < branch.rows.size() && !rows.empty(); ++place)
        if (rows.erase(branch.rows[place])) found.append(createIndex(static_cast<int>(place), 0, &branch));
    for (const auto& [id, below] : branch.below) search(*below, rows, found);
}

// The index must be valid. With rows 4 5 6 7, a branch below 6 and `from` at 5, this gives 5 and
// 6. The span looks into the branch and holds only until its rows change.
std::span<const RowId> TreeModel::stretch(const QModelIndex& from) const {
    const Branch& branch = *static_cast<Branch*>(from.internalPointer());
    const auto rows = std::span<const RowId>(branch.rows).subspan(static_cast<std::size_t>(from.row()));
    if (branch.below.empty()) return rows;
    const auto open = std::ranges::find_if(rows, [&](RowId row) { return branch.below.contains(row); });
    return rows.first(static_cast<std::size_t>(open - rows.begin()) + (open != rows.end()));
}

std::size_t TreeModel::countRows(const Branch& branch) {
    std::size_t count = branch.rows.size();
    for (const auto& [row, below] : branch.below) count += countRows(*below);
    return count;
}

void TreeModel::refresh() {
    // Another number of columns can't be told as a change of rows, so the views start anew and all
    // branches are forgotten.
    if (auto headings = source_.headings(); headings.size() != headings_.size()) {
        beginResetModel();
        headings_ = std::move(headings);
        root_ = std::make_unique<Branch>();
        endResetModel();
        return;
    }
    refresh(*root_);
}

// Brings one branch to the source's state in three steps. From rows 1 2 3 to 3 4 1, drop takes out
// 2, insert puts 4 behind 1 and 3, and reorder, which needs the same rows on both sides, makes 3 4
// 1 of them. Unread branches are skipped, and where the source fails the old rows stay.
void TreeModel::refresh(Branch& branch) {
    if (!branch.read) return;
    std::vector<RowId> now;
    if (!guarded([&] { now = source_.children(branch.row); })) return;
    if (now != branch.rows) {
        const std::unordered_set<RowId> wanted(now.begin(), now.end()), had(branch.rows.begin(), branch.rows.end());
        std::vector<RowId> gone, fresh;
        std::ranges::copy_if(branch.rows, std::back_inserter(gone), [&](RowId row) { return !wanted.contains(row); });
        std::ranges::copy_if(now, std::back_inserter(fresh), [&](RowId row) { return !had.contains(row); });
        drop(branch, gone);
        insert(branch, fresh);
        reorder(branch, std::move(now));
    }
    std::vector<Branch*> open;  // who hears of a change may open others meanwhile
    // Pointers hold while the map grows, since each Branch has its own place on the heap;
    // iterators need not.
    for (auto& [row, below] : branch.below) open.push_back(below.get());
    for (Branch* below : open) refresh(*below);
}

// Views are told of one stretch of rows that goes, so these gather at the end before.
void TreeModel::drop(Branch& branch, const std::vector<RowId>& rows) {
    if (rows.empty()) return;
    // Taking 2 and 4 from 1 2 3 4 5 first gives 1 3 5 2 4, and then places 3 to 4 go. 2 and 3
    // stand together already and go from places 1 to 2 without reordering.
    auto first = std::ranges::search(branch.rows, rows).begin();
    if (first == branch.rows.end()) {
        const std::unordered_set<RowId> gone(rows.begin(), rows.end());
        std::vector<RowId> order = branch.rows;
        std::ranges::stable_partition(order, [&](RowId row) { return !gone.contains(row); });
        reorder(branch, std::move(order));
        first = branch.rows.end() - static_cast<std::ptrdiff_t>(rows.size());
    }
    const int place = static_cast<int>(first - branch.rows.begin()), count = static_cast<int>(rows.size());
    beginRemoveRows(indexOf(branch), place, place + count - 1);
    branch.rows.erase(first, first + count);
    std::vector<std::unique_ptr<Branch>> closed;  // views look at them until the rows have gone
    for (const RowId row : rows)
        if (auto found = branch.below.extract(row)) closed.push_back(std::move(found.mapped()));
    setPlaces(branch);
    endRemoveRows();
}

void TreeModel::insert(Branch& branch, const std::vector<RowId>& rows) {
    if (rows.empty()) return;
    // New rows go to the end, where they move no other, so the places of the branches stay right;
    // reorder brings them where they belong.
    const int place = static_cast<int>(branch.rows.size());
    beginInsertRows(indexOf(branch), place, place + static_cast<int>(rows.size()) - 1);
    branch.rows.insert(branch.rows.end(), rows.begin(), rows.end());
    endInsertRows();
}

void TreeModel::reorder(Branch& branch, std::vector<RowId> rows) {
    if (rows == branch.rows) return;
    emit layoutAboutToBeChanged({QPersistentModelIndex(indexOf(branch))});
    // What views hold on to: selected and open rows, the current one.
    QModelIndexList before, after;
    std::unordered_map<RowId, int> places;
    // Gathered after the signal, since views may make such indexes on hearing it, and before the
    // rows change, since row() reads the old order. Indexes in deeper branches stay as they are:
    // they point to their own branch, and only its place changes.
    for (const QModelIndex& index : persistentIndexList())
        if (index.internalPointer() == &branch) {
            before.append(index);
            places[row(index)] = -1;
        }
    if (!places.empty())
        for (int place = 0; place < static_cast<int>(rows.size()); ++place)
            if (const auto found = places.find(rows[place]); found != places.end()) found->second = place;
    // An index on row 1 goes from place 0 to 1 when 1 2 3 becomes 3 1 2.
    for (const QModelIndex& index : before) after.append(createIndex(places[row(index)], index.column(), &branch));
    branch.rows = std::move(rows);
    setPlaces(branch);
    changePersistentIndexList(before, after);
    emit layoutChanged({QPersistentModelIndex(indexOf(branch))});
}

void TreeModel::setPlaces(Branch& branch) {
    if (branch.below.empty()) return;
    for (int place = 0; place < static_cast<int>(branch.rows.size()); ++place)
        if (const auto found = branch.below.find(branch.rows[place]); found != branch.below.end())
            found->second->place = place;
}

}  // namespace desktop
