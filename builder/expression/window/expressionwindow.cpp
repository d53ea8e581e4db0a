#include "builder/expression/window/expressionwindow.h"

#include <QApplication>
#include <QClipboard>
#include <QHBoxLayout>
#include <QKeyEvent>
#include <QLabel>
#include <QSplitter>
#include <QTextEdit>
#include <QToolButton>

#include "builder/diagram/diagrampane.h"
#include "builder/expression/modellanguage.h"
#include "builder/expression/packagelanguage.h"
#include "builder/language/messages.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/error.h"
#include "builder/modelaccess/packages.h"
#include "desktop/dialogs/ask.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace expressions {

using desktop::qt;
using namespace modelaccess;
namespace space = desktop::space;

namespace {

// Sizes at a font of the usual height, with which they grow.
constexpr int UsualLine = 18;
constexpr QSize Smallest{500, 370}, Usual{700, 500}, WithDiagram{850, 650};
constexpr int ComponentWidth = 220, TipHeight = 110, DiagramHeight = 300;

int scaled(const QWidget& widget, int size) {
    return size * std::max(widget.fontMetrics().height(), UsualLine) / UsualLine;
}
QSize scaled(const QWidget& widget, const QSize& size) {
    return {scaled(widget, size.width()), scaled(widget, size.height())};
}

QSplitter* splitter(Qt::Orientation direction, std::initializer_list<QWidget*> parts, QWidget* parent) {
    auto* made = new QSplitter(direction, parent);
    made->setChildrenCollapsible(false);
    for (QWidget* part : parts) {
        // The line between two parts keeps away from both.
        const int left = direction == Qt::Horizontal && made->count() > 0 ? space::Near : 0;
        const int top = direction == Qt::Vertical && made->count() > 0 ? space::Near : 0;
        const bool isLast = made->count() + 1 == static_cast<int>(parts.size());
        if (part->layout())
            part->layout()->setContentsMargins(left, top, direction == Qt::Horizontal && !isLast ? space::Near : 0,
                                               direction == Qt::Vertical && !isLast ? space::Near : 0);
        made->addWidget(part);
    }
    return made;
}

constexpr int Yes = 0;

}  // namespace

ExpressionWindow::ExpressionWindow(ExpressionLanguage& language, Subject subject, const std::string& title,
                                   const ExpressionOptions& options, QWidget* parent)
    : Dialog(title, parent),
      options_(options),
      language_(language),
      subject_(std::move(subject)),
      edit_(new ExpressionEdit(language_, this)) {
    if (subject_.model) savepoint_.emplace(subject_.model);
    setSizable();
    arrange();
    addOkCancel();

    edit_->begin(subject_.text);
    connect(edit_, &ExpressionEdit::moved, this, desktop::guard([this] { follow(); }));
    connect(edit_, &ExpressionEdit::membersChanged, this, desktop::guard([this] { modelChanged(); }));
    components_.changed = [this] { modelChanged(); };
    follow();
    edit_->setFocus();
}

// The diagram goes before what was done in the window is taken back.
ExpressionWindow::~ExpressionWindow() {
    delete diagram_;
}

// ---- Areas

// Tips stand below the text. For categories there is their diagram in place of them, over the whole width.
void ExpressionWindow::arrange() {
    QWidget* components = componentArea();
    QWidget* tips = tipArea();
    QWidget* diagram = subject_.dimension ? diagramArea() : nullptr;
    QWidget* expression = expressionArea(*components, diagram, *tips);
    const QList<int> widths{scaled(*this, ComponentWidth), scaled(*this, usual().width() - ComponentWidth)};
    const QList<int> heights{scaled(*this, usual().height() - (diagram ? DiagramHeight : TipHeight)),
                             scaled(*this, diagram ? DiagramHeight : TipHeight), scaled(*this, TipHeight)};
    QSplitter *across = nullptr, *down = nullptr;
    if (diagram) {
        across = splitter(Qt::Horizontal, {components, expression}, this);
        for (QWidget* area : {components, expression})
            area->layout()->setContentsMargins(area->layout()->contentsMargins() + QMargins(0, 0, 0, space::Near));
        down = splitter(Qt::Vertical, {across, diagram, tips}, this);
    } else {
        down = splitter(Qt::Vertical, {expression, tips}, this);
        across = splitter(Qt::Horizontal, {components, down}, this);
    }
    across->setStretchFactor(1, 1);
    down->setStretchFactor(diagram ? 1 : 0, 1);
    across->setSizes(widths);
    down->setSizes(heights);
    body().layout()->addWidget(diagram ? down : across);
}

