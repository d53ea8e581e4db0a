/*
 * Shows a file's tables in a tree with ticks and turns the chosen ones into data sources of the
 * model. The dialog works on its own copy of the list and changes nothing there but the chosen
 * marks; the caller reads the list back after the dialog and hands it to importTables(), which
 * does the writing. Both look for a table in the model under the name from sourceName(), so one
 * that is there starts out chosen and is passed over by the import.
 */
#include "builder/windows/dialogs/tableimport/tableimport.h"

#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/edit.h"
#include "desktop/sheets/form.h"

namespace windows {

using desktop::RowId;

// The third column of table 2 is row 3 << 32 | 2. A row whose upper half is 0 is a table.
constexpr int ColumnShift = 32;  // a column's number stands above that of its table

std::string sourceName(const std::string& file, const ImportTable& table) {
    return file + "_" + table.owner + "_" + table.name;
}

void importTables(const LwModel& model, const std::string& file, const std::string& path,
                  const std::vector<ImportTable>& tables) {
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    for (const ImportTable& table : tables) {
        const std::string name = sourceName(file, table);
        if (!table.chosen || model.sources().find(name)) continue;
        Edit<LwDataSource> source = model.newSource(table.type);
        source->name = name;
        source->path = path;
        // The range lacks the file's name: source Shop_dbo_Orders has the range dbo_Orders.
        source->dataRange = table.owner + "_" + table.name;
        source->fieldSeparator.assign(1, ',');
        source->thousandsSeparator = preferences.GetWinThousandSep();
        source->decimalPoint = preferences.GetWinDecimalPoint();
        source.update();
    }
}

TableImportDialog::TableImportDialog(const LwModel& model, const std::string& file, std::vector<ImportTable> found,
                                     QWidget* parent)
    : Dialog("Import KM Model " + file, parent), tables(std::move(found)), tree_(new desktop::Tree(*this, &body())) {
    constexpr QSize Size{22, 18};  // in line heights
    // Overwrites whatever marks the caller's list came with.
    for (ImportTable& table : tables) table.chosen = bool(model.sources().find(sourceName(file, table)));
    tree_->setObjectName("tables");
    tree_->setMinimumSize(Size * fontMetrics().height());
    desktop::Form(body()).fill(tree_);
    addButton("OK", [this] { accept(); });
    addButton("Cancel", [this] { reject(); });
    all_ = addButton("Select &All", [this] { chooseAll(); });
    setSizable();
}

std::vector<RowId> TableImportDialog::children(RowId parent) {
    // Expects the root or a table's row. A column's row would index far past the list;
    // hasChildren() says no for those.
    std::vector<RowId> rows(parent == desktop::Root ? tables.size() : tables[parent - 1].columns.size());
    for (std::size_t i = 0; i < rows.size(); ++i)
        rows[i] = parent == desktop::Root ? i + 1 : parent | RowId{i + 1} << ColumnShift;
    return rows;
}
bool TableImportDialog::hasChildren(RowId row) {
    // The test for a table has to come first, since row - 1 is a valid index for tables alone.
    return row >> ColumnShift == 0 && !tables[row - 1].columns.empty();
}
desktop::Look TableImportDialog::look(RowId row, int) {
    // The cut to 32 bits drops the column, so a column's row finds its table too.
    const ImportTable& table = tables[static_cast<std::uint32_t>(row) - 1];
    if (const std::size_t column = row >> ColumnShift)
        return {.text = table.columns[column - 1], .icon = "source-column", .quiet = !table.chosen};
    return {.text = table.owner + "_" + table.name, .tick = table.chosen ? desktop::Tick::All : desktop::Tick::None};
}

void TableImportDialog::tick(RowId row, bool) {
    // Flips the mark instead of taking the state passed in. The row is a table's, as look() gives
    // columns no tick.
    tables[row - 1].chosen ^= true;
    tree_->refresh();
}

void TableImportDialog::chooseAll() {
    for (ImportTable& table : tables) table.chosen = choosesAll_;
    // choosesAll_ is what the next press does: the tables get the old value, then it turns and the
    // caption follows. Single ticks don't change it.
    choosesAll_ = !choosesAll_;
    all_->setText(choosesAll_ ? "Select &All" : "Deselect &All");
    tree_->refresh();
}

}  // namespace windows
