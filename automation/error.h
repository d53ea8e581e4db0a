// What callers hear when something isn't done.
#pragma once

#include <cstdint>
#include <exception>
#include <string>

namespace automation {

// A member failed, with a number and a text of the program.
struct Error : std::exception {
    Error(int number, std::string text) : number(number), text(std::move(text)) {}
    const char* what() const noexcept override { return text.c_str(); }
    int number;
    std::string text;
};

// Nothing was tried: the call itself is wrong.
enum class Fault : std::uint8_t { UnknownObject, UnknownMethod, UnknownProperty, ReadOnly, WriteOnly, WrongArguments };
struct Refusal : std::exception {
    Refusal(Fault fault, std::string text) : fault(fault), text(std::move(text)) {}
    const char* what() const noexcept override { return text.c_str(); }
    Fault fault;
    std::string text;
};

// An argument is an object that the member doesn't take. The program says how callers hear of it.
struct WrongObject : std::exception {
    explicit WrongObject(std::string detail) : detail(std::move(detail)) {}
    const char* what() const noexcept override { return "An object is of another kind than expected."; }
    std::string detail;
};

}  // namespace automation
