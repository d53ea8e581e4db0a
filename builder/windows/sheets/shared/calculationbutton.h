// "Calculation..." beside the last field of a form: the calculation of an edit copy is written in the expression
// editor.
#pragma once

#include <QPushButton>

#include "builder/expression/window/editexpression.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/guard.h"

namespace windows {

template <class T>
QPushButton* addCalculationButton(desktop::Form& form, desktop::Binder& bind, modelaccess::Edit<T>& copy,
                                  MessageId title, const expressions::ExpressionOptions& options = {}) {
    QPushButton* button = form.button("Calculation...");
    button->setObjectName("Expression editor");  // the field has the other name
    const auto write = [&bind, &copy, title, options, button] {
        const modelaccess::LwExpression expression(copy);
        if (const auto text = expressions::editExpression(button, expression, textOf(title), options))
            copy->expression = *text;
        bind.show();
    };
    QObject::connect(button, &QPushButton::clicked, button, desktop::guard(write));
    return button;
}

}  // namespace windows
