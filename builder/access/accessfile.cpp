/*
 * Opens an Access database and offers its tables, linked tables and queries as rows.
 * AccessFile::open reads the table names once through ProcessRows and keeps them in a ProcessFile,
 * which looks up the links when they are first needed. AccessTables stands in front of it and
 * decides by name whether a query is run or a table read.
 */
#include "builder/access/accessfile.h"

#include <algorithm>
#include <optional>

#include "builder/access/accessprocess.h"
#include "builder/access/formats.h"
#include "platform/text/text.h"

namespace tables {
namespace {

class ProcessFile : public AccessFile {
  public:
    ProcessFile(std::string path, std::vector<std::string> names) : path_(std::move(path)), names_(std::move(names)) {}

    Result<std::vector<std::string>> tables() override {
        TRY(findLinks());
        std::vector<std::string> names = names_;
        for (const LinkedTable& link : *links_) names.push_back(link.name);
        return names;
    }
    Result<std::unique_ptr<TableRows>> rows(const std::string& table, Links follow) override {
        // Code that findLinks itself calls has to ask with Refuse, as forEachRow does. With Follow
        // it would come back to findLinks before links_ is set, and never end.
        if (follow == Links::Follow) {
            TRY(findLinks());
            for (const LinkedTable& link : *links_)
                if (platform::equalIgnoringCase(link.name, table)) return openLinked(link, path_);
        }
        return ProcessRows::open(path_, table);
    }

  private:
    Result<bool> findLinks() {
        // Unset means not read yet, while an empty list means no links. After a failure it stays
        // unset, so the next call tries again.
        if (!links_) links_ = TRY(linkedTables(*this));
        return true;
    }

    std::string path_;
    std::vector<std::string> names_;
    std::optional<std::vector<LinkedTable>> links_;
};

// What is opened by name can be a table or a query; the list has one kind.
class AccessTables : public TableFile {
  public:
    AccessTables(std::shared_ptr<AccessFile> file, bool listsQueries)
        : file_(std::move(file)), listsQueries_(listsQueries) {}

    Result<std::vector<std::string>> names() override {
        std::vector<std::string> names = TRY(listsQueries_ ? queriesOf(*file_) : file_->tables());
        std::ranges::sort(
            names, [](const std::string& a, const std::string& b) { return platform::compareIgnoringCase(a, b) < 0; });
        return names;
    }
    Result<std::unique_ptr<TableRows>> open(const std::string& name, Headings) override {
        std::string plain = name;
        if (plain.size() > 2 && plain.front() == '[' && plain.back() == ']') plain = plain.substr(1, plain.size() - 2);
        // Queries are looked up whichever kind the list shows, and first, so a query wins over a
        // table of the same name.
        const std::vector<std::string> queries = TRY(queriesOf(*file_));
        const bool isQuery = std::ranges::any_of(
            queries, [&plain](const std::string& query) { return platform::equalIgnoringCase(query, plain); });
        return isQuery ? runQuery(*file_, plain) : file_->rows(plain);
    }

  private:
    std::shared_ptr<AccessFile> file_;
    bool listsQueries_;
};

FileResult openTables(const std::string& path, bool listsQueries) {
    auto file = TRY(AccessFile::open(path));
    return std::make_unique<AccessTables>(std::move(file), listsQueries);
}

}  // namespace

Result<std::shared_ptr<AccessFile>> AccessFile::open(const std::string& path) {
    const auto tables = TRY(ProcessRows::open(path));
    std::vector<std::string> names;
    // An error enters the loop too, so that it is reported there; a successful false is the end of
    // the rows.
    for (auto more = tables->next(); !more || *more; more = tables->next()) {
        if (!more) return platform::fail(more.error());
        names.push_back(textOf(tables->value(0)));
    }
    return std::make_shared<ProcessFile>(path, std::move(names));
}

FileResult openAccess(const std::string& path) {
    return openTables(path, false);
}
FileResult openAccessQueries(const std::string& path) {
    return openTables(path, true);
}

}  // namespace tables
