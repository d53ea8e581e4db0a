/*
 * Runs operations on the open model and turns their failures into thrown messages. `operate` first
 * refuses what may not run now, then lets `runWhole` do the work under an `Attempt`, and passes
 * the noted changes to `tell`, which collects them until no guard holds them back and then calls
 * the host. `tryOut` takes the same way but forces the result back and tells nothing. All of them
 * share the one `Access` that `setAccess` has put in place, so it must be set before anything else
 * here is called.
 */
#include "builder/modelaccess/operation.h"

#include <stdexcept>

#include "builder/engine/session/changescope.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/modelfiles.h"

namespace modelaccess {
namespace {

Access* current = nullptr;

constexpr int HighestSeverity = 3;
// The digits of a message that say how it is shown, see MessageStyle.
constexpr std::uint32_t ButtonBits = 0x7, IconBits = 0x70;

Icon iconOf(std::uint32_t style) {
    switch (style & IconBits) {
        case language::IconStop:
            return Icon::Stop;
        case language::IconQuestion:
            return Icon::Question;
        case language::IconExclamation:
            return Icon::Exclamation;
        case language::IconInformation:
            return Icon::Information;
        default:
            return Icon::None;
    }
}

// The engine's operation, with what families do at the end of a user's action.
Outcome runWhole(const std::function<Outcome()>& operation, Touches touches) {
    return engine::allOrNothing([&] {
        const Outcome error = operation();
        // A failed operation skips the finishing step. The step runs within the same
        // `allOrNothing`, so when it fails, the operation before it is taken back as well.
        if (error != MessageId::None || touches == Touches::Others) return error;
        return engine::ApplicationFinishUserAct();
    });
}

// What was remembered before an operation is worth nothing while it runs and afterwards. What was done before it stays,
// also when the engine would rather go back to its checkpoint.
class Attempt {
  public:
    Attempt() {
        ++access().changes;
        access().proceed = Proceed::GoOn;
        // Changes noted by an earlier operation that failed were never told. They are dropped here
        // so that they don't pass for changes of this one.
        access().noted = {};
        // `messageOf` takes all waiting service messages as details, so old ones must go first.
        engine::ResetServiceMessages();
    }
    // Also runs when `check` throws, so the session never keeps the wish to back out beyond the
    // operation.
    ~Attempt() {
        ++access().changes;
        engine::session().backOut = false;
    }
    Attempt(const Attempt&) = delete;
    Attempt& operator=(const Attempt&) = delete;
};

}  // namespace

Access& access() {
    if (!current) throw std::logic_error("Models need an LwApplication that lives.");
    return *current;
}
void setAccess(Access* access) {
    current = access;
}

Message messageOf(const language::Message& found, Answer standard) {
    // Levels above 3 count as 3. The button digits of a style start at 0 and `Buttons` starts at
    // 1, so digits of 1 give the value 2.
    Message message{.number = found.id,
                    .text = found.text,
                    .severity = std::min(found.level, HighestSeverity),
                    .icon = iconOf(found.style),
                    .buttons = static_cast<Buttons>((found.style & ButtonBits) + 1),
                    .standard = standard};
    while (engine::CountServiceMessages() != 0) message.details.push_back(engine::PopServiceMessage());
    // A message without text gets a general one, in which the number of the message replaces the
    // first `%d`.
    if (message.text.empty()) {
        constexpr std::string_view Place = "%d";
        message.text = language::LoadStringT(MessageId::TextNotSpecified);
        if (const auto at = message.text.find(Place); at != std::string::npos)
            message.text.replace(at, Place.size(), std::to_string(static_cast<int>(found.id)));
    }
    return message;
}

void raise(const Outcome& error) {
    Message message = messageOf(error);
    // What is thrown asks nothing, so buttons that the style names for a question are replaced.
    message.buttons = Buttons::Ok;
    throw LwError(std::move(message));
}

void requireFree() {
    if (access().hostCalls != 0) raise(MessageId::OperationNotAllowed);
}

void operate(const std::function<Outcome()>& operation, Touches touches) {
    requireFree();
    if (!engine::CanChangeModel()) raise(MessageId::SilentCancel);
    {
        // The inner block ends the attempt before the host is told, so `changes` has grown for the
        // last time when the host starts to read.
        const Attempt attempt;
        check(runWhole(operation, touches));
    }
    // Reached only after success, since `check` throws otherwise.
    engine::session().modified = true;
    tell(std::exchange(access().noted, {}));
}

void tryOut(const std::function<Outcome()>& operation, Touches touches) {
    requireFree();
    const Attempt attempt;
    bool succeeded = false;
    const Outcome error = engine::allOrNothing([&] {
        const Outcome failed = runWhole(operation, touches);
        succeeded = failed == MessageId::None;
        // Success is reported as a cancellation, which makes `allOrNothing` undo it. The returned
        // error thus can't tell success from failure, and `succeeded` does it.
        return succeeded ? MessageId::SilentCancel : failed;  // either way all of it is taken back
    });
    if (!succeeded) raise(error);
}

namespace {

Changes named(const engine::ObjectChanges& done) {
    Changes changes{.everything = done.everything()};
    // Sorted by id, so that the lists have a fixed order.
    const std::map<engine::ObjectId, engine::ObjectChange> inOrder(done.objects().begin(), done.objects().end());
    for (const auto& [id, change] : inOrder) {
        // Whether the object still exists decides first: one that is gone is listed as deleted,
        // whatever fate was noted for it.
        const engine::Ref<engine::Object> object = engine::UniqueObject(id);
        auto& list = !object                                    ? changes.deleted
                     : change.fate == engine::ObjectFate::Made  ? changes.made
                     : change.fate == engine::ObjectFate::Moved ? changes.moved
                                                                : changes.changed;
        list.push_back(object ? Record::handle(object) : Record::formerly(id));
    }
    return changes;
}

}  // namespace

void tell(const engine::ObjectChanges& changes) {
    Access& here = access();
    here.pending.add(changes);
    // Savepoints learn of changes at once, also while a guard delays the notice to the host.
    for (engine::ObjectChanges& since : here.savepoints) since.add(changes);
    if (here.guards != 0 || here.pending.empty()) return;
    const Changes told = named(std::exchange(here.pending, {}));
    // While this lives, `requireFree` refuses operations, so the host can't change the model from
    // within its notice.
    const HostCall call;
    here.host->changed(told);
}
void tellEverything() {
    tell(engine::ObjectChanges::ofEverything());
}

bool Changes::empty() const {
    return !everything && made.empty() && changed.empty() && moved.empty() && deleted.empty();
}

}  // namespace modelaccess
