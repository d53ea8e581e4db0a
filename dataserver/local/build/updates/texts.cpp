// The texts of all objects.
#include <cstring>

#include "dataserver/local/build/updates/objects.h"
#include "dataserver/local/operation.h"

#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

using namespace local;

namespace {

struct Place {
    qmds::ObjectKind objectKind;
    std::uint32_t object;
    TextKind kind;

    // The bit in the object's flags that tells whether it has a text of this kind. Insert sets it
    // and delete clears it; update leaves it as it is.
    std::uint32_t flag() const { return qmds::textFlag(static_cast<unsigned>(kind)); }
};

// Categories and measures are found by their codes.
bool isIndexed(const Place& place) {
    return place.kind == TextKind::Code &&
           (place.objectKind == qmds::ObjectKind::Category || place.objectKind == qmds::ObjectKind::Measure);
}

// Both numbers are checked before they are cast, so the enums hold only known values from here on.
// Delete passes "" as the text, which gets through the tests for null and length.
Result<Place> placeOf(CubeConnection& cube, std::uint16_t objectKind, std::uint32_t object, std::uint16_t kind,
                      const char* text) {
    if (kind >= qmds::TextKindCount || objectKind > static_cast<std::uint16_t>(qmds::ObjectKind::Currency) || !text ||
        std::strlen(text) > Texts::MaxLength)
        return fail(Error::InvalidArgument, Location::Text, object);
    const Place place{static_cast<qmds::ObjectKind>(objectKind), object, static_cast<TextKind>(kind)};
    TRY(changeFlags(cube, place.objectKind, object, 0, 0));  // is it there?
    return place;
}

// Codes are kept per dimension, so the category record is read first for its dimension. This goes
// for measures too, which are looked up here as categories by the same id.
Result<> addToIndex(CubeConnection& cube, std::uint32_t object, const char* code) {
    const auto category = TRY(cube.categories.get(object));
    return cube.categories.insertCode(category.dimension, code, object);
}

// The entry is found by the code stored now. Call this before that text is changed or removed, or
// the old code is no longer there to look up.
Result<> removeFromIndex(CubeConnection& cube, std::uint32_t object) {
    const auto category = TRY(cube.categories.get(object));
    auto code = TRY(cube.texts.get(object, TextKind::Code));
    return ifPresent(cube.categories.removeCode(category.dimension, code, object));
}

}  // namespace

extern "C" {

QmdsStatus qmdsmvInsertText(void* driver, QmdsConnection connection, std::uint16_t objectKind, QmdsId object,
                            std::uint16_t textKind, const char* text) {
    return update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        auto place = TRY(placeOf(cube, objectKind, object, textKind, text));
        TRY(cube.texts.insert(object, place.kind, text));
        TRY(changeFlags(cube, place.objectKind, object, place.flag(), 0));
        return isIndexed(place) ? addToIndex(cube, object, text) : Result<>();
    });
}

QmdsStatus qmdsmvUpdateText(void* driver, QmdsConnection connection, std::uint16_t objectKind, QmdsId object,
                            std::uint16_t textKind, const char* text) {
    return update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        auto place = TRY(placeOf(cube, objectKind, object, textKind, text));
        // Texts that aren't indexed need nothing but the new text. The flag stays set, since the
        // text was there before.
        if (!isIndexed(place)) return cube.texts.update(object, place.kind, text);
        // Takes out the entry of the old code while the text can still be read; the new code is
        // entered once it is stored.
        TRY(removeFromIndex(cube, object));
        TRY(cube.texts.update(object, place.kind, text));
        return addToIndex(cube, object, text);
    });
}

QmdsStatus qmdsmvDeleteText(void* driver, QmdsConnection connection, std::uint16_t objectKind, QmdsId object,
                            std::uint16_t textKind) {
    return update(driver, connection, Location::Text, [&](CubeConnection& cube) -> Result<> {
        auto place = TRY(placeOf(cube, objectKind, object, textKind, ""));
        // The index entry goes first, because its key is the text that the next step removes.
        if (isIndexed(place)) TRY(removeFromIndex(cube, object));
        TRY(cube.texts.remove(object, place.kind));
        return changeFlags(cube, place.objectKind, object, 0, place.flag());
    });
}

}  // extern "C"
