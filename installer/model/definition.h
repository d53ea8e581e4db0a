// A definition file, "setup.msp" or "collect.msp": the package with all its components, and what takes back what is
// installed. It owns these records; all others name a component by its name, or hold a reference for the length of a
// call.
//
//     Definition definition = TRY(Definition::read(machine, "setup.msp"));
//     definition.package.walk(...);
//     TRY(definition.write(machine, "setup.msp"));
//
// The file also has the symbols and the texts for languages without a catalogue, which go to the machine.
#pragma once

#include <memory>
#include <string>

#include "installer/model/package.h"

namespace installer {

class Definition {
    struct Records {
        explicit Records(Machine& machine) : package(machine, components, undo) {}
        Components components;
        UndoTable undo;
        Package package;
    };
    std::unique_ptr<Records> records_;  // so the records stay where they are when the definition moves

  public:
    explicit Definition(Machine& machine)
        : records_(std::make_unique<Records>(machine)),
          package(records_->package),
          components(records_->components),
          undo(records_->undo) {}
    Definition(Definition&&) = default;

    Package& package;
    Components& components;
    UndoTable& undo;

    // A file that is cut, foreign or has anything unsound in it fails, and changes nothing.
    static Result<Definition> read(Machine& machine, const std::string& path);
    Result<void> write(Machine& machine, const std::string& path) const;
};

}  // namespace installer
