#include "builder/modelaccess/testhost/scriptedpackages.h"

#include <algorithm>

#include "platform/sql/tests/databases.h"

namespace modelaccess {
namespace {

const std::vector<std::string> Levels{"line", "color", "product", "year", "month"}, Measures{"revenue", "pieces"};

bool has(const std::vector<std::string>& list, const std::string& item) {
    return std::ranges::find(list, item) != list.end();
}
PackageLevel level(const char* item, PackagePeriod period = PackagePeriod::None) {
    return {.reference = item, .period = period, .source = item};
}

}  // namespace

void ScriptedPackages::useDatabase(const std::string& path) {
    connection_ = platform::sql::sqliteFile(
        path,
        "create table t (line text, color text, product text, year text, month text, revenue double, pieces int);"
        "insert into t values ('Tents', 'red', 'Dome', '20240101', '20240101', 10.25, 1),"
        "('Tents', 'blue', 'Tunnel', '20240101', '20240201', 20.5, 2), ('Lamps', 'red', 'Gas', '20240101', "
        "'20240201', 5, 3)");
}

std::vector<std::string> ScriptedPackages::folders(const std::string& folder, PackageItems, PackageGrouping grouping) {
    if (folder != "Sales" || grouping == PackageGrouping::AllInOne) return {};
    return {"Where", "What"};
}
std::vector<std::string> ScriptedPackages::items(const std::string& folder, PackageItems items,
                                                 PackageGrouping grouping) {
    if (folder == "Sales" && grouping == PackageGrouping::BySubject) return {};
    if (items == PackageItems::Measures) return Measures;
    std::vector<std::string> names = items == PackageItems::Filters ? std::vector<std::string>() : Levels;
    if (items == PackageItems::All) names.insert(names.end(), Measures.begin(), Measures.end());
    return names;
}

bool ScriptedPackages::isValid(const std::string& reference) {
    return has(Levels, reference) || has(Measures, reference);
}
std::string ScriptedPackages::name(const std::string& reference) {
    std::string name = reference;
    if (!name.empty()) name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
    return name;
}

std::optional<PackageContent> ScriptedPackages::evaluate(const PackageFocus& focus) {
    if (!works()) return {};
    PackageDimension products{{{{level("line"), level("product")}, {}}}};
    if (!focus.suppressAlternates) products.hierarchies.push_back({{level("color"), level("product")}, "product"});
    const PackageDimension times{{{{level("year", PackagePeriod::Year), level("month", PackagePeriod::Month)}, {}}}};
    PackageContent content{{products, times}, {}};
    for (const std::string& item : focus.items)
        if (has(Measures, item)) content.measures.push_back({item, Levels});
    return content;
}

std::optional<PackageQuery> ScriptedPackages::makeQuery(const PackageQueryRequest& request) {
    requests.push_back(request);
    if (!works()) return {};
    PackageQuery query;
    for (const PackageQueryItem& item : request.items) {
        query.sql += (query.sql.empty() ? "select " : ", ") + item.reference;
        query.columns.push_back({name(item.reference), item.reference});
    }
    query.sql += " from t";
    for (const std::string& condition : request.conditions)
        query.sql += (condition == request.conditions.front() ? " where " : " and ") + condition;
    query.connections = {{.name = "ShopData",
                          .databaseType = "ODBC",
                          .userId = "reader",
                          .password = ClearText("readers"),
                          .connection = ClearText(connection_)}};
    return query;
}

}  // namespace modelaccess
