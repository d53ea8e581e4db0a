// Writes a report in a form from which it can't be opened again: a spreadsheet, a PDF file. Libraries that can do so
// give their exporters to the program.
#pragma once

#include <functional>
#include <string>

#include "client/support/texts/texts.h"

namespace report {

class Report;

// A form of file in which a report can be saved.
struct SaveForm {
    std::string ending;      // ".pdf"
    support::TextId filter;  // for file dialogs: "PDF File (*.pdf)|*.pdf|"
};

struct Exporter : SaveForm {
    // Throws ReportError, and then there is no file that wasn't there before.
    std::function<void(Report&, const std::string& path)> write;
};

}  // namespace report
