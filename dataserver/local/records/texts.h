// The texts of a cube's objects: code, label, description, calculation and so on.
//
// All texts of an object form one record, entry behind entry:
//
//   tag (2 characters) ; length in decimal ; bytes
//
// Code, tag, label and description (kinds 0, 1, 2 and 4) share one entry when their texts are equal. The tag of such an
// entry is "$" behind 0x40 plus a bit for each kind that uses it: G$;5;Total is code, label and description.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "dataserver/local/errors.h"
#include "dataserver/local/records/recordcache.h"
#include "dataserver/util/value.h"

namespace local {

class CubeConnection;
using qmds::TextKind;

class Texts {
  public:
    static constexpr std::size_t MaxLength = 65535;  // of one text

    explicit Texts(CubeConnection& cube) : cube_(cube) {}

    // An object without a text of the kind gives a failure that is notFound(); so with all below.
    Result<std::string> get(std::uint32_t object, TextKind kind);
    Result<std::size_t> length(std::uint32_t object, TextKind kind);
    // All of the object's texts, as they are stored.
    Result<std::string> all(std::uint32_t object);
    // The compiled calculation, decoded from its stored form.
    Result<std::vector<std::uint8_t>> byteCode(std::uint32_t object);

    Result<> insert(std::uint32_t object, TextKind kind, std::string_view text);  // AlreadyPresent
    Result<> update(std::uint32_t object, TextKind kind, std::string_view text);
    Result<> remove(std::uint32_t object, TextKind kind);
    Result<> removeAll(std::uint32_t object);
    // insert or update
    Result<> set(std::uint32_t object, TextKind kind, std::string_view text);

  private:
    Result<RecordCache::Pin> record(std::uint32_t object);
    Result<> write(std::uint32_t object, const std::string& texts, RecordCache::Origin origin);

    CubeConnection& cube_;
};

}  // namespace local
