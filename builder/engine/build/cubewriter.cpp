/*
 * Writes a built cube into its file through the client library of the data server, and reads or
 * changes the status of cubes that exist. A CubeWriter is opened first, either to create a cube in
 * a replacement folder or to alter the present one; writeMetadata then matches the dimensions and
 * measures of the file with the plan, and only after that can records be turned into rows. finish
 * stamps the file, commits, closes and moves it into place, and updates the model last. A writer
 * destroyed before that rolls back. The status functions are reached through cubeServices(), and
 * take the same way over a copy when a cube has several files.
 */
#include "builder/engine/build/cubewriter.h"

#include <algorithm>
#include <filesystem>

#include <strings.h>
#include <unistd.h>

#include "builder/engine/build/buildlist.h"
#include "builder/engine/dimension/category.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/directory.h"
#include "builder/engine/model/pendingprocess.h"
#include "builder/engine/model/services.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/filelock.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/modelfiles.h"
#include "builder/engine/session/paths.h"
#include "builder/language/preferences.h"
#include "platform/directory/directory.h"
#include "platform/result.h"
#include "platform/stream/stream.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

constexpr std::size_t LongestPath = 260;
constexpr std::uint32_t PackedFile = 149;  // an error of the data server

std::uint32_t createFlags(Ref<CubeDefinition> cube) {
    constexpr std::uint32_t Always = qmds::CreateSubcube | qmds::CreateDrillThrough | 0x10;
    std::uint32_t flags = Always;
    // Null for a definition that isn't a Cube itself; the more general functions answer for it
    // then, and it gets the flag for virtual cubes.
    const Ref<Cube> single = as<Cube>(cube);
    if (single ? CubeGetIncrUpdate(single) : CubyIncrUpdate(cube)) flags |= qmds::CreateStableIds;
    if (CubyCacheCrossTabs(cube)) flags |= qmds::CreateTopCrosstab;
    if (CubyFilteredNA(cube)) flags |= qmds::CreatePropagateInaccessible;
    if (!single) flags |= qmds::CreateVirtualControl;
    return flags;
}

// A large cube gets several files.
std::string sourceOf(Ref<CubeDefinition> cube, const std::string& path) {
    const std::string source = "local;" + path;
    // A preference of zero or less turns this off. With a threshold of 1000000, an estimate of
    // 2500000 rows is rounded up to 3 and gives MultiFile=4; an estimate of exactly 1000000 still
    // gives one file.
    const auto threshold =
        static_cast<std::uint32_t>(std::max(0, language::GetPrefStructPtr()->multiFileCubeThreshold));
    const std::uint32_t rows = CubyEstimatedRows(cube);
    if (threshold == 0 || rows <= threshold || CubyPartOfVC(cube)) return source;
    return source + ";MultiFile=" + std::to_string((rows + threshold - 1) / threshold + 1);
}

std::string nameOf(Ref<CubeDefinition> cube) {
    return as<Cube>(cube) ? cubeEffectiveName(as<Cube>(cube)) : CubyGetName(cube);
}

ClearText passwordOf(Ref<CubeDefinition> cube) {
    return as<Cube>(cube) ? cubeEffectivePassword(as<Cube>(cube)) : CubyGetPassword(cube);
}
// The one that the file still has.
ClearText storedPasswordOf(Ref<CubeDefinition> cube) {
    // After the password has changed in the model, the file opens only with the former one. finish
    // makes the model forget it once the file has the new one.
    ClearText password;
    return previousPassword(cube, password) ? password : passwordOf(cube);
}

// Scales a value to the whole number that the cube stores: 1.25 with scale 2 becomes the integer
// 125, while 0.125 becomes 12.5 and stays a double. The clamp keeps the conversion to 32 bits
// defined; 3e9 is cut to 2147483647, differs from the value, and so goes out as a double too. NaN
// stands for a missing value.
QmdsValue valueOf(double value, unsigned scale) {
    if (std::isnan(value)) return QmdsValue::absent(qmds::State::Missing);
    for (; scale > 0; --scale) value *= 10;
    const auto whole = static_cast<std::int32_t>(std::clamp(value, -0x1p31, 0x1p31 - 1));
    return whole == value ? QmdsValue::int32(whole) : QmdsValue::float64(value);
}

