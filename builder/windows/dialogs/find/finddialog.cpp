/*
 * Searches the categories of a model from a dialog that stays open beside it. The controls are
 * bound to settings_; find() compares these with begun_, the settings the current search started
 * with, and step() then either goes on with search_ or builds a new one from criteria(). While
 * step() is searching, a Running object on its stack turns the find button into a stop button, and
 * running_ points to it. Stopping and closing just set flags then, which take effect once the
 * search returns.
 */
#include "builder/windows/dialogs/find/finddialog.h"

#include <algorithm>

#include <QComboBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLayout>
#include <QLineEdit>
#include <QLocale>
#include <QPushButton>
#include <QSignalBlocker>

#include "builder/windows/kinds.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/dialogs/busy.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using Match = CategorySearch::Match;
constexpr int LongestText = 257;

void setOptions(QComboBox& list, const std::vector<desktop::Option>& options) {
    // Clearing and refilling changes the current entry. Unblocked, those signals would reach the
    // bound handlers and could overwrite the setting that the list is about to show.
    const QSignalBlocker quiet(list);
    list.clear();
    for (const desktop::Option& option : options) list.addItem(desktop::qt(option.text), qlonglong(option.value));
}

}  // namespace

// A search under way: only this dialog can be used meanwhile.
class FindDialog::Running {
  public:
    explicit Running(FindDialog& dialog) : dialog_(dialog), busy_(dialog) {
        dialog.running_ = this;
        dialog.find_->setText(desktop::qt(textOf(MessageId::StopButton)));
        dialog.host_.onStep([this] {
            const auto count = static_cast<qulonglong>(dialog_.search_->searched());
            dialog_.setWindowTitle(desktop::qt(textOf(MessageId::SearchedCategories)) + QLocale().toString(count));
            // stopped_ is read after this call, so that a stop arriving during it counts in the
            // same step and not one step later.
            busy_.step();
            return stopped_ ? Proceed::StopAndKeep : Proceed::GoOn;
        });
    }
    ~Running() {
        // The callback holds a pointer to this object and has to be gone before the object is.
        dialog_.host_.onStep({});
        dialog_.running_ = nullptr;
        dialog_.find_->setText(desktop::qt(textOf(MessageId::FindNextButton)));
        dialog_.setWindowTitle(desktop::qt(textOf(MessageId::FindCaption)));
    }
    void stop() { stopped_ = true; }

  private:
    FindDialog& dialog_;
    desktop::Busy busy_;
    bool stopped_ = false;
};

// The order matters: addUpper() makes lower_, which addLower() fills; the buttons must exist
// before fold() sets the text of one; and the lists must exist before loadDimensions() fills them.
FindDialog::FindDialog(const LwModel& model, WindowHost& host, FindPlace place, QWidget* parent)
    : Dialog(textOf(MessageId::FindCaption), parent), model_(model), host_(host), place_(std::move(place)) {
    addUpper();
    addLower();
    find_ = addButton(textOf(MessageId::FindNextButton), [this] { find(); });
    addButton("&Close", [this] { reject(); });
    options_ = addButton(textOf(MessageId::ShowOptions), [this] { fold(!folded_); });
    find_->setEnabled(false);
    bind.onChange([this] { showSummary(); });
    loadDimensions();
    fold(true);
}

void FindDialog::addUpper() {
    desktop::Form form(body());
    text_ = form.editableList("Fi&nd what:");
    text_->lineEdit()->setMaxLength(LongestText);
    text_->setMinimumContentsLength(32);
    bind(text_, settings_.text);
    // find_ is still null here, since the constructor makes the buttons later. The text must not
    // be changed before that.
    connect(text_, &QComboBox::editTextChanged, this,
            [this](const QString& text) { find_->setEnabled(!text.isEmpty()); });
    // Usable just where criteria() would look at the pattern, as wildcards and whole matches take
    // precedence over it.
    bind(form.list("&Simple patterns:", options(MessageId::ListSearchPattern, 0)), settings_.pattern).usable([this] {
        return !settings_.wildcards && !settings_.matchWhole;
    });
    // A new search begins at the first category.
    bind(form.list("&Direction:",
                   {{textOf(MessageId::SearchPrevious), Previous}, {textOf(MessageId::SearchNext), Next}}),
         direction_)
        .usable([this] { return search_.has_value(); });
    summary_ = form.note("");
    lower_ = form.add(new QWidget(&body()));
}

