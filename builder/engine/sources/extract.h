// Writes what is read from a source to text files, for those who want to see it: SALES.csv, SALES.1.csv and so on, each
// with a row of names.
//
// A value with a comma, or with a quote at its start, stands in double quotes; one that holds double quotes itself in
// single ones, and its own single quotes become double.
#pragma once

#include "builder/engine/sources/datasource.h"
#include "builder/engine/sources/files.h"

namespace engine {

// Where the files go; the preferences say it when the session starts. Empty: there are none.
void SetExtractDirectory(std::string_view directory);
// To be called before a query's source is opened whose rows shall be written.
void StartSourceExtract(Ref<Query> query);

class SourceExtract {
  public:
    static constexpr std::uint64_t LongestFile = 1'900'000'000;

    SourceExtract(std::string base, Ref<Query> query, std::uint64_t longestFile = LongestFile);
    void write(const SourceSession& source);  // the rows of its block

  private:
    void openNext();
    void writeLine(std::string line);

    std::string base_;  // path without number and extension
    std::uint64_t longestFile_, bytes_ = 0;
    std::vector<SlotPlace> places_;
    std::string names_;
    unsigned sequence_ = 0;
    OpenFile file_;
};

}  // namespace engine
