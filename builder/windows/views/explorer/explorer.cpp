/*
 * Joins a pane of package items with the candidates that follow from them, and puts chosen
 * candidates into the model. A selection in the pane goes through followFocus into browser_, and
 * showCandidates then fills the map and the list of measures from it. Ticks change the choices
 * inside browser_ and set pending_; the model is changed in commit alone, which OK, Apply and a
 * drop all reach. While commit runs, applying_ keeps refresh from answering the view's own change.
 * In a design the browser no longer takes its focus from the pane, which is hidden.
 */
#include "builder/windows/views/explorer/explorer.h"

#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QSplitter>
#include <QToolButton>

#include "builder/document/objectlists.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/kinds.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/offereddrag.h"
#include "desktop/drawing.h"
#include "desktop/frames/remembered.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

constexpr char Group[] = "MDBrowser", PackageAlone[] = "Button Metadata Explorer";

// A key without a stored text gives the standard; any text other than "0" counts as on.
bool remembered(const char* key, bool standard) {
    const std::string value = desktop::Remembered(Group).text(key);
    return value.empty() ? standard : value != "0";
}
void remember(const char* key, bool value) {
    desktop::Remembered(Group).setText(key, value ? "1" : "0");
}

// A pane with a line above that says what it shows.
QWidget* titled(const char* title, QWidget* content) {
    auto* pane = new QWidget;
    auto* label = new QLabel(title, pane);
    label->setContentsMargins(desktop::space::Near, desktop::space::Tight, desktop::space::Near, desktop::space::Tight);
    label->setBuddy(content);
    auto* layout = new QVBoxLayout(pane);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(label);
    layout->addWidget(content, 1);
    return pane;
}

}  // namespace

PackageExplorer::PackageExplorer(Document& document)
    : ModelView(document), browser_(document::packageSource(document.model())) {
    // The widgets have to exist first, since followOptions ends in showCandidates, which uses the
    // map, the list and two of the option buttons.
    lay();
    followOptions();
    package_->selectFirst();
}

// Members are destroyed in reverse order of declaration, so content_ and the widgets below it go
// before candidates_ and browser_, which their callbacks use.
PackageExplorer::~PackageExplorer() = default;

void PackageExplorer::lay() {
    columns_ = new QSplitter(&content_);
    // package_ is not set until this constructor returns, and map_ and measures_ come later still,
    // so the callback must not run during the construction of the pane.
    package_ = new PackagePane(
        browser_, [this] { followFocus(); }, columns_);
    rows_ = new QSplitter(Qt::Vertical, columns_);
    map_ = new DimensionMap(*this);
    map_->setObjectName("candidate hierarchies");
    measures_ = new desktop::CheckList;
    measures_->setObjectName("candidate measures");
    measures_->setFrameShape(QFrame::NoFrame);
    rows_->addWidget(titled("Candidate Hierarchies:", map_));
    rows_->addWidget(titled("Common Measures:", measures_));
    constexpr int Tree = 2, Candidates = 5, Map = 3, List = 2;  // their shares of the room
    rows_->setStretchFactor(0, Map);
    rows_->setStretchFactor(1, List);
    columns_->setStretchFactor(0, Tree);
    columns_->setStretchFactor(1, Candidates);
    columns_->setChildrenCollapsible(false);
    rows_->setChildrenCollapsible(false);

    auto* below = new QHBoxLayout;
    below->setContentsMargins(desktop::space::Near, desktop::space::Tight, desktop::space::Near, desktop::space::Tight);
    below->setSpacing(desktop::space::Tight);
    addOptions(*below);
    below->addStretch();
    const auto button = [&](const char* caption, void (PackageExplorer::*press)()) {
        auto* made = new QPushButton(caption, &content_);
        made->setObjectName(desktop::qt(desktop::nameOf(caption)));
        // The inner lambda holds press by value, because a click comes long after the call that
        // made the button.
        connect(made, &QPushButton::clicked, this, desktop::guard([this, press] { (this->*press)(); }));
        below->addWidget(made);
        return made;
    };
    ok_ = button("OK", &PackageExplorer::finish);
    apply_ = button("&Apply", &PackageExplorer::apply);
    button("Cancel", &PackageExplorer::closeThis);

    auto* layout = new QVBoxLayout(&content_);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(columns_, 1);
    layout->addLayout(below);
    fill(content_);
    setFocusProxy(package_);
    // The list is filled again even if toggle reports no change, so that it shows the choice that
    // browser_ holds.
    connect(measures_, &desktop::CheckList::ticked, this, desktop::guard([this](int place) {
                if (toggle(browser_.measures().at(static_cast<std::size_t>(place)))) setPending(true);
                showCandidates();
            }));
    measures_->setDrag([this](int place) { return dragMeasure(static_cast<std::size_t>(place)); });
    connect(measures_, &desktop::Tree::rowsSelected, this, desktop::guard([this] { showCandidates(); }));
    // Both calls need finished widgets: setPending uses the two buttons, showPanes the package
    // pane and rows_.
    setPending(false);
    showPanes();
}

