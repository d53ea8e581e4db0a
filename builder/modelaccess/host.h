// What the engine asks of the program around it, and tells it. Each function has a body that answers for a run without
// a user: nothing waits, and the engine's own answers hold.
//
// These functions are called in the middle of operations. They may read the model and close diagrams; a change is
// refused with message 34876.
#pragma once

#include "builder/modelaccess/error.h"
#include "builder/modelaccess/object.h"
#include "platform/cipher/cleartext.h"

namespace modelaccess {

using platform::ClearText;

// How far an operation is. What it doesn't count is empty.
struct Progress {
    enum class Stage : std::uint8_t { Opened, Goes, Closed };
    Stage stage = Stage::Goes;
    std::string task;                            // what is done: "Open model file..."
    std::uint64_t position = 0, total = 0;       // total 0: nobody knows
    std::string step, cube, source, sourceFile;  // names of what is in hand
    std::string stepNumber;                      // "Step 3", and counts: "12 of 340"
    std::string sources, sourceFiles, categories, records;
    bool canKeep = true;           // stopped now, the model keeps what was done so far
    bool incrementalCube = false;  // stopped now, cubes that are updated incrementally may become wrong
};
enum class Proceed : std::uint8_t { GoOn, StopAndKeep, StopAndUndo };

// What operations did to the objects of the model, each object once.
struct Changes {
    bool everything = false;  // too much to tell one by one, or another model: read all anew
    std::vector<LwObject> made{}, changed{};
    std::vector<LwObject> moved{};    // to another place or parent; they may have changed, too
    std::vector<LwObject> deleted{};  // only their ids are left

    bool empty() const;
};

struct SignOn {  // to a database
    std::string database;
    std::string user;  // as it was tried before, or none
    ClearText password;
};
struct DatabaseConnection {
    std::string signOn;
    std::string kind;  // one of databaseKinds()
    ClearText text;    // what it is opened with
};
struct LogOn {  // to the security directory
    std::string login, userClass;
    ClearText password;
};

class LwHost {
  public:
    virtual ~LwHost() = default;

    // Whether somebody is there to read and answer.
    virtual bool hasUser() const { return false; }

    // Shows a message or asks a question.
    virtual Answer show(const Message& message) { return message.standard; }
    // False: the user gives none.
    virtual bool askSignOn(SignOn&) { return false; }
    virtual bool askLogOn(LogOn&) { return false; }
    virtual bool editConnection(DatabaseConnection&) { return false; }
    // The file of a cube is in use: where to write it instead; none to keep the name.
    virtual std::string otherCubeFile(const LwObject& cube);

    virtual void busy(bool) {}
    // The model goes back to an earlier state: what shows parts of it closes, and comes back afterwards.
    virtual void closeWindows() {}
    virtual void restoreWindows() {}

    // Openings and closings come at once, all else at most every 50 ms.
    virtual Proceed progress(const Progress&) { return Proceed::GoOn; }
    // Once, when the outermost operation has ended.
    virtual void changed(const Changes&) {}
};

}  // namespace modelaccess
