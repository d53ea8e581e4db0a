// All texts of one object in their stored form, which texts.h draws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "dataserver/util/value.h"

namespace local {

class TextRecord {
  public:
    explicit TextRecord(std::string_view stored) : bytes_(stored) {}

    static std::optional<std::string_view> find(std::string_view stored, qmds::TextKind kind);
    // The length up to the first entry that can't be read.
    static std::size_t soundLength(std::string_view stored);

    const std::string& bytes() const { return bytes_; }
    bool empty() const { return bytes_.empty(); }
    bool has(qmds::TextKind kind) const { return find(bytes_, kind).has_value(); }

    void add(qmds::TextKind kind, std::string_view text);     // which it doesn't have yet
    void change(qmds::TextKind kind, std::string_view text);  // which it has; so with remove
    void remove(qmds::TextKind kind);

  private:
    std::string bytes_;
};

}  // namespace local
