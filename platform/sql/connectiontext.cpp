#include "platform/sql/connectiontext.h"

#include <re2/re2.h>
#include <sql.h>
#include <sqlext.h>

#include <algorithm>
#include <optional>

#include "platform/text/text.h"

namespace platform::sql {
namespace {

SqlFailure refused(const std::string& option, const std::string& reason) {
    return {"HY024", "The connection text says \"" + option + "\"; " + reason};
}

// Each driver reads such a text in its own way, so braces hide nothing here, and blanks don't either.
std::optional<SqlFailure> problemOf(std::string_view text) {
    // They load libraries, write files, or read further options from one.
    static const re2::RE2 unsafe(R"((?i)\b((?:LoadExt|TraceFile|FileDSN|SaveFile|Plugin_?Dir|PQOpt)\s*=[^;]*))");
    static const re2::RE2 driver(R"((?i)\b(Driver\s*=([^;]*)))");
    std::string option, name;
    if (re2::RE2::PartialMatch(text, unsafe, &option))
        return refused(option,
                       "only a data source of your odbc.ini may set that. Name such a one with \"DSN=\" instead.");
    const std::vector<std::string> installed = drivers();
    for (re2::StringPiece rest = text; re2::RE2::FindAndConsume(&rest, driver, &option, &name);) {
        if (name.size() > 1 && name.front() == '{' && name.back() == '}') name = name.substr(1, name.size() - 2);
        if (std::ranges::none_of(installed, [&](const std::string& one) { return equalIgnoringCase(one, name); }))
            return refused(option, "no driver of this name is installed. \"odbcinst -q -d\" lists those that are.");
    }
    return {};
}

// These drivers take a whole result into memory unless they are told to go on step by step.
std::string withSteps(const std::string& text) {
    constexpr struct {
        std::string_view driver, option, value;
    } Drivers[] = {{"driver=sqlite", "StepAPI", "=1"}, {"driver=postgresql", "UseDeclareFetch", "=1;Fetch=4096"}};
    std::string known = toLower(text);
    std::erase(known, '{');
    for (const auto& [driver, option, value] : Drivers)
        if (known.find(driver) != known.npos && known.find(toLower(option)) == known.npos)
            return text + (text.ends_with(';') ? "" : ";") + std::string(option).append(value);
    return text;
}

}  // namespace

Result<std::string> soundConnection(const std::string& text) {
    if (const auto problem = problemOf(text)) return fail(*problem);
    return withSteps(text);
}

std::vector<std::string> drivers() {
    std::vector<std::string> names;
    SQLHENV environment = SQL_NULL_HENV;
    if (!SQL_SUCCEEDED(SQLAllocHandle(SQL_HANDLE_ENV, SQL_NULL_HANDLE, &environment))) return names;
    SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<SQLPOINTER>(SQL_OV_ODBC3), 0);
    SQLCHAR name[256];
    SQLSMALLINT length = 0;
    for (SQLUSMALLINT which = SQL_FETCH_FIRST;
         SQL_SUCCEEDED(SQLDrivers(environment, which, name, sizeof name, &length, nullptr, 0, nullptr));
         which = SQL_FETCH_NEXT)
        names.emplace_back(reinterpret_cast<const char*>(name));
    SQLFreeHandle(SQL_HANDLE_ENV, environment);
    return names;
}

std::string quoted(std::string_view value, Quoted what) {
    // The PostgreSQL driver takes the braces of a user's name for part of it, and reads a password without them as part
    // of a web address, where "+" is a blank and "%41" a letter.
    const std::string_view special = what == Quoted::Password ? "[]{}(),;?*=!@ +%" : "{};";
    if (!value.empty() && value.find_first_of(special) == value.npos) return std::string(value);
    std::string text = "{";
    for (const char byte : value) {
        text += byte;
        if (byte == '}') text += byte;
    }
    return text + "}";
}

}  // namespace platform::sql
