#include "builder/parallel/server.h"

#include <algorithm>
#include <csignal>

#include "builder/engine/expr/calc/dates.h"
#include "builder/engine/sources/read/columnlist.h"
#include "builder/engine/sources/read/fixedreader.h"
#include "builder/engine/sources/read/packedrows.h"
#include "builder/language/installation.h"
#include "builder/language/preferences.h"

namespace parallel {

using namespace engine;

namespace {

// Texts one after the other, each with a zero; missing ones are empty.
class Texts {
  public:
    explicit Texts(std::string_view bytes) : rest_(bytes) {}
    std::string next() {
        const std::string_view text = rest_.substr(0, rest_.find('\0'));
        rest_.remove_prefix(std::min(text.size() + 1, rest_.size()));
        return std::string(text);
    }

  private:
    std::string_view rest_;
};

calc::ValueType valueType(std::uint8_t kind) {
    return kind == TextValue   ? calc::ValueType::Text
           : kind == DateValue ? calc::ValueType::Date
                               : calc::ValueType::Number;
}

}  // namespace

struct Server::Command {
    LoomDACommand code;
    bool takesExtra;
    Next (Server::*serve)();
};

const Server::Command Server::Commands[] = {
    {LoomDACommand::Open, true, &Server::openSource},
    {LoomDACommand::Close, false, &Server::closeSource},
    {LoomDACommand::StreamRows, false, &Server::streamRows},
    {LoomDACommand::ListColumns, false, &Server::listColumns},
    {LoomDACommand::DefineColumn, true, &Server::defineColumn},
    {LoomDACommand::AddConnection, false, &Server::addConnection},
    {LoomDACommand::LookUpSetting, false, &Server::lookUpSetting},
    {LoomDACommand::Quit, false, &Server::quit},
};

bool Server::start() {
    Pipe::Bytes greeting;
    const bool greeted = pipe_.readMessage(greeting) &&
                         std::string_view(greeting.data(), greeting.size()) == Greeting &&
                         pipe_.sendMessage(GreetingReply);
    if (greeted && readRequest() && extra_.empty()) {
        messages_.openLog(fieldText(request_.logFile), request_.logLevel);
        if (reply(LoomDAStatus::Ok)) return true;
    }
    messages_.add("LoomdDAB failed to open the Pipe");
    return false;
}

bool Server::serve() {
    if (!readRequest()) {
        messages_.add(pipe_.failure());
        return false;
    }
    const Command* const command = std::ranges::find(Commands, request_.command, &Command::code);
    const bool known = command != std::end(Commands) && (extra_.empty() || command->takesExtra);
    return (known ? (this->*command->serve)() : refuse()) == Next::Continue;
}

// A record of another size is no request; the engine hears of it as of an unknown command.
bool Server::readRequest() {
    Pipe::Bytes part;
    extra_.clear();
    if (pipe_.read(part) != Pipe::Part::Data) return false;
    request_.command = {};
    if (part.size() == sizeof request_) std::memcpy(&request_, part.data(), sizeof request_);
    explicit_bzero(part.data(), part.size());
    const Pipe::Part second = pipe_.read(part);
    if (second != Pipe::Part::Data) return second == Pipe::Part::End;
    extra_.assign(part.begin(), part.end());
    return pipe_.read(part) == Pipe::Part::End;
}

bool Server::reply(LoomDAStatus status) {
    std::string lines;
    for (const std::string& text : messages_.take())
        if (!text.empty()) lines.append(text).push_back('\n');
    const bool sent = pipe_.send(bytesOf(status)) && (lines.empty() || pipe_.send({lines.c_str(), lines.size() + 1}));
    return sent && pipe_.endMessage();
}

bool Server::reply(Outcome error) {
    if (error != MessageId::None) messages_.report(error);
    return reply(static_cast<LoomDAStatus>(error.id()));
}

Server::Next Server::refuse() {
    reply(MessageId::PipeRecordInvalid);
    return Next::End;
}

Server::Next Server::quit() {
    reply(LoomDAStatus::Ok);
    return Next::End;
}

// ---- The source

namespace {

// main() leaves the request waiting until what is served now has ended.
bool isAskedToEnd() {
    sigset_t pending;
    sigpending(&pending);
    return sigismember(&pending, SIGTERM);
}

}  // namespace

Server::Next Server::openSource() {
    SourceSpec spec;
    spec.kind = request_.kind;
    spec.path = spec.name = fieldText(request_.source);
    spec.characters = request_.characters;
    spec.separator = request_.separator;
    spec.thousands = request_.thousands;
    spec.decimalPoint = request_.decimalPoint;
    spec.slots = request_.sourceSlots;
    spec.arraySize =
        request_.arraySize == 12 || request_.arraySize == 4 ? static_cast<unsigned>(request_.arraySize) : 1;
    spec.arrayStartMonth = static_cast<unsigned>(std::clamp(request_.arrayStartMonth, 1, 12));
    spec.connections = connections_;
    spec.tell = [this](const std::string& text) { messages_.add(text); };
    spec.wait = [this](const std::function<bool()>& isReady) {
        while (!isReady())
            if (pipe_.isAbandoned() || isAskedToEnd()) return false;
        return true;
    };
    spec.isolationLevel = request_.isolationLevel;
    Texts texts(extra_);
    spec.sql = texts.next();
    spec.userName = texts.next();
    for (std::string name; !(name = texts.next()).empty();)
        spec.userClasses += (spec.userClasses.empty() ? "" : ";") + name;
    language::GetPrefStructPtr()->centuryBreak = request_.centuryBreak;

    columns_.reset();
    std::unique_ptr<SourceReader> reader = makeReader(spec.kind);
    const Outcome error =
        reader ? source_.open(std::move(spec), std::move(reader)) : Outcome(MessageId::InternalError, 151);
    return reply(error) && error == MessageId::None ? Next::Continue : Next::End;
}

Server::Next Server::closeSource() {
    source_.close();
    columns_.reset();
    return reply(LoomDAStatus::Ok) ? Next::Continue : Next::End;
}

Server::Next Server::addConnection() {
    if (request_.connection == 1) connections_.clear();
    connections_.push_back({.name = fieldText(request_.connectionName),
                            .type = fieldText(request_.connectionType),
                            .text = fieldText(request_.connectionText)});
    return reply(LoomDAStatus::Ok) ? Next::Continue : Next::End;
}

Server::Next Server::listColumns() {
    std::vector<FieldDescription> fields;
    const Outcome error = source_.isOpen() ? source_.reader().describe(fields) : MessageId::PipeRecordInvalid;
    bool sent = reply(LoomDAStatus::Ok);
    for (const FieldDescription& field : fields) sent = sent && pipe_.send(packDescription(field, fields.size()));
    return sent && pipe_.endMessage() && reply(error) ? Next::Continue : Next::End;
}

Server::Next Server::defineColumn() {
    Outcome error = MessageId::None;
    const calc::ValueType type = valueType(request_.valueKind);
    if (!columns_) columns_.emplace(CalculatedColumns{calc::ColumnSet(calc::today()), {}});
    if (!request_.calculated) {
        columns_->set.addInput(type);
        columns_->inputs.push_back({.slot = request_.slot,
                                    .width = static_cast<std::uint16_t>(request_.width),
                                    .scale = request_.scale,
                                    .stride = static_cast<std::uint32_t>(request_.stride),
                                    .format = static_cast<DateInput>(request_.dateInput)});
    } else if (request_.programSize < 0 || static_cast<std::size_t>(request_.programSize) > extra_.size()) {
        error = MessageId::PipeRecordInvalid;
    } else if (auto program = calc::Program::load(
                   std::as_bytes(std::span(extra_.data(), static_cast<std::size_t>(request_.programSize))))) {
        const std::uint16_t column = columns_->set.addCalculated(std::to_string(request_.index), type);
        columns_->set.setProgram(column, std::move(*program));
    } else {
        error = MessageId::PipeRecordInvalid;
    }
    return reply(error) ? Next::Continue : Next::End;
}

// ---- Rows

Server::Next Server::streamRows() {
    Outcome error = source_.isOpen() ? MessageId::None : MessageId::PipeRecordInvalid;
    if (error == MessageId::None && columns_) error = columns_->set.prepare();
    if (!reply(error)) return Next::End;
    if (error != MessageId::None) return Next::Continue;
    if (columns_) source_.calculate(*std::exchange(columns_, {}));

    ended_.reset();
    error = sendRows();
    if (ended_ == LoomDAControl::Quit || ended_ == LoomDAControl::CloseSource) {
        source_.close();
        reply(LoomDAStatus::Ok);
        return Next::End;
    }
    const bool ended = pipe_.endMessage();
    return (ended ? reply(error) : reply(LoomDAStatus::PipeWriteFailed)) ? Next::Continue : Next::End;
}

Outcome Server::sendRows() {
    if (hasFixedFields(source_.spec().kind)) return MessageId::None;  // the engine reads these itself
    for (unsigned blocks = 1;; ++blocks) {
        TRY(source_.nextBlock());
        if (source_.block().rows() == 0) return MessageId::None;
        if (!packRows(source_.block(), rows_)) return MessageId::PipeRecordInvalid;
        if (!sendBlock()) return {MessageId::PipeWriteFailed, pipe_.failure()};
        if (blocks % BlocksWithoutControl != 0) continue;

        Pipe::Bytes control;
        if (!pipe_.readMessage(control) || control.size() != sizeof(LoomDAControl)) return MessageId::PipeRecordInvalid;
        LoomDAControl wanted;
        std::memcpy(&wanted, control.data(), sizeof wanted);
        if (wanted == LoomDAControl::Continue) continue;
        ended_ = wanted;
        const bool known =
            wanted == LoomDAControl::Stop || wanted == LoomDAControl::CloseSource || wanted == LoomDAControl::Quit;
        return known ? MessageId::None : MessageId::PipeRecordInvalid;
    }
}

bool Server::sendBlock() {
    if (!pipe_.send({rows_.data(), rows_.size()})) return false;
    if (!source_.calculated()) return true;
    const std::vector<std::byte> values = source_.calculated()->set.pack();
    return pipe_.send({reinterpret_cast<const char*>(values.data()), values.size()});
}

// ---- Settings

Server::Next Server::lookUpSetting() {
    const std::string section = language::LoadStringT(MessageId::DatabasesSection),
                      key = fieldText(request_.connectionName);
    const std::string value = language::GetMirvaneIniString(section, key, "");
    bool sent = reply(LoomDAStatus::Ok);
    if (!value.empty()) sent = sent && pipe_.send(section + '\0' + key + '\0' + value + '\0');
    const bool ended = sent && pipe_.endMessage();
    return reply(ended ? LoomDAStatus::Ok : LoomDAStatus::PipeWriteFailed) ? Next::Continue : Next::End;
}

}  // namespace parallel
