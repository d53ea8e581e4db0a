/*
 * Loads the text record of a cube file into memory, lets the exported calls read or change single
 * texts there, and stores and commits the record again in write(). Each exported call goes through
 * onHeader(), opens a HeaderFile of its own and closes it on leaving. Changes made by set() and
 * keepOnly() stay in memory until write() succeeds.
 */
#include "dataserver/local/files/headerfile.h"

#include <algorithm>

#include "dataserver/local/operation.h"
#include "platform/text/text.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {

using cubestore::StorageOps;

Result<std::unique_ptr<HeaderFile>> HeaderFile::open(DriverContext& context, const std::string& path, CubeMode mode) {
    auto session = TRY(openLocalSession(context, path));
    auto file = TRY(openFile(session, context.nextCube(), mode));
    // The object owns the file before read() is tried, so a failed read still closes it through
    // the destructor.
    std::unique_ptr<HeaderFile> header(new HeaderFile(std::move(file)));
    TRY(header->read());
    return header;
}

// The new file has no main record and no text yet. The read in open() therefore leaves isCube_ and
// isStored_ false, and the first write() inserts.
Result<std::unique_ptr<HeaderFile>> HeaderFile::create(DriverContext& context, const std::string& path) {
    auto session = TRY(openLocalSession(context, path));
    TRY(createFile(*session));
    return open(context, path, CubeMode::Update);
}

HeaderFile::~HeaderFile() {
    (void)closeFile(file_);
}

Result<> HeaderFile::read() {
    // A missing main record is no failure: it marks a file that only points to a cube. Other
    // errors end the read.
    const auto main = file_.call(&StorageOps::GetApplication60, Location::HeaderFile, main_);
    if (!main && !main.error().notFound()) return main;
    isCube_ = main.has_value();

    std::uint32_t object = CubeObject;
    std::string stored;
    // The first pass has no buffer and yields only the size. With a text of 40 bytes, `stored`
    // grows to 40 and the second pass fills it; resizing to the same 40 then leaves the bytes
    // alone.
    cubestore::StorageRecord request{&object, sizeof object};
    // Once for the length, once for the text.
    for (int i = 0; i < 2; ++i) {
        const auto found = file_.call(&StorageOps::GetText, Location::HeaderFile, &request, 1);
        // A file without a text record is accepted, with isStored_ still false.
        if (!found) return ifPresent(found);
        stored.resize(request.dataSize);
        request.data = stored.data();
        request.capacity = request.dataSize;
    }
    isStored_ = true;
    // What lies beyond the sound length is dropped, and the next write() stores the record without
    // it.
    texts_ = TextRecord(std::string_view(stored).substr(0, TextRecord::soundLength(stored)));
    return {};
}

std::string HeaderFile::item(TextKind kind) const {
    return std::string(TextRecord::find(texts_.bytes(), kind).value_or(std::string_view()));
}

// The old text goes first, so that a kind doesn't come twice in the record.
void HeaderFile::set(TextKind kind, std::string_view text) {
    if (texts_.has(kind)) texts_.remove(kind);
    texts_.add(kind, text);
}

void HeaderFile::keepOnly(std::initializer_list<TextKind> kinds) {
    for (std::uint16_t number = 0; number < qmds::TextKindCount; ++number)
        if (const auto kind = TextKind(number); texts_.has(kind) && std::ranges::find(kinds, kind) == kinds.end())
            texts_.remove(kind);
}

Result<> HeaderFile::write() {
    std::uint32_t object = CubeObject;
    std::string bytes = texts_.bytes();
    cubestore::StorageRecord record{&object, sizeof object, static_cast<std::uint32_t>(bytes.size()), bytes.data()};
    // isStored_ decides between the two operations, as a record must exist to be updated and must
    // not exist to be inserted.
    TRY(file_.call(isStored_ ? &StorageOps::UpdateText : &StorageOps::InsertText, Location::HeaderFile, &record, 1));
    if (isCube_) {
        // The main record tells which texts the cube has.
        std::uint32_t present = 0;
        for (std::uint16_t kind = 0; kind < qmds::TextKindCount; ++kind)
            if (texts_.has(TextKind(kind))) present |= qmds::textFlag(kind);
        // Only the bits for texts are replaced; the rest of `content` stays. A cube with texts of
        // kinds 2, 8 and 11 gets just these three flags.
        main_.content = (main_.content & ~std::uint32_t{Content::TextsOfCube}) | present;
        TRY(file_.call(&StorageOps::UpdateApplication60, Location::HeaderFile, main_));
    }
    TRY(file_.call(&StorageOps::Commit, Location::HeaderFile));
    isStored_ = true;
    return {};
}

// A storage failure with a detail keeps its detail and text and only gets the header's location.
// Others, such as AnswerTooLong, become DriverFailed with CubeHeaderFailed as the detail, and
// their own message follows the general one.
DriverFailure headerFailure(const DriverFailure& failure) {
    const bool isStorage = failure.number == Error::DriverFailed && failure.detail != 0;
    if (isStorage) return {Error::DriverFailed, Location::HeaderFile, failure.detail, failure.text};
    std::string text(qmds::messageText(Error::CubeHeaderFailed));
    if (failure.number != Error::None) text += " " + std::string(qmds::messageText(failure.number));
    return {Error::DriverFailed, Location::HeaderFile, static_cast<std::uint32_t>(Error::CubeHeaderFailed), text};
}

