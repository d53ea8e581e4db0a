// The numbers by which a report's files name cube objects, as its saved queries ask for them. The report's pool of
// names implements this.
//
// In memory an object is its id in the open cube. A file holds a number for it, and one table that tells the name
// behind each number; so a report finds its objects again in a cube that was built anew. What the cube lacks keeps its
// number and is written back as it was read.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "dataserver/api/records.h"

namespace queries {

class References {
  public:
    using Number = std::uint32_t;  // 0: none
    struct Name {
        int dimension = -1;  // its place, as below; -1: there is no such number
        std::string code;
    };
    virtual ~References() = default;

    // Of a category, measure or level of the open cube. Whatever is asked for is in the table that is written next.
    virtual Number number(QmdsId object) = 0;
    virtual Number missing(int dimension, std::string_view code) = 0;  // of something that the cube lacks

    virtual QmdsId id(Number number) const = 0;  // 0: the open cube lacks it
    virtual Name find(Number number) const = 0;

    // Dimensions are named by their place in a list of their own.
    virtual int dimension(std::string_view name) = 0;  // -1 for an empty name
    virtual std::string name(int dimension) const = 0;
};

}  // namespace queries
