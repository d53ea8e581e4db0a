/*
 * Lets the user arrange toolbars, menus and launch items on copies, which reach the Toolbars only
 * in agreed(). One tree offers the commands, the other shows the rows of the bar chosen in the
 * list above it. Drags, the buttons for adding and the Insert key all end in Shown::drop(), so the
 * rules for placing a row stand there alone. Launch items are known by their place in the list, so
 * deleting one also renumbers the rows that name later ones.
 */
#include "desktop/commands/customize.h"

#include <algorithm>
#include <deque>

#include <QAction>
#include <QComboBox>
#include <QGridLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QMimeData>
#include <QPushButton>
#include <QVBoxLayout>

#include "desktop/commands/commands.h"
#include "desktop/commands/toolbars.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "desktop/texts.h"

namespace desktop {
namespace {

constexpr char Format[] = "application/x-mirvane-command";
constexpr QSize ListSize{14, 16};  // in line heights

class LaunchItemDialog : public Dialog {
  public:
    LaunchItemDialog(LaunchItem& item, const std::vector<std::string>& copies, QWidget* parent)
        : Dialog(utf8(shown(Text::LaunchItem)), parent) {
        Form form(body());
        bind(form.edit(utf8(shown(Text::ItemCaption))), item.caption).required();
        bind(form.edit(utf8(shown(Text::ItemProgram))), item.program).required();
        bind(form.edit(utf8(shown(Text::ItemArguments))), item.arguments);
        std::vector<Option> options;
        // The value of an option is the name's place in `copies`, as the size is read before the
        // option is added: 0 for the first, 1 for the second.
        for (const std::string& name : copies) options.push_back({name, static_cast<std::int64_t>(options.size())});
        if (!options.empty()) bind(form.list(utf8(shown(Text::ItemCopy)), options), item.copyFirst);
        bind(form.check(utf8(shown(Text::ItemMinimise))), item.minimiseFirst);
        addOkCancel();
    }
};

// The number travels as decimal text, which Shown::drop() reads back.
std::unique_ptr<QMimeData> dataOf(RowId row) {
    auto data = std::make_unique<QMimeData>();
    data->setData(Format, QByteArray::number(static_cast<qulonglong>(row)));
    return data;
}

}  // namespace

// Rows are the commands' ids.
class CustomizeDialog::All : public RowSource {
  public:
    All(Toolbars& toolbars, Commands& commands)
        : toolbars_(toolbars), commands_(commands), items(toolbars.launchItems()) {
        // Ids from idOf(0) up belong to launch items. They are left out here because children()
        // adds them from `items`, which follows what the user edits.
        for (const int id : commands.ids())
            if (id < toolbars.idOf(0)) ids_.push_back(id);
        // Sorted by the caption without "&" and "...", which Commands keeps as the action's object
        // name.
        std::ranges::sort(ids_, {}, [&](int id) { return commands.action(id)->objectName(); });
    }
    std::vector<RowId> children(RowId parent) override {
        if (parent != Root) return {};
        std::vector<RowId> rows(ids_.begin(), ids_.end());
        rows.insert(rows.end(), below.begin(), below.end());
        for (std::size_t i = 0; i < items.size(); ++i) rows.push_back(static_cast<RowId>(toolbars_.idOf(i)));
        return rows;
    }
    Look look(RowId row, int) override {
        const int id = static_cast<int>(row);
        // Taken from the edited copy, since an item made in this dialog has no action yet.
        if (id >= toolbars_.idOf(0)) return {.text = items[placeOf(id)].caption, .icon = "system-run"};
        const char* icon = commands_.command(id)->icon;
        return {.text = utf8(commands_.action(id)->objectName()), .icon = *icon ? icon : NoIcon};
    }
    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override { return dataOf(rows.front()); }
    std::size_t placeOf(int id) const { return static_cast<std::size_t>(id - toolbars_.idOf(0)); }
    bool isItem(RowId row) const { return row >= static_cast<RowId>(toolbars_.idOf(0)); }

  private:
    Toolbars& toolbars_;
    Commands& commands_;
    std::vector<int> ids_;

