// Chooses which tables of a modelling tool's file become sources of the model.
//
// The file's loader isn't there, so only tests have such a list of tables yet.
#pragma once

#include "builder/modelaccess/model.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/lists/tree.h"

namespace windows {

using namespace modelaccess;

struct ImportTable {
    std::string owner{}, name{};
    std::vector<std::string> columns{};
    SourceType type = SourceType::DelimitedWithNames;
    bool chosen = false;
};

// "Shop_dbo_Orders", under which the model has a table of this file.
std::string sourceName(const std::string& file, const ImportTable& table);
// Makes a source of each chosen table that the model doesn't have yet. The first one that is refused ends it, and the
// reason is thrown.
void importTables(const LwModel& model, const std::string& file, const std::string& path,
                  const std::vector<ImportTable>& tables);

// Tables are rows by their places, from 1; their columns lie below them.
class TableImportDialog : public desktop::Dialog, private desktop::RowSource {
  public:
    // `file` is the name that its tables begin with. Those that the model has are chosen already.
    TableImportDialog(const LwModel& model, const std::string& file, std::vector<ImportTable> tables, QWidget* parent);

    std::vector<ImportTable> tables;

  private:
    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    bool hasChildren(desktop::RowId row) override;
    desktop::Look look(desktop::RowId row, int column) override;
    void tick(desktop::RowId row, bool) override;
    void chooseAll();

    desktop::Tree* tree_;
    QPushButton* all_;
    bool choosesAll_ = true;
};

}  // namespace windows