// Copies of the files of a cube that has several.
Outcome copyCube(Ref<CubeDefinition> cube, const std::string& path, CubeReplacement& replacement) {
    const QmdsConnection reader = OpenQmds(cube, path);  // keeps writers out
    // An error that the session already has is passed on; only without one is the data server
    // asked for its reason.
    if (reader == 0) return session().error == MessageId::None ? dataServerFailure(0, path) : session().error;
    const Outcome error = replacement.beginWithCopy(path);
    qmdsClose(reader);
    return error;
}

// The initializer enters both functions into cubeServices(), so that the model can call them
// without knowing this code.
const bool registered = [] {
    cubeServices().readHeader = [](Ref<CubeDefinition> cube, const std::string& path,
                                   CubeFileHeader& header) -> Outcome {
        if (dataServerClient() == 0) return fail(MessageId::DataServerNotStarted);
        // Keeps a packed cube unpacked until the function returns, on whichever path.
        const UnpackedCube unpacked(path);
        QmdsCubeStatus status{};
        if (qmdsGetMDCStatus(dataServerClient(), path.c_str(), "", storedPasswordOf(cube).c_str(), &status) != 0)
            return dataServerFailure(0, path);
        header = {status.creationStamp, status.mainDimension, static_cast<CubeStatus>(status.state)};
        return MessageId::None;
    };
    cubeServices().writeStatus = [](Ref<CubeDefinition> cube, const std::string& path, CubeStatus state) {
        if (dataServerClient() == 0) return fail(MessageId::DataServerNotStarted);
        const UnpackedCube unpacked(path);
        // The order of these declarations matters. Destruction runs backwards: the file closes,
        // the replacement folder goes, the lock is given up, and only then does unpacked pack the
        // cube, for which it takes the same lock itself.
        FileLock lock;
        CubeReplacement replacement;
        // A cube with one file is changed where it lies, in one transaction. One with several is
        // copied under the lock, and the copy gets the new status and takes the cube's place.
        if (CubeReplacement::hasSeveralFiles(path)) {
            if (lock = FileLock::beside(path + ".lock"); !lock) {
                return fail(MessageId::CubeLocked, path);
            }
            TRY(copyCube(cube, path, replacement));
        }
        TargetCube file;
        QmdsCubeStatus status{};
        const std::string& written = replacement.isBegun() ? replacement.path() : path;
        const TargetCube::Place place{written, path, directoryOf(written), createFlags(cube)};
        if (!file.alter(dataServerClient(), place, storedPasswordOf(cube).c_str())) return dataServerFailure(0, path);
        // The whole status is read first, as setStatus writes all fields and only the state is to
        // change.
        const bool read = file.status(status);
        status.state = static_cast<std::uint16_t>(state);
        const bool done = read && file.setStatus(status) && file.commit();
        // The reason is fetched while the connection is still open. A failure to close counts only
        // if nothing failed before, and the copy moves into place only after it is closed.
        const Outcome error = done ? MessageId::None : dataServerFailure(file.connection(), path);
        if (!file.close() && error == MessageId::None) return dataServerFailure(0, path);
        return error == MessageId::None && replacement.isBegun() ? replacement.moveIntoPlace() : error;
    };
    return true;
}();

}  // namespace

// Turns the last error of the data server into a message that names the cube. Callers pass 0 where
// they have no connection. If there is nothing to explain, the message is a general one without
// the path.
Outcome dataServerFailure(QmdsConnection cube, const std::string& path) {
    constexpr std::uint16_t Longest = 257;
    char text[Longest] = "";
    if (qmdsExplain(cube, text, Longest) == qmds::StatusNothingToExplain) return fail(MessageId::DataServerFailed);
    std::string reason = text;
    if (reason.ends_with('.')) reason.pop_back();  // the sentence goes on
    return fail(MessageId::OneInAnother, reason, path);
}

// The builder sees all that its cubes hold, whatever user classes they have. Whoever is logged on to the security
// directory opens cubes that the directory knows.
QmdsConnection OpenQmds(const std::string& path, const ClearText& password) {
    // The check also unpacks a packed cube, so opening one can change its file. A result of 0 can
    // therefore mean that no client runs, that the header was refused or that the data server
    // didn't open the cube.
    if (dataServerClient() == 0 || checkCubeHeader(path) != MessageId::None) return 0;
    enum : unsigned { Grammar = 7, Source = 10, Ticket = 23, CubePassword = 32, Namespace = 34, WithoutClasses = 74 };
    platform::StreamWriter request(Grammar, 1);
    request.putToken(Source);
    request.putString("local;" + path);
    if (!password.empty()) {
        request.putToken(CubePassword);
        request.putString(password.view());
    }
    // Name space and ticket go into the request together, and only if the directory has a ticket;
    // otherwise the cube is opened without a logon.
    if (const platform::SecurityDirectory* directory = GetAppSecurityKnob())
        if (const auto ticket = directory->ticket()) {
            request.putToken(Namespace);
            request.putString(directory->user()->nameSpace);
            request.putToken(Ticket);
            request.putString(*ticket);
        }
    request.putToken(WithoutClasses);
    request.close();
    return qmdsOpenEx2(dataServerClient(), request.bytes().data(), nullptr);
}
QmdsConnection OpenQmds(Ref<CubeDefinition> cube, const std::string& path) {
    return OpenQmds(path, storedPasswordOf(cube));
}

