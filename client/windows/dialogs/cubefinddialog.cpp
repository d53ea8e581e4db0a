#include "client/windows/dialogs/cubefinddialog.h"

#include <QComboBox>
#include <QLineEdit>
#include <QPushButton>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"
#include "client/queries/queries.h"
#include "client/support/texts/texts.h"
#include "desktop/dialogs/ask.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"

namespace windows {
namespace {

using queries::FindQuery;

constexpr auto SubsetAdded = static_cast<grid::Hint>(255);  // for the pane that lists them
constexpr int ListLines = 10, ListWidth = 28;               // in heights of a line

}  // namespace

class CubeFindDialog::Results : public desktop::RowSource {
  public:
    explicit Results(const cube::Cube& cube) : cube_(cube) {}

    std::vector<QmdsId> ids;

    std::vector<desktop::RowId> children(desktop::RowId parent) override {
        std::vector<desktop::RowId> rows;
        for (std::size_t i = 0; parent == desktop::Root && i < ids.size(); ++i) rows.push_back(i + 1);
        return rows;
    }
    desktop::Look look(desktop::RowId row, int column) override {
        const cube::Category category = cube_.category(ids[row - 1]);
        if (column == 0) return {.text = category.label(), .icon = category.isMeasure() ? "measure" : "category"};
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
      results_(std::make_unique<Results>(scene.report.cube())),
      list_(new desktop::Tree(*results_)) {
    using support::Match;
    using support::NameKind;
    const auto value = [](auto each) { return static_cast<std::int64_t>(each); };
    desktop::Form form(body());
    bind(form.edit("&Text:"), query_.text);
    bind(form.list("&Simple patterns:", {{"Contains", value(Match::Anywhere)},
                                         {"Begins with", value(Match::AtStart)},
                                         {"Ends with", value(Match::AtEnd)}}),
         query_.match)
        .usable([this] { return !query_.wholeName && !query_.wildcards; });
    std::vector<desktop::Option> dimensions = {{"All dimensions", 0}};
    for (const cube::Dimension& each : scene.report.cube().dimensions())
        dimensions.push_back({each.label(), value(dimensions.size())});
    bind(form.list("&Dimension(s):", dimensions), dimension_);
    bind(form.list("N&ame:", {{"Long name", value(NameKind::Long)},
                              {"Short name", value(NameKind::Short)},
                              {"Description", value(NameKind::Description)}}),
         query_.name);
    bind(form.check("&Match the whole category"), query_.wholeName).usable([this] { return !query_.wildcards; });
    bind(form.check("&Use wildcards"), query_.wildcards).usable([this] { return !query_.wholeName; });
    bind(form.check("Match &case"), query_.matchCase);
    list_->setObjectName("results");
    list_->setMinimumSize(ListWidth * fontMetrics().height(), ListLines * fontMetrics().height());
    form.fill(list_);
    connect(list_, &desktop::Tree::rowActivated, this, desktop::guard([this](desktop::RowId row) { show(row - 1); }));
    addButton("&Find all", [this] { find(); });
    save_ = addButton("Sa&ve Subset", [this] { save(); });
    save_->setEnabled(false);
    addButton("Close", [this] { reject(); });
    setSizable();
}

CubeFindDialog::~CubeFindDialog() = default;

void CubeFindDialog::find() {
    if (!taken() || query_.text.empty()) return;
    desktop::guarded([this] {
        const cube::Cube& cube = scene_.report.cube();
        query_.scope = dimension_ == 0 ? queries::CubeObject() : cube.dimensions()[dimension_ - 1].root();
        queries::Queries search(cube);
        results_->ids = search.run(*search.add(query_)).ids;
        list_->refresh();
        save_->setEnabled(!results_->ids.empty());
        if (results_->ids.empty())
            desktop::ask({.text = std::string(support::text(support::TextId::NoCategoryFound)),
                          .mark = desktop::Mark::Information},
                         this);
    });
}

void CubeFindDialog::save() {
    grid::Change change(scene_.report.grid(), grid::UndoText::AddSubset);
    const auto key = scene_.report.queries().add(query_);
    if (!key) return;
    change.done();
    scene_.report.grid().host().tell(SubsetAdded, {.key = *key});
    save_->setEnabled(false);
}

// The report shows the category, as if it was chosen on the dimension line.
void CubeFindDialog::show(std::size_t result) {
    actions::change(scene_, grid::UndoText::Filter,
                    [&](grid::Editor& edit) { return edit.choose(results_->ids[result]); });
}

}  // namespace windows
