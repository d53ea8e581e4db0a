/*
 * Two windows about Dimvaults: one lists them as a tree with their states and switches them on or
 * off, the other lists the partitions of a single one. Both windows are the row source of their
 * own tree, which calls back into children() and look() whenever it is refreshed. In the first,
 * the two filter lists change filter_, children() reads it, and the buttons go through set(),
 * which writes to the model and refreshes. The partition window works on a fixed copy and leaves
 * behind the category to show, which showPartitions() reveals after the window has closed.
 */
#include "builder/windows/dialogs/cubestatus/cubestatus.h"

#include <algorithm>

#include <QComboBox>
#include <QDateTime>
#include <QHeaderView>
#include <QLocale>
#include <QPushButton>

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/kinds.h"
#include "builder/windows/sheets/cubes/cubesheet.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/modelview.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/printing/printlists.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::RowId;

constexpr int Width = 40, Height = 14;  // of the lists, in line heights

// Groups count as having no stamp, and a stamp of 0 gives an empty text. Without that test the
// Date column would show the first day of 1970 for them.
std::string builtAt(const LwCube& cube) {
    const std::uint32_t stamp = cube.isGroup() ? 0 : cube.creationStamp();
    if (stamp == 0) return {};
    return desktop::utf8(QLocale().toString(QDateTime::fromSecsSinceEpoch(stamp), QLocale::ShortFormat));
}

// What its group says for a member that says nothing itself.
MakeCube creationOf(const LwCube& cube) {
    // Looks one level up. A member on Default in a group that is Off comes out as Off; a Dimvault
    // on Default without a group stays Default, which the callers treat as not switched off.
    const MakeCube own = Edit<LwCube>(cube)->makeCube;
    const LwCube group = cube.group();
    return own == MakeCube::Default && group ? Edit<LwCube>(group)->makeCube : own;
}

// Rows are named by their Dimvaults.
class StatusDialog : public desktop::Dialog, private desktop::RowSource {
  public:
    explicit StatusDialog(BuilderWindow& window)
        : Dialog("Dimvault Status", &window), window_(window), model_(window.document().model()) {
        desktop::Form form(body());
        const auto filter = [&](const char* label, MessageId list, auto& value) {
            // The tree is made further down because it comes below the lists in the form, so tree_
            // is still null here. The handler reads the member when a choice changes, not now.
            bind(form.list(label, options(list, 0)), value).changed([this] { tree_->refresh(); });
        };
        filter("&Status:", MessageId::ListCubeStatusFilter, filter_.status);
        filter("&Cube creation:", MessageId::ListCubeCreationFilter, filter_.creation);
        tree_ = new desktop::Tree(*this, &body());
        tree_->setObjectName("Dimvaults");
        tree_->setSeveral(true);
        tree_->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        form.fill(tree_);
        const auto button = [&](const char* caption, MakeCube value) {
            // The value is captured by copy, since the parameter is gone by the time somebody
            // clicks.
            return addButton(caption, [this, value] { set(value); });
        };
        addButton("Close", [this] { accept(); });
        enable_ = button("&Enabled", MakeCube::On);
        disable_ = button("&Disabled", MakeCube::Off);
        standard_ = button("De&fault", MakeCube::Default);
        connect(tree_, &desktop::Tree::rowsSelected, this, desktop::guard([this] { follow(); }));
        // Sets the buttons for the empty selection at the start, so it has to come after all three
        // exist.
        follow();
        setSizable();
    }

  private:
    // The way back from a row to its Dimvault: children() hands out cube.id() as the row, and this
    // looks that id up in the model.
    LwCube cubeOf(RowId row) const { return LwCube(model_.find(static_cast<std::uint32_t>(row))); }

