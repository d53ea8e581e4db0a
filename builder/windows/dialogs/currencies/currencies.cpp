/*
 * Shows the currency tables of a model, a Base table and, with triangulation, a Euro table beside
 * it, and lets people edit currencies, rates and the columns that feed them. showCurrencies()
 * opens a Savepoint, makes sure that there is a Base table and keeps the whole only if the dialog
 * ends with OK. Inside, changes to currencies go straight to the model, and show() then refreshes
 * both trees and ends in follow(), which sets what is visible and enabled. Source columns are the
 * exception: they wait in each Table until storeColumns() writes them, before a load and on OK.
 */
#include "builder/windows/dialogs/currencies/currencies.h"

#include <QAbstractButton>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

#include "builder/modelaccess/runs.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/currencies/currencyrows.h"
#include "builder/windows/dialogs/currencies/currencyrules.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/associationlist.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
namespace {

using desktop::RowId;

// A table that doesn't exist yet has no columns. That is the usual case for the Euro table, which
// is there only with triangulation.
std::vector<Association> columnsOf(const LwCurrencyTable& table) {
    return table ? Edit<LwCurrencyTable>(table)->associations : std::vector<Association>();
}

// Everything is changed in the model at once; whoever opens it takes that back when the user cancels.
class CurrencyTableDialog : public desktop::Dialog {
  public:
    CurrencyTableDialog(const LwModel& model, const std::string& decimal, QWidget* parent)
        : Dialog(textOf(MessageId::CurrencyTableCaption), parent),
          model_(model),
          possible_(model.canHaveCurrencies()),
          base_(model, CurrencyTableKind::Base, decimal),
          euro_(model, CurrencyTableKind::Euro, decimal) {
        desktop::Form form(body());
        // Anything but None is the reason why this model can't have currencies. It is shown at the
        // top, and the check boxes, Add and Delete All are locked by the same test.
        if (possible_ != MessageId::None) form.note(textOf(messageOf(possible_)));
        // The model keeps no flag for this. The box starts ticked if either table has columns,
        // which is why storeColumns() empties them when it is off.
        external_ = !base_.columns.empty() || !euro_.columns.empty();
        bind(form.check("Use an e&xternal currency data source"), external_)
            .usable([this] { return possible_ == MessageId::None; })
            .changed([this] { follow(); });
        triangulated_ = hasEuro();
        bind(form.check("Use Euro &triangulation"), triangulated_)
            .usable([this] { return possible_ == MessageId::None; })
            .changed([this] { triangulate(); });
        auto* tables = new QWidget(&body());
        auto* row = new QHBoxLayout(tables);
        row->setContentsMargins(0, 0, 0, 0);
        row->setSpacing(desktop::space::Group);
        addTable(*row, "Base table columns", "&Base table:", base_);
        addTable(*row, "Euro table columns", "&Euro table:", euro_);
        form.fill(tables);
        buildButtons(form);
        addOkCancel();
        setSizable();
        // Comes last because it touches both trees and all buttons, which addTable() and
        // buildButtons() have to make first.
        follow();
    }

  protected:
    bool agreed() override {
        // Currencies and rates are in the model by now; the columns are all that is left to write.
        storeColumns();
        return true;
    }

  private:
    // One of the two tables: its rates, and above them the columns that feed it.
    struct Table {
        Table(const LwModel& model, CurrencyTableKind kind, const std::string& decimal)
            : kind(kind), rows(model, kind, decimal), columns(columnsOf(model.currencyTable(kind))) {}
        const CurrencyTableKind kind;
        CurrencyRows rows;
        std::vector<Association> columns;
        QWidget* source = nullptr;
        desktop::Tree* tree = nullptr;
    };

    bool hasEuro() const { return bool(model_.currencyTable(CurrencyTableKind::Euro)); }
    void addTable(QHBoxLayout& row, const char* columns, const char* label, Table& table);
    void buildButtons(desktop::Form& form);
    // Empty when the current row is a rate or there is none, so callers test the result or leave
    // that to canDelete().
    LwCurrencyRecord selected() { return used_->rows.currency(used_->tree->current()); }

    void add() { show(editCurrency(model_, {}, *this)); }
    void change() {
        if (const LwCurrencyRecord currency = selected()) show(editCurrency(model_, currency, *this));
    }
    void remove();
    void removeAll();
    void triangulate();
    void storeColumns();
    void load();
    void show(const LwCurrencyRecord& currency);
    void follow();

