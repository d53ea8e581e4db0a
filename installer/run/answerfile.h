// The answers to the wizard's pages, for installs without it:
//
//     [Dialog3]                        the third page, whichever of them are left out
//     Title=Location
//     APPPATH=/opt/mirvane             the macro that the page asks for
//     [Component List]
//     QUELLMARK=1                      each component that users can choose
//     [Install Conditions]
//     RebootSystem=0
//
//     AnswerFile answers(package, "site.ans");
//     TRY(answers.apply());            or record(), behind the wizard
//
// Both go over the same fields of each page. An answer that can't be is refused with its section and key.
#pragma once

#include <string>

#include "installer/model/package.h"

namespace installer {

class AnswerFile {
  public:
    AnswerFile(Package& package, std::string path) : package_(package), path_(std::move(path)) {}
    // Where an install keeps its own answers; "" when the package has no name for them.
    static std::string keptPath(const Package& package);

    Result<void> record() const;
    // Does what the pages do when the user goes on.
    Result<void> apply() const;
    // Exactly what the list of components says, and what that needs.
    Result<void> selectComponents() const;

    const std::string& path() const { return path_; }

  private:
    template <class Visit>
    Result<void> forEachField(const Visit& visit) const;

    Package& package_;
    std::string path_;
};

}  // namespace installer
