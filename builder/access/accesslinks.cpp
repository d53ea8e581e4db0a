// Tables that an Access database links to.
#include <filesystem>

#include "builder/access/accessfile.h"
#include "builder/access/accessfunctions.h"
#include "platform/paths/paths.h"
#include "platform/text/text.h"

namespace tables {
namespace {

struct Product {
    std::string_view name;
    TableFormat format;
    std::string_view extension;  // of files that are tables themselves
};
// An empty product name matches the first row, so Access has to stay first. Other names are
// compared by their beginning only, so that a version may follow.
constexpr Product Products[] = {
    {"MS Access", TableFormat::Access, ""}, {"Excel", TableFormat::Excel, ""},
    {"Lotus", TableFormat::Lotus, ""},      {"dBASE", TableFormat::Dbf, ".dbf"},
    {"FoxPro", TableFormat::Dbf, ".dbf"},   {"Paradox", TableFormat::Paradox, ".db"},
};

// The file as it is written, or the one with that name, in any case, beside the database.
std::string found(const std::string& file, const std::string& databasePath) {
    std::error_code error;
    if (std::filesystem::exists(file, error)) return file;
    const platform::PathParts parts = platform::splitPath(file);
    std::filesystem::path folder = std::filesystem::path(databasePath).parent_path();
    // A database path that is a bare file name has no parent, and an empty path can't be listed.
    if (folder.empty()) folder = ".";
    for (const auto& entry : std::filesystem::directory_iterator(folder, error))
        if (platform::equalIgnoringCase(entry.path().filename().string(), parts.name + parts.extension))
            return entry.path();
    // Nothing was found, but opening this path then fails with a message that shows where the file
    // was expected.
    return folder / (parts.name + parts.extension);
}

}  // namespace

Result<std::vector<LinkedTable>> linkedTables(AccessFile& file) {
    std::vector<LinkedTable> links;
    TRY(forEachObject(
        file, std::array{"Name", "Type", "Database", "Connect", "ForeignName"},
        [&links](const std::array<Value, 5>& row) {
            const auto kind = static_cast<int>(numberOf(row[1]));
            // Only links are wanted; the catalog's other kinds of objects are passed over.
            if (kind != ServerTable && kind != FileTable) return;
            links.push_back({textOf(row[0]), textOf(row[3]), textOf(row[2]), textOf(row[4]), kind == ServerTable});
        }));
    return links;
}

Result<std::unique_ptr<TableRows>> openLinked(const LinkedTable& link, const std::string& databasePath) {
    if (link.isOnServer)
        return platform::fail("Table \"" + link.name + "\" lies on a database server, which is a source of its own.");
    // Of "Excel 8.0;HDR=NO" this keeps "Excel 8.0", whose first five characters then match the row
    // "Excel". Without a semicolon the whole text is the name.
    const std::string_view name = std::string_view(link.product).substr(0, link.product.find(';'));
    const auto product = std::ranges::find_if(Products, [name](const Product& one) {
        return name.empty() || platform::equalIgnoringCase(name.substr(0, one.name.size()), one.name);
    });
    if (product == std::end(Products))
        return platform::fail("Table \"" + link.name + "\" is linked from a file that can't be read here (" +
                              std::string(name) + ").");

    std::string path = link.file, table = link.table;
    // In these formats the link's file is a folder and each table a file in it: "SALES#DBF" is cut
    // to "SALES" and becomes "SALES.dbf" in that folder.
    if (!product->extension.empty()) {
        table = table.substr(0, table.find_first_of(".#"));
        path = platform::joinPath(path, table + std::string(product->extension));
    }
    path = found(path, databasePath);
    if (product->format == TableFormat::Access) {
        const auto database = AccessFile::open(path);
        // A failure of rows is passed on as it is. Only a file that can't be opened gets to the
        // general message at the end.
        if (database) return (*database)->rows(table, AccessFile::Links::Refuse);
    } else if (const auto file = openTableFile(product->format, path)) {
        // The file may have been found in another spelling, so where the file is the table, its
        // name comes from the path and not from the link.
        return (*file)->open(product->extension.empty() ? table : std::filesystem::path(path).stem().string(),
                             link.product.find("HDR=NO") == std::string::npos ? Headings::InFile : Headings::None);
    }
    return platform::fail("The file of the linked table \"" + link.name + "\" can't be opened: " + path);
}

}  // namespace tables