    const LwModel model_;
    const Outcome possible_;
    Table base_, euro_;
    Table* used_ = &base_;  // the last one in which something was selected
    bool triangulated_ = false, external_ = false;
    QPushButton *properties_ = nullptr, *add_ = nullptr, *delete_ = nullptr, *deleteAll_ = nullptr, *load_ = nullptr;
};

// The handlers made here keep references to the table and its rows, so it must live as long as the
// window. It is called with the members base_ and euro_ for that reason.
void CurrencyTableDialog::addTable(QHBoxLayout& row, const char* columns, const char* label, Table& table) {
    constexpr int Width = 18, Height = 16;  // in line heights
    CurrencyRows& rows = table.rows;
    auto* place = new QWidget(&body());
    auto* column = new QVBoxLayout(place);
    column->setContentsMargins(0, 0, 0, 0);
    row.addWidget(place, 1);
    table.source = new QWidget(place);
    table.source->setObjectName(columns);
    desktop::Form source(*table.source);
    table.source->layout()->setContentsMargins(0, 0, 0, 0);
    source.note(columns);
    // The list works on table.columns itself, from where storeColumns() later takes them.
    source.fill(new AssociationList(ObjectType::CurrencyTable, table.columns, {}, table.source));
    column->addWidget(table.source);
    auto* title = new QLabel(desktop::qt(label), place);
    column->addWidget(title);
    auto* tree = table.tree = new desktop::Tree(rows, place);
    tree->setObjectName(desktop::qt(desktop::nameOf(label)));
    tree->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
    title->setBuddy(tree);
    column->addWidget(tree, 1);

    // The message took the focus from the field, which closes only after this.
    rows.refused = [tree] {
        QMetaObject::invokeMethod(
            tree, [tree] { tree->setFocus(); }, Qt::QueuedConnection);
    };

    const auto editRate = [tree] { tree->beginEdit(tree->current(), CurrencyRows::Rate); };
    const auto key = [&](Qt::Key code, std::function<void()> run) {
        auto* shortcut = new QShortcut(QKeySequence(code), tree);
        // The key counts only while this very tree has the focus. Both trees define F2 and Delete,
        // and with a wider context Qt would find them ambiguous.
        shortcut->setContext(Qt::WidgetShortcut);
        connect(shortcut, &QShortcut::activated, this, desktop::guard(std::move(run)));
    };
    key(Qt::Key_F2, editRate);
    key(Qt::Key_Delete, [this] { remove(); });
    // A currency's row opens its window, a rate's row starts editing in place. change() goes by
    // used_, which the selection handler below has set to this table.
    connect(tree, &desktop::Tree::rowActivated, this, desktop::guard([this, &rows, editRate](RowId activated) {
                rows.currency(activated) ? change() : editRate();
            }));
    connect(tree, &desktop::Tree::rowsSelected, this, [this, tree, &table] {
        // A tree that merely loses its selection doesn't become the used one. Otherwise clearing
        // or refreshing one table could draw the buttons away from the other.
        if (tree->current() != desktop::Root) used_ = &table;
        // The trees exist before the buttons do, and follow() would run into null pointers until
        // buildButtons() is through.
        if (deleteAll_) follow();
    });
    connect(tree, &desktop::Tree::menuWanted, this, [this](const QPoint& where) {
        // The menu repeats the buttons with their texts and states and clicks them, so follow()
        // decides for both what is possible.
        QMenu menu(this);
        for (QPushButton* button : {properties_, add_, delete_, deleteAll_})
            menu.addAction(button->text(), button, &QPushButton::click)->setEnabled(button->isEnabled());
        menu.exec(where);
    });
}

void CurrencyTableDialog::buildButtons(desktop::Form& form) {
    auto* place = new QWidget(&body());
    auto* row = new QHBoxLayout(place);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(desktop::space::Near);
    const auto button = [&](const char* caption, std::function<void()> run) {
        auto* made = new QPushButton(caption, place);
        made->setObjectName(desktop::qt(desktop::nameOf(caption)));
        // Qt makes push buttons in a dialog auto-default, and Enter could then press one of these
        // instead of OK.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, desktop::guard(std::move(run)));
        row->addWidget(made);
        return made;
    };
    add_ = button("&Add New Currency...", [this] { add(); });
    properties_ = button("&Properties...", [this] { change(); });
    delete_ = button("&Delete", [this] { remove(); });
    deleteAll_ = button("De&lete All", [this] { removeAll(); });
    row->addStretch();
    load_ = button("L&oad Table", [this] { load(); });
    form.add(place);
}

void CurrencyTableDialog::remove() {
    const LwCurrencyRecord currency = selected();
    // The Delete key gets here without asking whether the button is enabled, so the test is needed
    // again. It also covers the empty record when no currency is selected.
    if (!canDelete(currency)) return;
    currency.remove();
    show({});
}

void CurrencyTableDialog::removeAll() {
    // Currencies that canDelete() refuses stay, so the table need not be empty afterwards.
    for (const LwCurrencyRecord& currency : model_.currencies().all())
        if (canDelete(currency)) currency.remove();
    show({});
}

// With triangulation, currencies of the monetary union are converted by way of the euro.
void CurrencyTableDialog::triangulate() {
    // The click has already changed triangulated_. It is put back to what the model says, so that
    // each early return leaves the box right: after ticking it, wanted is true and triangulated_
    // false until the end.
    const bool wanted = std::exchange(triangulated_, hasEuro());  // until it is so
    const LwCurrencyRecord standard = model_.currencyTable(CurrencyTableKind::Base).defaultCurrency();
    const Edit<LwCurrencyRecord> its(standard);
    if (wanted && platform::equalIgnoringCase(its->countryCode, textOf(MessageId::EuroCode))) {
        ask(messageOf({MessageId::NoTriangulationWithEuroBase}));
        return;
    }
    // The question is asked, for switching on as well as off, only if at least one currency
    // belongs to the union.
    bool anyMember = false;
    for (const LwCurrencyRecord& currency : model_.currencies())
        anyMember |= Edit<LwCurrencyRecord>(currency)->inMonetaryUnion;
    if (anyMember && ask(messageOf({MessageId::ResetRatesForTriangulation}, Answer::Yes)) != Answer::Yes) return;
    // Making or removing the table and resetting the rates belong together; if one of them throws,
    // keep() isn't reached and none of it stays.
    Savepoint whole(model_);
    if (wanted) {
        Edit<LwCurrencyTable> table = model_.newCurrencyTable();
        table->kind = CurrencyTableKind::Euro;
        table.update();
    } else {
        model_.currencyTable(CurrencyTableKind::Euro).remove();
    }
    // What a euro is worth is typed at the base currency, for each of its dates.
    if (Edit<LwCurrencyRecord> base(standard); wanted && !base->dateLevel) {
        base->dateLevel = dateLevels(model_).front();
        base.update();
    }
    standard.resetRates();
    // A base currency outside the union passes true, the value that CurrencyDialog passes for
    // Reset::Union; one inside passes false, as for Reset::All.
    model_.resetCurrencyRates(!its->inMonetaryUnion);
    whole.keep();
    triangulated_ = wanted;
    show({});
}

// Columns count only with an external source.
void CurrencyTableDialog::storeColumns() {
    for (Table* table : {&base_, &euro_}) {
        const LwCurrencyTable stored = model_.currencyTable(table->kind);
        // The Euro table is missing without triangulation, and its columns have nowhere to go.
        if (!stored) continue;
        Edit<LwCurrencyTable> edit(stored);
        // With the box off the model loses its columns, but table->columns keeps them, so ticking
        // the box again brings them back while the window is open.
        edit->associations = external_ ? table->columns : std::vector<Association>();
        if (!edit.isChanged()) continue;
        edit.update();
        // Takes back what the model has made of the columns. Without an external source this would
        // empty the lists.
        if (external_) table->columns = columnsOf(stored);
    }
}

void CurrencyTableDialog::load() {
    // Loading works from the model, so the columns on screen have to be there first.
    storeColumns();
    const bool loaded = desktop::guarded([this] { loadCurrencyRates(model_); });
    // Runs after a failure too, so that the trees show whatever the model now holds.
    show({});
    if (loaded) used_->tree->setFocus();
}

void CurrencyTableDialog::show(const LwCurrencyRecord& currency) {
    // Both trees are refreshed before selecting, because a new currency has no row until then. The
    // selection is made only in the table used last.
    base_.tree->refresh();
    euro_.tree->refresh();
    if (currency) used_->tree->select(currency.id());
    follow();
}

void CurrencyTableDialog::follow() {
    // The parent holds title, tree and columns, so the whole Euro half goes out of sight together.
    euro_.tree->parentWidget()->setVisible(hasEuro());
    for (const Table* table : {&base_, &euro_}) table->source->setVisible(external_);
    load_->setVisible(external_);
    const LwCurrencyRecord currency = selected();
    properties_->setEnabled(bool(currency));
    delete_->setEnabled(canDelete(currency));
    add_->setEnabled(possible_ == MessageId::None);
    deleteAll_->setEnabled(possible_ == MessageId::None);
}

void removeTable(BuilderWindow& window) {
    if (ask(messageOf({MessageId::DeleteCurrencyTable}, Answer::Yes)) != Answer::Yes) return;
    const LwModel model = window.document().model();
    changeInOneStep(model, [&] { model.removeCurrencies(); });
}

}  // namespace

// One step for Undo. A model gets its table as soon as somebody looks at it.
void showCurrencies(BuilderWindow& window) {
    const LwModel model = window.document().model();
    Savepoint all(model);
    all.beginStep();
    // The Base table must exist before the window opens, as triangulate() asks it for its default
    // currency without testing for it.
    if (!model.currencyTable(CurrencyTableKind::Base)) {
        Edit<LwCurrencyTable> table = model.newCurrencyTable();
        table->kind = CurrencyTableKind::Base;
        table.update();
    }
    model.synchronizeCurrencyRates();
    // Without OK nothing is kept, not even a Base table made just above. The savepoints inside the
    // window lie within this one.
    if (CurrencyTableDialog(model, window.document().application().separators().decimal, &window).run()) all.keep();
}

void addCurrencies(Registry& registry) {
    registry.add(ModelCommand{.id = CurrencyTables, .run = showCurrencies});
    registry.add(ModelCommand{.id = RemoveCurrencyTable, .run = removeTable});
}

}  // namespace windows
