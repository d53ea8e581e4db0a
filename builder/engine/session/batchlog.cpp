#include "builder/engine/session/batchlog.h"

#include <ctime>

namespace engine {
namespace {

std::FILE* file = nullptr;
std::string fileName;
int detailLevel = 4;

std::string answerText(Answer answer) {
    constexpr MessageId Words[] = {MessageId::None,       MessageId::AnswerOk,    MessageId::AnswerCancel,
                                   MessageId::AnswerQuit, MessageId::AnswerRetry, MessageId::AnswerIgnore,
                                   MessageId::AnswerYes,  MessageId::AnswerNo};
    return answer == Answer::None ? "" : " [->" + language::LoadStringT(Words[static_cast<int>(answer)]) + "]";
}

std::string localTime(const char* format) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char text[64];
    return {text, std::strftime(text, sizeof text, format, &local)};
}

}  // namespace

void BatchLogFile_LogMessage(std::string_view text, int level, Ref<Object> about, Answer answer) {
    if (!file || detailLevel < level) return;
    std::string line(text);
    for (char& c : line)
        if (static_cast<unsigned char>(c) < ' ') c = ' ';
    std::fseek(file, 0, SEEK_END);
    std::fprintf(file, "%s\t%d\t%08lX\t%s%s\n", localTime("%a %d %b %Y %X").c_str(), level,
                 static_cast<unsigned long>(about ? about->id : session().currentMeasure), line.c_str(),
                 answerText(answer).c_str());
    std::fflush(file);
}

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

void CloseBatchLogFile() {
    if (!file) return;
    std::fprintf(file, "%s  %s\n\n", language::LoadStringT(MessageId::ProductTitle).c_str(),
                 localTime("%a %b %e %H:%M:%S %Y").c_str());
    std::fclose(file);
    file = nullptr;
}

}  // namespace engine
