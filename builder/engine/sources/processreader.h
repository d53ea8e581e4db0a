// Reads a source through a process of its own (loomda), which splits the rows and computes the calculated columns while
// the engine works on those before. What it can't do here fails at open: the engine then reads the source itself.
//
// The process ends with its reader, whatever state it is in. If it dies, or is silent for too long, the next call
// fails. Only a database may take its time, until the user stops the engine.
#pragma once

#include <sys/types.h>

#include <optional>

#include "builder/engine/sources/read/columnplaces.h"
#include "builder/engine/sources/read/pipe.h"
#include "builder/engine/sources/read/reader.h"

namespace engine {

class ProcessReader final : public SourceReader {
  public:
    static constexpr std::chrono::seconds Patience{60};
    explicit ProcessReader(std::chrono::milliseconds patience = Patience) : patience_(patience) {}
    ~ProcessReader() override { terminate(); }

    static bool serves(SourceType kind);

    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    Outcome describe(std::vector<FieldDescription>& fields) override;
    bool takeOver(CalculatedColumns& columns) override;
    Outcome results(CalculatedColumns& columns) override;

    pid_t process() const { return process_; }

  private:
    enum class Stream : std::uint8_t { NotBegun, Running, Ended };

    Outcome start();
    Outcome openSource();
    Outcome addConnection(const SourceSpec::Connection& connection);
    Outcome request(LoomDACommand command, std::string_view extra = {});
    Outcome readReply();
    Outcome messageOf(std::int32_t status) const;
    bool waitsOn(std::chrono::milliseconds silence);
    Outcome endBlock(LoomDAControl control);
    Outcome brokenPipe(MessageId message);
    Outcome defineColumn(const SlotPlace& place, calc::ValueType type);
    Outcome defineColumn(const calc::ColumnSet& columns, std::size_t index);
    Outcome readBlock();
    Outcome stopRows();
    void terminate();

    std::chrono::milliseconds patience_;
    bool waitsForDatabase_ = false, cancelled_ = false, givenUp_ = false;
    SourceSpec spec_;
    pid_t process_ = -1;
    std::optional<Pipe> pipe_;
    LoomDARequest request_;
    Stream stream_ = Stream::NotBegun;
    unsigned blocks_ = 0;  // since the last control message
    bool calculates_ = false;
    std::vector<FieldKind> kinds_;  // of a database's columns
    Pipe::Bytes rows_, values_;     // the current block
    std::size_t rowCount_ = 0;
};

}  // namespace engine
