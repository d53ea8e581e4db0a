/*
 * Translates between ids of the open cube and the numbers that a report's References give to
 * objects and dimensions. Reading looks for the id first and otherwise builds a missing object
 * from the names in the file; note() collects these names for the user. Writing turns such an
 * object back into a number from its names, without asking the cube.
 */
#include "client/queries/objects.h"

#include <algorithm>

#include "client/cube/cube.h"
#include "client/support/xml.h"

namespace queries {

// The id stays 0, so the object converts to false although it is not empty.
CubeObject CubeObject::missing(std::string dimension, std::string code) {
    CubeObject object;
    object.isMissing = true;
    object.dimension = std::move(dimension);
    object.code = std::move(code);
    return object;
}

FileObjects::Number FileObjects::number(const CubeObject& object) {
    // A missing object without a dimension has no name to write and ends up as 0 below.
    if (object.isMissing && !object.dimension.empty())
        return references_.missing(references_.dimension(object.dimension), object.code);
    return object ? references_.number(object.id) : 0;
}

int FileObjects::dimension(const CubeObject& root) {
    // Any category will do, not just a root: the archive's writer passes categories to get the
    // place of their dimension.
    return references_.dimension(root.isMissing ? root.dimension : cube.category(root.id).dimension().code());
}

CubeObject FileObjects::object(Number number) {
    // The number 0 means no object, which is not the same as a missing one.
    if (number == 0) return {};
    if (const QmdsId id = references_.id(number)) return id;
    const References::Name name = references_.find(number);
    // A negative dimension means that the file doesn't explain the number; the object is then
    // missing without a name, and note() passes over it.
    return note(CubeObject::missing(name.dimension < 0 ? "" : references_.name(name.dimension), name.code));
}

CubeObject FileObjects::optional(pugi::xml_node element, const char* attribute) {
    return object(support::readNumber<Number>(element, attribute, 0));
}

CubeObject FileObjects::needed(pugi::xml_node element, const char* attribute) {
    CubeObject found = optional(element, attribute);
    // optional() gives an empty object for the number 0. Here that counts as missing, too, so that
    // the definition is incomplete.
    found.isMissing = !found;
    if (found.isMissing && found.dimension.empty()) {  // a damaged file: the query itself is all that has a name
        const std::string query = element.attribute("Alias").value();
        missing.push_back(query.empty() ? element.name() : query);
    }
    return found;
}

CubeObject FileObjects::root(int dimension) {
    return root(dimension < 0 ? "" : references_.name(dimension));
}

CubeObject FileObjects::root(const std::string& dimension) {
    // An empty name isn't looked up; it leads straight to a missing root.
    const cube::Dimension found = dimension.empty() ? cube::Dimension() : cube.dimension(dimension);
    return found ? CubeObject(found.root()) : note(CubeObject::missing(dimension, ""));
}

CubeObject FileObjects::level(int dimension, const std::string& name, cube::Text kind) {
    const std::string in = dimension < 0 ? "" : references_.name(dimension);
    // The first level that fits both dimension and name is taken. If none does, the name is kept
    // as the code of the missing object.
    for (const cube::Level& level : cube.levels())
        if (level.dimension().code() == in && level.text(kind) == name) return level;
    return note(CubeObject::missing(in, name));
}

CubeObject FileObjects::note(CubeObject object) {
    if (object.dimension.empty()) return object;
    // For example, "Products/Drinks" for a category and "Products" for a whole dimension.
    const std::string name = object.code.empty() ? object.dimension : object.dimension + "/" + object.code;
    // However often a file refers to the same object, its name is listed once.
    if (std::ranges::find(missing, name) == missing.end()) missing.push_back(name);
    return object;
}

std::string nameOf(const CubeObject& object, const cube::Cube& cube) {
    if (object.isMissing) return object.code.empty() ? object.dimension : object.code;
    const cube::Category category = cube.category(object.id);
    const std::string name = category.text(cube::Text::LongName);
    return name.empty() ? category.code() : name;
}

}  // namespace queries
