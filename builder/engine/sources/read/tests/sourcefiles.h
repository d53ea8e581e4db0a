// Source files for tests, and their rows as texts: fields between "|".
#pragma once

#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "builder/engine/sources/read/sourcesession.h"

namespace engine {

class SourceFiles {
  public:
    SourceFiles() { std::filesystem::create_directories(folder_); }
    ~SourceFiles() { std::filesystem::remove_all(folder_); }

    std::string write(const std::string& name, std::string_view text) const {
        const std::string path = folder_ / name;
        std::filesystem::remove(path);  // one that is emptied and written again waits for the disk
        std::ofstream(path, std::ios::binary) << text;
        return path;
    }
    std::string path(const std::string& name) const { return folder_ / name; }

  private:
    std::filesystem::path folder_ = std::filesystem::temp_directory_path() / ("sources" + std::to_string(getpid()));
};

inline std::string rowText(const RowBlock& block, std::size_t row) {
    std::string text;
    for (std::size_t field = 0; field < block.fields(row); ++field) {
        if (field) text += '|';
        text += block.field(row, field).view();
    }
    return text;
}

inline std::vector<std::string> rowsOf(const SourceSpec& spec, RowLimits limits = {}) {
    std::vector<std::string> rows;
    const auto reader = makeReader(spec.kind);
    RowBlock block;
    Outcome error = reader->open(spec);
    while (error == MessageId::None) {
        error = reader->next(block, limits);
        if (block.rows() == 0) break;
        for (std::size_t row = 0; row < block.rows(); ++row) rows.push_back(rowText(block, row));
    }
    if (error != MessageId::None) rows.push_back(error.text());
    return rows;
}

}  // namespace engine