QWidget* ExpressionWindow::area(const char* label, QWidget& content, const std::vector<QAction*>& actions) {
    auto* made = new QWidget(this);
    auto* title = new QLabel(label, made);
    title->setBuddy(&content);
    content.setObjectName(qt(desktop::nameOf(label)));
    auto* head = new QHBoxLayout;
    head->setSpacing(0);
    head->addWidget(title);
    head->addStretch();
    for (QAction* action : actions) {
        if (!action) {
            head->addSpacing(space::Group);
            continue;
        }
        auto* button = new QToolButton(made);
        button->setDefaultAction(action);
        button->setAutoRaise(true);
        button->setFocusPolicy(Qt::NoFocus);
        head->addWidget(button);
    }
    auto* layout = new QVBoxLayout(made);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(space::Tight);
    layout->addLayout(head);
    layout->addWidget(&content, 1);
    return made;
}

QAction* ExpressionWindow::action(const char* icon, const char* tip, std::function<void()> run) {
    auto* made = new QAction(desktop::icon(icon), tip, this);
    connect(made, &QAction::triggered, this, desktop::guard(std::move(run)));
    return made;
}

QAction* ExpressionWindow::toggle(const char* icon, const char* tip, QWidget& shown) {
    auto* made = new QAction(desktop::icon(icon), tip, this);
    made->setCheckable(true);
    made->setChecked(true);
    connect(made, &QAction::toggled, &shown, &QWidget::setVisible);
    return made;
}

QWidget* ExpressionWindow::componentArea() {
    tree_ = new desktop::Tree(components_, this);
    tree_->installEventFilter(this);
    insert_ = action("go-next", "Insert", [this] { insertSelected(); });
    insert_->setEnabled(false);
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] {
        const Offer* offer = components_.offer(tree_->current());
        insert_->setEnabled(offer && offer->canInsert());
        if (offer) showTip(tipOf(*offer));
    });
    connect(tree_, &desktop::Tree::rowActivated, this, desktop::guard([this](desktop::RowId row) {
                const Offer* offer = components_.offer(row);
                if (offer && offer->canInsert())
                    insertSelected();
                else
                    tree_->setOpen(row, !tree_->isOpen(row));
            }));
    return area("A&vailable Components:", *tree_, {insert_});
}

QWidget* ExpressionWindow::tipArea() {
    tip_ = new QTextEdit(this);
    tip_->setReadOnly(true);
    tip_->setTabChangesFocus(true);
    return area("Tips:", *tip_, {});
}

QWidget* ExpressionWindow::diagramArea() {
    diagram_ = new diagram::DiagramPane(this);
    connect(diagram_, &diagram::DiagramPane::activated, this, desktop::guard([this](const LwObject&) {
                if (edit_->insertObjects(diagram_->selectedObjects())) edit_->setFocus();
            }));
    return area("Categories Diagra&mmer:", *diagram_, {});
}

