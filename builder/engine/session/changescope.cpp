/*
 * Collects derived work and repaints in one shared Pending while scopes are nested, counted by
 * depth. finish() of the outermost scope runs the work by rank and then repaints; a scope that
 * ends unfinished takes back the work handed over since it began. When the last scope ends,
 * everything is reset.
 */
#include "builder/engine/session/changescope.h"

#include <cassert>
#include <map>
#include <set>

#include "builder/engine/model/visual.h"
#include "platform/result.h"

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
};
Pending pending;

}  // namespace

ChangeScope::ChangeScope() : begin_(pending.next) {
    ++pending.depth;
}

ChangeScope::~ChangeScope() {
    if (!finished_) {
        std::erase_if(pending.work, [this](const auto& entry) {
            // Arrival numbers only grow, so those from begin_ on came in this scope or one inside
            // it.
            const bool ours = entry.first.second >= begin_;
            if (ours) pending.known.erase(entry.second.key);
            return ours;
        });
    }
    if (--pending.depth == 0) pending = {};
}

Outcome ChangeScope::finish() {
    assert(!finished_);
    if (pending.depth == 1) {
        while (!pending.work.empty()) {
            // Taken out of both lists before it runs, so that the work can hand itself over again.
            const Work work = std::move(pending.work.extract(pending.work.begin()).mapped());
            pending.known.erase(work.key);
            TRY(work.run());
        }
        for (const auto& [kind, paint] : pending.repaints) repaintVisuals(kind, paint);
    }
    finished_ = true;
    return MessageId::None;
}

Outcome ChangeScope::later(int rank, std::string_view work, ObjectId object, std::function<Outcome()> run) {
    if (pending.depth == 0) return run();
    // For equal keys the first function is kept. Rank 1 goes before rank 2 even when it arrives
    // later. The key holds only a view, so the text of `work` must outlive it.
    if (pending.known.insert({work, object}).second)
        pending.work.insert({{rank, pending.next++}, {{work, object}, std::move(run)}});
    return MessageId::None;
}

void ChangeScope::repaint(VisualKind kind, Paint paint) {
    if (pending.depth == 0) return repaintVisuals(kind, paint);
    Paint& wanted = pending.repaints[kind];
    wanted = std::max(wanted, paint);
}

bool ChangeScope::asked(MessageId question) {
    return pending.depth != 0 && !pending.asked.insert(question).second;
}

Outcome allOrNothing(const std::function<Outcome()>& operation) {
    // The notice ends last, so that it leaves out what is taken back.
    ChangeNotice notice;
    const Outcome outcome = guarded([&operation]() -> Outcome {
        Savepoint savepoint;
        ChangeScope scope;
        TRY(operation());
        // Derived work runs inside the savepoint, so its failure takes back the operation, too.
        TRY(scope.finish());
        savepoint.keep();
        return MessageId::None;
    });
    if (outcome.failed()) notice.forget();
    return outcome;
}

}  // namespace engine