// ---- Options

QToolButton* PackageExplorer::addButton(QHBoxLayout& row, const char* icon, const char* tip, bool on) {
    auto* button = new QToolButton(&content_);
    button->setObjectName(tip);
    button->setIcon(desktop::icon(icon));
    button->setToolTip(tip);
    button->setAutoRaise(true);
    button->setCheckable(true);
    // Nothing is connected yet, so setting the first state does not run the handlers that callers
    // attach afterwards.
    button->setChecked(on);
    row.addWidget(button);
    return button;
}

QToolButton* PackageExplorer::addOption(QHBoxLayout& row, const char* icon, const char* tip, bool& option,
                                        const char* key) {
    // The value that option has on entry is the standard, and a remembered one replaces it. The
    // handler below keeps a reference to option, which therefore has to live as long as the
    // button; the callers pass members of this view or of browser_.
    QToolButton* button = addButton(row, icon, tip, option = remembered(key, option));
    connect(button, &QToolButton::toggled, this, desktop::guard([this, &option, key](bool on) {
                option = on;
                remember(key, on);
                followOptions();
            }));
    return button;
}

void PackageExplorer::addOptions(QHBoxLayout& row) {
    // The setting is stored the other way round from the button: "1" means the package alone,
    // hence a button that is not pressed.
    const bool shown = !remembered(PackageAlone, false);
    connect(addButton(row, "source-viewer", "Shows/Hides the candidate hierarchy", shown), &QToolButton::toggled, this,
            desktop::guard([this](bool shown) {
                // This is stored before showPanes, which reads it back. During a design the button
                // also ends the design, and followFocus then takes the focus from the package pane
                // again.
                remember(PackageAlone, !shown);
                if (browser_.isDesigning()) {
                    browser_.endDesign();
                    followFocus();
                }
                showPanes();
            }));
    common_ = addOption(row, "intersect", "Shows the dimensions that are common to the selected measures", onlyCommon_,
                        "Button Common");
    // The general preference is the standard here; once the button has been used, its own
    // remembered state takes precedence.
    browser_.showsScope = language::GetMainPreferences().GetPrefShowScope() != 0;
    addOption(row, "view-filter", "Shows/Hides the scope", browser_.showsScope, "Button Scope");
    model_ = addOption(row, "cube", "Shows/Hides the model", browser_.showsModel, "Button Show Model");
    addOption(row, "drill-path", "Shows/Hides Alternate DrillDowns", withAlternates_, "Button Alternates");
}

