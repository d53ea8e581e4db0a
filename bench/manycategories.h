// The text of a model with one dimension, "Products": a line for every thousand of them.
#pragma once

#include <ostream>

namespace bench {

// Gives the next free id.
inline int writeProducts(std::ostream& model, int products) {
    constexpr int InLine = 1000;
    model
        << "Name \"Many\" CharacterSet \"nlsCSUnicode\"\nDimension 101 \"Products\"\nCategories Root 102 \"Products\"\n"
           "Drill 103 \"By line\" PrimaryDrill True\nLevels 104 \"Line\"\nLevels 105 \"Product\"\n";
    int id = 201, line = 0;
    for (int i = 0; i < products; ++i) {
        if (i % InLine == 0) {
            line = id++;
            model << "Category " << line << " \"Line " << i / InLine << "\" Levels 104\n";
        }
        model << "Category " << id++ << " \"Product " << i << "\" Parent " << line << " Levels 105\n";
    }
    return id;
}

}  // namespace bench
