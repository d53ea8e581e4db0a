/*
 * Lines up the columns of a source in the model with the fields that the source has now.
 * modifyColumns reads the fields once, puts a savepoint around the dialog and keeps the changes
 * only when that ends with OK; checkColumns goes through the model and offers the dialog where
 * something differs. The buttons between the two lists change the model at once, and all go the
 * same way: begin the step for Undo, make the change, rebuild the rows, then enable what fits the
 * selection. The lists work on fields and rows that the dialog owns.
 */
#include "builder/windows/dialogs/columns/modifycolumns.h"

#include <algorithm>
#include <array>

#include <QApplication>
#include <QHBoxLayout>
#include <QLabel>
#include <QPushButton>
#include <QVBoxLayout>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/ask.h"
#include "desktop/dialogs/busy.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/drawing.h"
#include "desktop/guard.h"
#include "desktop/lists/tree.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using desktop::Look;
using desktop::RowId;

// Where a field lies in each row, counted from 1. Portable files tell it in bytes.
std::string placeText(std::uint32_t position, std::uint32_t width, SourceType type) {
    // Positions count from 0. Position 4 with width 3 gives 5-7 in a portable file: the first byte
    // is 4 + 1, and the last is 4 + 3 without another 1. For other types it gives just 5.
    const std::string first = std::to_string(position + 1);
    return type == SourceType::PortableFile ? first + "-" + std::to_string(position + width) : first;
}

// Rows are named by the fields' places in the list, from 1.
class FieldRows : public desktop::RowSource {
  public:
    FieldRows(const std::vector<SourceField>& fields, SourceType type) : fields_(fields), type_(type) {}
    std::vector<RowId> children(RowId) override {
        std::vector<RowId> rows(fields_.size());
        // selectedField takes the 1 off again: row 3 is fields_[2].
        for (std::size_t i = 0; i < rows.size(); ++i) rows[i] = i + 1;
        return rows;
    }
    Look look(RowId row, int column) override {
        const SourceField& field = fields_[row - 1];
        if (column == 0) return {.text = field.name};
        return {.text = placeText(field.position, field.width, type_), .right = true};
    }
    std::vector<std::string> headings() override { return {"Name", "Offset"}; }

  private:
    const std::vector<SourceField>& fields_;
    const SourceType type_;
};

// Rows are named by the columns' ids. Their texts are kept: a question in the middle of a change has them painted.
class ColumnRows : public desktop::RowSource {
  public:
    ColumnRows(const LwDataSource& source, const std::vector<SourceField>& fields) : source_(source), fields_(fields) {}

    // Must run after each change to the columns, before the tree asks for its rows again, because
    // children and look answer from these copies and not from the model.
    void refresh() {
        rows_.clear();
        const SourceType type = Edit<LwDataSource>(source_)->type;
        const std::vector<LwColumn> mismatched = source_.mismatched(fields_);
        // Taken from the whole answer of the source, before the loop leaves out columns of other
        // kinds.
        isMismatched_ = !mismatched.empty();
        for (const LwColumn& column : source_.columns()) {
            if (column.kind() != ObjectType::Column) continue;
            const Edit<LwColumn> its(column);
            // The four texts stand in the order of the headings and of the enum in look, which
            // takes them by their index. The three have to change together.
            rows_.push_back({column,
                             {its->name, its->originalName, std::ranges::count(mismatched, column) > 0 ? "+" : "",
                              placeText(its->offset, its->width, type)}});
        }
    }
    bool isMismatched() const { return isMismatched_; }
    LwColumn find(RowId row) const {
        // An id that isn't in the list gives an empty column. selectedColumn passes this on, and
        // add and follow test for it.
        const auto found = at(row);
        return found == rows_.end() ? LwColumn() : found->column;
    }

    std::vector<RowId> children(RowId) override {
        std::vector<RowId> rows;
        for (const Row& row : rows_) rows.push_back(row.column.id());
        return rows;
    }
    Look look(RowId row, int column) override {
        enum { Name, Original, Mismatch, Offset };
        // The row has to be one of rows_, as children gives them, because the result of the search
        // is used without a test.
        return {.text = at(row)->texts[static_cast<std::size_t>(column)],
                .icon = column == Name ? "source-column" : "",
                .right = column == Offset};
    }
    std::vector<std::string> headings() override { return {"Display Name", "Original Name", "Mismatch", "Offset"}; }