// Two options are translated for the browser, the alternates with the opposite sense. The buttons
// for scope and model write straight into browser_, so for them the refresh is enough.
void PackageExplorer::followOptions() {
    browser_.rule = onlyCommon_ ? SelectionRule::CommonDimensions : SelectionRule::AllDimensions;
    browser_.suppressAlternates = !withAlternates_;
    browser_.refresh();
    showCandidates();
}

// The package alone, the candidates alone, or both.
void PackageExplorer::showPanes() {
    package_->setVisible(!browser_.isDesigning());
    rows_->setVisible(browser_.isDesigning() || !remembered(PackageAlone, false));
}

// ---- Candidates

static std::string scopeTip(const std::string& measure, bool isDefined, const std::string& level) {
    return "The measure '" + measure +
           (isDefined ? "' is defined for the level '" : "' is not defined for the level '") + level + "'";
}

void PackageExplorer::followFocus() {
    // A design has a focus of its own in browser_, which the selection in the hidden pane must not
    // replace.
    if (!browser_.isDesigning()) browser_.setFocus(package_->focus());
    showCandidates();
}

void PackageExplorer::design() {
    browser_.design();
    ok_->setText("&Finish");
    ok_->setObjectName("Finish");
    apply_->hide();
    // Finish can be pressed at once, without a tick having been changed.
    setPending(true);
    showPanes();
    showCandidates();
}

void PackageExplorer::refresh(const Changes&) {
    // A change made by commit is passed over here, because commit shows the candidates itself when
    // it has succeeded.
    if (applying_ || !document().isOpen()) return;
    browser_.refresh();
    showCandidates();
}

void PackageExplorer::showCandidates() {
    const std::vector<MeasureCandidate>& all = browser_.measures();
    // A negative place becomes a huge number in this cast and so fails the comparison with the
    // size below.
    const auto selected = static_cast<std::size_t>(measures_->currentPlace());
    // Scope is shown in one direction at a time. With the focus in the list, the selected measure
    // colours levels in the map; otherwise the level selected in the map makes measures bold.
    const bool isScope = browser_.showsScope && selected < all.size() && measures_->hasFocus();
    const auto number = static_cast<std::uint32_t>(language::GetMainPreferences()[MessageId::KeyMapDarkClr].number());
    map_->setContents(candidates_.contents(browser_.dimensions(), isScope ? &all[selected] : nullptr,
                                           desktop::colour(number, palette()).rgb()));
    // This comes after contents has run, so that new candidates already have ids. The pointer
    // leads into the browser's own dimensions and is used only within this call.
    const LevelCandidate* level = candidates_.find(browser_.dimensions(), map_->selected()).level;
    const bool showsMeasures = browser_.showsScope && !isScope && level;  // those that the level has
    std::vector<desktop::CheckItem> items;
    for (const MeasureCandidate& measure : all) {
        // level may be null, but showsMeasures is then false and it is not dereferenced.
        const bool isDefined = showsMeasures && isInScope(measure, *level);
        const bool isFixed = measure.choice == Choice::Fixed;
        items.push_back(
            {.text = measure.settings.name,
             .tick = isFixed || measure.choice == Choice::Included ? desktop::Tick::All : desktop::Tick::None,
             .readOnly = isFixed,
             .italic = !isFixed,
             .bold = isDefined,
             .tip = showsMeasures ? scopeTip(measure.settings.name, isDefined, level->settings.name) : std::string()});
    }
    // Filling the list could otherwise signal a new selection, which is connected to this very
    // method. The signals stay blocked until the method returns.
    const QSignalBlocker quiet(measures_);
    measures_->setItems(std::move(items));
    // What is common needs at least two measures: with one in focus, or on the tab of levels, the
    // button is disabled.
    common_->setEnabled(package_->showsMeasures() && browser_.focus().size() > 1);
    const LwModel model = document().model();
    model_->setEnabled(!model.measures().empty() || !model.dimensions().empty());
}

