/*
 * Turns the changes noted in the model's update list into statements and passes them to the
 * current LineSink. SyncUpdateList takes the updates after synchronizedCycle and before the
 * current cycle, so MdlAdvanceCycle has to close a cycle before its changes go out.
 * isOnlyTellableWhole then decides between the whole model and single statements, where
 * writeUpdate handles one update after the other and CategoryPlaces gathers the places to be
 * written at the end. Both ways, like RemoteNewModel, run through send, which adds the optional
 * script and turns a WriteFailure into an Outcome. Only after success are synchronizedCycle moved
 * on and old updates dropped.
 */
#include "builder/engine/text/synchronisation.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <ctime>
#include <limits>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>
#include <vector>

#include "builder/engine/dimension/treeedit.h"
#include "builder/engine/dimension/view.h"
#include "builder/engine/expr/calculationdefinition.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/engine/text/objects.h"
#include "builder/engine/text/textmodel.h"
#include "builder/engine/text/trees.h"
#include "platform/result.h"

namespace engine {
namespace {

// Stands in while no server is set, so that buildServer can return a reference and its callers
// need no test for null. The refusal comes with the first line or flush.
class NoServer : public LineSink {
  public:
    Outcome line(std::string_view) override { return refuse(); }
    Outcome flush() override { return refuse(); }

