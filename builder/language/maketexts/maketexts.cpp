// Makes from texts.tsv, when the suite is built, the list of message names and the table of texts.
//
//   maketexts texts.tsv messageid.h texttable.inc
//
// A line holds id, name and text, separated by tabs; "\n" and "\t" in a text stand for line ends and tabs. Ids ascend.
#include <fstream>
#include <iostream>
#include <string>

int main(int count, char** arguments) {
    if (count != 4) return 2;
    std::ifstream in(arguments[1]);
    std::ofstream ids(arguments[2]), table(arguments[3]);
    ids << "// Made from texts.tsv.\n#pragma once\n\n#include <cstdint>\n\nnamespace language {\n\n"
           "enum class MessageId : std::uint16_t {\n    None = 0,\n";
    std::string line;
    std::getline(in, line);  // the headings
    for (long previous = 0, number = 2; std::getline(in, line); ++number) {
        const auto first = line.find('\t'), second = line.find('\t', first + 1);
        const long id = second == std::string::npos ? 0 : std::stol(line);
        if (id <= previous || id > 0xFFFF) {
            std::cerr << arguments[1] << ":" << number << ": expected a higher id, a name and a text\n";
            return 1;
        }
        previous = id;
        ids << "    " << line.substr(first + 1, second - first - 1) << " = " << id << ",\n";
        table << "{" << id << ", \"";
        for (std::size_t i = second + 1; i < line.size(); ++i) {
            const bool escape = line[i] == '\\' && i + 1 < line.size() && (line[i + 1] == 'n' || line[i + 1] == 't');
            if (escape)
                table << '\\' << line[++i];
            else if (line[i] == '"' || line[i] == '\\')
                table << '\\' << line[i];
            else if (line[i] == '?')
                table << "\\?";  // no trigraphs
            else
                table << line[i];
        }
        table << "\"},\n";
    }
    ids << "};\n\n}  // namespace language\n";
    return ids.flush() && table.flush() ? 0 : 1;
}
