// Expressions as queries of an Access database are written, and as SQLite understands them.
#pragma once

#include <initializer_list>
#include <string>
#include <string_view>
#include <vector>

namespace tables {

// An expression or a whole statement. "a" & b, a + b, #12/1/2003#, [t]![x], True, Mod and x / y are written anew, and
// functions get the names that addFunctions gives them. `filter` goes behind those that sum up rows.
std::string translate(std::string_view accessSql, std::string_view filter = {});

// Splits at a sign outside parentheses, as often as it stands there.
std::vector<std::string_view> split(std::string_view text, std::string_view sign);
// What lies in the parentheses that end an expression; empty when it ends in none.
std::string_view inParentheses(std::string_view text);

bool isOneOf(std::string_view word, std::initializer_list<std::string_view> words);  // in whatever case
std::string quoted(std::string_view text);                                           // as a text in SQL

}  // namespace tables
