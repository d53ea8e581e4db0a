// The security directory's tree of user classes, for those who choose the classes that a model has.
//
//     const DirectoryClasses directory(model);
//     for (const DirectoryClass& each : directory.children(directory.root().id)) print(each.name);
//     chooseUserClasses(model, {.added = {{root}, {clerks, root}}});
#pragma once

#include "builder/modelaccess/host.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

struct DirectoryClass {
    std::uint32_t id = 0;
    std::string name{};
    std::size_t children = 0;
};

// Works as this user from now on. A refused one leaves nobody logged on.
void logOn(const LwModel& model, const LogOn& user);

class DirectoryClasses {
  public:
    // Logs the user on when nobody is, and brings the model's classes up to date. Throws when there is no directory.
    explicit DirectoryClasses(const LwModel& model);

    std::string nameSpace() const;
    DirectoryClass root() const;
    DirectoryClass find(std::uint32_t id) const;
    std::vector<DirectoryClass> children(std::uint32_t id) const;  // of this class only
    std::uint32_t stamp() const;                                   // another one after the tree has changed
};

// Whether it has a sign-on for a database of this name, which then counts in place of the model's.
bool isSignOnInDirectory(std::string_view name);

// Which classes of the directory the model is to have, by their numbers there.
struct UserClassChoice {
    struct Added {
        std::uint32_t id = 0, parent = 0;  // 0: the root
    };
    std::vector<Added> added{};  // parents first
    std::vector<std::uint32_t> removed{};
};
void chooseUserClasses(const LwModel& model, const UserClassChoice& choice);

// Takes over what the directory has by now: user classes, sign-ons and the settings of cubes.
void updateFromDirectory(const LwModel& model);

// Cubes that the directory lists for the user; none when the model doesn't use it.
std::vector<DirectoryCube> directoryCubes(const LwModel& model);

}  // namespace modelaccess