  private:
    struct Row {
        LwColumn column;
        std::array<std::string, 4> texts;
    };
    std::vector<Row>::const_iterator at(RowId id) const {
        return std::ranges::find(rows_, id, [](const Row& row) { return RowId{row.column.id()}; });
    }

    const LwDataSource source_;
    const std::vector<SourceField>& fields_;
    std::vector<Row> rows_;
    bool isMismatched_ = false;
};

// Said without the mark of a failure.
void inform(MessageId id) {
    desktop::ask({.text = textOf(id), .mark = desktop::Mark::Information}, QApplication::activeWindow());
}

class ModifyColumnsDialog : public desktop::Dialog {
  public:
    ModifyColumnsDialog(const LwDataSource& source, std::vector<SourceField> fields, std::function<void()> beginStep,
                        QWidget* parent)
        : Dialog("Modify Columns - " + source.name(), parent),
          source_(source),
          fields_(std::move(fields)),
          beginStep_(std::move(beginStep)),
          fieldRows_(fields_, Edit<LwDataSource>(source)->type),
          columnRows_(source, fields_) {
        // Fills the rows before a tree is made on them; until then the list is empty.
        columnRows_.refresh();
        constexpr int FieldShare = 2, ColumnShare = 3;  // of the width
        auto* row = new QHBoxLayout;
        static_cast<QVBoxLayout*>(body().layout())->addLayout(row);
        row->setSpacing(desktop::space::Group);
        fieldTree_ = addTree(*row, "&Source:", fieldRows_, FieldShare);
        auto* buttons = new QVBoxLayout;
        row->addLayout(buttons);
        buttons->addStretch();
        add_ = addButtonTo(*buttons, "&Add -->", [this] { add(); });
        // Remove and Match don't test the selection themselves. They rely on follow, which
        // disables them when what they need isn't selected.
        remove_ = addButtonTo(*buttons, "&Remove", [this] { selectedColumn().remove(); });
        match_ = addButtonTo(*buttons, "&Match", [this] { selectedColumn().match(selectedField()); });
        addButtonTo(
            *buttons, "A&uto Match", [this] { source_.matchColumns(); }, [] { inform(MessageId::ColumnsMatched); });
        buttons->addStretch();
        columnTree_ = addTree(*row, "M&odel:", columnRows_, ColumnShare);
        // One handler serves both lists, because Match depends on the selections in both.
        for (desktop::Tree* tree : {fieldTree_, columnTree_})
            connect(tree, &desktop::Tree::rowsSelected, this, [this] { follow(); });
        addOkCancel();
        setSizable();
        // Sets the buttons for the start, before any selection has sent a signal.
        follow();
    }

  protected:
    // Columns without a field stay possible: the source may get it back.
    bool agreed() override {
        if (!columnRows_.isMismatched()) return true;
        // Yes means to go on modifying, so the dialog stays open. Only No lets OK through with
        // columns that still differ.
        return ask(messageOf({MessageId::ModifyMismatchedColumns, source_.name()}, Answer::Yes)) == Answer::No;
    }