  private:
    static Outcome refuse() { return Outcome(MessageId::ServerConnectionFailed, ""); }
};

// Not owned: whoever sets it keeps it alive until another one, or null, takes its place.
LineSink* server = nullptr;

// ---- What became of an object

constexpr auto Form = StatementForm::Make;

// By the number that the update list keeps of an object's kind: the object itself is gone.
Keyword deletionOf(std::uint8_t kind) {
    // The place in the table is the kind's number, so the order is fixed: 8 gives LevelDelete and
    // 20, the last, FilterDelete. From 21 on the word is Unknown. isOnlyTellableWhole relies on
    // the same numbers.
    constexpr Keyword Words[] = {
        Keyword::Unknown,         Keyword::AssociationDelete, Keyword::SignonDelete,        Keyword::DataSourceDelete,
        Keyword::ColumnDelete,    Keyword::DimDelete,         Keyword::CatDelete,           Keyword::CatDelete,
        Keyword::LevelDelete,     Keyword::CatDelete,         Keyword::CatDelete,           Keyword::CatDelete,
        Keyword::UserClassDelete, Keyword::MeasureDelete,     Keyword::ViewDelete,          Keyword::DimvaultDelete,
        Keyword::DimvaultDelete,  Keyword::DimCalcDefDelete,  Keyword::CurrencyTableDelete, Keyword::CurrencyDelete,
        Keyword::FilterDelete,
    };
    return kind < std::size(Words) ? Words[kind] : Keyword::Unknown;
}

void writeDeletion(Writer& writer, Ref<Update> update) {
    if (const Keyword word = deletionOf(update->kind); word != Keyword::Unknown) {
        writer.word(word);
        // The bare id, because there is no object left to write a reference to.
        writer.number(update->object);
    }
    writer.endStatement();
}

// The type_identity_t keeps the owner out of template deduction: Head follows from the list alone,
// and the owner may be anything that converts to its Ref. Without an ownerWord the owner isn't
// named, but it still picks the records.
template <class Head, class Member>
void writeList(Writer& writer, Keyword keyword, const List<Head, Member>& list, Ref<std::type_identity_t<Head>> owner,
               Keyword ownerWord = Keyword::Unknown) {
    writer.word(keyword);
    if (ownerWord != Keyword::Unknown) {
        writer.word(ownerWord);
        writer.reference(owner);
        writer.word(Keyword::StartList);
    }
    for (Ref<Member> member : list.of(owner)) writer.reference(member);
    writer.word(Keyword::EndList);
    writer.endStatement();
}

// A null place is left out together with its word. Callers count on that: the last child of a
// parent has no Sibling, and the lowest level no Child.
void writeWith(Writer& writer, Keyword keyword, Ref<Object> object,
               std::initializer_list<std::pair<Keyword, Ref<Object>>> places) {
    writer.word(keyword);
    writer.reference(object);
    for (const auto& [word, place] : places) {
        if (!place) continue;
        writer.word(word);
        writer.reference(place);
    }
    writer.endStatement();
}

// The order of one of the model's own lists.
void writeModelList(Writer& writer, UpdateAction action) {
    const Ref<Application> model = session().application;
    switch (action) {
        case UpdateAction::UserClassList:
            // Two passes, so that a list which names a later user class comes after that class was
            // written.
            for (Ref<UserClass> user : modelUserClasses.of(model)) writeUserClass(writer, StatementForm::Update, user);
            for (Ref<UserClass> user : modelUserClasses.of(model)) writeUserClassList(writer, Form, user);
            return;
        case UpdateAction::CubeList:
            return writeList(writer, Keyword::DimvaultListUpdate, modelCubes, model);
        case UpdateAction::SourceList:
            return writeList(writer, Keyword::SourceListUpdate, modelSources, model);
        case UpdateAction::MeasureList:
            return writeList(writer, Keyword::MeasureListUpdate, modelMeasures, model);
        case UpdateAction::DimensionList:
            return writeList(writer, Keyword::DimensionListUpdate, modelDimensions, model);
        case UpdateAction::SignOnList:
            return writeList(writer, Keyword::SignonListUpdate, modelSignOns, model);
        default:
            return;
    }
}

void writeCubeUsers(Writer& writer, Ref<CubeDefinition> cube) {
    writer.word(Keyword::DimvaultUserListUpdate);
    writer.word(Keyword::Cube);
    writer.reference(cube);
    writer.word(Keyword::StartList);
    // A null reference starts the walk, and a null result ends it.
    for (Ref<UserReference> user; (user = CubyNextUserRef(cube, user));) writer.reference(user->user);
    writer.word(Keyword::EndList);
    writer.endStatement();
}

// The order of the list in which an object stands.
void writeListAround(Writer& writer, Ref<Object> object) {
    // The owner is the present one, read from the object. An object of another type, or a cube
    // outside a group, writes nothing.
    if (const Ref<View> view = as<View>(object))
        writeList(writer, Keyword::ViewListUpdate, viewsOf, view->dimension, Keyword::Dimension);
    if (const Ref<Column> column = as<Column>(object))
        writeList(writer, Keyword::ColumnListUpdate, columnsOf, column->query, Keyword::DataSource);
    if (const Ref<Cube> cube = as<Cube>(object); cube && cube->group)
        writeList(writer, Keyword::CubeGroupCubeListUpdate, cubesOf, cube->group, Keyword::CubeGroup);
}

void writeCategoryUpdate(Writer& writer, UpdateAction action, Ref<Category> category) {
    if (!category) return;
    if (action == UpdateAction::CategoryJoin)
        return writeWith(writer, Keyword::CatJoin, category, {{Keyword::Parent, CategoryParent(category)}});
    writer.word(Keyword::CatMorph);
    writer.reference(category);
    writer.word(Keyword::CatType);
    // The kind's number picks the word among the message's items, so both have to keep the same
    // order.
    writer.item(MessageId::KeywordsCategoryKinds, static_cast<unsigned>(category->kind));
    writer.endStatement();
}

void writeLevelMove(Writer& writer, UpdateAction action, Ref<Level> level) {
    if (!level) return;
    if (action == UpdateAction::LevelNewDrill)
        return writeWith(writer, Keyword::LevelNewDrill, level,
                         {{Keyword::Drill, LevelDrill(level)}, {Keyword::Child, level->next}});
    const bool before = action == UpdateAction::LevelMoveBefore;
    // The neighbour is read from the list as it is now, after the move: a level that was moved
    // before another has it as next, one that was moved behind another has it as previous. If
    // there is none, nothing is written, not even the level itself.
    const Ref<Level> neighbour = before ? Ref<Level>(level->next) : LevelPreviousLevel(level);
    if (!neighbour) return;
    if (before)
        writeWith(writer, Keyword::LevelMoveBefore, level,
                  {{Keyword::Drill, LevelDrill(level)}, {Keyword::Child, neighbour}});
    else
        writeWith(writer, Keyword::LevelMoveAfter, level, {{Keyword::Child, neighbour}});
    writeObject(writer, Form, level);  // a move ends its sorting
}

void writeUpdate(Writer& writer, Ref<Update> update) {
    // Looked up by id when writing, not when the change was noted. Several updates of one object
    // therefore all write its present state.
    const Ref<Object> object = UniqueObject(update->object);
    switch (update->action) {
        case UpdateAction::Delete:
            return writeDeletion(writer, update);
        case UpdateAction::Make:
            return writeObject(writer, Form, object);
        case UpdateAction::UserClassList:
        case UpdateAction::CubeList:
        case UpdateAction::SourceList:
        case UpdateAction::MeasureList:
        case UpdateAction::DimensionList:
        case UpdateAction::SignOnList:
            return writeModelList(writer, update->action);
        case UpdateAction::CategoryKind:
        case UpdateAction::CategoryJoin:
            return writeCategoryUpdate(writer, update->action, as<Category>(object));
        case UpdateAction::LevelMoveBefore:
        case UpdateAction::LevelMoveAfter:
        case UpdateAction::LevelNewDrill:
            return writeLevelMove(writer, update->action, as<Level>(object));
        case UpdateAction::ViewList:
        case UpdateAction::ColumnList:
        case UpdateAction::CubeGroupCubeList:
            return writeListAround(writer, object);
        case UpdateAction::CubeUserList:
            if (const Ref<CubeDefinition> cube = as<CubeDefinition>(object)) writeCubeUsers(writer, cube);
            return;
        case UpdateAction::WholeModel:
            return MdlWriteMakeModel(writer);
        case UpdateAction::None:
        case UpdateAction::Cycle:
        // Nothing here, as the order of the children is written by CategoryPlaces once all updates
        // are through.
        case UpdateAction::ChildrenSorted:
        case UpdateAction::CategoryMoveVertical:  // CategoryPlaces
        case UpdateAction::CategoryMoveLevel:     // isOnlyTellableWhole
            return;
    }
}

// ---- Where categories lie. Their parents and siblings may be new, too, so their moves are written after all others.

class CategoryPlaces {
  public:
    // Takes every update and passes over those that aren't of a category. It only gathers; write()
    // has to wait until the last update was noted, or a parent's children would be ordered with
    // some changes unknown.
    void note(Ref<Update> update) {
        const Ref<Category> category = as<Category>(UniqueObject(update->object));
        if (!category) return;
        if (update->action == UpdateAction::ChildrenSorted) {
            // All children count as moved, so writeChildren places each of them anew, except
            // drills.
            for (Ref<CategoryLink> link : childrenOf.of(category->part)) changed_[link->child.number] = true;
            return addParent(category);
        }
        // The entry alone already says that the category changed. It stays false for one that was
        // made or altered without a move, and writeChildren then moves it only if its neighbours
        // require it.
        bool& moved = changed_[category.number];
        if (update->action == UpdateAction::CategoryMoveVertical && !std::exchange(moved, true))
            moved_.push_back(category);
        // A category can lie below several parents, and its order is checked under each.
        for (Ref<CategoryLink> link : parentsOf.of(category)) addParent(link->parent);
    }
    void write(Writer& writer) const {
        for (const Ref<Category> parent : parents_) writeChildren(writer, parent);
        // What a parent passes on to those below it holds at the new place.
        for (const Ref<Category> category : moved_) writeObject(writer, Form, category);
    }