  public:
    std::deque<LaunchItem> items;  // as they will be
    std::vector<int> below;        // menus and lists of the chosen menu
};

// What is on the chosen toolbar. A row is numbered when it comes, since separators are all alike.
class CustomizeDialog::Shown : public RowSource {
  public:
    struct Row {
        RowId row;
        int id;
    };
    explicit Shown(CustomizeDialog& dialog) : dialog_(dialog) {}

    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> rows;
        if (parent == Root) std::ranges::transform(this->rows(), std::back_inserter(rows), &Row::row);
        return rows;
    }
    Look look(RowId row, int) override {
        const int id = std::ranges::find(rows(), row, &Row::row)->id;
        if (id == Separator) return {.text = utf8(shown(Text::SeparatorEntry)), .icon = NoIcon, .quiet = true};
        return dialog_.all_->look(static_cast<RowId>(id), 0);
    }
    // The mark tells drop() to move this row instead of making a new one: row 3 travels as 2^63 +
    // 3.
    std::unique_ptr<QMimeData> drag(std::span<const RowId> rows) override { return dataOf(rows.front() | Own); }
    bool accepts(const QMimeData& data, const DropPlace& place) override {
        // Rows take nothing onto themselves, only before or behind them; the free space counts as
        // Root and is accepted.
        return data.hasFormat(Format) && (place.where != DropPlace::On || place.row == Root);
    }
    // Takes the moved row out, then looks for the target, whose place may have shifted by that.
    // With rows 1, 2, 3, dropping 3 before 1 gives 3, 1, 2. If the target isn't on the bar, the
    // row goes to the end.
    void drop(const QMimeData& data, const DropPlace& place) override {
        const RowId dragged = data.data(Format).toULongLong();
        auto& rows = this->rows();
        // A copy, because erasing below moves the rows in the vector.
        const Row row =
            dragged & Own ? *std::ranges::find(rows, dragged & ~Own, &Row::row) : make(static_cast<int>(dragged));
        // A row dropped at itself stays. Otherwise the erase would remove the target, and the row
        // would land at the end.
        if (place.row == row.row) return;
        std::erase_if(rows, [&](const Row& old) { return old.row == row.row; });
        auto before = std::ranges::find(rows, place.row, &Row::row);
        if (before != rows.end() && place.where == DropPlace::Behind) ++before;
        rows.insert(before, row);
        dialog_.shownTree_->refresh();
        dialog_.shownTree_->select(row.row);
    }
    // The counter runs on over all bars and is never set back, so no two rows share a number, even
    // when the same command stands twice.
    Row make(int id) { return {++last_, id}; }
    std::vector<Row>& rows() { return bars[static_cast<std::size_t>(dialog_.bar_)]; }

    // One list for each of the toolbars' bars, in the same order; chooseBar() and agreed() rely on
    // equal places.
    std::vector<std::vector<Row>> bars;

  private:
    static constexpr RowId Own = RowId{1} << 63;  // marks a row that moves within the toolbar
    CustomizeDialog& dialog_;
    RowId last_ = 0;
};

CustomizeDialog::CustomizeDialog(Toolbars& toolbars, Commands& commands, QWidget* parent)
    : Dialog(utf8(shown(Text::Customize)), parent),
      toolbars_(toolbars),
      commands_(commands),
      all_(std::make_unique<All>(toolbars, commands)),
      shown_(std::make_unique<Shown>(*this)),
      allTree_(new Tree(*all_, this)),
      shownTree_(new Tree(*shown_, this)) {
    auto* grid = new QGridLayout;
    static_cast<QVBoxLayout*>(body().layout())->addLayout(grid);
    auto* label = new QLabel(shown(Text::AllCommands), this);
    label->setBuddy(allTree_);
    grid->addWidget(label, 0, 0);
    grid->addWidget(barList(), 0, 2);
    for (const auto& [tree, name, column] : {std::tuple{allTree_, "commands", 0}, {shownTree_, "shown", 2}}) {
        tree->setObjectName(name);
        tree->setRootIsDecorated(false);
        tree->setMinimumSize(ListSize * fontMetrics().height());
        tree->installEventFilter(this);
        grid->addWidget(tree, 1, column);
    }
    grid->addLayout(buttonsBetween(), 1, 1);
    grid->addLayout(buttonsBelow(), 2, 0, 1, 3);
    addOkCancel();
    setSizable();
}

