#include "builder/parallel/server.h"

#include <fcntl.h>
#include <gmock/gmock.h>

#include <random>
#include <thread>

#include "builder/engine/sources/read/tests/sourcefiles.h"
#include "builder/parallel/commandline.h"
#include "platform/paths/paths.h"

namespace parallel {
namespace {

using engine::LoomDACommand;
using engine::LoomDAControl;
using engine::LoomDARequest;
using engine::Pipe;

// A server in a thread, and the engine's end of its pipes.
class Conversation {
  public:
    Conversation() : Conversation(ends()) {}
    ~Conversation() {
        engine.close();
        thread_.join();
    }

    std::int32_t request(LoomDACommand command, std::string_view extra = {}) {
        record.command = command;
        engine.send(bytesOf(record));
        if (!extra.empty()) engine.send(extra);
        engine.endMessage();
        return reply();
    }
    // -1 when there is none.
    std::int32_t reply() {
        Pipe::Bytes part;
        std::int32_t status = -1;
        text.clear();
        if (engine.read(part) != Pipe::Part::Data) return -1;
        std::memcpy(&status, part.data(), sizeof status);
        while (engine.read(part) == Pipe::Part::Data) text = part.data();
        return status;
    }
    bool greet(std::string_view greeting = engine::Greeting) {
        Pipe::Bytes answer;
        return engine.sendMessage(greeting) && engine.readMessage(answer);
    }

    Pipe engine;
    LoomDARequest record;
    std::string text;

  private:
    struct Ends {
        int toServer[2], toEngine[2];
    };
    static Ends ends() {
        Ends ends;
        EXPECT_EQ(pipe2(ends.toServer, O_CLOEXEC) + pipe2(ends.toEngine, O_CLOEXEC), 0);
        return ends;
    }
    explicit Conversation(const Ends& ends)
        : engine(ends.toEngine[0], ends.toServer[1]), thread_([ends] {
              Pipe pipe(ends.toServer[0], ends.toEngine[1]);
              Messages messages;
              Server server(pipe, messages);
              if (server.start())
                  while (server.serve()) {
                  }
          }) {}
    std::thread thread_;
};

TEST(Server, SendsRowsUntilTheEngineStopsIt) {
    const engine::SourceFiles files;
    std::string text;
    for (std::size_t row = 0; row < 6 * engine::RowsOfBlock; ++row) text += "a,b\n";
    Conversation talk;
    ASSERT_TRUE(talk.greet());
    engine::setField(talk.record.logFile, files.path("log"));
    EXPECT_EQ(talk.request(LoomDACommand::Start), 0);
    talk.record.kind = engine::SourceType::Delimited;
    talk.record.separator = ',';
    engine::setField(talk.record.source, files.write("rows", text));
    EXPECT_EQ(talk.request(LoomDACommand::Open), 0);
    EXPECT_EQ(talk.request(LoomDACommand::StreamRows), 0);
    Pipe::Bytes block;
    for (unsigned i = 0; i < engine::BlocksWithoutControl; ++i) EXPECT_EQ(talk.engine.read(block), Pipe::Part::Data);
    talk.engine.sendMessage(bytesOf(LoomDAControl::Stop));
    EXPECT_EQ(talk.engine.read(block), Pipe::Part::End);
    EXPECT_EQ(talk.reply(), 0);
    EXPECT_EQ(talk.request(LoomDACommand::Close), 0);
    EXPECT_EQ(talk.request(LoomDACommand::Quit), 0);
    EXPECT_EQ(talk.reply(), -1);
    EXPECT_THAT(platform::readFile(files.path("log")).value(), testing::StartsWith("Quellmark Loomwright DA Server("));
}

TEST(Server, EndsConversationsThatMakeNoSense) {
    constexpr auto InvalidRecord = static_cast<std::int32_t>(MessageId::PipeRecordInvalid);
    EXPECT_FALSE(Conversation().greet("hello"));
    const struct {
        LoomDACommand command;
        std::string_view extra;
    } cases[] = {{static_cast<LoomDACommand>(77), ""}, {LoomDACommand::Close, "extra"}};
    for (const auto& with : cases) {
        Conversation talk;
        talk.greet();
        talk.request(LoomDACommand::Start);
        EXPECT_EQ(talk.request(with.command, with.extra), InvalidRecord);
        EXPECT_THAT(talk.text, testing::HasSubstr("(LW3316)"));
        EXPECT_EQ(talk.reply(), -1);
    }
    Conversation talk;
    talk.greet();
    talk.request(LoomDACommand::Start);
    talk.engine.sendMessage("short");
    EXPECT_EQ(talk.reply(), InvalidRecord);
}

TEST(Server, SurvivesRandomRequests) {
    const engine::SourceFiles files;
    const std::string path = files.write("rows", "a,1\nb,x\n");
    std::mt19937 random(5);
    constexpr LoomDACommand Commands[] = {LoomDACommand::Open,         LoomDACommand::Close,
                                          LoomDACommand::StreamRows,   LoomDACommand::ListColumns,
                                          LoomDACommand::DefineColumn, LoomDACommand::AddConnection};
    for (int i = 0; i < 300; ++i) {
        Conversation talk;
        talk.greet();
        talk.request(LoomDACommand::Start);
        for (int step = 0; step < 8; ++step) {
            auto* const bytes = reinterpret_cast<char*>(&talk.record);
            for (int change = 0; change < 20; ++change)
                bytes[random() % sizeof talk.record] = static_cast<char>(random());
            engine::setField(talk.record.source, path);
            talk.record.kind = engine::SourceType::Delimited;
            std::string extra(random() % 40, '\0');
            for (char& byte : extra) byte = static_cast<char>(random() % 32);
            const LoomDACommand command = Commands[random() % std::size(Commands)];
            const bool takesExtra = command == LoomDACommand::Open || command == LoomDACommand::DefineColumn;
            if (talk.request(command, takesExtra ? extra : "") < 0) break;
        }
    }
}

TEST(CommandLine, KnowsItsSwitches) {
    const auto parse = [](std::vector<std::string> words) {
        std::vector<char*> all = {nullptr};
        for (std::string& word : words) all.push_back(word.data());
        return parseCommandLine(static_cast<int>(all.size()), all.data());
    };
    const auto line = parse({"/R=5", "-w=8", "/L=\"de DE\"", "-HIDEWINDOW", "/"});
    ASSERT_TRUE(line);
    EXPECT_EQ(line->input, 5);
    EXPECT_EQ(line->output, 8);
    EXPECT_EQ(line->locale, "de DE");
    for (const char* wrong : {"r=5", "/r=", "/w=x", "/l=de", "/hide", "/x"}) EXPECT_FALSE(parse({wrong})) << wrong;
}

TEST(CommandLine, IsShownWhenItIsWrong) {
    const std::string command = platform::programDirectory() + "/loomda /r=5 wrong 2>&1";
    std::FILE* const output = popen(command.c_str(), "r");
    char text[200] = {};
    EXPECT_TRUE(std::fgets(text, sizeof text, output));
    EXPECT_EQ(pclose(output), 0);
    EXPECT_THAT(text, testing::HasSubstr("(/r=5 wrong)"));
}

}  // namespace
}  // namespace parallel
