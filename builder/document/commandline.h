// What the builder was asked to do when it was started.
//
//     loomwright shop.mdl                          opens the model in the window
//     loomwright -n shop.mdl                       makes its Dimvaults, without a window
//     loomwright -n -s -kSales=ann/secret shop.mdl signs on to a database, and saves the model afterwards
//
// A switch is "-" and a letter, large or small, with its value right behind it. Files begin with any other character.
// -k and -t only count without a window.
#pragma once

#include <stdexcept>
#include <string>
#include <vector>

#include "platform/cipher/cleartext.h"

namespace document {

// Names the switch that can't be used, never its value: that could be a password.
class CommandLineError : public std::runtime_error {
  public:
    using runtime_error::runtime_error;
};

// What becomes of the work copy that a killed program left of the model.
enum class WorkCopy : std::uint8_t { Leave, Resume, Discard };

struct CommandLine {
    std::string file{};
    bool interactive = true;                     // -n, -b: without a window
    bool logo = true;                            // -nologo
    bool demonstrate = false;                    // -a: from a data file to a cube, in the window
    bool createCubes = true;                     // not with -o and -e
    bool generateCategories = false;             // -o: these only; -ox: neither
    bool updateCubes = false;                    // -e, which saves, too
    bool save = false;                           // -s
    WorkCopy workCopy = WorkCopy::Leave;         // -p: resume, -i: discard
    std::string currentPeriod{};                 // -t: the code of a category
    std::vector<platform::ClearText> signOns{};  // -k: "name=user/password"
    std::vector<std::string> partitionCubes{};   // -u: whose partitions are written to the log

    // Preferences (-d, -f, -r) take effect at once. Throws CommandLineError. Passwords are wiped from the arguments,
    // which everybody on the machine can read.
    static CommandLine read(int count, char** arguments);
};

}  // namespace document