    std::vector<RowId> children(RowId parent) override {
        std::vector<RowId> rows;
        const auto add = [&](const LwCube& cube) {
            // The filter works on each level by itself. A group that is in sight only for its
            // members therefore opens to just those members that pass.
            if (filter_.shows(cube)) rows.push_back(cube.id());
        };
        if (parent == desktop::Root)
            std::ranges::for_each(model_.cubes().all(), add);
        else
            std::ranges::for_each(cubeOf(parent).cubes().all(), add);
        return rows;
    }
    bool hasChildren(RowId row) override { return !cubeOf(row).cubes().empty(); }
    std::vector<std::string> headings() override { return {"Dimvaults", "Cube creation", "Status", "Date"}; }
    desktop::Look look(RowId row, int column) override {
        const LwCube cube = cubeOf(row);
        if (column == 0)
            return {
                .text = cube.name(), .icon = window_.kind(cube).icon(cube), .quiet = creationOf(cube) == MakeCube::Off};
        return {.text = column == 1 ? creationText(cube) : column == 2 ? statusText(cube) : builtAt(cube)};
    }

    std::vector<LwCube> selected() const {
        std::vector<LwCube> cubes;
        for (const RowId row : tree_->selected()) cubes.push_back(cubeOf(row));
        return cubes;
    }

    // Members can leave it to their group.
    void follow() {
        // With two Dimvaults outside groups, members is 0: Enabled and Disabled can be used,
        // Default can't. Add one member of a group and it becomes 1: Enabled goes off and Default
        // comes on, and set() then passes over the two for which Default has no meaning.
        const std::vector<LwCube> cubes = selected();
        const auto members = std::ranges::count_if(cubes, [](const LwCube& cube) { return bool(cube.group()); });
        disable_->setEnabled(!cubes.empty());
        enable_->setEnabled(!cubes.empty() && members == 0);
        standard_->setEnabled(members > 0);
    }

    // One step for Undo, however many they are. "Default" is for members only.
    void set(MakeCube value) {
        // The edits are collected first, so that it is known whether anything changes before a
        // step for Undo is begun.
        std::vector<Edit<LwCube>> changed;
        for (const LwCube& cube : selected()) {
            Edit<LwCube> edit(cube);
            // Leaves out those that already have the value, so pressing the same button twice adds
            // no second step.
            if (edit->makeCube == value || (value == MakeCube::Default && !cube.group())) continue;
            edit->makeCube = value;
            changed.push_back(std::move(edit));
        }
        if (!changed.empty())
            changeInOneStep(model_, [&] {
                for (Edit<LwCube>& edit : changed) edit.update();
            });
        // Creation is itself a filter, so a Dimvault just changed may drop out of sight here.
        tree_->refresh();
        tree_->setFocus();
    }

    BuilderWindow& window_;
    const LwModel model_;
    StatusFilter filter_;
    desktop::Tree* tree_ = nullptr;
    QPushButton *enable_ = nullptr, *disable_ = nullptr, *standard_ = nullptr;
};

// Rows are the partitions by their places, counted from 1.
class PartitionDialog : public desktop::Dialog, private desktop::RowSource {
  public:
    PartitionDialog(BuilderWindow& window, std::vector<Partition> partitions)
        : Dialog("Dimvault Partition Status", &window), partitions_(std::move(partitions)) {
        tree_ = new desktop::Tree(*this, &body());
        tree_->setObjectName("partitions");
        tree_->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        desktop::Form(body()).fill(tree_);
        addButton("Close", [this] { accept(); });
        QPushButton* find = addButton("&Find Category", [this] {
            // Rows count from 1 and the vector from 0, so row 3 is partitions_[2]. The subtraction
            // relies on the button being disabled while no row is current, which follow sees to.
            category = partitions_[tree_->current() - 1].category;
            accept();
        });
        addButton("&Print...", [this] { desktop::printTree(*tree_, {.title = "Dimvault Partition status"}, this); });
        // The button is captured by value because find is a local pointer; the lambda outlives the
        // constructor.
        const auto follow = [this, find] {
            const RowId row = tree_->current();
            find->setEnabled(row != desktop::Root && partitions_[row - 1].category);
        };
        connect(tree_, &desktop::Tree::rowsSelected, this, follow);
        follow();
        setSizable();
    }
    // Stays empty when the window is closed in another way than by Find Category, and that is how
    // showPartitions() tells the two apart.
    LwCategory category;  // that the user wants to see

