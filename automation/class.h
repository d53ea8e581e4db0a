// The members of each class of objects, as tables. Everything that callers see follows from them: what can be called,
// with which arguments, and what introspection tells.
//
//     const Class level{"Level", 6, {item, allocation}, {            // groups of rows shared with other classes
//         reads("CategoryCount", &Level::categoryCount),             // its own; one of the same name wins
//         property("Name", &Level::name, &Level::rename),
//         calls("MoveTo", [](const Level& level, int place) { ... }),
//     }};
//
// rows.h makes rows from functions.
#pragma once

#include <functional>
#include <initializer_list>
#include <string_view>

#include "automation/error.h"
#include "automation/value.h"

namespace automation {

struct Parameter {
    Type type;
    bool optional = false;
    std::string detail{};  // what the program says of a wrong object; none: the member's name
};

struct Member {
    using Function = std::function<Value(const Object& self, const Values& arguments)>;

    std::string name{};
    std::string detail{};                 // what the program says of a failure
    std::vector<Parameter> parameters{};  // of a method, and the value of a property that can be written
    std::vector<Type> results{};          // of a method: several come as a list
    Function call{};                      // a method
    Function read{}, write{};             // a property
    const Class& (*below)() = nullptr;    // the property is an object whose path is this one's with the name behind

    bool isMethod() const { return bool(call); }
};
using Members = std::vector<Member>;

class Class {
  public:
    Class(std::string name, int number, std::initializer_list<Members> groups, std::initializer_list<Members> own = {});
    Class(const Class&) = delete;
    Class& operator=(const Class&) = delete;

    const std::string& name() const { return name_; }
    int number() const { return number_; }  // by which scripts tell classes apart
    const Members& members() const { return members_; }
    const Member* find(std::string_view name) const;  // null when it has none of this name

  private:
    std::string name_;
    int number_;
    Members members_;
};

// Whose objects callers use. It decides what paths mean, and what failures are called.
class Program {
  public:
    virtual ~Program() = default;
    // Throws Refusal for a path that leads nowhere, Error for an object that is no more.
    virtual Object find(const std::string& path) = 0;
    // What callers hear when a member failed.
    virtual Error failure(const Object& object, const std::string& detail, const std::exception& reason) = 0;
};

// Each throws Error when the member failed, Refusal when it wasn't tried.
Value call(const Object& object, std::string_view method, const Values& arguments = {});
Value read(const Object& object, std::string_view property);
void write(const Object& object, std::string_view property, const Value& value);
// Calls a method or reads a property.
Value invoke(const Object& object, std::string_view member, const Values& arguments = {});

}  // namespace automation
