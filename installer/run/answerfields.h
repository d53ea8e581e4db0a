// What each kind of page asks for, as answer files have it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "installer/model/package.h"

namespace installer {

struct AnswerField {
    std::string key;
    std::function<std::string()> value = {};                           // what was answered
    std::function<Result<void>(const std::string& answer)> take = {};  // does what the page does with it
    const char* missingKey = nullptr;  // the text when the page names no macro; null: then nothing is asked
    std::string section = {};          // when it isn't the page's own
    std::vector<std::string> comments = {};
    bool mayBeMissing = false;  // missingKey is only a warning
};

struct AnswerPage {
    std::string title;
    std::vector<AnswerField> fields;
};

// Without fields for pages that ask for nothing.
AnswerPage answerPage(Package& package, const DialogEntry& page);

}  // namespace installer
