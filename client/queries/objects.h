// Cube objects as saved queries hold them, and their way into a report's files and back.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include <pugixml.hpp>

#include "client/cube/entities.h"
#include "client/queries/references.h"

namespace queries {

// Under which a report keeps a saved query: one of 256 places.
using Key = std::uint8_t;

// An object of the open cube by its id. What the cube lacks, though a definition can't do without it, keeps its names:
// so the definition can be shown, mended, and written back as it was read.
struct CubeObject {
    CubeObject(QmdsId id = 0) : id(id) {}
    CubeObject(const cube::Object& object) : id(object.id()) {}
    static CubeObject missing(std::string dimension, std::string code);

    QmdsId id;
    bool isMissing = false;
    std::string dimension, code;  // only of what is missing; a whole dimension has no code

    explicit operator bool() const { return id != 0; }
    friend bool operator==(const CubeObject&, const CubeObject&) = default;
};

// Turns objects into the numbers of one file and back, and notes what the cube lacks.
class FileObjects {
  public:
    using Number = References::Number;

    FileObjects(const cube::Cube& cube, References& references) : cube(cube), references_(references) {}

    const cube::Cube& cube;
    std::vector<std::string> missing;  // "dimension/code", in the order of reading

    Number number(const CubeObject& object);
    int dimension(const CubeObject& root);  // the place of the dimension that has this root

    CubeObject object(Number number);
    // An attribute of an element of XML. One without a number that the file explains counts as missing from the cube.
    CubeObject needed(pugi::xml_node element, const char* attribute);
    CubeObject optional(pugi::xml_node element, const char* attribute);
    CubeObject root(int dimension);
    CubeObject root(const std::string& dimension);
    // A level by its code, or by the name that it shows.
    CubeObject level(int dimension, const std::string& name, cube::Text kind);

  private:
    CubeObject note(CubeObject object);

    References& references_;
};

// The name by which texts call an object: its long name, or the code of what is missing.
std::string nameOf(const CubeObject& object, const cube::Cube& cube);

}  // namespace queries