QWidget* ExpressionWindow::expressionArea(QWidget& components, QWidget* diagram, QWidget& tips) {
    QAction* shownComponents = toggle("view-list-details", "Available Components", components);
    shownComponents->setChecked(!subject_.isPlain);
    QAction* shownTips = toggle("help-about", "Tips", tips);
    shownTips->setChecked(!diagram && !subject_.isPlain);
    std::vector<QAction*> tools{shownComponents};
    if (diagram) tools.push_back(toggle("dimension", "Categories Diagrammer", *diagram));
    tools.insert(tools.end(), {shownTips, nullptr, action("edit-cut", "Cut (Ctrl + X)", [this] { edit_->cut(); }),
                               action("edit-copy", "Copy (Ctrl + C)", [this] { edit_->copy(); }),
                               action("edit-paste", "Paste (Ctrl + V)", [this] { edit_->paste(); }), nullptr,
                               action("edit-clear", "Clear definition", [this] { clearText(); })});
    return area("Expression &definition:", *edit_, tools);
}

QSize ExpressionWindow::sizeHint() const {
    return scaled(*this, Smallest);
}

QSize ExpressionWindow::usual() const {
    return diagram_ ? WithDiagram : Usual;
}

void ExpressionWindow::showEvent(QShowEvent* event) {
    Dialog::showEvent(event);
    if (std::exchange(shown_, true)) return;
    resize(scaled(*this, usual()));
    if (!diagram_) return;
    layout()->activate();  // its first place fits the room that it has
    diagram_->open(subject_.dimension.root(), subject_.dimension.views()[0]);
}

// ---- What can stand at the caret, and what stands there

void ExpressionWindow::follow() {
    if (!(options_.keepsComponents && shown_) && components_.set(language_.offers(edit_->words(), edit_->caret())))
        tree_->refresh();
    std::string tip;
    for (const ExpressionWord& word : edit_->words()) {
        if (word.begin > edit_->caret() || word.length == 0) break;
        if (edit_->caret() > word.end()) continue;
        const bool isTyped = edit_->caret() == edit_->text().size();
        tip = word.fault != modelaccess::Fault::None && !isTyped ? language_.faultTip(word) : language_.tip(word);
    }
    showTip(tip);
    // A question can't be asked before the key has done its work.
    if (std::exchange(settles_, true)) return;
    QMetaObject::invokeMethod(this, desktop::guard([this] { settle(); }), Qt::QueuedConnection);
}

void ExpressionWindow::settle() {
    settles_ = false;
    if (language_.settle(edit_->text(), edit_->words(), edit_->caret())) modelChanged();
}

void ExpressionWindow::modelChanged() {
    modelChanged_ = true;
    edit_->readAgain();
    components_.set(language_.offers(edit_->words(), edit_->caret()));
    tree_->refresh();
    if (diagram_) diagram_->refresh();
    for (const desktop::RowId set : components_.sets()) tree_->setOpen(set, true);
}

void ExpressionWindow::showTip(const std::string& tip) {
    const QString all = qt(tip).toHtmlEscaped();
    const qsizetype end = all.indexOf(u'\n');
    const QString title = all.left(end), rest = end < 0 ? QString() : all.mid(end + 1).replace(u'\n', "<br>");
    tip_->setHtml(title.isEmpty() ? QString() : "<b>" + title + "</b><br>" + rest);
}

void ExpressionWindow::insertSelected() {
    const Offer* offer = components_.offer(tree_->current());
    if (!offer || !offer->canInsert()) return;
    edit_->insert(Offer(*offer));
    edit_->setFocus();
}

bool ExpressionWindow::eventFilter(QObject* object, QEvent* event) {
    bool isDone = false;
    if (object == tree_ && event->type() == QEvent::KeyPress)
        desktop::guarded([&] { isDone = treeKey(static_cast<const QKeyEvent&>(*event)); });
    return isDone || Dialog::eventFilter(object, event);
}

