#include "builder/windows/dialogs/currencies/currencies.h"

#include <QAbstractButton>
#include <QHBoxLayout>
#include <QLabel>
#include <QMenu>
#include <QPushButton>
#include <QShortcut>
#include <QVBoxLayout>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/currencies/currencyrows.h"
#include "builder/windows/dialogs/currencies/currencyrules.h"
#include "builder/windows/kinds.h"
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

// Everything is changed in the model at once; whoever opens it takes that back when the user cancels.
class CurrencyTableDialog : public desktop::Dialog {
  public:
    CurrencyTableDialog(const LwModel& model, const std::string& decimal, QWidget* parent)
        : Dialog(textOf(MessageId::CurrencyTableCaption), parent),
          model_(model),
          possible_(model.canHaveCurrencies()),
          baseRows_(model, CurrencyTableKind::Base, decimal),
          euroRows_(model, CurrencyTableKind::Euro, decimal) {
        desktop::Form form(body());
        if (possible_ != MessageId::None) form.note(messageOf(possible_).text);
        triangulated_ = hasEuro();
        bind(form.check("Use Euro &triangulation"), triangulated_)
            .usable([this] { return possible_ == MessageId::None; })
            .changed([this] { triangulate(); });
        auto* tables = new QWidget(&body());
        auto* row = new QHBoxLayout(tables);
        row->setContentsMargins(0, 0, 0, 0);
        row->setSpacing(desktop::space::Group);
        base_ = addTable(*row, "&Base table:", baseRows_);
        euro_ = addTable(*row, "&Euro table:", euroRows_);
        form.fill(tables);
        buildButtons(form);
        addOkCancel();
        setSizable();
        used_ = base_;
        follow();
    }

  private:
    bool hasEuro() const { return bool(model_.currencyTable(CurrencyTableKind::Euro)); }
    desktop::Tree* addTable(QHBoxLayout& row, const char* label, CurrencyRows& rows);
    void buildButtons(desktop::Form& form);
    CurrencyRows& rowsOf(const desktop::Tree* tree) { return tree == euro_ ? euroRows_ : baseRows_; }
    LwCurrencyRecord selected() { return rowsOf(used_).currency(used_->current()); }

    void add() { show(editCurrency(model_, {}, *this)); }
    void change() {
        if (const LwCurrencyRecord currency = selected()) show(editCurrency(model_, currency, *this));
    }
    void remove();
    void removeAll();
    void triangulate();
    void show(const LwCurrencyRecord& currency);
    void follow();

    const LwModel model_;
    const Outcome possible_;
    CurrencyRows baseRows_, euroRows_;
    bool triangulated_ = false;
    desktop::Tree *base_ = nullptr, *euro_ = nullptr;
    desktop::Tree* used_ = nullptr;  // the last one in which something was selected
    QPushButton *properties_ = nullptr, *add_ = nullptr, *delete_ = nullptr, *deleteAll_ = nullptr;
};

desktop::Tree* CurrencyTableDialog::addTable(QHBoxLayout& row, const char* label, CurrencyRows& rows) {
    constexpr int Width = 18, Height = 16;  // in line heights
    auto* table = new QWidget(&body());
    auto* column = new QVBoxLayout(table);
    column->setContentsMargins(0, 0, 0, 0);
    row.addWidget(table, 1);
    auto* title = new QLabel(desktop::qt(label), table);
    column->addWidget(title);
    auto* tree = new desktop::Tree(rows, table);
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
        shortcut->setContext(Qt::WidgetShortcut);
        connect(shortcut, &QShortcut::activated, this, desktop::guard(std::move(run)));
    };
    key(Qt::Key_F2, editRate);
    key(Qt::Key_Delete, [this] { remove(); });
    connect(tree, &desktop::Tree::rowActivated, this, desktop::guard([this, &rows, editRate](RowId activated) {
                rows.currency(activated) ? change() : editRate();
            }));
    connect(tree, &desktop::Tree::rowsSelected, this, [this, tree] {
        if (tree->current() != desktop::Root) used_ = tree;
        if (deleteAll_) follow();
    });
    connect(tree, &desktop::Tree::menuWanted, this, [this](const QPoint& where) {
        QMenu menu(this);
        for (QPushButton* button : {properties_, add_, delete_, deleteAll_})
            menu.addAction(button->text(), button, &QPushButton::click)->setEnabled(button->isEnabled());
        menu.exec(where);
    });
    return tree;
}

