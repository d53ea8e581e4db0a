/*
 * Shows an expression beside what can stand at the caret, a tip on the word there and, for
 * categories, their diagram, and gives back the text once it is taken. The edit field's signals
 * lead to follow(), which updates offers and tip and queues settle(), where the language may
 * change the model. modelChanged() then reads the text again before it refreshes what depends on
 * it. With a model, a savepoint spans the window's life and is kept in agreed(), after the
 * language has verified and finished the text. The functions at the end build the language first,
 * because the window refers to it.
 */
#include "builder/expression/window/expressionwindow.h"

#include <algorithm>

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
#include "desktop/application.h"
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
using language::listEntry;
using language::LoadStringT;
using language::MessageId;
using namespace modelaccess;
namespace space = desktop::space;

namespace {

// Sizes at a font of the usual height, with which they grow.
constexpr int UsualLine = 18;
constexpr QSize Smallest{500, 370};
// Where categories are written, their diagram is open in place of the tips.
constexpr WindowLayout WithDiagram{
    .optionsClosed = false, .tipsClosed = true, .vertical = 300, .width = 850, .height = 650};
constexpr WindowLayout Plain{.componentsClosed = true, .tipsClosed = true};
constexpr int HelpPage = 131220;

// The font counts from a height of 18 up: at 27, 500 becomes 500 * 27 / 18 = 750, while at 12 it
// stays 500. The product comes before the division, as 27 / 18 alone would be cut to 1.
int scaled(const QWidget& widget, int size) {
    return size * std::max(widget.fontMetrics().height(), UsualLine) / UsualLine;
}
QSize scaled(const QWidget& widget, const QSize& size) {
    return {scaled(widget, size.width()), scaled(widget, size.height())};
}

// Parts that can be sized, with a gap between them like that between controls.
class Parts : public QSplitter {
  public:
    Parts(Qt::Orientation direction, std::initializer_list<QWidget*> parts, QWidget* parent)
        : QSplitter(direction, parent) {
        setChildrenCollapsible(false);
        setHandleWidth(space::Near);
        // addWidget() asks createHandle() for each handle. In the body of this constructor that is
        // already the override below, so the gaps are in place from the start.
        for (QWidget* part : parts) addWidget(part);
    }

  private:
    struct Gap : QSplitterHandle {
        using QSplitterHandle::QSplitterHandle;
        // Draws nothing, so that the gap looks like bare window, yet it can still be gripped and
        // moved.
        void paintEvent(QPaintEvent*) override {}
    };
    QSplitterHandle* createHandle() override { return new Gap(orientation(), this); }
};

// The place of "&Yes" among the buttons given to desktop::ask, with whose answer it is compared.
// "&Yes" has to stay first in those lists.
constexpr int Yes = 0;

}  // namespace

// The savepoint is set before the field gets its text, so that what is done to the model from then
// on can be taken back. The parameter subject has been moved from by then, hence the body reads
// subject_. The layout is settled in steps, later ones over earlier ones: the usual one, that for
// a diagram, that for plain text, then what is read under options.layout. arrange() needs the
// result.
ExpressionWindow::ExpressionWindow(ExpressionLanguage& language, Subject subject, const std::string& title,
                                   const ExpressionOptions& options, QWidget* parent)
    : Dialog(title, parent),
      options_(options),
      language_(language),
      subject_(std::move(subject)),
      edit_(new ExpressionEdit(language_, this)) {
    if (subject_.model) savepoint_.emplace(subject_.model);
    desktop::setHelp(*this, HelpPage);
    setSizable();
    if (subject_.dimension) layout_ = WithDiagram;
    if (subject_.isPlain) layout_ = Plain;
    layout_.read(options.layout);
    arrange();
    addOkCancel();

    // The first text is set before the signals are connected, so follow() is called by hand once
    // the tree and the tip box exist. As shown_ is still false, it fills the tree even if the
    // options keep the components.
    edit_->begin(subject_.text);
    connect(edit_, &ExpressionEdit::moved, this, desktop::guard([this] { follow(); }));
    connect(edit_, &ExpressionEdit::membersChanged, this, desktop::guard([this] { modelChanged(); }));
    components_.changed = [this] { modelChanged(); };
    follow();
    edit_->setFocus();
}

// Diagrams go before what was done in the window is taken back, also those in windows above it, and the tree before
// what it shows.
ExpressionWindow::~ExpressionWindow() {
    // Members such as savepoint_ and components_ are destroyed after this body, but before the
    // QObject base deletes the children. What still needs them must therefore be deleted here by
    // hand; a deleted child leaves its parent, so it isn't deleted twice.
    for (QWidget* child : findChildren<QWidget*>(Qt::FindDirectChildrenOnly))
        if (child->isWindow()) delete child;
    delete diagram_;
    delete tree_;
}

