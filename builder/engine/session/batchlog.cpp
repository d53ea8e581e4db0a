/*
 * Keeps one log for the whole process in a shared file pointer, name and detail level.
 * openBatchLog() closes the log before, picks a path, opens it and writes the head; messages are
 * then added until CloseBatchLogFile() writes a last line. Without an open file messages are
 * dropped, so a log that can't be opened doesn't stop the caller.
 */
#include "builder/engine/session/batchlog.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <ctime>
#include <fstream>

#include "builder/language/installation.h"
#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "platform/settings/settings.h"

namespace engine {
namespace {

std::FILE* file = nullptr;
std::string fileName;
int detailLevel = 4;

std::string answerText(Answer answer) {
    // Indexed by the number of the answer, so the order must match that of Answer.
    constexpr MessageId Words[] = {MessageId::None,       MessageId::AnswerOk,    MessageId::AnswerCancel,
                                   MessageId::AnswerQuit, MessageId::AnswerRetry, MessageId::AnswerIgnore,
                                   MessageId::AnswerYes,  MessageId::AnswerNo};
    return answer == Answer::None ? "" : " [->" + language::LoadStringT(Words[static_cast<int>(answer)]) + "]";
}

}  // namespace

void BatchLogFile_LogMessage(std::string_view text, int level, Ref<Object> about, Answer answer) {
    if (!file || detailLevel < level) return;
    std::string line(text);
    // Tabs separate the fields and a line end closes the entry, so neither may come from the text.
    // The cast spares bytes above 127, which are negative where char is signed.
    for (char& c : line)
        if (static_cast<unsigned char>(c) < ' ') c = ' ';
    std::fseek(file, 0, SEEK_END);
    std::fprintf(file, "%s\t%d\t%08lX\t%s%s\n", language::localTime("%a %d %b %Y %X").c_str(), level,
                 static_cast<unsigned long>(about ? about->id : session().currentMeasure), line.c_str(),
                 answerText(answer).c_str());
    // Flushed line by line, so that the messages so far have left the process if it dies.
    std::fflush(file);
}

// Doesn't close an earlier file; the one set here is closed by CloseBatchLogFile().
void SetBatchLogFilePtr(std::FILE* opened) {
    file = opened;
}
std::FILE* GetBatchLogFilePtr() {
    return file;
}
void SetBatchLogFileName(std::string name) {
    fileName = std::move(name);
}
const std::string& GetBatchLogFileName() {
    return fileName;
}
void SetBatchLogDetailLevel(int level) {
    detailLevel = level;
}
int GetBatchLogDetailLevel() {
    return detailLevel;
}

// The name stays, so GetBatchLogFileName() still tells the last log.
void CloseBatchLogFile() {
    if (!file) return;
    std::fprintf(file, "%s  %s\n\n", language::LoadStringT(MessageId::ProductTitle).c_str(),
                 language::localTime("%a %b %e %H:%M:%S %Y").c_str());
    std::fclose(file);
    file = nullptr;
}

namespace {

// "lwrt0000.log" or the next that is free; "" when none can be made. Reserved at once, so that two builders never write
// into one log.
std::string reserveLog(const std::string& folder) {
    for (unsigned counter = 0; counter <= 65'534; ++counter) {
        char name[16];
        std::snprintf(name, sizeof name, "lwrt%04x.log", counter);
        // O_EXCL makes test and creation one step. With 0000 and 0001 taken, the third try gives
        // lwrt0002.log.
        const int reserved = ::open((folder + name).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
        if (reserved >= 0) {
            ::close(reserved);
            return folder + name;
        }
        // Another error, such as a missing folder, would most likely meet the other names as well.
        if (errno != EEXIST) break;
    }
    return {};
}

// Whether something else than a log of this version lies there. That isn't written over.
bool isOfOther(const std::string& path, const std::string& title) {
    std::ifstream old(path);
    std::string first;
    // The head begins with the title and the version in brackets, so the part before the bracket
    // is compared. A missing or empty file, such as one just reserved, gives false.
    return std::getline(old, first) && first.substr(0, first.find('(')) != title;
}

void writeOpening(const std::string& title, const std::string& folder) {
    const language::PrefStruct& preferences = *language::GetPrefStructPtr();
    std::fprintf(file, "%s(%s)  %s\n\n", title.c_str(), language::GetBldProductVersion().c_str(),
                 language::localTime("%a %b %e %H:%M:%S %Y").c_str());
    const auto line = [](const char* name, const std::string& value) {
        std::fprintf(file, "%s=%s\n", name, value.c_str());
    };
    line("LogFileDirectory", folder);
    line("ModelSaveDirectory", preferences.modelSaveDirectory);
    line("DataSourceDirectory", preferences.dataSourceDirectory);
    line("CubeSaveDirectory", preferences.dataOutputDirectory);
    line("DataWorkDirectory", preferences.dataWorkDirectories);
    line("ModelWorkDirectory", preferences.modelWorkDirectory);
    line("MaxTransactionNum", std::to_string(preferences.maxTransactionNumber));
    // A key that the settings file lacks gets no line.
    for (const char* key : {"availableMemoryKbyte", "ReadCacheSize", "WriteCacheSize"})
        if (const auto value = platform::IniFile(language::GetRenditionIniFileName()).get("Quellmark DataServer", key))
            line(key, *value);
    std::fprintf(file, "\n");
    std::fflush(file);
}

}  // namespace

void openBatchLog(const std::string& modelPath) {
    CloseBatchLogFile();
    const language::PrefStruct& preferences = *language::GetPrefStructPtr();
    std::string folder =
        preferences.logFileDirectory.empty() ? preferences.modelSaveDirectory : preferences.logFileDirectory;
    // The file names are simply joined to the folder below.
    language::EnsureTrailingSeparator(folder);
    const std::string path = !preferences.logFileName.empty() ? folder + preferences.logFileName
                             : !modelPath.empty() ? folder + language::CFileNameString(modelPath).GetFileName() + ".log"
                                                  : reserveLog(folder);
    const std::string title = language::GetProductTitle();
    const bool append = preferences.logFileAppend != 0 || isOfOther(path, title);
    // A new log is for its owner alone. The mask holds for the whole process, so it is put back
    // right after.
    const mode_t mask = ::umask(0077);
    std::FILE* const opened = std::fopen(path.c_str(), append ? "a" : "w");
    ::umask(mask);
    // Also the way out when no name could be reserved: the path is then empty.
    if (!opened) return;
    SetBatchLogFilePtr(opened);
    SetBatchLogFileName(path);
    writeOpening(title, folder);
}

}  // namespace engine
