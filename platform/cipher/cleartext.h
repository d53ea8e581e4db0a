// A clear secret: a password or connection text that wipes its memory when it goes. It has no way into a stream, so it
// never gets into a message or a log by mistake.
#pragma once

#include <string>
#include <string_view>

namespace platform {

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

}  // namespace platform