// ---- Areas

// Tips stand below the text, the diagram of categories over the whole width.
void ExpressionWindow::arrange() {
    QWidget* components = componentArea();
    QWidget* tips = tipArea();
    QWidget* diagram = subject_.dimension ? diagramArea() : nullptr;
    // Comes after the other areas, because its buttons open and close them.
    QWidget* expression = expressionArea(*components, diagram, *tips);
    // With a diagram, down_ is the outer splitter, and components and text share its upper row.
    // Without one, across_ is the outer one, and the tips stay in the column of the text. done()
    // relies on this order when it reads the sizes: components first in across_, the text first in
    // down_.
    if (diagram) {
        across_ = new Parts(Qt::Horizontal, {components, expression}, this);
        down_ = new Parts(Qt::Vertical, {across_, diagram, tips}, this);
    } else {
        down_ = new Parts(Qt::Vertical, {expression, tips}, this);
        across_ = new Parts(Qt::Horizontal, {components, down_}, this);
    }
    across_->setStretchFactor(1, 1);
    down_->setStretchFactor(diagram ? 1 : 0, 1);
    const int below = scaled(*this, layout_.vertical);
    across_->setSizes({scaled(*this, layout_.horizontal), scaled(*this, layout_.width - layout_.horizontal)});
    // A height of 650 with a vertical of 300 asks for 350, 300 and 300. QSplitter fits them to the
    // room it has, and ignores the third where down_ has just two parts.
    down_->setSizes({scaled(*this, layout_.height) - below, below, below});
    body().layout()->addWidget(diagram ? down_ : across_);
}

QWidget* ExpressionWindow::area(const char* label, QWidget& content, const std::vector<QAction*>& actions) {
    auto* made = new QWidget(this);
    auto* title = new QLabel(label, made);
    // The buddy gets the focus when the label's mnemonic is pressed, as with Alt+V for the
    // components. The object name is made from the same label, and the tests find the widget by
    // it: a changed label changes both.
    title->setBuddy(&content);
    content.setObjectName(qt(desktop::nameOf(label)));
    auto* head = new QHBoxLayout;
    head->setSpacing(0);
    head->addWidget(title);
    head->addSpacing(space::Near);
    head->addStretch();
    for (QAction* action : actions) {
        if (!action) {
            head->addSpacing(space::Near);
            continue;
        }
        auto* button = new QToolButton(made);
        button->setDefaultAction(action);
        button->setObjectName(action->isCheckable() ? "Show " + action->text() : action->text());
        button->setAutoRaise(true);
        // The focus stays where it was, so that cut, copy and paste don't take it from the text.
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

QAction* ExpressionWindow::action(const char* icon, const std::string& tip, std::function<void()> run) {
    auto* made = new QAction(desktop::icon(icon), qt(tip), this);
    connect(made, &QAction::triggered, this, desktop::guard(std::move(run)));
    return made;
}

QAction* ExpressionWindow::toggle(const char* icon, const std::string& tip, QWidget& shown, bool isOpen) {
    auto* made = new QAction(desktop::icon(icon), qt(tip), this);
    made->setCheckable(true);
    made->setChecked(isOpen);
    // setChecked() ran before the connection below exists, so the first state has to be passed on
    // by hand.
    shown.setVisible(isOpen);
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
                // An offer that runs something comes first, then one that can be inserted. A row
                // with neither just folds or unfolds.
                if (offer && offer->run)
                    offer->run();
                else if (offer && offer->canInsert())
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
                // The whole selection is taken, not just the activated object. If some of it can't
                // stand at the caret, the focus stays in the diagram, where the user can choose
                // again.
                if (edit_->insertObjects(diagram_->selectedObjects())) edit_->setFocus();
            }));
    if (options_.equipDiagram) options_.equipDiagram(*diagram_);
    return area("Categories Diagra&mmer:", *diagram_, {});
}

QWidget* ExpressionWindow::expressionArea(QWidget& components, QWidget* diagram, QWidget& tips) {
    componentsShown_ =
        toggle("view-list-details", LoadStringT(MessageId::AvailableComponents), components, !layout_.componentsClosed);
    tipsShown_ = toggle("help-about", LoadStringT(MessageId::ExpressionTips), tips, !layout_.tipsClosed);
    std::vector<QAction*> tools{componentsShown_};
    // The diagram's state is held in layout_.optionsClosed. Without a diagram diagramShown_ stays
    // null, which done() checks before it reads the button.
    if (diagram) {
        diagramShown_ =
            toggle("dimension", LoadStringT(MessageId::CategoriesDiagrammer), *diagram, !layout_.optionsClosed);
        tools.push_back(diagramShown_);
    }
    tools.insert(tools.end(),
                 {tipsShown_, nullptr, action("edit-cut", LoadStringT(MessageId::TipCut), [this] { edit_->cut(); }),
                  action("edit-copy", LoadStringT(MessageId::TipCopy), [this] { edit_->copy(); }),
                  action("edit-paste", LoadStringT(MessageId::TipPaste), [this] { edit_->paste(); }), nullptr,
                  action("edit-clear", LoadStringT(MessageId::TipClearExpression), [this] { clearText(); })});
    return area("Expression &definition:", *edit_, tools);
}

