// What members refuse themselves. Callers hear the number, with a text that names the class and the detail.
#pragma once

#include <exception>
#include <string>

namespace loomauto {

enum class Problem : int {
    Failed = 299,            // in the model; its own text says why
    Gone = 300,              // the object was deleted, or isn't in the model yet
    WrongType = 301,         // of an argument
    UnknownType = 302,       // no class is called so
    OutOfRange = 303,        // a position
    WrongArguments = 304,    //
    NotFound = 305,          //
    UnexpectedObject = 306,  // of another class
    WrongValue = 307,        // of an argument
    WrongProperty = 308,     // value of a property
    ReadOnly = 310,          // a collection
    NoFileName = 311,        // the model has none yet
    Fixed = 312,             // a property, in this state
    Negative = 313,          //
    NoViewStatus = 314,      // only levels and categories have one
    NotAllowed = 315,        // for this object
};

const char* textOf(Problem problem);

struct Trouble : std::exception {
    explicit Trouble(Problem problem, std::string detail = {}) : problem(problem), detail(std::move(detail)) {}
    const char* what() const noexcept override { return textOf(problem); }
    Problem problem;
    std::string detail;
};

}  // namespace loomauto