void PackageExplorer::ticked(const MapItem& item) {
    const auto [dimension, level] = candidates_.find(browser_.dimensions(), item);
    // An item with a level toggles that level, a heading the whole dimension. If the candidate is
    // gone or nothing changed, pending_ stays as it was.
    if (!dimension || !(level ? toggle(*level) : toggle(*dimension))) return;
    setPending(true);
    showCandidates();
}

// ---- Into the model

void PackageExplorer::setPending(bool pending) {
    pending_ = pending;
    ok_->setEnabled(pending);
    apply_->setEnabled(pending);
}

// What fails is told; then nothing was made, and all choices are still there.
void PackageExplorer::commit(const std::function<void()>& change) {
    // After a failure the method returns with pending_ untouched, which is how finish learns of
    // it. applying_ is reset before that return, or refresh would stay deaf from then on.
    applying_ = true;
    const bool applied = desktop::guarded([&] { changeInOneStep(document().model(), change); });
    applying_ = false;
    if (!applied) return;
    setPending(false);
    // followFocus sets no focus during a design, so the design is started again here to follow the
    // changed model.
    if (browser_.isDesigning()) browser_.design();
    followFocus();
}

void PackageExplorer::apply() {
    commit([this] { browser_.apply(); });
}

// What is dragged onto the model's own map or list of measures becomes part of the model at once.
std::unique_ptr<QMimeData> PackageExplorer::drag(const MapItem& item) {
    if (!item.isHeading()) return nullptr;
    // The candidate is looked up when the drop happens, not when the drag starts, since the list
    // may have been rebuilt in between. An excluded dimension is included as a whole, while a
    // partly chosen one keeps its choice of levels.
    return std::make_unique<OfferedDrag>(ObjectType::Dimension, [this, item] {
        DimensionCandidate* dimension = candidates_.find(browser_.dimensions(), item).dimension;
        if (!dimension) return;
        if (choiceOf(*dimension) == Choice::Excluded) choose(*dimension, Choice::Included);
        // taken is a copy, so the change does not depend on an element of the browser's list
        // staying in place.
        commit([this, taken = *dimension] { browser_.apply(taken); });
    });
}

std::unique_ptr<QMimeData> PackageExplorer::dragMeasure(std::size_t place) {
    return std::make_unique<OfferedDrag>(ObjectType::Measure, [this, place] {
        // The list may have become shorter since the drag began. A fixed measure is left alone;
        // for others the choice is set on a copy, not in the browser.
        if (place >= browser_.measures().size()) return;
        MeasureCandidate taken = browser_.measures()[place];
        if (taken.choice == Choice::Fixed) return;
        taken.choice = Choice::Included;
        commit([this, taken] { browser_.apply(taken); });
    });
}

void PackageExplorer::finish() {
    apply();
    // If the change failed, pending_ is still set and the view stays open with its choices.
    if (!pending_) closeThis();
}

void PackageExplorer::closeThis() {
    builder().closeViews(ExplorerView);
}

void explorePackage(BuilderWindow& window, bool design) {
    auto* explorer = dynamic_cast<PackageExplorer*>(window.showView(ExplorerView));
    // If showView gives null or another kind of view, the cast yields null and no design is
    // started.
    if (explorer && design) explorer->design();
}

void addExplorer(Registry& registry) {
    registry.add(ViewKind{.open = ExplorerView,
                          .title = "Metadata Explorer",
                          .icon = "dimension",
                          .places = {{0.32f, 0.125f, 0.65f, 0.45f}, {0.125f, 0.25f, 0.75f, 0.65f}},
                          .make = [](Document& document) -> ModelView* { return new PackageExplorer(document); }});
    // The command shares its id with the view and is enabled only for a model that has a package
    // source.
    registry.add(ModelCommand{
        .id = ExplorerView,
        .run = [](BuilderWindow& window) { explorePackage(window); },
        .state =
            [](Document& document) { return desktop::CommandState(bool(document::packageSource(document.model()))); }});
}

}  // namespace windows