  private:
    std::vector<RowId> children(RowId) override {
        std::vector<RowId> rows;
        for (std::size_t i = 1; i <= partitions_.size(); ++i) rows.push_back(i);
        return rows;
    }
    std::vector<std::string> headings() override {
        return {textOf(MessageId::HeadingLevel), textOf(MessageId::HeadingDimension),
                textOf(MessageId::HeadingCategoryCode), textOf(MessageId::HeadingRecordCount)};
    }
    desktop::Look look(RowId row, int column) override {
        const Partition& each = partitions_[row - 1];
        if (column == 0) return {.text = std::to_string(each.level)};
        // A partition may lack a dimension or a category. Their cells stay empty then, as neither
        // handle may be asked for its name or code.
        if (column == 1) return {.text = each.dimension ? each.dimension.name() : std::string()};
        if (column == 2) return {.text = each.category ? Edit<LwCategory>(each.category)->code : std::string()};
        return {.text = desktop::utf8(QLocale().toString(each.rows)), .right = true};
    }

    const std::vector<Partition> partitions_;
    desktop::Tree* tree_;
};

}  // namespace

// Both lists must agree. Warnings also lets failures through, and Successful takes in what is
// undefined or still busy. With Creation::Disabled a member on Default under a group that is Off
// passes; with Enabled it doesn't.
bool StatusFilter::passes(const LwCube& cube) const {
    using enum CubeStatus;
    const CubeStatus now = cube.status();
    const bool failed = now == Invalid || now == Failed || now == Missing;
    const bool isOff = creationOf(cube) == MakeCube::Off;
    const bool byStatus = status == Status::Any        ? true
                          : status == Status::Errors   ? failed
                          : status == Status::Warnings ? failed || now == Warnings
                                                       : now == Undefined || now == Ok || now == Busy;
    return byStatus && (creation == Creation::Any || isOff == (creation == Creation::Disabled));
}

bool StatusFilter::shows(const LwCube& cube) const {
    if (passes(cube)) return true;
    const std::vector<LwCube> members = cube.cubes().all();
    // Looks at direct members. With Creation::Enabled a group has to pass by itself, whatever its
    // members are.
    return creation != Creation::Enabled &&
           std::ranges::any_of(members, [this](const LwCube& member) { return passes(member); });
}

void showCubeStatus(BuilderWindow& window) {
    // The result of run() doesn't matter, because set() has stored each change already.
    StatusDialog(window).run();
}

void showPartitions(BuilderWindow& window, const LwCube& cube) {
    std::vector<Partition> partitions = cube.partitions();
    // An empty list is reported as an error before any window opens, so callers have to expect an
    // LwError.
    if (partitions.empty()) throw LwError(messageOf({MessageId::NoPartitionStatus}));
    PartitionDialog dialog(window, std::move(partitions));
    dialog.run();
    // The view is opened after run() has returned, so the modal window is no longer in its way.
    // showView() may give no view, and then nothing is revealed.
    if (dialog.category)
        if (ModelView* view = window.showView(CategoriesView)) view->reveal(dialog.category);
}

void addCubeStatus(Registry& registry) {
    static constexpr desktop::Command table[] = {
        {CubeStatusList, "Dimvault &Status...", "Shows which Dimvaults are built, and which failed."}};
    registry.add(table, RunMenu);
    // The command is available only while the model has Dimvaults at all.
    registry.add(ModelCommand{.id = CubeStatusList, .run = showCubeStatus, .state = [](Document& document) {
                                  return !document.model().cubes().empty();
                              }});
}

}  // namespace windows