// The header of a packed file can't be read, and the error code tells this from other failures,
// which count as not packed.
bool isPackedCube(const std::string& path) {
    char source[4097] = "", name[129] = "";
    return qmdsGetHeader(path.c_str(), source, name) != 0 && qmdsGetError(0) == PackedFile;
}
// The argument has been moved from, so the check uses path_. wasPacked_ is true only if the file
// was unpacked here; a cube found unpacked, or one that couldn't be unpacked, is not packed by the
// destructor.
UnpackedCube::UnpackedCube(std::string path)
    : path_(std::move(path)), wasPacked_(isPackedCube(path_) && qmdsUnpackMDC(path_.c_str()) == 0) {}
// Whoever builds the cube meanwhile needs it unpacked, and packs it in the end.
UnpackedCube::~UnpackedCube() {
    if (!wasPacked_) return;
    if (const FileLock lock = FileLock::beside(path_ + ".lock")) qmdsPackMDC(path_.c_str());
}

// Accepts cubes that lie in a file. A packed one is unpacked in place and stays so, unless the
// caller has an UnpackedCube around this call.
Outcome checkCubeHeader(const std::string& path) {
    char source[4097] = "", name[129] = "";
    if (qmdsGetHeader(path.c_str(), source, name) != 0) {
        if (qmdsGetError(0) != PackedFile) return dataServerFailure(0, path);
        // Unpacking rewrites the file, so it must be readable and writable.
        if (::access(path.c_str(), R_OK | W_OK) != 0) {
            return fail(MessageId::CannotUpdateModelFile, path);
        }
        if (qmdsUnpackMDC(path.c_str()) != 0 || qmdsGetHeader(path.c_str(), source, name) != 0)
            return dataServerFailure(0, path);
    }
    // The source begins with "local", in upper or lower case, or is empty for a cube in a file.
    // Whatever else it says is taken for a database.
    if (::strncasecmp(source, "local", 5) == 0 || *source == '\0') return MessageId::None;
    return fail(MessageId::CubeIsInDatabase, path);
}

CubeWriter::~CubeWriter() {
    // Still open means that finish didn't get as far as closing it. The members are destroyed
    // after this body, so the replacement folder is removed only when its file is closed.
    if (file_.isOpen()) {
        file_.rollback();
        file_.close();
    }
}

Outcome CubeWriter::failure() const {
    return dataServerFailure(file_.connection(), path_);
}

// ---- Opening

Outcome CubeWriter::open(Way way) {
    const Ref<CubeDefinition> cube = plan_.cube();
    if (dataServerClient() == 0) return fail(MessageId::DataServerNotStarted);
    // The path in the build list goes before the output name of the cube.
    path_ = BuildListGetPath(cube);
    if (path_.empty()) path_ = CubeGetOutputName(cube);
    if (path_.size() > LongestPath) {
        return fail(MessageId::CannotOpenCubeFile, path_);
    }
    const std::string container = as<Cube>(cube) ? CubeGetContainer(as<Cube>(cube)) : CubyGetContainer(cube);
    if (!isLocalContainer(container)) {
        return fail(MessageId::CubeIsInDatabase, nameOf(cube));
    }
    const Hourglass hourglass;
    const TargetCube::Place place{path_, path_, directoryOf(path_), createFlags(cube)};
    const Outcome error = way == Way::New ? create(place) : alter(place);
    // Comes after opening, as an altered cube had to be opened with its former password.
    return error == MessageId::None ? writePassword() : error;
}