// The toolbars, of which one is arranged.
QComboBox* CustomizeDialog::barList() {
    auto* bars = new QComboBox(this);
    bars->setObjectName("toolbar");
    for (const Toolbars::Bar& bar : toolbars_.bars()) {
        // A bar without a widget is a menu, and is named as one.
        bars->addItem(bar.widget ? qt(bar.name) : shown(Text::MenuNamed, {qt(bar.name)}));
        auto& rows = shown_->bars.emplace_back();
        for (const int id : bar.now) rows.push_back(shown_->make(id));
    }
    // Connected only after the entries are in, since the first addItem() already changes the
    // current index and would call chooseBar() half-way.
    connect(bars, &QComboBox::currentIndexChanged, this, [this](int bar) { chooseBar(bar); });
    return bars;
}

QPushButton* CustomizeDialog::button(Text text, std::function<void()> pressed) {
    auto* button = new QPushButton(shown(text), this);
    button->setObjectName(qt(nameOf(utf8(shown(text)))));
    // Push buttons in a dialog are otherwise pressed by Enter when they have the focus.
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, std::move(pressed));
    return button;
}

QLayout* CustomizeDialog::buttonsBetween() {
    auto* buttons = new QVBoxLayout;
    buttons->addWidget(button(Text::Add, [this] { put(allTree_->current()); }));
    buttons->addWidget(button(Text::Remove, [this] { take(); }));
    buttons->addSpacing(2 * fontMetrics().height());
    buttons->addWidget(button(Text::Up, [this] { move(-1); }));
    buttons->addWidget(button(Text::Down, [this] { move(+1); }));
    buttons->addWidget(button(Text::AddSeparator, [this] { put(Separator); }));
    buttons->addStretch();
    buttons->addWidget(button(Text::Reset, [this] { reset(); }));
    return buttons;
}

QLayout* CustomizeDialog::buttonsBelow() {
    auto* buttons = new QHBoxLayout;
    buttons->addWidget(button(Text::NewItem, [this] { editItem(true); }));
    buttons->addWidget(button(Text::ChangeItem, [this] { editItem(false); }));
    buttons->addWidget(button(Text::DeleteItem, [this] { dropItem(); }));
    buttons->addStretch();
    return buttons;
}

// As children the trees would be deleted only by the base class, after the row sources they refer
// to are gone.
CustomizeDialog::~CustomizeDialog() {
    delete allTree_;  // before what they show
    delete shownTree_;
}

void CustomizeDialog::chooseBar(int bar) {
    bar_ = bar;
    const Toolbars::Bar& chosen = toolbars_.bars()[static_cast<std::size_t>(bar)];
    const std::vector<int> commands = commands_.ids();
    all_->below.clear();
    // For a menu, the submenus and lists among its standard entries are offered as well, since
    // ids() leaves them out and a removed one could not be put back. From {New, Separator,
    // RecentList} that is RecentList.
    if (!chosen.widget)
        std::ranges::copy_if(chosen.standard, std::back_inserter(all_->below), [&](int id) {
            return id != Separator && std::ranges::find(commands, id) == commands.end();
        });
    allTree_->refresh();
    shownTree_->refresh();
}

// Behind what is selected on the toolbar.
void CustomizeDialog::put(RowId command) {
    // Goes the way of a drag from the list of commands, so it makes a new row each time, also for
    // a command that is already there.
    shown_->drop(*dataOf(command), {shownTree_->current(), DropPlace::Behind});
}

// Only the chosen bar returns to its standard; the others keep their changes. The rows get new
// numbers.
void CustomizeDialog::reset() {
    shown_->rows().clear();
    for (const int id : toolbars_.bars()[static_cast<std::size_t>(bar_)].standard)
        shown_->rows().push_back(shown_->make(id));
    shownTree_->refresh();
}