namespace {

// The frame of the operations that work on a header by its path.
template <class Body>
QmdsStatus onHeader(void* driver, const char* path, Body&& body) {
    // The earlier error is cleared first, so none is left after a success. A null path fails
    // before the body runs and is reported in the same form as the body's failures.
    return driverOperation(driver, Location::HeaderFile, [&](DriverContext& context) -> Result<qmds::Status> {
        context.clearError();
        Result<qmds::Status> done =
            path ? body(context, std::string(path)) : fail(Error::InvalidArgument, Location::HeaderFile);
        if (!done) return tl::unexpected(headerFailure(done.error()));
        return done;
    });
}

Result<qmds::Status> writeHeader(HeaderFile& header, const char* source, const char* description) {
    const std::string_view sourceText = source ? source : "", descriptionText = description ? description : "";
    // Both lengths are checked before the first change, so a refused text leaves the stored header
    // as it was. Null counts as empty.
    if (sourceText.size() > HeaderFile::MaxSource || descriptionText.size() > HeaderFile::MaxDescription)
        return fail(Error::AnswerTooLong, Location::HeaderFile);
    header.set(TextKind::Database, sourceText);
    header.set(TextKind::Label, descriptionText);
    TRY(header.write());
    return qmds::StatusOk;
}

// The buffer needs room for `limit` characters and the closing zero: 4097 bytes for a source, 129
// for a description. Longer texts are cut at the limit.
void copyOut(const std::string& text, char* buffer, std::size_t limit) {
    if (buffer) buffer[text.copy(buffer, limit)] = 0;
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvGetHeader(void* driver, const char* path, char* source, char* description) {
    return onHeader(driver, path, [&](DriverContext& context, const std::string& file) -> Result<qmds::Status> {
        const auto header = TRY(HeaderFile::open(context, file, CubeMode::Query));
        copyOut(header->item(TextKind::Database), source, HeaderFile::MaxSource);
        copyOut(header->item(TextKind::Label), description, HeaderFile::MaxDescription);
        return qmds::StatusOk;
    });
}

QmdsStatus qmdsmvCreateHeader(void* driver, const char* path, const char* source, const char* description) {
    return onHeader(driver, path, [&](DriverContext& context, const std::string& file) -> Result<qmds::Status> {
        const auto header = TRY(HeaderFile::create(context, file));
        return writeHeader(*header, source, description);
    });
}

QmdsStatus qmdsmvUpdateHeader(void* driver, const char* path, const char* source, const char* description) {
    return onHeader(driver, path, [&](DriverContext& context, const std::string& file) -> Result<qmds::Status> {
        const auto header = TRY(HeaderFile::open(context, file, CubeMode::Update));
        return writeHeader(*header, source, description);
    });
}

// ---- Drill targets: a text that only the data-server API understands, kept beside the other two

QmdsStatus qmdsmvUpdateDrillTargets(void* driver, const char* path, const char* text, std::uint16_t length) {
    return onHeader(driver, path, [&](DriverContext& context, const std::string& file) -> Result<qmds::Status> {
        constexpr std::size_t maxTexts = 65535;
        // The search is case-sensitive and comes before the file is opened, so "SALES.MDC" is
        // refused whatever it holds.
        if (file.find(".mdc") == file.npos) return fail(Error::PathUnusable, Location::HeaderFile);
        const auto header = TRY(HeaderFile::open(context, file, CubeMode::Update));
        // A cube's own file has its targets in the reports that use it.
        const auto source = header->item(TextKind::Database);
        // This answer is a status and not a failure, so no error is recorded. For "lOCAL;x" the
        // first five characters match without regard to case.
        if (header->isCube() || platform::equalIgnoringCase(source.substr(0, 5), "Local"))
            return qmds::StatusNotSupported;
        // The old targets go here too, so a length of 0 removes them.
        header->keepOnly({TextKind::Database, TextKind::Label});
        if (length > 0 && text) header->set(TextKind::Query, std::string_view(text, length));
        // The limit is for the whole record, including the source and description, so targets of
        // 65535 characters don't fit.
        if (header->size() > maxTexts) return fail(Error::AnswerTooLong, Location::HeaderFile);
        TRY(header->write());
        return qmds::StatusOk;
    });
}

// Callers ask with a null `buffer` for the length, then pass a pointer to their own memory. The
// length includes the closing zero: 22 for a text of 21 characters, 1 when there are no targets.
QmdsStatus qmdsmvGetDrillTargets(void* driver, const char* path, char** buffer, std::uint16_t* length) {
    return onHeader(driver, path, [&](DriverContext& context, const std::string& file) -> Result<qmds::Status> {
        const auto header = TRY(HeaderFile::open(context, file, CubeMode::Query));
        const auto targets = header->item(TextKind::Query);
        if (length) *length = static_cast<std::uint16_t>(targets.size() + 1);
        if (buffer) copyOut(targets, *buffer, targets.size());
        return qmds::StatusOk;
    });
}
}