Outcome CubeWriter::create(const TargetCube::Place& place) {
    TRY(replacement_.begin(path_));
    const Ref<CubeDefinition> cube = plan_.cube();
    // The data server writes into the replacement folder, while path_ remains the place where the
    // cube will lie in the end.
    const TargetCube::Place made{replacement_.path(), path_, replacement_.folder(), place.flags};
    if (!file_.create(dataServerClient(), made, sourceOf(cube, made.path), nameOf(cube), ApplicationGetRegisterName()))
        return failure();
    QmdsCubeStatus status{};
    // checkOwner compares this stamp when the cube is next altered. finish sets it again, with the
    // final state.
    status.clientStamp = ApplicationClientStamp();
    status.state = static_cast<std::uint16_t>(CubeStatus::New);
    return file_.setStatus(status) ? MessageId::None : failure();
}

Outcome CubeWriter::alter(const TargetCube::Place& place) {
    TRY(checkCubeHeader(path_));
    // Path and work folder point to the copy if there are several files. The final path in place
    // stays the same, and so does path_, which messages and finish use.
    TargetCube::Place altered = place;
    if (CubeReplacement::hasSeveralFiles(path_)) {
        TRY(copyCube(plan_.cube(), path_, replacement_));
        altered.path = replacement_.path();
        altered.workFolder = replacement_.folder();
    }
    if (!file_.alter(dataServerClient(), altered, storedPasswordOf(plan_.cube()).c_str())) return failure();
    const Outcome error = checkOwner();
    // Reads which measures the rows of the file hold, and in which order; prepareRows builds its
    // columns from that. An error of checkOwner comes first.
    if (error != MessageId::None || file_.readRowMeasures()) return error;
    return fail(MessageId::CubeOfOtherModel, path_);  // somebody else made it
}

// Whether the file that is there was made from this model, and by its last build.
Outcome CubeWriter::checkOwner() {
    const Ref<CubeDefinition> definition = plan_.cube();
    QmdsCubeStatus status{};
    if (!file_.status(status)) return failure();
    if (status.clientStamp != ApplicationClientStamp()) return fail(MessageId::CubeOfOtherModel, path_);
    const Ref<Cube> cube = as<Cube>(definition);
    // The model has no creation stamp for other definitions, so for them the stamp of the
    // application is enough.
    if (!cube) return MessageId::None;
    // A different stamp or main dimension means that the file isn't the result of the last build
    // that the model knows. The user may go on all the same, and the answer is Cancel by default.
    if (status.creationStamp != CubeCreationStamp(cube) || status.mainDimension != ObjectUniqueId(BorgMainDim(cube)))
        if (Message_PutMessage({MessageId::WrongStamp, path_}, cube, Answer::Cancel) == Answer::Cancel)
            return fail(MessageId::Cancelled);
    // This is the state in the model, not the one just read from the file. Rows can be added only
    // from New up to Warnings.
    const CubeStatus state = CubyStatus(cube);
    if (state >= CubeStatus::New && state <= CubeStatus::Warnings) return MessageId::None;
    return fail(MessageId::IncrementalStatusWrong, path_,
                language::listEntry(MessageId::ListCubeStatus, static_cast<std::size_t>(state)));
}

Outcome CubeWriter::writePassword() {
    const Ref<CubeDefinition> cube = plan_.cube();
    const ClearText password = passwordOf(cube);
    if (!password.empty()) {
        if (!file_.setPassword(dataServerClient(), password.c_str())) return failure();
    } else if (!isNew()) {
        // The model has no password, but the older file may; a null password removes it. A new
        // cube has none to remove.
        char stored[256] = "";
        if (qmdsGetPassword(file_.connection(), stored) == 0 && *stored != '\0' &&
            !file_.setPassword(dataServerClient(), nullptr))
            return failure();
    }
    // A new cube got this name when it was created, so only an altered one needs it here.
    const std::string security = ApplicationGetRegisterName();
    if (!isNew() && !file_.putText(qmds::ObjectKind::Application, CubeItself, qmds::TextKind::Security, security))
        return failure();
    return MessageId::None;
}

Outcome CubeWriter::writeMetadata(const MetadataParts& parts) {
    MetadataWriter writer(file_, plan_, parts);
    // The rows can be prepared only after the metadata, as prepareRows reads the dimensions back
    // from the file. If the writer has no error of its own, the data server is asked.
    if (writer.write() && prepareRows()) return MessageId::None;
    return writer.error() == MessageId::None ? failure() : fail(writer.error());
}

// ---- Rows

