/*
 * Supplies the sheets and commands for packages, their queries and their calculated items, and
 * registers them by object type. Pages work on the settings in edit: controls are bound to them or
 * write them in handlers, and a refresh or show brings the controls up to date again. The filters
 * page is also the row source of its own tree, so after the list of filters changes the tree must
 * be refreshed. Expressions and conditions are written in a separate editor, whose empty or
 * missing answer leaves the settings alone.
 */
#include "builder/windows/sheets/packages/packagesheets.h"

#include <algorithm>

#include <QButtonGroup>
#include <QListWidget>
#include <QPlainTextEdit>
#include <QPushButton>

#include "builder/expression/window/editexpression.h"
#include "builder/language/preferences.h"
#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/packages/itempicker.h"
#include "builder/windows/sheets/shared/buttonrow.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/sheets/sources/columnsheet.h"
#include "builder/windows/sheets/sources/sourcepage.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/objectsheet.h"
#include "builder/windows/views/explorer/explorer.h"
#include "builder/windows/views/map/levelcommands.h"
#include "builder/windows/views/sources/sourcepages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/dialogs/edits.h"
#include "desktop/dialogs/filetypes.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {

using desktop::Form;

// ---- Kinds

namespace {

// Queries are made from the whole model, never one by one.
ObjectHandler impossible(int id, const char* caption) {
    // The state is disabled for every object, so the handler can stay empty and the entry only
    // shows its caption. The caption is kept as a bare pointer and must outlive the handler, as
    // the string literals passed below do.
    const auto state = [caption](const LwObject&, BuilderWindow&) {
        desktop::CommandState never(false);
        never.caption = caption;
        return never;
    };
    return {id, [](const LwObject&, BuilderWindow&) {}, state};
}

// The package must make the SQL with it; SQL that the user has edited stays as it is.
desktop::CommandState attributeState(const LwObject& query, BuilderWindow&) {
    // The test for an open package comes first, so the remote setting is read only from a package
    // that is there. A query with editable SQL, or one of a remote package, gets a disabled
    // command.
    const Edit<LwDataSource> settings(query.as<LwDataSource>());
    const LwDataSource package = settings.object().package();
    desktop::CommandState state(isOpen(package) && !settings->sqlEditable &&
                                !Edit<LwDataSource>(package)->remotePackage);
    state.caption = "Insert &Attribute...";
    state.tip = "Inserts an item that is calculated from others of the package.";
    return state;
}

}  // namespace

std::string PackageKind::name(const LwObject&) const {
    return textOf(MessageId::FramewellModelCaption);
}
std::string PackageKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::FramewellModelNameLabel);
}
std::vector<PageMaker> PackageKind::pages(const LwObject&) const {
    return {page<PackageGeneralPage>("General", 3491), page<SourceTimingPage>(textOf(MessageId::TabTiming), 139)};
}
std::span<const ObjectHandler> PackageKind::commands() const {
    // Static, because the returned span only points at the array, which therefore has to outlive
    // the call.
    static const ObjectHandler handlers[] = {
        {ExplorerView, [](const LwObject&, BuilderWindow& window) { explorePackage(window); }},
        {SynchronizeQuery,
         [](const LwObject& package, BuilderWindow& window) {
             changeInOneStep(window.document().model(), [&] { generateQueries(package.as<LwDataSource>()); });
         },
         [](const LwObject& package, BuilderWindow&) {
             return desktop::CommandState(isOpen(package.as<LwDataSource>()));
         }},
        {ImportSecurity,
         [](const LwObject& package, BuilderWindow& window) {
             changeInOneStep(window.document().model(), [&] { importSecurity(package.as<LwDataSource>()); });
         }},
        impossible(InsertPackageQuery, "Insert &Framewell Query"),
    };
    return handlers;
}

std::vector<PageMaker> PackageQueryKind::pages(const LwObject&) const {
    return {page<SourceTimingPage>("General", 139), page<PackageFiltersPage>("Filters", 351)};
}
std::span<const ObjectHandler> PackageQueryKind::commands() const {
    static const ObjectHandler handlers[] = {
        {InsertColumn, insertColumn, attributeState},
        scopeCommands()[0],
        impossible(GenerateFromSource, "&Generate Categories from Framewell Query"),
    };
    return handlers;
}
std::vector<ViewerPageMaker> PackageQueryKind::viewerPages(const LwObject& query) const {
    return sourcePages(query);
}

