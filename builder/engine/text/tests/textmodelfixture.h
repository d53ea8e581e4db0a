// Text models in files, and what the open model is as text.
#pragma once

#include <gtest/gtest.h>

#include <cstdio>
#include <fstream>
#include <memory>
#include <sstream>
#include <string>

#include "builder/engine/dimension/tests/testdimension.h"
#include "builder/engine/text/textmodel.h"
#include "platform/result.h"

namespace engine {

inline std::string read(const std::string& path) {
    std::stringstream text;
    text << std::ifstream(path, std::ios::binary).rdbuf();
    return text.str();
}
inline void write(const std::string& path, std::string_view text) {
    std::ofstream(path, std::ios::binary) << text;
}

// The first lines in which two texts differ; nothing when they don't.
inline std::string difference(const std::string& text, const std::string& expected) {
    std::istringstream lines(text), others(expected);
    std::string line, other;
    for (int number = 1;; ++number) {
        const bool more = bool(std::getline(lines, line)), otherMore = bool(std::getline(others, other));
        if (!more && !otherMore) return {};
        if (line != other || more != otherMore)
            return std::to_string(number) + ": " + line + "\ninstead of: " + other + "\n";
    }
}

class TextModelTest : public testing::Test {
  protected:
    // The open model as text.
    std::string exported(const char* name = "exported.mdl") {
        const std::string path = model.file(name);
        EXPECT_EQ(PromptForSavedQMDIL(path), MessageId::None);
        return read(path);
    }
    // Takes the place of the open model. Model files with package managers can't be opened, but can be read.
    Outcome import(const std::string& path) {
        TRY(CreateWorkRP());
        const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rb"), std::fclose);
        return ApplicationImportModel(file.get(), path);
    }
    std::string error(Outcome error) { return error.text(); }

    TestModel model;
};

}  // namespace engine
