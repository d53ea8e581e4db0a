// Folders full of files for tests of archives, and programs that read them.
#pragma once

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <string>

#include "platform/paths/paths.h"

namespace installer::archive {

// Names with blanks, umlauts and of all lengths; files that are empty, fill their blocks or don't.
inline void makeTree(const std::string& folder, unsigned seed) {
    std::minstd_rand random(seed);
    const std::string letters[] = {"a", "Z", " ", "ä", "ß", ".", "-", "'", "日"};
    std::vector<std::string> folders = {folder};
    for (int count = 0; count < 60; ++count) {
        std::string name = std::to_string(count);
        const std::size_t length = count % 7 ? random() % 20 : 60 + random() % 40;
        while (name.size() < length) name += letters[random() % std::size(letters)];
        const std::string path = folders[random() % folders.size()] + "/" + name;
        if (path.size() - folder.size() > 250) continue;
        if (count % 5 == 0) {
            std::filesystem::create_directories(path);
            folders.push_back(path);
            continue;
        }
        const std::size_t sizes[] = {0, 1, 511, 512, 513, random() % 100'000};
        std::string content(sizes[random() % std::size(sizes)], '\0');
        for (char& byte : content) byte = static_cast<char>(random() % 3);  // also whole blocks of zeros
        std::ofstream(path, std::ios::binary) << content;
    }
}

// What files hold, by their paths; folders hold "/".
inline std::map<std::string, std::string> contentOf(const std::string& folder) {
    std::map<std::string, std::string> content;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
        content[std::filesystem::relative(entry.path(), folder)] =
            entry.is_directory() ? "/" : platform::readFile(entry.path()).value_or("unreadable");
    return content;
}

inline int shell(const std::string& command) {
    return std::system((command + " 2>/dev/null").c_str());
}

}  // namespace installer::archive