  private:
    void addParent(Ref<Category> parent) {
        // The set keeps out duplicates, while the vector keeps the order in which the parents were
        // first met.
        if (known_.insert(parent.number).second) parents_.push_back(parent);
    }

    // From the last to the first, each before its sibling. New ones are made in the order of their ids, behind the
    // others, so most lie where they belong.
    void writeChildren(Writer& writer, Ref<Category> parent) const {
        Ref<Category> next;
        bool nextMoves = false;
        const Ref<ParentPart> part = parent->part;
        for (Ref<CategoryLink> link = childrenOf.last(part); link; link = childrenOf.previous(part, link)) {
            const Ref<Category> child = link->child;
            // Leaves next as it is, so a sibling named in a statement is never a drill.
            if (child->kind == CategoryKind::Drill) continue;
            const auto change = changed_.find(child.number);
            // A category without an entry in changed_ stays where it is. Take the children 5, 9, 7
            // with 9 and 7 new: 7 is last and stays, 9 moves before 7 because its id is higher,
            // and 5 isn't noted and stays. Had 7 been moved, 9 would follow through nextMoves, as
            // its sibling has a new place.
            const bool moves =
                change != changed_.end() && (change->second || nextMoves || (next && child->id > next->id));
            if (moves)
                writeWith(writer, Keyword::CatMoveVertical, child,
                          {{Keyword::Parent, parent}, {Keyword::Sibling, next}});
            next = child;
            nextMoves = moves;
        }
        // The loop above passes over drills, so the order of the paths needs its own statement.
        if (parent->kind == CategoryKind::Root) writePathOrder(writer, Form, parent);
    }

