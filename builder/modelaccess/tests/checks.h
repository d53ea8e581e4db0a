// What the tests of this library share.
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "builder/modelaccess/error.h"
#include "builder/modelaccess/testhost/testmodel.h"

namespace modelaccess {

template <class T>
std::vector<std::string> names(const ObjectList<T>& list) {
    std::vector<std::string> names;
    for (const T& object : list) names.push_back(object.name());
    return names;
}

// What a call refuses; an error without a number when it doesn't.
template <class Function>
LwError failureOf(Function function) {
    try {
        function();
    } catch (const LwError& error) {
        return error;
    }
    return LwError({});
}

}  // namespace modelaccess
