/*
 * Reads and writes the texts of a cube's objects, with all texts of an object in one record. Each
 * access goes through record, which takes it from the cache or fetches it from a virtual cube or
 * the file and caches it. Changes are made on a copy in a TextRecord, and write puts the result
 * back into the cache, marked as new or changed. Only removeAll asks the file directly for a
 * change.
 */
#include "dataserver/local/records/texts.h"

#include <cstdio>

#include "dataserver/local/context.h"
#include "dataserver/local/records/textrecord.h"
#include "dataserver/local/virtual/virtualcube.h"
#include "dataserver/util/hex.h"

namespace local {

using cubestore::StorageOps;
using Origin = RecordCache::Origin;

namespace {

constexpr std::uint32_t FirstRead = 1792;  // most objects' texts fit

// Stands for a missing record as well as for a missing kind in a record, so callers need not tell
// the two apart.
tl::unexpected<DriverFailure> absent(std::uint32_t object) {
    return fail(Error::NameNotFound, Location::Text, object);
}

std::string_view view(const RecordCache::Pin& record) {
    return {reinterpret_cast<const char*>(record.data().data()), record.data().size()};
}

std::span<const std::uint8_t> bytes(std::string_view text) {
    return {reinterpret_cast<const std::uint8_t*>(text.data()), text.size()};
}

}  // namespace

Result<RecordCache::Pin> Texts::record(std::uint32_t object) {
    if (auto cached = cube_.context.cache.find(CacheKind::Text, cube_, &object)) return cached;
    // A dynamic cube has no file to ask, so what isn't cached doesn't exist.
    if (cube_.isDynamic()) return absent(object);
    if (cube_.virtualCube) {
        auto united = TRY(cube_.virtualCube->texts(object));
        // United texts count as stored, as they are derived and not a change to write.
        return cube_.context.cache.put(CacheKind::Text, cube_, &object, bytes(united), Origin::Stored);
    }
    std::vector<std::uint8_t> buffer(FirstRead);
    cubestore::StorageRecord request{&object, sizeof object, 0, buffer.data(), FirstRead};
    // A record larger than the buffer reports its size, and the next pass reads it with that much
    // room. One of 125000 bytes takes a second read, one of up to 1792 just the first.
    for (;;) {
        if (auto read = cube_.file.call(&StorageOps::GetText, Location::Text, &request, 1); !read)
            return read.error().notFound() ? absent(object) : failed(read);
        if (request.dataSize <= request.capacity) break;
        buffer.resize(request.dataSize);
        // Resizing may move the buffer, so the pointer must be set again.
        request.data = buffer.data();
        request.capacity = request.dataSize;
    }
    const std::string_view stored(reinterpret_cast<const char*>(buffer.data()), request.dataSize);
    // Entries after an unreadable one can't be located, so the cached copy ends before it. The
    // file keeps its longer record until the object is next written or removed.
    const std::size_t sound = TextRecord::soundLength(stored);
    if (sound < stored.size())
        std::fprintf(stderr, "Dimvault object %u contains invalid text, truncated from length %zu to %zu\n", object,
                     stored.size(), sound);
    return cube_.context.cache.put(CacheKind::Text, cube_, &object, bytes(stored.substr(0, sound)), Origin::Stored);
}

// Replaces the whole record in the cache; the origin tells it what kind of write is due.
Result<> Texts::write(std::uint32_t object, const std::string& texts, Origin origin) {
    TRY(cube_.context.cache.put(CacheKind::Text, cube_, &object, bytes(texts), origin));
    return {};
}

Result<std::string> Texts::get(std::uint32_t object, TextKind kind) {
    auto texts = TRY(record(object));
    const auto text = TextRecord::find(view(texts), kind);
    if (!text) return absent(object);
    // Copies, because the view points into a record that is pinned only until the return.
    return std::string(*text);
}

Result<std::string> Texts::all(std::uint32_t object) {
    auto texts = TRY(record(object));
    return std::string(view(texts));
}

Result<std::size_t> Texts::length(std::uint32_t object, TextKind kind) {
    auto texts = TRY(record(object));
    const auto text = TextRecord::find(view(texts), kind);
    if (!text) return absent(object);
    return text->size();
}

// Text that isn't valid hex is reported as a bad instruction of the object, not as a missing text.
Result<std::vector<std::uint8_t>> Texts::byteCode(std::uint32_t object) {
    auto text = TRY(get(object, TextKind::ByteCode));
    auto code = qmds::fromHex(text);
    if (!code) return fail(Error::InvalidInstruction, Location::Object, object);
    return std::move(*code);
}

Result<> Texts::insert(std::uint32_t object, TextKind kind, std::string_view text) {
    if (text.size() > MaxLength) return fail(Error::InvalidArgument, Location::Text, object);
    // An object without a record is no error here: it starts from an empty one.
    auto present = TRY(ifPresent(record(object)));
    TextRecord texts(present ? view(*present) : std::string_view());
    if (texts.has(kind)) return fail(Error::AlreadyPresent, Location::Text, object);
    texts.add(kind, text);
    // The origin depends on whether the object had a record, not on whether it had this kind of
    // text.
    return write(object, texts.bytes(), present ? Origin::Changed : Origin::New);
}

Result<> Texts::update(std::uint32_t object, TextKind kind, std::string_view text) {
    if (text.size() > MaxLength) return fail(Error::InvalidArgument, Location::Text, object);
    auto present = TRY(record(object));
    // Copies the bytes, so the cached record stays as it is until write replaces it.
    TextRecord texts(view(present));
    if (!texts.has(kind)) return absent(object);
    texts.change(kind, text);
    return write(object, texts.bytes(), Origin::Changed);
}

Result<> Texts::set(std::uint32_t object, TextKind kind, std::string_view text) {
    auto updated = update(object, kind, text);
    // Either the object has no record or the record lacks this kind; insert handles both. Other
    // failures, such as a text that is too long, are returned as they are.
    return !updated && updated.error().notFound() ? insert(object, kind, text) : updated;
}

Result<> Texts::remove(std::uint32_t object, TextKind kind) {
    auto present = TRY(record(object));
    TextRecord texts(view(present));
    if (!texts.has(kind)) return absent(object);
    texts.remove(kind);
    if (!texts.empty()) return write(object, texts.bytes(), Origin::Changed);
    // The last text is gone, and an object without texts keeps no empty record.
    return removeAll(object);
}

Result<> Texts::removeAll(std::uint32_t object) {
    // The file is asked to delete only if the cache's answer calls for it and the cube isn't
    // dynamic.
    if (!cube_.context.cache.remove(CacheKind::Text, cube_, &object) || cube_.isDynamic()) return {};
    // A record that the file doesn't have counts as removed.
    return ifPresent(cube_.file.call(&StorageOps::DeleteText, Location::Text, object));
}

}  // namespace local