    std::unordered_map<recordstore::Number, bool> changed_;  // categories, and whether they were moved
    std::unordered_set<recordstore::Number> known_;
    std::vector<Ref<Category>> parents_, moved_;
};

// The statements tell how things are now. After more than one step in the levels or drill paths, or one to where paths
// meet, the way there can't be written any more, and a category's new level has no statement at all: then the model is
// sent anew. So it is when a parent was deleted and a category moved: what left that parent would be deleted with it.
bool isOnlyTellableWhole(const std::vector<Ref<Update>>& updates) {
    // The places of these kinds in the table of deletionOf. They are compared as numbers because
    // the object of a deletion can't be asked for its type.
    constexpr std::uint8_t RootKind = 6, PathKind = 7, LevelKind = 8, ParentKind = 10;
    std::unordered_set<ObjectId> paths, levels;
    int steps = 0;
    bool newPath = false, parentDeleted = false, moved = false;
    for (const Ref<Update> update : updates) {
        const UpdateAction action = update->action;
        parentDeleted = parentDeleted || (update->kind == ParentKind && action == UpdateAction::Delete);
        moved = moved || action == UpdateAction::CategoryMoveVertical;
        if (action == UpdateAction::CategoryMoveLevel || update->kind == RootKind) return true;
        if (update->kind == PathKind) paths.insert(update->object);
        if (update->kind != LevelKind) continue;
        levels.insert(update->object);
        if (action == UpdateAction::Make) continue;
        // Each update of a level other than Make is a step, a deletion too.
        ++steps;
        // Overwritten with each step, which does no harm: it is read only when there was exactly
        // one.
        newPath = action == UpdateAction::LevelNewDrill;
        const bool levelMoved = action == UpdateAction::LevelMoveBefore || action == UpdateAction::LevelMoveAfter;
        if (levelMoved && LevelDrillCount(as<Level>(UniqueObject(update->object))) > 1) return true;
    }
    if (parentDeleted && moved) return true;
    if (steps == 0 && paths.empty()) return false;
    // One LevelNewDrill together with its one path can be told: one step, one path, one level, and
    // newPath is set. The same path with a deleted level can't, as newPath is false. New levels
    // alone have returned above, however many there are.
    return steps > 1 || paths.size() > 1 || levels.size() > 1 || (steps == 1 && !paths.empty() && !newPath);
}

// ---- One run

// What is sent can be read afterwards. Passwords stand in it as everywhere in text models, and only its owner may read
// it. Without the file nothing is kept.
std::FILE* openScript(const char* name) {
    if (!serverEcho()) return nullptr;
    const std::string path = MakeFullyQualifiedName(name);
    // Appending keeps the scripts of earlier runs. The mode given here counts only when the file
    // is created, which is why fchmod follows.
    const int descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, S_IRUSR | S_IWUSR);
    std::FILE* const file = descriptor < 0 ? nullptr : ::fdopen(descriptor, "ab");
    if (!file) return nullptr;
    // Also one that was there already.
    if (::fchmod(descriptor, S_IRUSR | S_IWUSR) != 0) {
        // Closes the descriptor as well, since it belongs to the stream after fdopen.
        std::fclose(file);
        return nullptr;
    }
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    // asctime_r needs room for at least 26 characters. Its text ends with a line break, so the
    // heading takes two lines.
    char text[64];
    ::localtime_r(&now, &local);
    std::fprintf(file, "\n/* =============== %s ============ */\n", ::asctime_r(&local, text));
    return file;
}

Outcome send(const char* script, const std::function<void(Writer& writer)>& write) {
    return guarded([&]() -> Outcome {
        // Declared before the writer and so closed after it is gone. With a null file fclose isn't
        // called, and the writer gets no echo.
        const std::unique_ptr<std::FILE, int (*)(std::FILE*)> echo(openScript(script), std::fclose);
        // If this fails, send returns before there is a writer, and no line reaches the server.
        TRY(ConversionRateSynchronizeByDates(false));
        Writer writer(buildServer(), echo.get());
        try {
            // finish() stands inside the try as well, so a failure at the very end is reported
            // like one in the middle.
            write(writer);
            writer.finish();
        } catch (const WriteFailure& failure) {
            return failure.error;
        }
        return MessageId::None;
    });
}

}  // namespace

