// The file of a source and what its kind needs to read it: characters, isolation level, table, and the sign between
// fields. The model wizard and the sheet of a source both have these rows; what the kind doesn't have is hidden.
//
//     SourceForm rows(*this, edit->...);
//     rows.addFile(form, "&File name:");
//     rows.addReading(form);
//     rows.addSeparator(form, "Field &delimiter:");
#pragma once

#include <functional>
#include <string>

#include "builder/modelaccess/settings.h"
#include "builder/modelaccess/sourcekinds.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/page.h"

namespace windows {

using namespace modelaccess;

class SourceForm {
  public:
    // `kind` tells what is shown, asked anew after each change.
    SourceForm(desktop::Page& page, SourceSettings& source, std::function<const SourceKind*()> kind);

    void addFile(desktop::Form& form, const char* label);
    void addReading(desktop::Form& form);
    void addSeparator(desktop::Form& form, const char* label);

    // The user has named another file.
    void onFile(std::function<void()> follow) { fileNamed_ = std::move(follow); }
    // The user has typed another sign between fields.
    void onSeparator(std::function<void()> follow) { separatorTyped_ = std::move(follow); }
    // Lists the tables of the file, when it or the kind has changed since. Throws what keeps it from being read.
    void readRanges();
    // Whether the user has named a file of several tables and gone on before he could choose. Then their list gets the
    // focus; he is only asked once.
    bool asksForTable();

  private:
    bool has(SourceOption option) const;
    void browse();
    void fileChanged();

    desktop::Page& page_;
    SourceSettings& source_;
    const std::function<const SourceKind*()> kind_;
    std::function<void()> fileNamed_, separatorTyped_;
    QWidget* file_ = nullptr;
    QComboBox* ranges_ = nullptr;
    std::string separator_;  // as it is typed: "\t" stands for a tab
    std::string readPath_;
    bool tablesUnseen_ = false;
    SourceType readType_ = SourceType::None;
};

}  // namespace windows
