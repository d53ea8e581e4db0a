#include "builder/engine/session/changescope.h"

#include <map>
#include <set>

#include "builder/engine/model/visual.h"
#include "builder/engine/session/host.h"

namespace engine {
namespace {

struct Work {
    std::pair<std::string_view, ObjectId> key;
    std::function<Outcome()> run;
};

struct Pending {
    int depth = 0;
    std::size_t next = 0;
    std::map<std::pair<int, std::size_t>, Work> work;  // by rank and order of arrival
    std::set<std::pair<std::string_view, ObjectId>> known;
    std::map<VisualKind, Paint> repaints;
    std::set<MessageId> asked;
    // In the order in which they came, so that those of a failed scope can go again.
    std::vector<std::pair<ObjectId, ObjectFate>> notes;
};
Pending pending;

// So many notes speak of more objects than anybody is told one by one.
constexpr std::size_t MostNotes = ObjectChanges::Most * 10;

void tellChanges() {
    if (pending.notes.empty() || !host().objectsChanged) return;
    ObjectChanges changes;
    if (pending.notes.size() == MostNotes) changes = ObjectChanges::ofEverything();
    for (const auto& [object, fate] : pending.notes) changes.add(object, fate);
    if (!changes.empty()) host().objectsChanged(changes);
}

}  // namespace

ChangeScope::ChangeScope() : begin_(pending.next), firstNote_(pending.notes.size()) {
    ++pending.depth;
}

ChangeScope::~ChangeScope() {
    if (!finished_) {
        std::erase_if(pending.work, [this](const auto& entry) {
            const bool ours = entry.first.second >= begin_;
            if (ours) pending.known.erase(entry.second.key);
            return ours;
        });
        if (pending.notes.size() < MostNotes) pending.notes.resize(firstNote_);
    }
    if (--pending.depth == 0) pending = {};
}

Outcome ChangeScope::finish() {
    if (pending.depth == 1) {
        while (!pending.work.empty()) {
            const Work work = std::move(pending.work.extract(pending.work.begin()).mapped());
            pending.known.erase(work.key);
            if (const Outcome error = work.run(); error != MessageId::None) return error;
        }
        for (const auto& [kind, paint] : pending.repaints) repaintVisuals(kind, paint);
        tellChanges();
    }
    finished_ = true;
    return MessageId::None;
}

Outcome ChangeScope::later(int rank, std::string_view work, ObjectId object, std::function<Outcome()> run) {
    if (pending.depth == 0) return run();
    if (pending.known.insert({work, object}).second)
        pending.work.insert({{rank, pending.next++}, {{work, object}, std::move(run)}});
    return MessageId::None;
}

void ChangeScope::repaint(VisualKind kind, Paint paint) {
    if (pending.depth == 0) return repaintVisuals(kind, paint);
    Paint& wanted = pending.repaints[kind];
    wanted = std::max(wanted, paint);
}

void ChangeScope::note(ObjectId object, ObjectFate fate) {
    if (pending.depth == 0 || object == 0 || pending.notes.size() == MostNotes) return;
    if (pending.notes.empty() || pending.notes.back() != std::pair(object, fate))
        pending.notes.emplace_back(object, fate);
}

bool ChangeScope::asked(MessageId question) {
    return pending.depth != 0 && !pending.asked.insert(question).second;
}

Outcome allOrNothing(const std::function<Outcome()>& operation) {
    return guarded([&operation]() -> Outcome {
        Savepoint savepoint;
        ChangeScope scope;
        if (const Outcome error = operation(); error != MessageId::None) return error;
        if (const Outcome error = scope.finish(); error != MessageId::None) return error;
        savepoint.keep();
        return MessageId::None;
    });
}

}  // namespace engine
