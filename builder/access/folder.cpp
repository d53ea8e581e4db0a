/*
 * Presents the files of one kind in a folder as the tables of a single TableFile. The path given
 * at the start supplies both folder and extension; names() lists the matching files without their
 * extension, and open() puts such a name together with folder and extension again for the function
 * that reads one file.
 */
#include <algorithm>
#include <filesystem>

#include "builder/access/formats.h"
#include "platform/text/text.h"

namespace tables {
namespace {

class TableFolder : public TableFile {
  public:
    TableFolder(std::filesystem::path path, RowsResult (*open)(const std::string& path))
        : path_(std::move(path)), open_(open) {}

    Result<std::vector<std::string>> names() override {
        std::vector<std::string> names;
        std::error_code error;
        // A bare "a.dbf" has an empty parent, which can't be iterated.
        const std::filesystem::path folder = path_.has_parent_path() ? path_.parent_path() : ".";
        // With `error`, a folder that can't be opened gives no names instead of an exception.
        for (const auto& file : std::filesystem::directory_iterator(folder, error))
            if (platform::equalIgnoringCase(file.path().extension().string(), path_.extension().string()))
                names.push_back(file.path().stem());
        std::ranges::sort(names);
        return names;
    }
    RowsResult open(const std::string& name, Headings) override {
        return open_((path_.parent_path() / (name + path_.extension().string())).string());
    }

  private:
    std::filesystem::path path_;
    RowsResult (*open_)(const std::string& path);
};

}  // namespace

FileResult openFolder(const std::string& path, RowsResult (*open)(const std::string& path)) {
    return std::make_unique<TableFolder>(path, open);
}

}  // namespace tables
