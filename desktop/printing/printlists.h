// Tables and trees on paper, as they are shown.
//
//     printTable(*grid.horizontalHeader(), {.title = "Partitions of Sales"}, this);
//     printTree(tree, {.title = "Data sources: shop"}, this);
#pragma once

#include <memory>
#include <string>

class QHeaderView;
class QTreeView;
class QWidget;

namespace desktop {

class PrintJob;

struct PrintTexts {
    std::string title = {};              // at the top of each page
    std::string footer = {};             // at its end
    std::string page = "Page %1 of %2";  // at the top right; "" for none
};

// A ruled table of all rows. The columns that this header shows fill the width in their proportions.
bool printTable(const QHeaderView& columns, const PrintTexts& texts, QWidget* parent);
// The open rows, indented.
bool printTree(const QTreeView& tree, const PrintTexts& texts, QWidget* parent);

// The same, to be printed on a printer that was chosen already.
std::unique_ptr<PrintJob> tableJob(const QHeaderView& columns, const PrintTexts& texts);
std::unique_ptr<PrintJob> treeJob(const QTreeView& tree, const PrintTexts& texts);

}  // namespace desktop