void FindDialog::addLower() {
    desktop::Form form(*lower_);
    lower_->layout()->setContentsMargins({});
    bind(form.check("&Match the case"), settings_.matchCase).usable([this] {
        return settings_.field != SearchField::Id;
    });
    // Whole matches and wildcards shut each other out: whichever is set makes the other unusable.
    bind(form.check("Match the &whole category"), settings_.matchWhole).usable([this] { return !settings_.wildcards; });
    QAbstractButton* const wildcards = form.check("&Use wildcards");
    wildcards->setToolTip("* stands for any characters, ? for one: \"T*\" finds what begins with T.");
    bind(wildcards, settings_.wildcards).usable([this] { return !settings_.matchWhole; });
    form.group("Search");
    dimensions_ = form.list("Dim&ension(s):");
    levels_ = form.list("Le&vel:");
    bind(dimensions_, settings_.dimension).changed([this] {
        // A level belongs to one dimension, so its id means nothing in another. The level goes
        // back to all before the list is refilled, and bind.show() then brings lists and settings
        // together.
        settings_.level = 0;
        loadLevels();
        bind.show();
    });
    bind(levels_, settings_.level).usable([this] { return settings_.dimension != 0; });
    bind(form.list("Ca&tegory:", options(MessageId::ListSearchField)), settings_.field);
}

// ---- What there is to choose

void FindDialog::loadDimensions() {
    std::vector<desktop::Option> options{{textOf(MessageId::SearchAllDimensions), 0}};
    for (const LwDimension& dimension : place_.dimensions()) options.push_back({dimension.name(), dimension.id()});
    // A dimension looked for earlier may be gone from the model. Its id would then match no entry,
    // so the search falls back to all dimensions and, with them, all levels.
    if (std::ranges::count(options, std::int64_t{settings_.dimension}, &desktop::Option::value) == 0)
        settings_.dimension = settings_.level = 0;
    setOptions(*dimensions_, options);
    loadLevels();
    bind.show();
    showSummary();
}

void FindDialog::loadLevels() {
    std::vector<desktop::Option> options{{textOf(MessageId::SearchAllLevels), 0}};
    // loadDimensions() has already dropped ids that no longer exist, so it has to run first when
    // the model may have changed; find() would otherwise be asked for a dimension that is gone.
    if (settings_.dimension)
        for (const LwLevel& level : LwDimension(model_.find(settings_.dimension)).levels())
            options.push_back({level.qualifiedName(), level.id()});
    if (std::ranges::count(options, std::int64_t{settings_.level}, &desktop::Option::value) == 0) settings_.level = 0;
    setOptions(*levels_, options);
}

// The model may have changed while the user was there.
void FindDialog::changeEvent(QEvent* event) {
    Dialog::changeEvent(event);
    // Only gaining the focus matters, and the lists stay untouched during a search. Events may
    // also arrive while the dialog is being built, when lower_ is still null.
    if (event->type() != QEvent::ActivationChange || !isActiveWindow() || running_ || !lower_) return;
    // Without a model there is nothing to search. The dialog is still inside its own event handler
    // here, so it is deleted later and not at once.
    if (model_.exists())
        loadDimensions();
    else
        deleteLater();
}

void FindDialog::fold(bool folded) {
    folded_ = folded;
    lower_->setVisible(!folded);
    summary_->setVisible(folded);
    options_->setText(desktop::qt(textOf(folded ? MessageId::ShowOptions : MessageId::HideOptions)));
    showSummary();
}

void FindDialog::showSummary() {
    std::string options;
    if (settings_.matchWhole) options = "Match the whole category";
    // This overwrites the line above, which gives wildcards the same precedence as in criteria().
    // Matching the case is added to either: "Use wildcards, Match the case".
    if (settings_.wildcards) options = "Use wildcards";
    if (settings_.matchCase) options += options.empty() ? "Match the case" : ", Match the case";
    summary_->setText(
        desktop::qt(textOf(MessageId::OptionsSummary) + options + "\n" + textOf(MessageId::DimensionSummary)) +
        dimensions_->currentText());
}

// ---- Searching

void FindDialog::keyPressEvent(QKeyEvent* event) {
    if (event->key() != Qt::Key_F3 || event->isAutoRepeat()) return Dialog::keyPressEvent(event);
    // The disabled button stands for an empty text, so F3 does nothing then. It does not stop a
    // running search either, unlike the button itself.
    if (!running_ && find_->isEnabled()) press(event->modifiers() & Qt::ShiftModifier ? Previous : Next);
}