// ---- The package

void PackageGeneralPage::build() {
    Form form(*this);
    auto* model = new desktop::CutLabel(desktop::CutLabel::Cut::Middle, this);
    form.add("Model name:", model);
    QPushButton* browse = form.button("Bro&wse...");
    // An open package keeps its file. Browsing is for a package not yet created, or one that isn't
    // open.
    browse->setEnabled(!edit.object() || !isOpen(edit.object()));
    connect(browse, &QPushButton::clicked, this, desktop::guard([this] { this->browse(); }));
    form.value("Package:", edit->package);
    addSignOns(form);
    // The choices deal in ints while the settings are bools, so remote_ and onServer_ stand
    // between them: a change goes out to the settings here, and onShow brings it back.
    bind(form.choice("Processing:", {{"&Local", 0}, {"&Remote", 1}}), remote_).changed([this] {
        edit->remotePackage = remote_ != 0;
    });
    auto* buttons = new ButtonRow(this);
    QPushButton* synchronize = buttons->add("Synchroni&ze", [this] { this->synchronize(); });
    form.add(buttons);
    bind(form.choice("Data source location:", {{"L&ocal", 0}, {"&Server", 1}}), onServer_).changed([this] {
        edit->onServer = onServer_ != 0;
    });
    // The buttons and labels are captured by value, as the local pointers are gone when this runs.
    // Synchronize needs both remote processing and an object that already exists, which a sheet
    // for a new package hasn't got.
    bind.onShow([=, this] {
        model->setText(desktop::qt(edit->packageModel));
        remote_ = edit->remotePackage;
        onServer_ = edit->onServer;
        synchronize->setEnabled(edit->remotePackage && edit.object());
    });
}

// Those of its queries, each once.
void PackageGeneralPage::addSignOns(Form& form) {
    // Signons keep the order in which they are first met: queries with A, B and then B, C give A,
    // B, C. If there are none, no list or button is added at all.
    std::vector<LwSignOn> all;
    if (edit.object())
        for (const LwDataSource& query : edit.object().queries()) {
            const Edit<LwDataSource> its(query);
            for (const LwSignOn& signOn : its->signOns)
                if (std::ranges::find(all, signOn) == all.end()) all.push_back(signOn);
        }
    if (all.empty()) return;
    constexpr int Rows = 3;
    auto* list = new QListWidget(this);
    // Room for three rows, each with 4 pixels to spare, and 2 for the frame: a font height of 16
    // gives 3 * 20 + 2 = 62.
    list->setMaximumHeight(Rows * (fontMetrics().height() + 4) + 2);
    for (const LwSignOn& signOn : all) list->addItem(desktop::qt(signOn.name()));
    list->setCurrentRow(0);
    form.add("&Database Signons:", list);
    // The handler holds its own copy of the signons, so a row number still finds its signon after
    // this method has returned. Without a current row the number is -1, which must not become an
    // index.
    const auto change = [this, list, all] {
        if (list->currentRow() >= 0)
            BuilderWindow::of(*this).showProperties(all[static_cast<std::size_t>(list->currentRow())]);
    };
    connect(form.button("&Edit..."), &QPushButton::clicked, this, desktop::guard(change));
    connect(list, &QListWidget::itemActivated, this, desktop::guard(change));
}

void PackageGeneralPage::browse() {
    // Starts from the present model file, or from the data source directory of the preferences if
    // none is set.
    const std::string folder = edit->packageModel.empty()
                                   ? language::GetMainPreferences()[MessageId::KeyDataSourceDirectory].text()
                                   : edit->packageModel;
    const auto chosen = desktop::FileTypes::parse(textOf(MessageId::FilterFramewellModel))
                            .open(this, textOf(MessageId::FramewellFileCaption), folder);
    if (!chosen) return;
    edit->packageModel = *chosen;
    // A newly picked file goes back to local processing, so Synchronize is off as well when the
    // controls are next shown.
    edit->remotePackage = false;
    sheet()->refresh();
}

