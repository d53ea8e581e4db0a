// Rows of desktop databases and spreadsheets, through the drivers of builder/access/lwado.h.
#pragma once

#include "builder/access/lwado.h"
#include "builder/engine/sources/read/reader.h"

namespace engine {

// What can go wrong with a file, as drivers and checks say it.
enum class DesktopError : std::int32_t {
    CannotOpen = -20,
    NoDriver = -21,
    NoRanges = -22,
    RangeNotFound = -23,
    NamesRangeInvalid = -24,
    RangesDiffer = -25,
    RangeInvalid = -26,
    MixesTables = -27,
    ManyTables = -28,
    ColumnNotFound = -29,
    TooManySheets = -30,
    OneRange = -34,
};
// The message for a kind of source, with the path and the driver's own text.
Outcome AdoErrorToMessage(LwAdoDriver* driver, DesktopError error, SourceType kind, const std::string& path);

struct DeleteDriver {
    void operator()(LwAdoDriver* driver) const { DoDAOExit(driver); }
};
using DesktopDriver = std::unique_ptr<LwAdoDriver, DeleteDriver>;
DesktopDriver makeDriver(SourceType kind);  // null for kinds that are no desktop files

class DesktopReader : public SourceReader {
  public:
    Outcome open(const SourceSpec& spec) override;
    Outcome next(RowBlock& block, RowLimits limits) override;
    Outcome close() override;
    Outcome describe(std::vector<FieldDescription>& fields) override;

  private:
    Field field(RowBlock& block, std::int32_t column, std::uint32_t longestText);

    SourceType kind_ = SourceType::None;
    std::string path_;
    DesktopDriver driver_;
    std::int32_t columns_ = 0;
    bool ended_ = false;
    std::string buffer_;
};

// The tables or named ranges of a file that a source can read; kinds without any have none.
Outcome dataRanges(const std::string& path, SourceType kind, std::vector<std::string>& names);
// The sheets of a spreadsheet, which aren't among them. None when the file can't be read.
std::vector<std::string> sheetNames(const std::string& path, SourceType kind);

}  // namespace engine
