// Lets the user write an expression in a window of its own.
//
//     if (const auto text = editExpression(this, LwExpression(edit), "Measure Calculation")) edit->expression = *text;
#pragma once

#include <functional>
#include <optional>
#include <string>

#include "builder/modelaccess/expression.h"
#include "builder/modelaccess/packageservice.h"

class QWidget;

namespace diagram {
class DiagramPane;
}

namespace expressions {

struct ExpressionOptions {
    bool allowsFaults = false;     // OK takes any text
    bool keepsComponents = false;  // the components stay those of the beginning
    std::string layout{};          // under which the areas are kept as the user leaves them; none: they aren't
    // For calculations of columns: asks which class a column is to have that can't be calculated with. None: it stays.
    std::function<modelaccess::DataClass(QWidget& window)> askDataClass{};
    // For calculations of categories: what the program adds to their diagram, and how it shows one in its own window.
    std::function<void(diagram::DiagramPane& pane)> equipDiagram{};
    std::function<void(QWidget& window)> openDiagram{};
};

// For the calculation of an object or of an edit copy. None: cancelled, and the model is as before.
std::optional<std::string> editExpression(QWidget* parent, const modelaccess::LwExpression& expression,
                                          const std::string& title = "Expression Editor",
                                          const ExpressionOptions& options = {});

// The same for filters and calculated items of a query from a metadata package. While packages are off-line any text
// will do.
std::optional<std::string> editInPackage(QWidget* parent, const modelaccess::LwDataSource& query,
                                         modelaccess::PackageText kind, const std::string& text);

// Shows a calculation that can't be changed.
void showCalculation(QWidget* parent, const std::string& label, const std::string& text);

}  // namespace expressions