QSize ExpressionWindow::sizeHint() const {
    return scaled(*this, Smallest);
}

void ExpressionWindow::showEvent(QShowEvent* event) {
    Dialog::showEvent(event);
    // A window can be shown more than once, for example after it was minimized. Resizing again
    // would undo what the user has sized, and the diagram would be opened anew.
    if (std::exchange(shown_, true)) return;
    resize(scaled(*this, {layout_.width, layout_.height}));
    if (!diagram_) return;
    layout()->activate();  // its first place fits the room that it has
    diagram_->open(subject_.dimension.root(), subject_.dimension.views()[0]);
}

// ---- What can stand at the caret, and what stands there

std::vector<Offer> ExpressionWindow::offers() {
    std::vector<Offer> offers = language_.offers(edit_->words(), edit_->caret());
    if (options_.openDiagram)
        offers.push_back({.label = LoadStringT(MessageId::CategoriesDiagrammer),
                          .tip = LoadStringT(MessageId::TipCategoriesDiagrammer),
                          .icon = "dimension",
                          .run = [this] { options_.openDiagram(*this); }});
    return offers;
}

void ExpressionWindow::follow() {
    // Components that are to be kept are set until the window is first shown, and after that by
    // modelChanged() alone.
    if (!(options_.keepsComponents && shown_) && components_.set(offers())) tree_->refresh();
    std::string tip;
    // The words come in the order of the text. Where the caret touches two of them, the later one
    // wins: in "max(" with the caret at 3, the word that ends at 3 is passed first, then the one
    // that begins there replaces its tip.
    for (const ExpressionWord& word : edit_->words()) {
        if (word.begin > edit_->caret() || word.length == 0) break;
        if (edit_->caret() > word.end()) continue;
        // With the caret at the very end the user is probably still writing the word, so its usual
        // tip is shown instead of its fault.
        const bool isTyped = edit_->caret() == edit_->text().size();
        tip = word.fault != modelaccess::Fault::None && !isTyped ? language_.faultTip(word) : language_.tip(word);
    }
    showTip(tip);
    // A question can't be asked before the key has done its work.
    if (std::exchange(settles_, true)) return;
    QMetaObject::invokeMethod(this, desktop::guard([this] { settle(); }), Qt::QueuedConnection);
}

void ExpressionWindow::settle() {
    // Cleared before the language is asked, so that a follow() caused by its changes can queue
    // another round. Several moves before this call share the one that is queued.
    settles_ = false;
    if (language_.settle(edit_->text(), edit_->words(), edit_->caret())) modelChanged();
}

void ExpressionWindow::modelChanged() {
    modelChanged_ = true;
    // The text is read first, since offers() asks the language with the words of the field. The
    // tree is refreshed whatever set() returns, unlike in follow(). modelChanged_ makes reject()
    // ask even if the text is the same in the end.
    edit_->readAgain();
    components_.set(offers());
    tree_->refresh();
    if (diagram_) diagram_->refresh();
    for (const desktop::RowId set : components_.sets()) tree_->setOpen(set, true);
}

void ExpressionWindow::showTip(const std::string& tip) {
    // Escaped before any tags are added, so that a "<" in a tip is shown as it is.
    // "left\ntext\ncount" becomes a bold "left" with "text" and "count" on lines of their own.
    // Without a line break end is -1, for which left() returns the whole string.
    const QString all = qt(tip).toHtmlEscaped();
    const qsizetype end = all.indexOf(u'\n');
    const QString title = all.left(end), rest = end < 0 ? QString() : all.mid(end + 1).replace(u'\n', "<br>");
    tip_->setHtml(title.isEmpty() ? QString() : "<b>" + title + "</b><br>" + rest);
}

void ExpressionWindow::insertSelected() {
    const Offer* offer = components_.offer(tree_->current());
    if (!offer || !offer->canInsert()) return;
    // Given as a copy: inserting moves the caret, follow() may then set other offers, and the one
    // that the pointer refers to can be gone before insert() returns.
    edit_->insert(Offer(*offer));
    edit_->setFocus();
}

bool ExpressionWindow::eventFilter(QObject* object, QEvent* event) {
    // Stays false if treeKey() doesn't come to its end, and the key then goes the usual way.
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
    // A member of a set is taken out of the set. On a set itself, its names are removed from the
    // text, again with a copy of the object, as the offers may change meanwhile. On other rows the
    // key isn't used.
    if (components_.removeMember(row)) return true;
    if (!offer->object.as<modelaccess::LwCategorySet>()) return false;
    edit_->removeNames(modelaccess::LwObject(offer->object));
    return true;
}

