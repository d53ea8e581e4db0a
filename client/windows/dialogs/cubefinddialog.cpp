/*
 * Searches the cube for categories and lists the hits, either for a new search or to edit one
 * saved in the report. The constructors put the starting values into history_, then build() binds
 * the fields to it, and query() turns these values back into a FindQuery. find() runs that query
 * and hands the ids to Results, from which the tree draws its rows. edited_ tells the two modes
 * apart: with it the dialog ends in OK and changes the saved query, without it save() adds a new
 * subset.
 */
#include "client/windows/dialogs/cubefinddialog.h"

#include <algorithm>
#include <utility>

#include <QPushButton>

#include "client/cube/cube.h"
#include "client/page/actions/adddirector.h"
#include "client/page/actions/edits.h"
#include "client/page/actions/subsets.h"
#include "client/support/texts/texts.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using queries::FindQuery;

constexpr int ListLines = 10, ListWidth = 28;  // in heights of a line

}  // namespace

// A flat list for the tree: only the root has children. A row's id is its index in ids plus one,
// so the first hit is row 1, and whoever gets a row id has to subtract one again.
class CubeFindDialog::Results : public desktop::RowSource {
  public:
    explicit Results(const cube::Cube& cube) : cube_(cube) {}

    // Replaced by find(), which has to refresh the tree afterwards so that it shows the new rows.
    std::vector<QmdsId> ids;

    std::vector<desktop::RowId> children(desktop::RowId parent) override {
        std::vector<desktop::RowId> rows;
        for (std::size_t i = 0; parent == desktop::Root && i < ids.size(); ++i) rows.push_back(i + 1);
        return rows;
    }
    desktop::Look look(desktop::RowId row, int column) override {
        const cube::Category category = cube_.category(ids[row - 1]);
        if (column == 0) return {.text = category.label(), .icon = category.isMeasure() ? "measure" : "category"};
        // A category may have several paths or none; the first one stands for all, and none gives
        // an empty cell.
        const std::vector<std::string> paths = category.paths();
        return {.text = paths.empty() ? std::string() : paths.front(), .quiet = true};
    }
    std::vector<std::string> headings() override { return {"Name:", "Hierarchy path:"}; }

  private:
    const cube::Cube& cube_;
};

CubeFindDialog::CubeFindDialog(const actions::Scene& scene, QWidget* parent)
    : Dialog("Find in cube", parent),
      scene_(scene),
      history_(FindHistory::read()),
      results_(std::make_unique<Results>(scene.report.cube())),
      list_(new desktop::Tree(*results_)) {
    // Replaces the remembered text by the label of the first chosen category. This has to come
    // before build(), which binds the fields to these settings.
    if (scene.director && scene.director->hasCategories())
        history_.settings.text = scene.report.cube().category(scene.director->categories().front()).label();
    build();
}

CubeFindDialog::CubeFindDialog(const actions::Scene& scene, queries::Key edited, QWidget* parent)
    : Dialog("Find in cube", parent),
      scene_(scene),
      edited_(edited),
      history_(FindHistory::read()),
      results_(std::make_unique<Results>(scene.report.cube())),
      list_(new desktop::Tree(*results_)) {
    // The key has to belong to a query of the report that holds a FindQuery; std::get throws for
    // another kind.
    const auto& query = std::get<FindQuery>(scene.report.queries().find(edited)->definition);
    actions::FindSettings& settings = history_.settings;
    settings.text = query.text;
    settings.where = static_cast<actions::FindSettings::Where>(query.match);
    settings.wholeLabel = query.wholeName;
    settings.wildcards = query.wildcards;
    settings.matchCase = query.matchCase;
    history_.name = static_cast<int>(query.name);
    // Just a message to addScopes(), which takes this scope out and builds the real list.
    scopes_ = {query.scope};
    build();
}

// Defined here because the header only declares Results, and unique_ptr needs the whole class to
// delete it.
CubeFindDialog::~CubeFindDialog() = default;