void CurrencyTableDialog::buildButtons(desktop::Form& form) {
    auto* place = new QWidget(&body());
    auto* row = new QHBoxLayout(place);
    row->setContentsMargins(0, 0, 0, 0);
    row->setSpacing(desktop::space::Near);
    const auto button = [&](const char* caption, std::function<void()> run) {
        auto* made = new QPushButton(caption, place);
        made->setObjectName(desktop::qt(desktop::nameOf(caption)));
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
    form.add(place);
}

void CurrencyTableDialog::remove() {
    const LwCurrencyRecord currency = selected();
    if (!canDelete(currency)) return;
    currency.remove();
    show({});
}

void CurrencyTableDialog::removeAll() {
    for (const LwCurrencyRecord& currency : model_.currencies().all())
        if (canDelete(currency)) currency.remove();
    show({});
}

// With triangulation, currencies of the monetary union are converted by way of the euro.
void CurrencyTableDialog::triangulate() {
    const bool wanted = std::exchange(triangulated_, hasEuro());  // until it is so
    const LwCurrencyRecord standard = model_.currencyTable(CurrencyTableKind::Base).defaultCurrency();
    const Edit<LwCurrencyRecord> its(standard);
    if (wanted && platform::equalIgnoringCase(its->countryCode, textOf(MessageId::EuroCode))) {
        ask(messageOf({MessageId::NoTriangulationWithEuroBase}));
        return;
    }
    bool anyMember = false;
    for (const LwCurrencyRecord& currency : model_.currencies())
        anyMember |= Edit<LwCurrencyRecord>(currency)->inMonetaryUnion;
    if (anyMember && ask(messageOf({MessageId::ResetRatesForTriangulation}, Answer::Yes)) != Answer::Yes) return;
    Savepoint whole(model_);
    if (wanted) {
        Edit<LwCurrencyTable> table = model_.newCurrencyTable();
        table->kind = CurrencyTableKind::Euro;
        table.update();
    } else {
        model_.currencyTable(CurrencyTableKind::Euro).remove();
    }
    model_.resetCurrencyRates(!its->inMonetaryUnion);
    whole.keep();
    triangulated_ = wanted;
    show({});
}

void CurrencyTableDialog::show(const LwCurrencyRecord& currency) {
    base_->refresh();
    euro_->refresh();
    if (currency) used_->select(currency.id());
    follow();
}

void CurrencyTableDialog::follow() {
    euro_->parentWidget()->setVisible(hasEuro());
    const LwCurrencyRecord currency = selected();
    properties_->setEnabled(bool(currency));
    delete_->setEnabled(canDelete(currency));
    add_->setEnabled(possible_ == MessageId::None);
    deleteAll_->setEnabled(possible_ == MessageId::None);
}

void removeTable(BuilderWindow& window) {
    if (ask(messageOf({MessageId::DeleteCurrencyTable}, Answer::Yes)) != Answer::Yes) return;
    window.document().model().checkpoint();
    window.document().model().removeCurrencies();
}

}  // namespace

// One step for Undo. A model gets its table as soon as somebody looks at it.
void showCurrencies(BuilderWindow& window) {
    const LwModel model = window.document().model();
    model.checkpoint();
    Savepoint all(model);
    if (!model.currencyTable(CurrencyTableKind::Base)) {
        Edit<LwCurrencyTable> table = model.newCurrencyTable();
        table->kind = CurrencyTableKind::Base;
        table.update();
    }
    model.synchronizeCurrencyRates();
    if (CurrencyTableDialog(model, window.document().application().separators().decimal, &window).run()) all.keep();
}

void addCurrencies(Registry& registry) {
    registry.add(ModelCommand{.id = CurrencyTables, .run = showCurrencies});
    registry.add(ModelCommand{.id = RemoveCurrencyTable, .run = removeTable});
}

}  // namespace windows