void CustomizeDialog::take() {
    auto& rows = shown_->rows();
    const auto row = std::ranges::find(rows, shownTree_->current(), &Shown::Row::row);
    if (row == rows.end()) return;
    const auto next = rows.erase(row);
    // The selection goes to the row that moved up, or to the last one. Of A, B, C, removing B
    // selects C, and removing C selects B.
    const RowId stays = rows.empty() ? Root : (next == rows.end() ? rows.back() : *next).row;
    shownTree_->refresh();
    shownTree_->select(stays);
}

void CustomizeDialog::move(int by) {
    auto& rows = shown_->rows();
    const auto row = std::ranges::find(rows, shownTree_->current(), &Shown::Row::row);
    const auto place = row - rows.begin() + by;
    // The test for end() is needed besides the range: with nothing found, a step of -1 would give
    // the place of the last row.
    if (row == rows.end() || place < 0 || place >= static_cast<std::ptrdiff_t>(rows.size())) return;
    std::iter_swap(row, rows.begin() + place);
    shownTree_->refresh();
}

void CustomizeDialog::editItem(bool fresh) {
    if (!fresh && !all_->isItem(allTree_->current())) return;
    // A new item gets the place behind the last, but the list grows only once its dialog is agreed
    // to. Until then the edits are in a copy, so cancelling changes nothing.
    const std::size_t place = fresh ? all_->items.size() : all_->placeOf(static_cast<int>(allTree_->current()));
    LaunchItem item = fresh ? LaunchItem{} : all_->items[place];
    if (!LaunchItemDialog(item, toolbars_.copies(), this).run()) return;
    if (fresh) all_->items.emplace_back();
    all_->items[place] = item;
    allTree_->refresh();
    allTree_->select(static_cast<RowId>(toolbars_.idOf(place)));
}

// Items behind it move up by one, on the toolbars, too.
void CustomizeDialog::dropItem() {
    if (!all_->isItem(allTree_->current())) return;
    const int id = static_cast<int>(allTree_->current());
    all_->items.erase(all_->items.begin() + static_cast<std::ptrdiff_t>(all_->placeOf(id)));
    // Goes through every bar, not just the chosen one. The item's own rows must go first, or a
    // later item that takes over its number would be mistaken for it. When the second of three
    // items goes, rows of the third then name the second; ordinary commands have lower ids and
    // stay.
    for (auto& rows : shown_->bars) {
        std::erase_if(rows, [&](const Shown::Row& row) { return row.id == id; });
        for (Shown::Row& row : rows) row.id -= row.id > id;
    }
    allTree_->refresh();
    shownTree_->refresh();
}

// Insert adds, Delete removes, and Alt with Up or Down moves a row. A key used here is kept from
// the tree, which would otherwise act on it, too.
bool CustomizeDialog::eventFilter(QObject* object, QEvent* event) {
    if (event->type() != QEvent::KeyPress) return Dialog::eventFilter(object, event);
    const auto& key = static_cast<const QKeyEvent&>(*event);
    const bool alt = key.modifiers() & Qt::AltModifier;
    if (object == allTree_ && key.key() == Qt::Key_Insert)
        put(allTree_->current());
    else if (object == shownTree_ && key.key() == Qt::Key_Delete)
        take();
    else if (object == shownTree_ && alt && (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down))
        move(key.key() == Qt::Key_Up ? -1 : +1);
    else
        return Dialog::eventFilter(object, event);
    return true;
}

bool CustomizeDialog::agreed() {
    // The items are set before the bars, whose ids already count by the new list.
    if (all_->items != toolbars_.launchItems()) toolbars_.setLaunchItems(all_->items);
    for (std::size_t bar = 0; bar < shown_->bars.size(); ++bar) {
        std::vector<int> ids;
        std::ranges::transform(shown_->bars[bar], std::back_inserter(ids), &Shown::Row::id);
        toolbars_.set(bar, std::move(ids));
    }
    return true;
}

}  // namespace desktop
