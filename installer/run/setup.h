// One run of the installer, from its command line to its exit code.
//
//     Console console;
//     Machine machine(console);
//     return runSetup(machine, arguments);
//
// Whatever ends it, its temporary folder, its lock and its logs are tidied up.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "installer/model/definition.h"

namespace installer {

struct Options;

// The package of one run on its way onto the machine, or off it.
class Installation {
  public:
    // Conditions are tested, and what they found is known to the pages. Throws RunEnded where one is fatal.
    static Result<Installation> toInstall(Machine& machine, const Options& options);
    // All packages of a list file as one.
    static Result<Installation> toRemove(Machine& machine, const Options& options);

    Definition& definition() { return definition_; }
    bool removes() const { return definition_.package.is(Package::Removal); }

    // For runs without the wizard: takes the answers from a file, or what is to be removed from the list.
    Result<void> answer(const Options& options);

    // All of it. The progress page calls it on a thread of its own; nobody else touches the definition meanwhile.
    Outcome work();
    const Outcome& outcome() const { return outcome_; }
    std::string report() const;  // how it ended, for the user and the log

  private:
    Installation(Machine& machine, Definition definition) : machine_(machine), definition_(std::move(definition)) {}
    Outcome install();
    Outcome remove();

    Machine& machine_;
    Definition definition_;
    std::vector<Definition> parts_;  // when several packages are removed as one
    Outcome outcome_;
};

struct WizardEnd {
    bool finished = false;
    bool restart = false;  // the user has agreed to it
};

class Wizard {
  public:
    virtual ~Wizard() = default;
    virtual WizardEnd show(Installation& installation) = 0;
};

// The exit code: 0 when everything is as it was asked for.
int runSetup(Machine& machine, std::span<char* const> arguments, Wizard* wizard = nullptr);

}  // namespace installer