  private:
    desktop::Tree* addTree(QHBoxLayout& row, const char* caption, desktop::RowSource& source, int share) {
        constexpr int Width = 8, Height = 16;  // in line heights, the first for one share
        auto* column = new QVBoxLayout;
        row.addLayout(column, share);
        auto* label = new QLabel(caption, &body());
        column->addWidget(label);
        auto* tree = new desktop::Tree(source, &body());
        tree->setObjectName(desktop::qt(desktop::nameOf(caption)));
        tree->setRootIsDecorated(false);
        // With 8 line heights for each share, the source list gets at least 16 and the model list
        // 24, the same 2 to 3 as their stretch.
        tree->setMinimumSize(QSize(Width * share, Height) * fontMetrics().height());
        label->setBuddy(tree);
        column->addWidget(tree, 1);
        return tree;
    }
    // What each of them does is one change; the lists then show it.
    QPushButton* addButtonTo(QVBoxLayout& column, const char* caption, std::function<void()> change,
                             std::function<void()> done = {}) {
        auto* button = new QPushButton(caption, &body());
        button->setObjectName(desktop::qt(desktop::nameOf(caption)));
        // Otherwise Enter would press one of these when it has the focus, and not the default
        // button of the dialog.
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this,
                desktop::guard([this, change = std::move(change), done = std::move(done)] {
                    // Comes first, so that the change falls into the step that Undo takes back.
                    beginStep_();
                    change();
                    // The order counts: the tree reads the rebuilt rows, and follow then goes by
                    // the selection that the refreshed tree has.
                    columnRows_.refresh();
                    columnTree_->refresh();
                    follow();
                    // Last, so that the lists behind the message already show the result.
                    if (done) done();
                }));
        column.addWidget(button);
        return button;
    }

    LwColumn selectedColumn() const { return columnRows_.find(columnTree_->current()); }
    // Needs a selected field. Add and Match are disabled without one.
    const SourceField& selectedField() const { return fields_.at(fieldTree_->current() - 1); }

    void add() {
        const LwColumn before = selectedColumn();
        // The new column takes the place of the selected one, or goes to the end when none is
        // selected. The position counts among all columns of the source, also those that the list
        // leaves out.
        const auto place = before ? source_.columns().position(before) : std::nullopt;
        source_.addColumn(selectedField(), place.value_or(source_.columns().count()));
    }
    void follow() {
        const bool field = fieldTree_->current() != desktop::Root, column = bool(selectedColumn());
        add_->setEnabled(field);
        remove_->setEnabled(column);
        match_->setEnabled(field && column);
    }

    const LwDataSource source_;
    // Has to stay ahead of the two row sources: members are built in this order, and both keep a
    // reference to these fields.
    const std::vector<SourceField> fields_;
    const std::function<void()> beginStep_;
    FieldRows fieldRows_;
    ColumnRows columnRows_;
    desktop::Tree *fieldTree_ = nullptr, *columnTree_ = nullptr;
    QPushButton *add_ = nullptr, *remove_ = nullptr, *match_ = nullptr;
};

}  // namespace

bool canModifyColumns(const LwDataSource& source) {
    const SourceType type = Edit<LwDataSource>(source)->type;
    const ObjectType kind = source.kind();
    return type != SourceType::FixedText && type != SourceType::FixedTextWithoutLineEnds &&
           type != SourceType::PackageRecord && kind != ObjectType::PackageQuery && kind != ObjectType::PackageSource;
}

bool modifyColumns(BuilderWindow& window, const LwDataSource& source, bool inSheet) {
    std::vector<SourceField> fields;
    {
        // Lasts only for this block, so the program no longer looks busy when the dialog waits for
        // the user.
        const desktop::Busy busy;
        fields = source.fields();
    }
    const LwModel model = window.document().model();
    Savepoint whole(model);
    const auto beginStep = [&whole, begun = inSheet]() mutable {
        // Only the first change begins a step: exchange returns false once and true from then on.
        // Three clicks are thus one step for Undo, and a dialog without changes makes none. In a
        // sheet the flag is true from the start, so no step begins here at all.
        if (!std::exchange(begun, true)) whole.beginStep();
    };
    // When a sheet has opened this, the sheet becomes the parent and the dialog stays above it.
    QWidget* parent = QApplication::activeModalWidget() ? QApplication::activeModalWidget() : &window;
    // Leaving without keep makes the savepoint take back whatever the buttons have changed.
    if (!ModifyColumnsDialog(source, std::move(fields), beginStep, parent).run()) return false;
    whole.keep();
    return true;
}

void checkColumns(BuilderWindow& window) {
    bool allMatch = true;
    // A package stands here for its queries, which have the columns. The list is complete before
    // the first question, so changes made in the dialogs don't touch the loop over it.
    std::vector<LwDataSource> queries;
    for (const LwDataSource& source : window.document().model().sources())
        if (source.kind() == ObjectType::PackageSource)
            for (const LwDataSource& query : source.queries()) queries.push_back(query);
        else
            queries.push_back(source);
    for (const LwDataSource& query : queries) {
        try {
            if (!query.isMismatched()) continue;
            const Message question = messageOf({MessageId::ModifyMismatchedColumns, query.name()}, Answer::Yes);
            // Tested from left to right: the dialog opens only after a Yes, and only for a source
            // that it can handle. A refusal, an unfit source and a cancelled dialog all rule out
            // the closing message.
            if (ask(question) != Answer::Yes || !canModifyColumns(query) || !modifyColumns(window, query))
                allMatch = false;
        } catch (const LwError& error) {
            allMatch = false;
            // Cancelling ends the whole check without the closing message; after any other answer
            // the next source has its turn.
            if (error.isCancelled() || ask(error) == Answer::Cancel) return;
        }
    }
    if (allMatch) inform(MessageId::NoColumnsMismatched);
}

}  // namespace windows
