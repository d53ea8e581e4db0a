/*
 * Hands the records of a cube to a separate loader program through files. open writes the control
 * file, which describes the cube, the folders and the measures; write then fills data files and
 * starts the loader once the first of them exists; finish adds a closing file and waits for the
 * loader to end. They must be called in that order, after the process-wide settings have been
 * made.
 */
#include "builder/engine/build/loaderfiles.h"

#include <csignal>
#include <cstring>

#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include "builder/engine/build/cubewriter.h"
#include "builder/engine/dimension/category.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/cubeedit.h"
#include "builder/engine/model/signon.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "platform/cipher/cipher.h"
#include "platform/result.h"

extern char** environ;

namespace engine {
namespace {

constexpr std::uint32_t FormatMark = 0x40D00000;

// One set for the whole process. The control file takes most of them when it is written, so a
// later change reaches only what write still reads: filesOnly and fileSize.
struct Settings {
    bool keepFiles = false, filesOnly = false;
    std::uint16_t interval = 0, timeOut = 0;
    std::uint32_t fileSize = 1'000'000;
    std::string logDirectory, debugFile;
} settings;

std::string line(std::string_view keyword, std::string_view value) {
    return std::string(keyword) + " \"" + std::string(value) + "\"\n";
}

}  // namespace

void LoaderKeepDataFile() {
    settings.keepFiles = true;
}
// The files are written as usual, but write starts no loader and finish has none to wait for.
void LoaderBuildMetadataCubeOnly() {
    settings.filesOnly = true;
}
std::uint16_t LoaderFileCheckInterval(std::uint16_t seconds) {
    return settings.interval = seconds;
}
std::uint16_t LoaderTimeOut(std::uint16_t seconds) {
    return settings.timeOut = seconds;
}
std::uint32_t LoaderFileSize(std::uint32_t records) {
    return settings.fileSize = records;
}
void GetWinLoomLogLocation(std::string directory) {
    settings.logDirectory = std::move(directory);
}
void GetQmdsDebugfileName(std::string path) {
    settings.debugFile = std::move(path);
}

// Ends a loader that finish didn't wait for. The test matters: kill with 0 or -1 would reach a
// whole group of processes.
LoaderFiles::~LoaderFiles() {
    if (loader_ <= 0) return;
    ::kill(loader_, SIGTERM);
    ::waitpid(loader_, nullptr, 0);
}

// ---- The control file

Outcome LoaderFiles::open() {
    std::string text;
    const std::string cube = CubeGetOutputName(plan_.cube());
    // For a cube with the id 17 this is 17.pdc in the folder of the cube.
    control_ = directoryOf(cube) + std::to_string(plan_.cube()->id) + ".pdc";
    // The text is made first, so a failure there leaves an older control file untouched.
    TRY(controlText(text));
    OpenFile file;
    ::unlink(control_.c_str());
    // It may hold sign-ons, so nobody else reads it.
    const mode_t before = ::umask(077);
    // The old file was removed above because the umask counts only when a file is made; an
    // existing one would keep its permissions.
    const Outcome error = openForWriting(control_, "w", file);
    ::umask(before);
    if (error != MessageId::None) return fail(error);
    const bool written = std::fwrite(text.data(), 1, text.size(), file.get()) == text.size();
    // Closing comes first in the test, so it happens even after a short write. It can also fail
    // itself, when buffered bytes don't reach the disk.
    return std::fclose(file.release()) == 0 && written ? MessageId::None : fail(MessageId::CannotWriteFile);
}

Outcome LoaderFiles::controlText(std::string& text) {
    // The loader counts them by their separators.
    const std::string all = ";" + language::GetPrefStructPtr()->dataWorkDirectories + ";";
    // An empty entry would upset that count, so "/a;;/b" and "/a;" are refused. No folders at all
    // gives just ";;" and passes.
    if (all.size() > 2 && all.find(";;") != std::string::npos) return fail(MessageId::InvalidFileName, std::string());
    std::vector<std::string> folders;
    TRY(directories_.folders(folders));
    if (settings.keepFiles) directories_.keep();
    text = "VERSION " + language::GetBldProductVersion() + "\n";
    text += line("MDCFILE", CubeGetOutputName(plan_.cube()));
    text += line("LOGFILE", settings.logDirectory + "/bfloader.log");
    text += line("PARTITIONFILE", std::to_string(plan_.cube()->id) + ".pdp");
    if (!settings.debugFile.empty()) text += line("DEBUG", settings.debugFile);
    text += "NUMBERWORKDIRS " + std::to_string(folders.size()) + "\nWORKDIR_BEGIN\n";
    for (const std::string& folder : folders) text += folder + "/\n";
    text += "WORKDIR_END\nINTERVAL " + std::to_string(settings.interval) + "\nTIMEOUT " +
            std::to_string(settings.timeOut) + "\nOPTIONS 36\n";
    if (settings.keepFiles) text += "KEEP_DATA_FILES\n";
    const std::string container = CubyGetContainer(plan_.cube());
    if (!isLocalContainer(container)) TRY(signOnText(text));

    std::string measures;
    unsigned count = 0;
    for (const CubePlan::MeasurePlan& plan : plan_.measures()) {
        // write leaves out the same measures in the same order, so this list describes the records
        // exactly.
        if (plan.slot < 0) continue;
        ++count;
        measures += hasWholeNumbers(plan.measure) ? "Int32 0\n"
                                                  : "Float64 " + std::to_string(storedDecimals(plan.measure)) + "\n";
    }
    text += "NUMBERDIMENSIONS " + std::to_string(plan_.dimensions().size()) + "\nNUMBERMEASURES " +
            std::to_string(count) + "\nMEASURES_BEGIN\n" + measures + "MEASURES_END\n";
    return MessageId::None;
}

// No value is ever written in the clear.
Outcome LoaderFiles::signOnText(std::string& text) const {
    text += "COMMITCHECK " + std::to_string(language::GetPrefStructPtr()->maxTransactionNumber) + "\n";
    std::string user;
    ClearText password;
    // Without a sign-on, user and password stay empty and their lines are left out below.
    if (const Ref<SignOn> signOn =
            as<Cube>(plan_.cube()) ? cubeEffectiveDatabase(as<Cube>(plan_.cube())) : CubyDbId(plan_.cube()))
        TRY(GetRuntimeAccessKeys(signOn->name.view(), user, password));
    const AuthenticatorValues& directory = authenticator();
    const platform::TextCipher cipher("BulkLoader", "4711");
    for (const auto& [keyword, value] : {std::pair<const char*, std::string_view>{"DB_USER", user},
                                         {"DB_PASSWORD", password.view()},
                                         {"AUTH_USER", directory.login},
                                         {"AUTH_PASSWORD", directory.password},
                                         {"USER_CLASS", directory.userClass}}) {
        if (value.empty()) continue;
        const auto enciphered = cipher.encipher(value);
        if (!enciphered) {
            // Failing here stops open before the control file is made.
            return fail(MessageId::PlainText, enciphered.error().text);
        }
        text += line(keyword, *enciphered);
    }
    return MessageId::None;
}

// ---- Data files

Outcome LoaderFiles::nextFile(std::uint16_t partition) {
    std::string path;
    // With the id 17, partition 2 and sequence_ 1 the name is 17.pdp.003. sequence_ isn't set back
    // for a new partition, so numbers don't repeat while partitions come in ascending order.
    const std::string name = std::to_string(plan_.cube()->id) + ".pdp.00" + std::to_string(partition + sequence_);
    TRY(directories_.next(name, path));
    if (data_ && std::fclose(data_.release()) != 0) return fail(MessageId::CannotWriteFile);
    if (const Outcome error = openForWriting(path, "wb", data_); error != MessageId::None) return fail(error);
    row_.clear();
    // Each data file begins with this mark and the number of its partition.
    put(&FormatMark, sizeof FormatMark);
    put(&partition, sizeof partition);
    partition_ = partition;
    return std::fwrite(row_.data(), 1, row_.size(), data_.get()) == row_.size() ? MessageId::None
                                                                                : fail(MessageId::CannotWriteFile);
}

Outcome LoaderFiles::write(std::byte* bytes, std::uint16_t height, QmdsId head) {
    // Each change of partition begins a new file, so records of one partition should come
    // together.
    if (!data_ || height != partition_) {
        records_ = 0;
        TRY(nextFile(height));
        if (loader_ < 0 && !settings.filesOnly) TRY(start());
    }
    // The record that reaches the limit is the first in the new file: with a limit of 3 the third
    // record opens the second file.
    if (++records_ == settings.fileSize) {
        records_ = 0;
        ++sequence_;
        TRY(nextFile(height));
    }
    const RecordView record(bytes, plan_.layout());
    row_.clear();
    put(&head, sizeof head);
    for (std::size_t i = 0; i < plan_.dimensions().size(); ++i) {
        // Records hold a category's number within the plan; the files need its id.
        const QmdsId id = ObjectUniqueId((*plan_.dimensions()[i].categories)[record.word(i)]);
        put(&id, sizeof id);
    }
    for (const CubePlan::MeasurePlan& measure : plan_.measures()) {
        if (measure.slot < 0) continue;
        const double value = record.value(static_cast<std::size_t>(measure.slot));
        // A missing value is the byte 2 alone, any other the byte 1 and eight bytes, so rows
        // differ in length.
        row_ += std::isnan(value) ? '\2' : '\1';
        if (std::isnan(value)) continue;
        if (hasWholeNumbers(measure.measure)) {
            // Totals of partitions can be larger than any value, and the files have no room for them.
            if (value < -0x1p31 || value >= 0x1p31) return fail(plan_.overflowed(measure.measure, 1));
            // The detour through the unsigned type leaves the upper half zero: -1 is written as
            // 4294967295, not as a 64-bit -1.
            const auto whole = static_cast<std::int64_t>(static_cast<std::uint32_t>(static_cast<std::int32_t>(value)));
            put(&whole, sizeof whole);
        } else {
            put(&value, sizeof value);
        }
    }
    return std::fwrite(row_.data(), 1, row_.size(), data_.get()) == row_.size() ? MessageId::None
                                                                                : fail(MessageId::CannotWriteFile);
}

// ---- The loader

Outcome LoaderFiles::start() {
    const std::string program = moduleLocation() + "qmdsbfl";
    char name[] = "qmdsbfl";
    char* const arguments[] = {name, control_.data(), nullptr};
    // Checked beforehand because posix_spawn may report success although the program can't be run.
    if (::access(program.c_str(), X_OK) == 0 &&
        ::posix_spawn(&loader_, program.c_str(), nullptr, nullptr, arguments, environ) == 0)
        return MessageId::None;
    // A failed spawn may leave anything in loader_, and the destructor would take that for a
    // process.
    loader_ = -1;
    return fail(MessageId::BulkLoaderNotInitialized);
}

Outcome LoaderFiles::finish() {
    const auto last = partition_;
    // Gives the closing file a name of its own. After its head it has 20 zero bytes in place of
    // records.
    ++sequence_;
    TRY(nextFile(last));
    constexpr char End[20] = {};
    const bool written = std::fwrite(End, 1, sizeof End, data_.get()) == sizeof End;
    if (std::fclose(data_.release()) != 0 || !written) return fail(MessageId::CannotWriteFile);
    if (loader_ <= 0) return MessageId::None;
    int status = 0;
    // loader_ is reset together with the wait, so the destructor won't signal a process id that is
    // no longer ours.
    const pid_t ended = ::waitpid(std::exchange(loader_, -1), &status, 0);
    // Only a normal exit with code 0 is a success; a loader ended by a signal counts as failed.
    return ended > 0 && WIFEXITED(status) && WEXITSTATUS(status) == 0 ? MessageId::None
                                                                      : fail(MessageId::BulkLoaderNotInitialized);
}

}  // namespace engine