void ExpressionWindow::clearText() {
    if (edit_->text().empty()) return;
    if (desktop::ask({.text = LoadStringT(MessageId::ClearExpression),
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
        // A cancelled check is no fault: the window stays open without a question.
        if (error.isCancelled()) return false;
        std::string reason = error.details.empty() ? error.text : error.details.front();
        const bool corrects = desktop::ask({.text = listEntry(MessageId::ExpressionHasFault, 0),
                                            .help = reason + "\n" + listEntry(MessageId::ExpressionHasFault, 1),
                                            .buttons = {"&Yes", "&No"}},
                                           this) == Yes;
        // Dialog::reject() and not the one of this class, which would ask a second time whether
        // the changes may be lost. Either way OK has not succeeded, hence false.
        corrects ? edit_->setFocus() : Dialog::reject();
        return false;
    }
    // Before the savepoint is kept, so that a failure here leaves the model's changes to be taken
    // back with the window.
    language_.finish(result_);
    if (savepoint_) savepoint_->keep();
    return true;
}

void ExpressionWindow::reject() {
    // The text is compared as it stands, without trimming: a blank that was added at the end
    // already leads to the question.
    const bool hasChanged = edit_->text() != subject_.text || modelChanged_;
    if (!hasChanged || desktop::ask({.text = listEntry(MessageId::ExpressionChangesLost, 0),
                                     .help = listEntry(MessageId::ExpressionChangesLost, 1),
                                     .buttons = {"&Yes", "&No"},
                                     .mark = desktop::Mark::Question},
                                    this) == Yes)
        Dialog::reject();
}

void showCalculation(QWidget* parent, const std::string& label, const std::string& text) {
    constexpr int Lines = 6;
    desktop::Dialog dialog(LoadStringT(MessageId::CategoryCalculation), parent);
    desktop::Form form(dialog.body());
    form.value("Label:", label);
    QPlainTextEdit* calculation = form.text("C&alculation:", Lines);
    calculation->setPlainText(qt(text));
    calculation->setReadOnly(true);
    dialog.addButton("Close", [&dialog] { dialog.accept(); });
    dialog.run();
}

// As the user leaves it, at a font of the usual height.
void ExpressionWindow::done(int result) {
    // The reverse of scaled(): at a font 27 high, a width of 1050 is stored as 1050 * 18 / 27 =
    // 700.
    const auto unscaled = [this](int size) { return size * UsualLine / scaled(*this, UsualLine); };
    layout_.componentsClosed = !componentsShown_->isChecked();
    layout_.tipsClosed = !tipsShown_->isChecked();
    if (diagramShown_) layout_.optionsClosed = !diagramShown_->isChecked();
    // A hidden part has the size 0 in a QSplitter. Its last width is kept instead, so that it has
    // room when it is opened again.
    if (!layout_.componentsClosed) layout_.horizontal = unscaled(across_->sizes()[0]);
    const QList<int> below = down_->sizes().mid(1);
    // The parts below the text share one stored height, the greatest of them: 300 and a hidden 0
    // give 300. If none is open, the former value stays.
    if (const int height = *std::ranges::max_element(below); height > 0) layout_.vertical = unscaled(height);
    layout_.width = unscaled(width());
    layout_.height = unscaled(height());
    layout_.write(options_.layout);
    Dialog::done(result);
}

std::optional<std::string> editExpression(QWidget* parent, const LwExpression& expression, const std::string& title,
                                          const ExpressionOptions& options) {
    // The language needs the callback before there is a window to ask in, and the window needs the
    // language. The callback therefore holds a reference to this pointer, which is set below,
    // before run() lets the queued settle() happen.
    QWidget* shown = nullptr;
    ModelLanguage::AskDataClass askDataClass;
    if (options.askDataClass) askDataClass = [&] { return options.askDataClass(*shown); };
    ModelLanguage language(expression, std::move(askDataClass));
    // "null" in any case is shown as an empty field. It is also the text that reject() compares
    // with, so leaving it empty counts as no change.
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
    PackageLanguage packages(modelaccess::openService(query), kind);
    const MessageId title = kind == PackageText::Filter ? MessageId::FilterDefinition : MessageId::AttributeCalculation;
    // No model is given, so there is no savepoint. If the package's language isn't known, the
    // window opens with components and tips closed.
    ExpressionWindow window(packages, {.text = text, .isPlain = !packages.isKnown()}, LoadStringT(title), {}, parent);
    return window.run() ? std::optional(window.result()) : std::nullopt;
}

}  // namespace expressions
