// Lets the user write an expression in a window of its own.
//
//     if (const auto text = editExpression(this, LwExpression(edit), "Measure Calculation")) edit->expression = *text;
#pragma once

#include <optional>
#include <string>

#include "builder/modelaccess/expression.h"

class QWidget;

namespace expressions {

struct ExpressionOptions {
    bool allowsFaults = false;     // OK takes any text
    bool keepsComponents = false;  // the components stay those of the beginning
};

// For the calculation of an object or of an edit copy. None: cancelled, and the model is as before.
std::optional<std::string> editExpression(QWidget* parent, const modelaccess::LwExpression& expression,
                                          const std::string& title = "Expression Editor",
                                          const ExpressionOptions& options = {});

}  // namespace expressions