bool ExpressionWindow::treeKey(const QKeyEvent& key) {
    const desktop::RowId row = tree_->current();
    const Offer* offer = components_.offer(row);
    if (!offer) return false;
    if (key.matches(QKeySequence::Copy)) {
        if (!offer->text.empty()) QApplication::clipboard()->setText(qt(offer->text));
        return true;
    }
    if (key.modifiers() == Qt::AltModifier && (key.key() == Qt::Key_Up || key.key() == Qt::Key_Down))
        return components_.move(row, key.key() == Qt::Key_Up ? -1 : 1);
    if (key.key() != Qt::Key_Delete) return false;
    if (components_.removeMember(row)) return true;
    if (!offer->object.as<modelaccess::LwCategorySet>()) return false;
    edit_->removeNames(modelaccess::LwObject(offer->object));
    return true;
}

void ExpressionWindow::clearText() {
    if (edit_->text().empty()) return;
    if (desktop::ask({.text = "Are you sure you want to delete all text in the Expression Editor?",
                      .buttons = {"&Yes", "&No"},
                      .mark = desktop::Mark::Question},
                     this) == Yes)
        edit_->clearText();
}

// ---- The end

bool ExpressionWindow::agreed() {
    result_ = platform::trim(edit_->text());
    try {
        if (!options_.allowsFaults) language_.verify(result_);
    } catch (const LwError& error) {
        if (error.isCancelled()) return false;
        std::string reason = error.details.empty() ? error.text : error.details.front();
        const bool corrects = desktop::ask({.text = "The expression cannot be saved as it contains an error.",
                                            .help = reason + "\nDo you want to correct the error?",
                                            .buttons = {"&Yes", "&No"}},
                                           this) == Yes;
        corrects ? edit_->setFocus() : Dialog::reject();
        return false;
    }
    language_.finish(result_);
    if (savepoint_) savepoint_->keep();
    return true;
}

void ExpressionWindow::reject() {
    const bool hasChanged = edit_->text() != subject_.text || modelChanged_;
    if (!hasChanged || desktop::ask({.text = "This action will close the expression editor, and you will lose any "
                                             "changes that you may have made.",
                                     .help = "Are you sure?",
                                     .buttons = {"&Yes", "&No"},
                                     .mark = desktop::Mark::Question},
                                    this) == Yes)
        Dialog::reject();
}

void showCalculation(QWidget* parent, const std::string& label, const std::string& text) {
    constexpr int Lines = 6;
    desktop::Dialog dialog(language::LoadStringT(language::MessageId::CategoryCalculation), parent);
    desktop::Form form(dialog.body());
    form.value("Label:", label);
    QPlainTextEdit* calculation = form.text("C&alculation:", Lines);
    calculation->setPlainText(qt(text));
    calculation->setReadOnly(true);
    dialog.addButton("Close", [&dialog] { dialog.accept(); });
    dialog.run();
}

std::optional<std::string> editExpression(QWidget* parent, const LwExpression& expression, const std::string& title,
                                          const ExpressionOptions& options) {
    QWidget* shown = nullptr;
    ModelLanguage::AskDataClass askDataClass;
    if (options.askDataClass) askDataClass = [&] { return options.askDataClass(*shown); };
    ModelLanguage language(expression, std::move(askDataClass));
    const bool isNull = platform::equalIgnoringCase(expression.text(), "null");
    ExpressionWindow window(language,
                            {.text = isNull ? std::string() : expression.text(),
                             .model = expression.model(),
                             .dimension = expression.place().as<LwDimension>()},
                            title, options, parent);
    shown = &window;
    return window.run() ? std::optional(window.result()) : std::nullopt;
}

std::optional<std::string> editInPackage(QWidget* parent, const LwDataSource& query, PackageText kind,
                                         const std::string& text) {
    using language::MessageId;
    PackageLanguage packages(modelaccess::openService(query), kind);
    const MessageId title = kind == PackageText::Filter ? MessageId::FilterDefinition : MessageId::AttributeCalculation;
    ExpressionWindow window(packages, {.text = text, .isPlain = !packages.isKnown()}, language::LoadStringT(title), {},
                            parent);
    return window.run() ? std::optional(window.result()) : std::nullopt;
}

}  // namespace expressions
