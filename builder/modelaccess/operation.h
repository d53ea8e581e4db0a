// How all changes of the model are made: whole or not at all, refused in the middle of others, and told to the host.
// Only this library includes it.
#pragma once

#include <functional>
#include <map>

#include "builder/engine/session/objectchanges.h"
#include "builder/engine/session/session.h"
#include "builder/modelaccess/host.h"
#include "builder/modelaccess/record.h"

namespace modelaccess {

// The user's answers to questions: kept while a change is tried out, and given again when it is made.
struct Answers {
    std::map<MessageId, Answer> given;
    bool keep = false;
};

struct ListState;
class PackageService;

// What this library knows while an LwApplication lives.
struct Access {
    LwHost* host = nullptr;
    std::uint32_t model = 0;          // a number for each model that was opened
    std::uint64_t changes = 1;        // grows with every operation: what was remembered before is worth nothing
    std::uint64_t backOuts = 0;       // each ends all savepoints
    int guards = 0;                   // while there are any, notices wait
    int hostCalls = 0;                // the host is being asked: it may not change the model
    engine::ObjectChanges noted{};    // by the engine, for the operation in hand
    engine::ObjectChanges pending{};  // not told yet
    Proceed proceed = Proceed::GoOn;  // what the host last said to the operation in hand
    Answers* answers = nullptr;
    PackageService* packages = nullptr;               // null: packages are off-line
    bool windowsClosed = false;                       // for an earlier state of the model
    std::vector<Message>* checkLines = nullptr;       // while the model is checked: what is found
    std::vector<engine::ObjectChanges> savepoints{};  // what was done since each one began
    std::vector<std::shared_ptr<ListState>> lists{};  // used last, with the places that they know
};
// Of the application that lives; there must be one.
Access& access();
void setAccess(Access* access);

// Failures as this library throws them.
[[noreturn]] void raise(const Outcome& error);
inline void check(const Outcome& error) {
    if (error != MessageId::None) raise(error);
}

// Reads what may have gone since its place was noted, as in a loop that deletes what it goes through.
template <class Read>
auto readOrRaise(Read read) {
    try {
        return read();
    } catch (const recordstore::EngineFailure&) {
        raise(MessageId::ObjectNotFound);
    }
}

// While the host is asked or told something.
class HostCall {
  public:
    HostCall() { ++access().hostCalls; }
    ~HostCall() { --access().hostCalls; }
    HostCall(const HostCall&) = delete;
    HostCall& operator=(const HostCall&) = delete;
};

enum class Touches : bool { Categories, Others };  // calculated categories follow the others

// One operation of the engine on the open model. When it fails, the model is as before, and LwError is thrown.
void operate(const std::function<Outcome()>& operation, Touches touches = Touches::Others);
// Does the same and takes it back.
void tryOut(const std::function<Outcome()>& operation, Touches touches = Touches::Others);
// Notes changes for the host and tells them, unless a guard lives.
void tell(const engine::ObjectChanges& changes);
void tellEverything();
// Refuses what the host may not do while it is asked.
void requireFree();

}  // namespace modelaccess