void FindDialog::press(Direction direction) {
    direction_ = direction;
    bind.show();
    find();
}

CategorySearch::Settings FindDialog::criteria() const {
    return {.text = settings_.text,
            .match = settings_.wildcards    ? Match::Wildcards
                     : settings_.matchWhole ? Match::Whole
                                            : settings_.pattern,
            .matchCase = settings_.matchCase,
            .field = settings_.field,
            .dimension = LwDimension(settings_.dimension ? model_.find(settings_.dimension) : LwObject()),
            .level = LwLevel(settings_.level ? model_.find(settings_.level) : LwObject())};
}

// The same button starts and stops, so a call during a search means stop, and no second search can
// begin inside the first.
void FindDialog::find() {
    if (running_) return running_->stop();
    if (!taken() || settings_.text.empty()) return;
    remember();
    // Case can change on the way; all else begins anew.
    FindSettings same = settings_;
    // With the case made equal, the comparison sees the other settings alone. If "book" was begun
    // without matching the case and just that box is ticked, changed stays false and the search
    // continues from where it is.
    same.matchCase = begun_.matchCase;
    const bool changed = !(same == begun_);
    // A new search starts at the first category and has nothing before it, so going back is turned
    // into going forward, and the user is told.
    if (search_ && changed && direction_ == Previous) {
        ask(messageOf({MessageId::SearchCriteriaChanged}));
        direction_ = Next;
    }
    step(changed);
}

void FindDialog::step(bool changed) {
    // begun_ is taken over together with the new search, so that the next find() compares with
    // what this one is really looking for.
    if (!search_ || changed) {
        search_.emplace(criteria());
        direction_ = Next;
        begun_ = settings_;
    } else {
        search_->look(settings_.text, settings_.matchCase);
    }
    LwCategory found;
    try {
        // The scope ends before a handler below runs. When a failure is shown, running_ is already
        // null and the button and title are back as they were.
        const Running running(*this);
        found = direction_ == Next ? search_->next() : search_->previous();
    } catch (const LwError& error) {
        // Reaching the end is no breakdown: search_ is kept, so the user can still turn round.
        // After another error its state is of no use and the next find() begins anew.
        if (error.number != MessageId::SearchFinished) {
            search_.reset();
            direction_ = Next;
            text_->setFocus();
        }
        if (!closing_) showFailure(std::current_exception());
    }
    bind.show();
    // A close asked for during the search is carried out now. The flag is cleared first, and as
    // running_ is null again, reject() really closes this time.
    if (std::exchange(closing_, false)) return reject();
    if (!found) return;
    place_.show(found);
    activateWindow();  // the next key goes on from here
}

// The latest first, each once.
void FindDialog::remember() {
    // Taking out an earlier entry first keeps each text once: with "pen", "book" in the list,
    // looking for "book" gives "book", "pen".
    std::erase(history_, settings_.text);
    history_.insert(history_.begin(), settings_.text);
    std::vector<desktop::Option> options;
    for (const std::string& text : history_) options.push_back({text});
    setOptions(*text_, options);
    // Refilling an editable list also touches its edit field, so the text is put back, again
    // without signals.
    const QSignalBlocker quiet(*text_);
    text_->setEditText(desktop::qt(settings_.text));
}

void FindDialog::reject() {
    if (running_) {
        // The search is still on the stack below this call, so search_ must not be destroyed yet.
        // step() calls reject() again when it has ended.
        closing_ = true;
        return running_->stop();
    }
    search_.reset();
    direction_ = Next;
    Dialog::reject();
}

// ---- The command

namespace {

void showFindDialog(BuilderWindow& window) {
    const LwModel model = window.document().model();
    FindDialog* dialog = nullptr;
    // A closed dialog stays a child of the window, so it is found here and reused with its
    // settings and history. A second one is made only if none is left.
    for (QObject* child : window.children())
        if (auto* open = dynamic_cast<FindDialog*>(child)) dialog = open;
    if (!dialog) {
        const auto show = [&window](const LwCategory& category) { window.showView(CategoriesView)->reveal(category); };
        dialog = new FindDialog(model, window.host(), {[model] { return model.dimensions().all(); }, show}, &window);
    }
    dialog->show();
    dialog->raise();
    dialog->activateWindow();
}

}  // namespace

void addFind(Registry& registry) {
    registry.add(ModelCommand{.id = FindCategory, .run = showFindDialog});
}

}  // namespace windows
