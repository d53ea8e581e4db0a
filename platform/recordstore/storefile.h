// The file of a store: an SQLite database.
//
//   recordtype  id, name, size, fields     the types as they were when their records were written
//   page        number, type, size,        up to 64 records of one type, in the layout that `recordtype` tells; `type`
//               live, digest, records      0 are texts. Bit n of `live`: record n is there. What lies between is zero
//
// `fields` has one line for each field: name, kind, offset, size of an element, number of elements. A page's digest
// covers its row and the one of its type.
#pragma once

#include <map>

#include "platform/recordstore/storedata.h"
#include "platform/sqlite/sqlite.h"

namespace recordstore {

class StoreFile {
  public:
    static platform::Result<std::unique_ptr<StoreFile>> open(const std::string& path, platform::OpenMode mode);

    platform::Result<void> read(StoreData& store, std::string (*faultOf)());
    // Writes the changed pages in one transaction.
    platform::Result<void> write(StoreData& store);

    bool newer = false;  // it holds types or fields that this program doesn't know

  private:
    // How a stored record becomes one of today.
    struct Plan {
        TypeId type = 0;
        std::uint32_t storedSize = 0;
        bool same = false;                            // nothing changed since
        std::vector<std::pair<Field, Field>> copies;  // from, to
        std::uint64_t digest = 0;                     // of how the file describes the type

        void convert(const std::uint8_t* stored, std::byte* record) const;
    };

    platform::Result<void> readTypes();
    platform::Result<void> readPage(const platform::Statement& row, StoreData& store);
    platform::Result<void> writeTypes();

    platform::Database database_;
    std::map<std::int64_t, Plan> plans_;  // by stored type number
    std::map<TypeId, std::int64_t> storedTypes_;
};

}  // namespace recordstore