// Rows follow the cube's own order, which an older file may have from another order of the model.
bool CubeWriter::prepareRows() {
    std::uint16_t count = 0;
    // The first call only asks for the count, the second fills the list.
    if (qmdsGetDimensionList(file_.connection(), nullptr, 0, &count) != 0) return false;
    std::vector<QmdsId> dimensions(count);
    if (qmdsGetDimensionList(file_.connection(), dimensions.data(), count, &count) != 0) return false;
    // Measures aren't categories of a row; their values go into columns_.
    std::erase(dimensions, QmdsId{MeasureDimension});
    const auto& planned = plan_.dimensions();
    row_.clear();
    for (const QmdsId id : dimensions) {
        // Where the rows lie in a dimension that the model has no longer.
        QmdsDimension stored{};
        if (qmdsGetDimension(file_.connection(), id, &stored) != 0) return false;
        row_.push_back(stored.rootCategory);
        const auto found = std::ranges::find_if(
            planned, [id](const CubePlan::DimensionPlan& plan) { return plan.categories->dimension()->id == id; });
        // For a dimension that the plan lacks this is planned.size(). That is also the size of
        // ids_, so fillRow finds the index out of range and leaves the root category in the row.
        dimensionOf_.push_back(static_cast<std::size_t>(found - planned.begin()));
    }
    for (const QmdsId id : file_.rowMeasures()) {
        const auto found = std::ranges::find_if(
            plan_.measures(), [id](const CubePlan::MeasurePlan& plan) { return plan.measure->id == id; });
        // Measures that are calculated from others have no slot, and some of the file may not be
        // in the plan. Both keep their column, with a missing value, so that the later columns
        // don't shift.
        const bool hasValue = found != plan_.measures().end() && found->slot >= 0;
        columns_.push_back(hasValue ? ValueColumn{found->slot, MeasureScale(found->measure)} : ValueColumn{});
    }
    // A row is one entry longer than the list of dimensions: three dimensions make four entries.
    // The bulk write uses row_.size() as the width of a row.
    row_.push_back(0);
    values_.resize(columns_.size());
    ids_.resize(planned.size());
    return file_.writeRowMeasures();
}

// Those of categories that came since the last call.
void CubeWriter::findIds() {
    // Categories are numbered in the order they come, so each list just goes on from its old
    // length: with 5 ids and 8 categories, numbers 5 to 7 are added.
    for (std::size_t dimension = 0; dimension < ids_.size(); ++dimension) {
        const CategoryNumbers& categories = *plan_.dimensions()[dimension].categories;
        for (std::size_t n = ids_[dimension].size(); n < categories.size(); ++n)
            ids_[dimension].push_back(ObjectUniqueId(categories[static_cast<CategoryNumber>(n)]));
    }
}

// Puts one record into the order of the file. The word of a dimension is the number of a category
// and the index into ids_, so findIds must have run since that category came. The categories must
// already hold the values of row_, as dimensions outside the plan are skipped. It changes no
// member, so several threads may call it at once.
void CubeWriter::fillRow(const RecordView& record, QmdsId* categories, QmdsValue* values) const {
    for (std::size_t i = 0; i < dimensionOf_.size(); ++i)
        if (const std::size_t dimension = dimensionOf_[i]; dimension < ids_.size())
            categories[i] = ids_[dimension][record.word(dimension)];
    for (const ValueColumn& column : columns_)
        *values++ = column.slot < 0 ? QmdsValue::absent(qmds::State::Missing)
                                    : valueOf(record.value(column.slot), column.scale);
}

Outcome CubeWriter::write(std::byte* record, std::uint16_t height, QmdsId head) {
    findIds();
    fillRow(RecordView(record, plan_.layout()), row_.data(), values_.data());
    // row_ serves as the buffer for each record; the entries of dimensions outside the plan keep
    // their roots. Height and head matter only for a new cube.
    const bool done = isNew() ? file_.insertRow(height, head, row_.data(), values_.data(), values_.size())
                              : file_.insertRow(row_.data(), values_.data(), values_.size());
    return done ? MessageId::None : failure();
}