// A saved search may look below a single category, or below one that the cube has lost.
void CubeFindDialog::addScopes(desktop::Form& form) {
    // Takes the saved scope out, if there is one, and leaves an empty object at index 0 for "All
    // dimensions".
    const std::vector<queries::CubeObject> before = std::exchange(scopes_, {queries::CubeObject()});
    std::vector<desktop::Option> options = {{"All dimensions", 0}};
    // An option's value is the index its scope is about to get in scopes_, so the two lists have
    // to grow together. With two dimensions these get 1 and 2, and a saved scope that is neither
    // of them gets 3.
    const auto add = [&](std::string label, const queries::CubeObject& scope) {
        options.push_back({std::move(label), static_cast<std::int64_t>(scopes_.size())});
        scopes_.push_back(scope);
    };
    const cube::Cube& cube = scene_.report.cube();
    for (const cube::Dimension& each : cube.dimensions()) add(each.label(), each.root());
    if (!before.empty() && std::ranges::find(scopes_, before.front()) == scopes_.end())
        before.front().isMissing ? add(before.front().code + " - Not valid", before.front())
                                 : add(cube.category(before.front().id).label(), before.front());
    if (!before.empty())
        history_.dimension = static_cast<int>(std::ranges::find(scopes_, before.front()) - scopes_.begin());
    // The remembered index may come from a cube with more dimensions: 5 becomes 3 when there are
    // four scopes. query() uses it as an index, so it has to stay in range.
    history_.dimension = std::clamp(history_.dimension, 0, static_cast<int>(scopes_.size()) - 1);
    bind(form.list("&Dimension(s):", options), history_.dimension);
}

void CubeFindDialog::build() {
    using support::NameKind;
    const auto value = [](auto each) { return static_cast<std::int64_t>(each); };
    desktop::Form form(body());
    fields_.emplace(form, bind, history_);
    addScopes(form);
    bind(form.list("N&ame:", {{"Long name", value(NameKind::Long)},
                              {"Short name", value(NameKind::Short)},
                              {"Description", value(NameKind::Description)}}),
         history_.name);
    fields_->addOptions(form, bind);
    list_->setObjectName("results");
    list_->setMinimumSize(ListWidth * fontMetrics().height(), ListLines * fontMetrics().height());
    form.fill(list_);
    // Turns the row id back into an index of ids.
    connect(list_, &desktop::Tree::rowActivated, this, desktop::guard([this](desktop::RowId row) { show(row - 1); }));
    if (edited_) addButton("OK", [this] { accept(); });
    addButton("&Find all", [this] { find(); });
    // While a saved search is edited save_ stays null, which is why find() tests it.
    if (!edited_) {
        save_ = addButton("Sa&ve Subset", [this] { save(); });
        save_->setEnabled(false);
    }
    addButton(edited_ ? "Cancel" : "Close", [this] { reject(); });
    setSizable();
}

FindQuery CubeFindDialog::query() const {
    const actions::FindSettings& settings = history_.settings;
    FindQuery query;
    // Begins with the stored definition, so that whatever the fields below do not set is kept.
    if (edited_) query = std::get<FindQuery>(scene_.report.queries().find(*edited_)->definition);
    query.text = settings.text;
    query.match = static_cast<support::Match>(settings.where);
    query.wholeName = settings.wholeLabel;
    query.wildcards = settings.wildcards;
    query.matchCase = settings.matchCase;
    query.name = static_cast<support::NameKind>(history_.name);
    query.scope = scopes_[static_cast<std::size_t>(history_.dimension)];
    return query;
}

void CubeFindDialog::accept() {
    // Without a saved search, accepting the dialog searches and leaves it open.
    if (!edited_) return find();
    if (!taken() || history_.settings.text.empty()) return;
    // The dialog closes only if guarded() reports success; otherwise it stays with what was
    // entered.
    if (desktop::guarded([this] { actions::editSubset(scene_, *edited_, query()); })) Dialog::accept();
}

void CubeFindDialog::find() {
    if (!taken() || history_.settings.text.empty()) return;
    // Trying out a saved search leaves the history of searches alone.
    if (!edited_) fields_->remember();
    desktop::guarded([this] {
        {
            const desktop::Busy busy;
            // A collection of its own, so the search does not join the queries of the report.
            queries::Queries search(scene_.report.cube());
            results_->ids = search.run(*search.add(query())).ids;
        }
        // The inner block has ended, and Busy with it, before the rows are drawn and a message may
        // wait for the user.
        list_->refresh();
        list_->resizeColumnToContents(0);
        if (save_) save_->setEnabled(!results_->ids.empty());
        if (results_->ids.empty())
            desktop::ask({.text = std::string(support::text(support::TextId::NoCategoryFound)),
                          .mark = desktop::Mark::Information},
                         this);
    });
}

void CubeFindDialog::save() {
    if (!actions::addSubset(scene_, query()))
        desktop::ask({.text = "The report has no room for another subset.", .help = "Delete one before."}, this);
    // Off after either outcome, until find() brings results again.
    save_->setEnabled(false);
}

// The report shows the category, as if it was chosen on the dimension line.
void CubeFindDialog::show(std::size_t result) {
    actions::change(scene_, grid::UndoText::Filter,
                    [&](grid::Editor& edit) { return edit.choose(results_->ids[result]); });
}

}  // namespace windows