LineSink& buildServer() {
    // Static, so that the returned reference stays valid.
    static NoServer none;
    return server ? *server : none;
}
void setBuildServer(LineSink* lines) {
    server = lines;
}

// SyncUpdateList passes over updates of the current cycle. With synchronizedCycle 4 and a current
// cycle of 7 it sends those of 5 and 6; the ones of 7 wait for the next call of this.
void MdlAdvanceCycle() {
    ApplicationSetCycle(ApplicationCycle() + 1);
}

std::uint32_t MdlLowestCubeCycle() {
    const Ref<Application> model = session().application;
    // Without a server stamp the server sets no bound, and only the cubes count. With
    // synchronizedCycle 8 and cubes at 5 and 9 the result is 5; with neither server nor cubes it
    // is the highest number.
    std::uint32_t lowest =
        model->serverStamp != 0 ? model->synchronizedCycle : std::numeric_limits<std::uint32_t>::max();
    for (Ref<Cube> cube; (cube = CubeNextCube(cube));) lowest = std::min(lowest, cube->takenCycle);
    return lowest;
}

Outcome RemoteNewModel() {
    return send("creatapp.mdl", [](Writer& writer) { writeModel(writer, Form); });
}

Outcome SyncUpdateList() {
    const Ref<Application> model = session().application;
    // All three are read before anything is sent. As lowest still holds the old synchronizedCycle
    // when there is a server stamp, the updates sent now stay in the list until a later call.
    const std::uint32_t lowest = MdlLowestCubeCycle(), last = model->synchronizedCycle, now = ApplicationCycle();
    const Outcome error = send("sync2.mdl", [&](Writer& writer) {
        ApplicationSortUpdates();
        std::vector<Ref<Update>> updates;
        for (Ref<Update> update : modelUpdates.of(model))
            if (last < update->cycle && update->cycle < now) updates.push_back(update);
        // Replaces all single statements. The updates still count as sent afterwards, because the
        // whole model contains them.
        if (isOnlyTellableWhole(updates)) return MdlWriteVerbModel(writer);
        CategoryPlaces places;
        // A category that was a leaf when it was noted is made after those that were parents then.
        std::ranges::stable_partition(updates,
                                      [](Ref<Update> update) { return update->action != UpdateAction::CategoryKind; });
        for (const Ref<Update> update : updates) {
            writeUpdate(writer, update);
            places.note(update);
        }
        places.write(writer);
    });
    // After a failure the cycle and the list stay untouched, so the next call sends the same
    // updates again.
    if (error != MessageId::None) return error;
    // The server has all that came before this cycle. What every cube has taken, too, isn't needed any more.
    edit(model).synchronizedCycle = std::max(last, now - 1);
    for (Ref<Update> update : modelUpdates.of(model)) {
        if (update->cycle > lowest) continue;
        modelUpdates.remove(model, update);
        drop(update);
    }
    return MessageId::None;
}

}  // namespace engine