Outcome CubeWriter::write(std::span<Records> cells, std::size_t recordSize, std::uint16_t height) {
    // The bulk way is only for new cubes whose rows aren't traced.
    if (!isNew() || file_.showsRows()) return CellSink::write(cells, recordSize, height);
    findIds();
    // The first row of each piece, and the total at the end: pieces of 3, 0 and 2 records give 0,
    // 3, 3, 5.
    std::vector<std::size_t> starts = {0};
    for (const Records& piece : cells) starts.push_back(starts.back() + piece.size() / recordSize);
    const RowQueue::Room room = file_.insertRows(height, starts.back(), row_.size(), values_.size());
    if (!room.categories) return failure();
    // Each piece fills its own range of the room, so the threads need no lock. ids_ must not grow
    // meanwhile, which is why findIds ran before.
    platform::WorkPool::shared().run(cells.size(), [&](std::size_t piece, unsigned) {
        QmdsId* categories = room.categories + starts[piece] * row_.size();
        QmdsValue* values = room.values + starts[piece] * values_.size();
        for (std::size_t at = 0; at < cells[piece].size(); at += recordSize) {
            std::ranges::copy(row_, categories);
            fillRow(RecordView(&cells[piece][at], plan_.layout()), categories, values);
            categories += row_.size();
            values += values_.size();
        }
    });
    return MessageId::None;
}

Outcome CubeWriter::settle() {
    return file_.settleRows() ? MessageId::None : failure();
}

void CubeWriter::traceSize(std::size_t records) {
    CallTrace& trace = file_.trace();
    if (trace.shows(CubeCall::DataSize)) trace.line(CubeCall::DataSize, records, plan_.layout().size());
}

Outcome CubeWriter::writeDefinition(const std::vector<std::pair<std::string, std::string>>& members) {
    // The definition gets the name of the cube's file in the replacement folder: sales.mdc gives
    // sales.vcd.
    const std::string path = std::filesystem::path(replacement_.path()).replace_extension(".vcd").string();
    return file_.writeDefinition(path, members) ? MessageId::None : failure();
}

// ---- The end

Outcome CubeWriter::finish(CubeStatus state) {
    const Ref<CubeDefinition> definition = plan_.cube();
    const Ref<Cube> cube = as<Cube>(definition);
    QmdsCubeStatus status{};
    if (!file_.status(status)) return failure();
    status.clientStamp = ApplicationClientStamp();
    const Ref<PendingCube> noted = cube ? sideRecordOf<PendingCube>(cube->id) : Ref<PendingCube>();
    // The new stamp must be later than both the one in the file and the one in the model. A stamp
    // noted for a pending cube is taken only if it is; with 500 before, a noted 500 is refused and
    // a fresh one made.
    const std::uint32_t stampBefore = std::max(status.creationStamp, cube ? CubeCreationStamp(cube) : 0);
    status.creationStamp = noted && noted->stamp > stampBefore ? noted->stamp : stampAfter(stampBefore);
    status.mainDimension = ObjectUniqueId(BorgMainDim(definition));
    status.state = static_cast<std::uint16_t>(state);
    if (cube) status.cycle = ApplicationCycle();
    if (!file_.setStatus(status)) return failure();
    // The file keeps where it lies, and moves there only now.
    if (isNew() &&
        qmdsUpdateText(file_.connection(), static_cast<std::uint16_t>(qmds::ObjectKind::Application), CubeItself,
                       static_cast<std::uint16_t>(qmds::TextKind::Database), ("local;" + path_).c_str()) != 0)
        return failure();
    // Commit, close and move must follow in this order, as only whole and closed files may take
    // the cube's place. The model is changed after all of them, so a failure up to here leaves its
    // stamp, cycle and former password as they were.
    if (!file_.commit()) return failure();
    if (!file_.close()) return failure();
    if (replacement_.isBegun()) TRY(replacement_.moveIntoPlace());

    forgetPreviousPassword(definition);
    if (!cube) return MessageId::None;
    noteWritten(cube, status.creationStamp);
    // A cube without a file name of its own keeps the one it was written to, without the folder.
    if (CubyGetSpecifiedFileName(cube).empty()) setTag(edit(cube).specifiedFileName, fileNameOf(path_));
    return MessageId::None;
}

// Several builds may end within a second. Two with the same stamp would look like one, and add their rows twice.
std::uint32_t CubeWriter::stampAfter(std::uint32_t stamp) {
    // If GetNewId gives 1000 and the last stamp was 1000 too, the result is 1001.
    return std::max(GetNewId(), stamp + 1);
}

// Takes over what finish wrote into the file; checkOwner compares the stamp at the next update. A
// build in cycle 7 leaves 7 as the cube's taken cycle and moves the application on to 8, so this
// must come after the status got its cycle.
void CubeWriter::noteWritten(Ref<Cube> cube, std::uint32_t stamp) {
    Cube& fields = edit(cube);
    fields.creationStamp = stamp;
    fields.takenCycle = ApplicationCycle();
    ApplicationSetCycle(fields.takenCycle + 1);
}

}  // namespace engine
