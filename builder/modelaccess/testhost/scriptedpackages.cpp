/*
 * Plays a package whose items are the columns of one small SQLite table. Since references and
 * columns have the same names, makeQuery can join references into SQL that runs on the file from
 * useDatabase. The lists of levels and measures are the one source for what is browsed, checked,
 * evaluated and completed. A failure text makes evaluate and makeQuery return nothing, while
 * browsing goes on. For conditions, readText splits a text into words and knows one function,
 * left.
 */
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
    // Days are texts of eight digits, and year holds the first day of the year: February 2024 is
    // '20240201' in month and '20240101' in year.
    connection_ = platform::sql::sqliteFile(
        path,
        "create table t (line text, color text, product text, year text, month text, revenue double, pieces int);"
        "insert into t values ('Notebooks', 'red', 'Lined', '20240101', '20240101', 10.25, 1),"
        "('Notebooks', 'blue', 'Sketchbook', '20240101', '20240201', 20.5, 2), ('Paper', 'red', 'Letter', '20240101', "
        "'20240201', 5, 3)");
}

std::vector<std::string> ScriptedPackages::folders(const std::string& folder, PackageItems, PackageGrouping grouping) {
    // Only the root has folders, and only when the items are grouped.
    if (folder != "Sales" || grouping == PackageGrouping::AllInOne) return {};
    return {"Where", "What"};
}
std::vector<std::string> ScriptedPackages::items(const std::string& folder, PackageItems items,
                                                 PackageGrouping grouping) {
    // Grouped by subject, the root holds folders alone; the items are found in those, the same in
    // both.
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
    // toupper is undefined for negative values, which a plain char may have, hence the inner cast.
    if (!name.empty()) name[0] = static_cast<char>(std::toupper(static_cast<unsigned char>(name[0])));
    return name;
}

std::optional<PackageContent> ScriptedPackages::evaluate(const PackageFocus& focus) {
    if (!works()) return {};
    PackageDimension products{{{{level("line"), level("product")}, {}}}};
    // Both ways down end at product, which the second hierarchy names once more; it is left out
    // when alternates are suppressed.
    if (!focus.suppressAlternates) products.hierarchies.push_back({{level("color"), level("product")}, "product"});
    const PackageDimension times{{{{level("year", PackagePeriod::Year), level("month", PackagePeriod::Month)}, {}}}};
    PackageContent content{{products, times}, {}};
    // The dimensions come whatever items the focus has. Items other than measures add nothing, and
    // each measure is given all five levels.
    for (const std::string& item : focus.items)
        if (has(Measures, item)) content.measures.push_back({item, Levels});
    return content;
}

// ---- Its language

std::optional<PackageService::Words> ScriptedPackages::readText(PackageText, std::string_view text) {
    // Splits at blanks and signs, so "left ( line, 3 )" gives six words. An unknown name gets a
    // fault but doesn't end the reading.
    Words words;
    for (std::size_t at = 0; at < text.size();) {
        if (text[at] == ' ') {
            ++at;
            continue;
        }
        const auto isLetter = [&](std::size_t place) { return std::isalnum(static_cast<unsigned char>(text[place])); };
        std::size_t end = at + 1;
        // A text without a closing quote runs to the end: find gives npos, which min brings down
        // to the last character.
        if (text[at] == '\'')
            end = std::min(text.find('\'', end), text.size() - 1) + 1;
        else if (isLetter(at))
            while (end < text.size() && isLetter(end)) ++end;
        PackageWord word{.begin = at, .length = end - at};
        const std::string typed(text.substr(at, end - at));
        const bool isName = isLetter(at) && !std::isdigit(static_cast<unsigned char>(text[at]));
        if (isName && typed != "left" && !isValid(typed)) word.fault = "The package has no " + typed + ".";
        if (isName) word.tip = name(typed) + "\nOf the package";
        words.push_back(word);
        at = end;
    }
    return words;
}

std::vector<PackageComponent> ScriptedPackages::components(PackageText, std::string_view) {
    using Kind = PackageComponent::Kind;
    return {{.label = "Entities"},
            {.label = "Databases"},
            {.label = "Functions",
             .members = {{.kind = Kind::Function, .label = "left", .text = "left"},
                         {.kind = Kind::Summary, .label = "Moving-total", .text = "moving-total"},
                         {.kind = Kind::DatabaseFunction, .label = "nvl", .text = "nvl"}}},
            {.label = "=", .text = "="}};
}

std::vector<PackageAttribute> ScriptedPackages::completions(PackageText, std::string_view before) {
    if (before.empty() || !std::isalpha(static_cast<unsigned char>(before.back()))) return {};
    std::vector<PackageAttribute> all = attributes("Products");
    all.push_back({"left", "left"});
    return all;
}

PackageSignature ScriptedPackages::signature(PackageText, std::string_view before) {
    // Looks at the last call only, written with one blank, and gives nothing once it is closed. In
    // "left (line, " there is one comma, so the place is 1, the count.
    const std::size_t call = before.rfind("left (");
    if (call == std::string_view::npos || before.find(')', call) != std::string_view::npos) return {};
    const auto commas = std::ranges::count(before.substr(call), ',');
    return {"left", {{"text", "count"}}, static_cast<std::size_t>(commas)};
}

std::vector<PackageAttribute> ScriptedPackages::attributes(const std::string& entity) {
    std::vector<PackageAttribute> all;
    for (const std::string& item : entity == "Products" ? Levels : Measures) all.push_back({name(item), item});
    return all;
}

std::optional<PackageQuery> ScriptedPackages::makeQuery(const PackageQueryRequest& request) {
    // Recorded before the check for failure, so requests that fail can be looked at too.
    requests.push_back(request);
    if (!works()) return {};
    PackageQuery query;
    for (const PackageQueryItem& item : request.items) {
        // Line and revenue give "select line, revenue from t". An expression takes the reference's
        // place in the SQL, while the column keeps the reference's name.
        query.sql +=
            (query.sql.empty() ? "select " : ", ") + (item.expression.empty() ? item.reference : item.expression);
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