// Within the sheet's savepoint, so Cancel takes it back.
void PackageGeneralPage::synchronize() {
    // The step has to begin before any query is made, so that all of them belong to it. The object
    // exists by now, because the button is disabled without one.
    ObjectSheet::of(*this)->beginStep();
    generateQueries(edit.object());
}

// ---- Filters of a query

namespace {

// A new filter is named after its own condition. A short one serves whole; a longer one is cut to
// the limit of 256, and only the name is shortened, not the condition.
std::string nameFor(const std::string& condition) {
    constexpr std::size_t Longest = 256;
    return std::string(platform::cutAtCharacter(condition, Longest));
}

}  // namespace

void PackageFiltersPage::build() {
    Form form(*this);
    // The tree gets this page as its source and asks it for rows, looks and renames.
    tree_ = new desktop::Tree(*this, this);
    tree_->setObjectName("filters");
    tree_->setRootIsDecorated(false);
    form.fill(tree_);
    auto* buttons = new ButtonRow(this);
    import_ = buttons->add("&Import...", [this] { import(); });
    buttons->add("&Add...", [this] { add(); });
    modify_ = buttons->add("&Modify...", [this] { modify(); });
    remove_ = buttons->add("&Remove", [this] { remove(); });
    form.add(buttons);
    connect(tree_, &desktop::Tree::rowsSelected, this, [this] { follow(); });
    connect(tree_, &desktop::Tree::rowActivated, this, desktop::guard([this] { modify(); }));
    // No selection signal has come yet, so the buttons get their first state here.
    follow();
}

std::vector<desktop::RowId> PackageFiltersPage::children(desktop::RowId) {
    // The settings are reached as ObjectPage::edit throughout, because this class has a method
    // edit that hides the member of that name. Three filters give the rows 1, 2 and 3, and the
    // other methods take one off to get the index.
    std::vector<desktop::RowId> rows(ObjectPage::edit->filters.size());
    for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = i + 1;
    return rows;
}
desktop::Look PackageFiltersPage::look(desktop::RowId row, int column) {
    const Filter& filter = ObjectPage::edit->filters.at(row - 1);
    if (column == 1) return {.text = filter.condition};
    return {.text = filter.name, .icon = "view-filter"};
}
// Renames a filter in place; only the name column can be edited. An empty name or one that another
// filter has is refused with false, while the filter's own present name is accepted.
bool PackageFiltersPage::edit(desktop::RowId row, int, const std::string& text) {
    Filter& filter = ObjectPage::edit->filters.at(row - 1);
    if (text.empty() || !isFree(text, &filter)) return false;
    filter.name = text;
    return true;
}

Filter* PackageFiltersPage::selected() {
    const desktop::RowId row = tree_->current();
    return row == desktop::Root ? nullptr : &ObjectPage::edit->filters.at(row - 1);
}
// The exception is told by its address, not its name, so it must be an element of this very list.
// A filter that isn't in the list yet is checked with null, against all of them.
bool PackageFiltersPage::isFree(const std::string& name, const Filter* but) const {
    return std::ranges::none_of(ObjectPage::edit->filters,
                                [&](const Filter& filter) { return &filter != but && filter.name == name; });
}

// Modify needs a condition to open, while Remove works for any selected filter. Import depends on
// the package's other queries and not on the selection.
void PackageFiltersPage::follow() {
    const Filter* filter = selected();
    modify_->setEnabled(filter && !filter->condition.empty());
    remove_->setEnabled(filter);
    import_->setEnabled(!importableFilters(ObjectPage::edit.object()).empty());
}

