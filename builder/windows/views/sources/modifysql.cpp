/*
 * Lets the user edit the SQL of a query on one page and see the resulting rows on another. Leaving
 * the first page stores the text and has the database run it; if that fails, the change is undone
 * and the page stays modified. Both pages share one SqlChange, whose flags tell whether SQL was
 * stored and whether the rows shown are still those of it. Its savepoint spans the whole sheet, so
 * commit keeps everything and revert drops everything.
 */
#include "builder/windows/views/sources/modifysql.h"

#include <QFontDatabase>
#include <QPlainTextEdit>
#include <QVBoxLayout>

#include "builder/modelaccess/packages.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/modelaccess/sourcerows.h"
#include "builder/windows/dialogs/columns/modifycolumns.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "builder/windows/views/sources/previewrows.h"
#include "desktop/dialogs/edits.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"

namespace windows {

// The Tab key types a tab here instead of moving on, and long lines scroll. The field has no
// frame; a caller that wants one sets it afterwards, as SqlEditPage does.
QPlainTextEdit* newSqlField(QWidget* parent) {
    auto* field = new desktop::TextEdit(parent);
    field->setObjectName("SQL");
    field->setFrameShape(QFrame::NoFrame);
    field->setLineWrapMode(QPlainTextEdit::NoWrap);
    field->setFont(QFontDatabase::systemFont(QFontDatabase::FixedFont));
    field->setTabChangesFocus(false);
    return field;
}

// All or nothing: a throw on the way leaves the savepoint without keep(), which undoes what was
// done. toldOnce is declared first and so outlives the savepoint, an undo included.
void storeSql(const LwModel& model, const LwDataSource& query, const std::string& sql) {
    const ChangeGuard toldOnce;
    Savepoint step(model);
    Edit<LwDataSource> edit(query);
    edit->sql = sql;
    edit->sqlEditable = true;
    // A query inside a package goes through applyEditedSql(), any other through a plain update.
    // Either may leave the SQL out, so it is read back through a new Edit: the one in hand would
    // only show the text just put in.
    const LwDataSource package = query.package();
    if (package)
        applyEditedSql(edit);
    else
        edit.update();
    // Only what a database runs has a place for it.
    if (Edit<LwDataSource>(query)->sql != sql) throw LwError(messageOf({MessageId::ChangesNotApplied}));
    // Reached only when the SQL has really been taken, so a refused text never marks the package.
    if (package) {
        Edit<LwDataSource> owner(package);
        owner->remotePackage = true;
        owner.update();
    }
    step.keep();
}

namespace {

// What the pages of the sheet share.
struct SqlChange {
    BuilderWindow& window;
    const LwDataSource query;
    bool edited = false, shown = false;  // shown: the rows are those of the SQL
    // Set with the first text that is stored, so that beginStep() is called once however often the
    // page is left.
    bool begun = false;
    // Its initializer calls model(), which reads window, so window must stay declared ahead of it.
    std::unique_ptr<Savepoint> savepoint = std::make_unique<Savepoint>(model());

    LwModel model() const { return window.document().model(); }
};

// A database that refuses the SQL says why in its own words.
void tryRows(SqlChange& change) {
    // While this lives, messages of the host are collected instead of shown, so that the reason
    // can go into the one error thrown below.
    const WindowHost::Quiet quiet(change.window.host());
    try {
        // A single row is enough to make the database run the SQL.
        SourceRows(change.query).read(1);
    } catch (const LwError& error) {
        // Cancelling is not a refusal by the database and goes on unchanged.
        if (error.isCancelled()) throw;
        const Message& reason = quiet.messages().empty() ? error : quiet.messages().front();
        Message refusal = messageOf({MessageId::ChangesNotApplied});
        // The first detail is preferred to the message itself, then the text of the message.
        refusal.text += "\n" + (reason.details.empty() ? textOf(reason) : reason.details.front());
        throw LwError(std::move(refusal));
    }
}

class SqlEditPage : public desktop::Page {
  public:
    explicit SqlEditPage(SqlChange& change) : change_(change) {}

