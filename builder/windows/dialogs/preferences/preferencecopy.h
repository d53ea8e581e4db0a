// The preferences while they are edited. Only what was changed is stored, and only once all pages have agreed.
#pragma once

#include <map>
#include <string>

#include "builder/language/preferences.h"

namespace windows {

using language::MessageId;

class PreferenceCopy {
  public:
    // Each begins as it is now. References stay good.
    std::string& text(MessageId key);
    int& number(MessageId key);
    bool& flag(MessageId key);
    // Set for this run by the command line or the environment.
    static bool isFixed(MessageId key);
    void store();

  private:
    template <class Value>
    struct Entry {
        Value now{}, before{};
    };
    template <class Value>
    using Entries = std::map<MessageId, Entry<Value>>;
    template <class Value, class Read>
    static Value& find(Entries<Value>& entries, MessageId key, Read read);

    Entries<std::string> texts_;
    Entries<int> numbers_;
    Entries<bool> flags_;
};

}  // namespace windows