void PackageFiltersPage::add() {
    const auto condition = expressions::editInPackage(this, ObjectPage::edit.object(), PackageText::Filter, {});
    // Cancelling and an empty condition both add nothing.
    if (!condition || condition->empty()) return;
    Filter filter{.name = nameFor(*condition), .condition = *condition};
    ObjectPage::edit->filters.push_back(std::move(filter));
    tree_->refresh();
    // The new filter is last, so the size of the list is its row: added to two filters, it is row
    // 3. The refresh comes first so that the tree knows this row before it is selected.
    tree_->select(ObjectPage::edit->filters.size());
}
void PackageFiltersPage::modify() {
    Filter* filter = selected();
    // Activating a row gets here without the button, so its disabled state isn't enough and the
    // condition is tested again.
    if (!filter || filter->condition.empty()) return;
    const auto condition =
        expressions::editInPackage(this, ObjectPage::edit.object(), PackageText::Filter, filter->condition);
    // Only the condition is replaced. The name stays, even if it was once made from the old
    // condition.
    if (condition && !condition->empty()) filter->condition = *condition;
    tree_->refresh();
}
void PackageFiltersPage::remove() {
    const desktop::RowId row = tree_->current();
    if (row == desktop::Root) return;
    // Rows count from 1, so row 3 erases the element at begin() + 2.
    ObjectPage::edit->filters.erase(ObjectPage::edit->filters.begin() + static_cast<std::ptrdiff_t>(row) - 1);
    tree_->refresh();
    // The removed row may have been the last one, so the buttons are set again.
    follow();
}
// One of this name isn't taken twice.
void PackageFiltersPage::import() {
    const LwFilter chosen = chooseFilter(ObjectPage::edit.object(), this);
    if (!chosen) return;
    // The name is tested as it is after importedFilter, which need not be the text that the dialog
    // listed.
    Filter filter = importedFilter(ObjectPage::edit.object(), chosen);
    if (!isFree(filter.name, nullptr)) return;
    ObjectPage::edit->filters.push_back(std::move(filter));
    tree_->refresh();
}

// ---- Items of a package: only calculated ones are the model's to change.

void AttributeGeneralPage::build() {
    Form form(*this);
    constexpr int Lines = 3;
    QPlainTextEdit* calculation = form.text("Expression:", Lines);
    calculation->setReadOnly(true);  // the window for it knows the package's language
    bind(calculation, edit->expression);
    // The box is read-only, so its text changes by way of the settings: the editor's answer is
    // stored and bind.show() then displays it. That also runs after a cancel, when it shows the
    // old expression again.
    const auto write = [this] {
        const auto text = expressions::editInPackage(this, source(), PackageText::Attribute, edit->expression);
        if (text && !text->empty()) edit->expression = *text;
        bind.show();
    };
    connect(form.button("Ca&lculation..."), &QPushButton::clicked, this, desktop::guard(write));
    std::vector<desktop::Option> classes = options(MessageId::ListDataClass);
    // Drops the last entry by position, so the class for members has to stay at the end of the
    // list of texts.
    classes.pop_back();  // members are made by arrays
    bind(form.list("&Data class:", classes), edit->dataClass);
    constexpr double MostScale = 16;
    // The scale may be negative as well, down to -16.
    bind(form.number("&Input scale:"), edit->inputScale).between(-MostScale, MostScale);
}
// Leaving with an empty expression ends in an error that carries the hint, not in a false result.
bool AttributeGeneralPage::leave() {
    if (edit->expression.empty()) throw LwError(messageOf({MessageId::ColumnExpressionHint}));
    return true;
}

namespace {

// Differs from other columns in having a single page and no commands, and in showing properties
// only for calculated items.
class AttributeKind : public ColumnKind {
  public:
    std::string name(const LwObject&) const override { return textOf(MessageId::KindAttribute); }
    std::string nameLabel(const LwObject&) const override { return textOf(MessageId::AttributeNameLabel); }
    std::vector<PageMaker> pages(const LwObject&) const override {
        return {page<AttributeGeneralPage>("General", 3516)};
    }
    std::span<const ObjectHandler> commands() const override { return {}; }
    bool showProperties(const LwObject& attribute, BuilderWindow& window) const override {
        // An item without an expression comes straight from the package. The test is made first,
        // so for such an item false is returned and no sheet is opened.
        return !Edit<LwColumn>(attribute.as<LwColumn>())->expression.empty() &&
               ColumnKind::showProperties(attribute, window);
    }
};

}  // namespace

// The kinds are static so that they outlast this call, as the registry is given them by name and
// not a copy made here. They hold no state, so one of each serves all objects of its type.
void addPackageSheets(Registry& registry) {
    static const PackageKind package;
    static const PackageQueryKind query;
    static const AttributeKind attribute;
    registry.add(ObjectType::PackageSource, package);
    registry.add(ObjectType::PackageQuery, query);
    registry.add(ObjectType::Attribute, attribute);
}

}  // namespace windows