    void build() override {
        constexpr int Width = 34, Height = 18;  // in line heights
        field_ = newSqlField(this);
        field_->setFrameShape(QFrame::StyledPanel);
        // With a line height of 17 pixels this is 578 by 306.
        field_->setMinimumSize(QSize(Width, Height) * fontMetrics().height());
        field_->setPlainText(desktop::qt(Edit<LwDataSource>(change_.query)->sql));
        // leave() judges by this flag whether there is anything to store, so filling the field
        // must not count as typing.
        field_->document()->setModified(false);
        field_->moveCursor(QTextCursor::End);
        desktop::Form(*this).fill(field_);
        if (change_.query.kind() != ObjectType::PackageQuery) return;
        // Comes with the first change to the text. leave() resets the flag and the signal can come
        // again, so warned_ keeps the question to one time.
        connect(field_->document(), &QTextDocument::modificationChanged, this, [this](bool modified) {
            if (modified && !std::exchange(warned_, true)) ask(messageOf({MessageId::SqlEditLosesOrigin}));
        });
    }

    bool enter() override {
        field_->setFocus();
        return true;
    }

    bool leave() override {
        if (!field_->document()->isModified()) return true;
        if (!std::exchange(change_.begun, true)) change_.savepoint->beginStep();
        // An inner step within the savepoint of the sheet. If storing or the trial read throws,
        // only this text is undone, earlier ones stay, and the field remains modified, so the next
        // attempt to leave tries again.
        Savepoint step(change_.model());
        storeSql(change_.model(), change_.query, desktop::utf8(desktop::typedText(*field_)));
        tryRows(change_);
        step.keep();
        field_->document()->setModified(false);
        change_.edited = true;
        change_.shown = false;
        return true;
    }

  private:
    SqlChange& change_;
    QPlainTextEdit* field_ = nullptr;
    bool warned_ = false;
};

class SqlRowsPage : public desktop::Page {
  public:
    explicit SqlRowsPage(SqlChange& change) : change_(change) {}

    void build() override {
        grid_ = new desktop::DataGrid(this);
        grid_->setObjectName("preview");
        grid_->setRowHeaders(true);
        setPreviewWidths(*grid_);
        desktop::Form(*this).fill(grid_);
    }

    bool enter() override {
        // warned_ is set ahead of isMismatched(), so the columns are compared only on the first
        // visit after an edit.
        if (change_.edited && !std::exchange(warned_, true) && change_.query.isMismatched())
            ask(messageOf({MessageId::SqlEditRemovesLink}));
        // Marked as shown before loading, so SQL that can't be read isn't tried on each visit;
        // only newly stored SQL clears the mark.
        if (!std::exchange(change_.shown, true)) load();
        return true;
    }

  private:
    // What keeps the rows from being read stands in their place.
    void load() {
        const WindowHost::Quiet quiet(change_.window.host());
        // The grid must let go of the rows before they are destroyed.
        grid_->setRows(nullptr);
        rows_.reset();
        grid_->showMessage({});
        try {
            rows_ = std::make_unique<PreviewRows>(change_.query, previewSize());
            grid_->setRows(rows_.get());
        } catch (const LwError& error) {
            grid_->showMessage(textOf(quiet.messages().empty() ? error : quiet.messages().front()));
        }
    }

    SqlChange& change_;
    desktop::DataGrid* grid_ = nullptr;
    std::unique_ptr<PreviewRows> rows_;
    bool warned_ = false;
};

// Subject is the first base, so it exists when Sheet is given *this. change_ comes after both
// bases, so the pages that refer to it are added in the body.
class ModifySqlSheet : private desktop::Subject, public desktop::Sheet {
  public:
    ModifySqlSheet(BuilderWindow& window, const LwDataSource& query)
        : Sheet("Modify", *this, &window), change_{window, query} {
        add(new SqlEditPage(change_), "&SQL");
        add(new SqlRowsPage(change_), "&Preview");
        setSizable();
    }

  private:
    // Columns that the new SQL doesn't have any more can be lined up at once.
    bool commit() override {
        if (change_.edited) {
            bool mismatched = false;
            try {
                // The SQL was tested and stored when the page was left, so a failure of this
                // comparison must not keep the sheet from closing. Changes made in modifyColumns()
                // come before keep() and so belong to the same savepoint.
                mismatched = change_.query.isMismatched();
            } catch (const LwError&) {  // the SQL was taken already
            }
            if (mismatched && ask(messageOf({MessageId::VerifyColumnsAfterSqlEdit}, Answer::Yes)) == Answer::Yes)
                modifyColumns(change_.window, change_.query, true);
        }
        if (!change_.savepoint->isEmpty()) change_.savepoint->keep();
        return true;
    }
    // Dropping the savepoint without keep() also undoes the inner steps that were kept.
    void revert() override { change_.savepoint.reset(); }

    SqlChange change_;
};

}  // namespace

bool modifySql(BuilderWindow& window, const LwDataSource& query) {
    return ModifySqlSheet(window, query).run();
}

}  // namespace windows
