// Passwords and connection texts: enciphered in the model, clear only in memory that is wiped after use.
#pragma once

#include "builder/engine/model/object.h"

namespace engine {

// A clear secret. Wipes its memory when it goes; never goes into a message or a log.
class ClearText {
  public:
    ClearText() = default;
    ClearText(std::string_view text) : text_(text) {}
    ClearText(const char* text) : text_(text) {}
    ClearText(const ClearText&) = default;
    ClearText(ClearText&& other) noexcept : text_(other.text_) { other.clear(); }
    ClearText& operator=(const ClearText& other);
    ~ClearText() { clear(); }

    std::string_view view() const { return text_; }
    const char* c_str() const { return text_.c_str(); }
    bool empty() const { return text_.empty(); }
    void clear();
    friend bool operator==(const ClearText& a, const ClearText& b) { return a.text_ == b.text_; }

  private:
    std::string text_;
};

// Of a record that is being edited. Throws EngineFailure when the key can't be had: a secret is never stored clear.
void setSecret(Text& field, const ClearText& secret);
// Empty also when the text was enciphered under another key.
ClearText openSecret(const Text& field);

}  // namespace engine
