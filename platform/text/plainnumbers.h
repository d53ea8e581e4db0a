// For calls of libraries that write and read numbers as the thread's locale has them: while one of these lives, "."
// stands before their decimals.
#pragma once

#include <clocale>

namespace platform {

class PlainNumbers {
  public:
    PlainNumbers() : before_(uselocale(plain())) {}
    ~PlainNumbers() { uselocale(before_); }
    PlainNumbers(const PlainNumbers&) = delete;
    PlainNumbers& operator=(const PlainNumbers&) = delete;

  private:
    // All else stays as the program had it when it first needed this.
    static locale_t plain() {
        static const locale_t plain = newlocale(LC_NUMERIC_MASK, "C", duplocale(LC_GLOBAL_LOCALE));
        return plain;
    }
    locale_t before_;
};

}  // namespace platform
