// The test driver's operations that write cubes.
#include <cstring>

#include "dataserver/api/tests/driver/state.h"

using namespace qmds;
using namespace testdriver;

extern "C" {

// Creates, changes and removes cubes that live in memory. A connection works on a cube of its own;
// Commit copies it to the file of its path and Rollback fetches that file's cube back, so changes
// made through a connection stay there until a Commit. Nearly all changes go through change(),
// which refuses connections that do not write and reports NotThere when the step inside answers
// false. The operations that take a path instead of a connection act directly on the shared files,
// pointers and marks for packed files, and need no Commit.
QmdsConnection DRIVER_EXPORT(Create)(void* driver, void*, QmdsClient, const char* source, const char*,
                                     std::uint32_t flags, const char*, const char*) {
    const auto path = pathOf(source);
    // Has to come before files[path] below, which would create the entry and hide that there was
    // none.
    if (files.contains(path)) {
        fail(driver, 5);
        return 0;
    }
    // Makes the file before connecting, as connect gives 0 for a path without one. The file thus
    // exists from here on, even if nothing is committed.
    files[path].flags = flags;
    return connect(driver, source, true);
}
// The new flags go to the connection's cube, so the file keeps its old ones until Commit.
QmdsConnection DRIVER_EXPORT(Alter)(void* driver, void*, QmdsClient, const char* source, const char*,
                                    std::uint32_t flags, const char*, const char*, const char*, const char*,
                                    const char*) {
    const auto number = connect(driver, source, true);
    // Without the test, a failed connect would add a connection numbered 0 to the map.
    if (number != 0) static_cast<Driver*>(driver)->connections[number].cube.flags = flags;
    return number;
}
// Removes the file alone. Connections that are open on it keep their cubes, and a Commit on one of
// them writes the file again.
QmdsStatus DRIVER_EXPORT(Drop)(void* driver, QmdsClient, const char* source, const char*, const char*, const char*,
                               const char*, const char*) {
    return files.erase(pathOf(source)) > 0 ? QmdsStatus{StatusOk} : fail(driver, FileMissing);
}
// The connection stays open with its cube, so later changes need another Commit.
QmdsStatus DRIVER_EXPORT(Commit)(void* driver, QmdsConnection number) {
    return with(driver, number, [&](Connection& c) {
        files[c.path] = c.cube;
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(CommitRDBMSOnly)(void* driver, QmdsConnection number) {
    return DRIVER_EXPORT(Commit)(driver, number);
}
// Back to the last Commit, or to what Create left if there was none. The connection's context and
// pending queries are not touched.
QmdsStatus DRIVER_EXPORT(Rollback)(void* driver, QmdsConnection number) {
    return with(driver, number, [&](Connection& c) {
        c.cube = files[c.path];
        return StatusOk;
    });
}

// The password: 255 bytes, kept as hexadecimal text.
QmdsStatus DRIVER_EXPORT(SetPassword)(void* driver, QmdsConnection number, QmdsClient, const char* password) {
    return change(driver, number, [&](Cube& cube) {
        // Texts are kept by object and kind; GetPassword reads the same pair.
        const std::pair<QmdsId, unsigned> key{1, 11};
        // Null removes the password, and fails with NotThere if none is kept.
        if (password == nullptr) return cube.texts.erase(key) > 0;
        auto& digits = cube.texts[key];
        digits.clear();
        // Reads 255 bytes whatever they are, so a zero byte does not end the password. Each gives
        // two digits, the high half first: 0xA7 becomes "A7", and the text has 510 digits. The
        // mask also makes a negative char come out right.
        for (int i = 0; i < 255; ++i)
            for (const int shift : {4, 0}) digits += "0123456789ABCDEF"[(password[i] >> shift) & 0xF];
        return true;
    });
}
// The buffer must hold 256 bytes: up to 255 of the password, and the last one, which stays 0.
// Without a password it is all zeros.
QmdsStatus DRIVER_EXPORT(GetPassword)(void* driver, QmdsConnection number, char* buffer) {
    return with(driver, number, [&](Connection& c) {
        const auto& digits = c.cube.texts[{1, 11}];
        std::memset(buffer, 0, 256);
        // Two digits make one byte, so "A7" gives 167; the last pair, at 508, goes to buffer[254].
        for (std::size_t i = 0; i + 1 < digits.size(); i += 2)
            buffer[i / 2] = static_cast<char>(std::stoi(digits.substr(i, 2), nullptr, 16));
        return StatusOk;
    });
}
QmdsStatus DRIVER_EXPORT(SetStatus)(void* driver, QmdsConnection number, const QmdsCubeStatus* status) {
    return change(driver, number, [&](Cube& cube) {
        cube.status = *status;
        return true;
    });
}

// New dimensions go to the end of the list. An id that is already there leaves the list as it was
// and fails the call.
QmdsStatus DRIVER_EXPORT(InsertDimension)(void* driver, QmdsConnection number, const QmdsDimension* record) {
    return change(driver, number, [&](Cube& cube) { return insertRecord(cube.dimensions, *record); });
}
// Replaces the whole record and keeps its place in the list.
QmdsStatus DRIVER_EXPORT(UpdateDimension)(void* driver, QmdsConnection number, const QmdsDimension* record) {
    return change(driver, number, [&](Cube& cube) { return updateRecord(cube.dimensions, *record); });
}
QmdsStatus DRIVER_EXPORT(DeleteDimension)(void* driver, QmdsConnection number, QmdsId id) {
    return change(driver, number, [&](Cube& cube) { return deleteRecord(cube.dimensions, id); });
}
// Moves a dimension to the place before `next`.
QmdsStatus DRIVER_EXPORT(UpdateDimensionList)(void* driver, QmdsConnection number, QmdsId id, QmdsId next) {
    return change(driver, number, [&](Cube& cube) {
        auto* found = Cube::find(cube.dimensions, id);
        if (found == nullptr) return false;
        // A copy, as the pointer into the vector does not survive the deletion.
        const auto record = *found;
        deleteRecord(cube.dimensions, id);
        // Looked up after the deletion, which shifts what stood behind. Moving 10 before 30 in 10,
        // 20, 30 leaves 20, 30, finds place 1 and gives 20, 10, 30. An unknown `next`, or the
        // dimension itself, means the end.
        const auto* before = Cube::find(cube.dimensions, next);
        const auto place = before == nullptr ? std::ssize(cube.dimensions) : before - cube.dimensions.data();
        cube.dimensions.insert(cube.dimensions.begin() + place, record);
        return true;
    });
}
// emplace does not overwrite, so an id already in use keeps its record and the call fails.
QmdsStatus DRIVER_EXPORT(InsertCategory)(void* driver, QmdsConnection number, const QmdsCategory* record) {
    return change(driver, number, [&](Cube& cube) { return cube.categories.emplace(record->id, *record).second; });
}
QmdsStatus DRIVER_EXPORT(InsertA3)(void* driver, QmdsConnection number, const QmdsCategory* record) {
    return DRIVER_EXPORT(InsertCategory)(driver, number, record);
}
// Searches instead of indexing, since indexing would create a category for an unknown id.
QmdsStatus DRIVER_EXPORT(UpdateCategory)(void* driver, QmdsConnection number, const QmdsCategory* record) {
    return change(driver, number, [&](Cube& cube) {
        const auto found = cube.categories.find(record->id);
        if (found == cube.categories.end()) return false;
        found->second = *record;
        return true;
    });
}
// Takes out the category's record; texts and data rows that name the id are kept apart from it and
// stay.
QmdsStatus DRIVER_EXPORT(DeleteCategory)(void* driver, QmdsConnection number, QmdsId id) {
    return change(driver, number, [&](Cube& cube) { return cube.categories.erase(id) > 0; });
}
// Asks for the total of the cell made of this one category. Being a question, it goes through
// with() and also works on connections that do not write.
QmdsStatus DRIVER_EXPORT(CategoryHasData)(void* driver, QmdsConnection number, QmdsId id, std::uint8_t* answer) {
    return with(driver, number, [&](Connection& c) {
        *answer = c.cube.total({id}).state != State::Missing;
        return StatusOk;
    });
}
// A measure is a category of the measure dimension, too.
QmdsStatus DRIVER_EXPORT(InsertMeasure)(void* driver, QmdsConnection number, const QmdsMeasure* record) {
    return change(driver, number, [&](Cube& cube) {
        // The category gets the measure's id, the cube's measure dimension and FlagMeasure, so
        // that operations on categories find the measure as well.
        cube.categories[record->id] = {record->id, 0, cube.measureDimension(), FlagMeasure, 0, 0, 0, 0, 0};
        // The number of measures also tells InsertData how many values a row has, so measures
        // belong in the cube before its data.
        return insertRecord(cube.measures, *record);
    });
}
// Changes the measure's record; the category of the same id has its own, which UpdateCategory
// changes.
QmdsStatus DRIVER_EXPORT(UpdateMeasure)(void* driver, QmdsConnection number, const QmdsMeasure* record) {
    return change(driver, number, [&](Cube& cube) { return updateRecord(cube.measures, *record); });
}
// The category that InsertMeasure made is a separate record, and DeleteCategory is what removes
// it.
QmdsStatus DRIVER_EXPORT(DeleteMeasure)(void* driver, QmdsConnection number, QmdsId id) {
    return change(driver, number, [&](Cube& cube) { return deleteRecord(cube.measures, id); });
}
// Null stores an empty text and does not remove the entry. The id is not looked up, so the text
// may come before its measure.
QmdsStatus DRIVER_EXPORT(SetMeasureCalculation)(void* driver, QmdsConnection number, QmdsId id, const char* text) {
    return change(driver, number, [&](Cube& cube) {
        cube.texts[{id, 6}] = text == nullptr ? "" : text;
        return true;
    });
}
// Measures and categories share their ids, and so the place of the text.
QmdsStatus DRIVER_EXPORT(SetCategoryCalculation)(void* driver, QmdsConnection number, QmdsId id, const char* text) {
    return DRIVER_EXPORT(SetMeasureCalculation)(driver, number, id, text);
}

// Passes 0 as the category to come before, that is, asks for no particular place.
QmdsStatus DRIVER_EXPORT(InsertDrill)(void* driver, QmdsConnection number, QmdsId parent, QmdsId child,
                                      std::uint8_t linkKind) {
    return DRIVER_EXPORT(InsertDrillAtPosition)(driver, number, parent, child, 0, linkKind);
}
// Both ends must exist, otherwise the answer is NotThere. The link byte is read by linkOfInsertion
// here and by linkOfRead in the operations that query; the two are not to be exchanged.
QmdsStatus DRIVER_EXPORT(InsertDrillAtPosition)(void* driver, QmdsConnection number, QmdsId parent, QmdsId child,
                                                QmdsId next, std::uint8_t linkKind) {
    return change(driver, number, [&](Cube& cube) {
        if (!cube.categories.contains(parent) || !cube.categories.contains(child)) return false;
        cube.link(parent, child, next, linkOfInsertion(linkKind));
        return true;
    });
}
QmdsStatus DRIVER_EXPORT(DeleteDrill)(void* driver, QmdsConnection number, QmdsId parent, QmdsId child,
                                      std::uint8_t linkKind) {
    return change(driver, number, [&](Cube& cube) { return cube.unlink(parent, child, linkOfInsertion(linkKind)); });
}
// Moves a child by taking the link out and putting it in again before `next`.
QmdsStatus DRIVER_EXPORT(UpdateChildList)(void* driver, QmdsConnection number, QmdsId parent, QmdsId child, QmdsId next,
                                          std::uint8_t linkKind) {
    return change(driver, number, [&](Cube& cube) {
        const auto link = linkOfInsertion(linkKind);
        // Stops here if there was no such link; going on would turn a move into an insertion.
        if (!cube.unlink(parent, child, link)) return false;
        cube.link(parent, child, next, link);
        return true;
    });
}
QmdsStatus DRIVER_EXPORT(UpdateParentList)(void* driver, QmdsConnection number, QmdsId, QmdsId, QmdsId, std::uint8_t) {
    return change(driver, number, [](Cube&) { return true; });  // parents have no order here
}

QmdsStatus DRIVER_EXPORT(GetClass)(void* driver, QmdsConnection number, QmdsId id, std::uint32_t* rights) {
    return with(driver, number, [&](Connection& c) {
        // Indexing the map would add the class, so its presence is tested first.
        if (!c.cube.classes.contains(id)) return fail(driver, NotThere);
        *rights = c.cube.classes[id];
        // Both returns of the lambda must have one type, and fail() gives a QmdsStatus.
        return QmdsStatus{StatusOk};
    });
}
// A class that exists keeps its rights, and the call fails.
QmdsStatus DRIVER_EXPORT(InsertClass)(void* driver, QmdsConnection number, QmdsId id, const std::uint32_t* rights) {
    return change(driver, number, [&](Cube& cube) { return cube.classes.emplace(id, *rights).second; });
}
QmdsStatus DRIVER_EXPORT(UpdateClass)(void* driver, QmdsConnection number, QmdsId id, const std::uint32_t* rights) {
    return change(driver, number, [&](Cube& cube) { return !cube.classes.insert_or_assign(id, *rights).second; });
}
QmdsStatus DRIVER_EXPORT(DeleteClass)(void* driver, QmdsConnection number, QmdsId id) {
    return change(driver, number, [&](Cube& cube) { return cube.classes.erase(id) > 0; });
}
// Levels follow the rules of the dimensions: an id occurs once, an update replaces the whole
// record, and changing an unknown level fails.
QmdsStatus DRIVER_EXPORT(InsertLevel)(void* driver, QmdsConnection number, const QmdsLevel* record) {
    return change(driver, number, [&](Cube& cube) { return insertRecord(cube.levels, *record); });
}
QmdsStatus DRIVER_EXPORT(UpdateLevel)(void* driver, QmdsConnection number, const QmdsLevel* record) {
    return change(driver, number, [&](Cube& cube) { return updateRecord(cube.levels, *record); });
}
QmdsStatus DRIVER_EXPORT(DeleteLevel)(void* driver, QmdsConnection number, QmdsId id) {
    return change(driver, number, [&](Cube& cube) { return deleteRecord(cube.levels, id); });
}
// Rights and filters are not kept. This operation and the two after it still fail on a connection
// that is unknown or does not write.
QmdsStatus DRIVER_EXPORT(GrantAccess)(void* driver, QmdsConnection number, QmdsId, QmdsId, std::uint16_t) {
    return change(driver, number, [](Cube&) { return true; });
}
QmdsStatus DRIVER_EXPORT(RevokeAccess)(void* driver, QmdsConnection number, QmdsId, QmdsId, std::uint16_t) {
    return change(driver, number, [](Cube&) { return true; });
}
QmdsStatus DRIVER_EXPORT(SetUserClassFilters)(void* driver, QmdsConnection number, QmdsId, const QmdsId*) {
    return change(driver, number, [](Cube&) { return true; });
}

QmdsStatus DRIVER_EXPORT(InsertData)(void* driver, QmdsConnection number, const QmdsId* categories,
                                     const QmdsValue* values) {
    return change(driver, number, [&](Cube& cube) {
        // Every dimension but one takes a category id in a row; the measures take values instead.
        // With 3 dimensions and 2 measures the caller passes 2 ids and 2 values. The cube needs a
        // dimension by now, as the size is unsigned and 0 - 1 would wrap around.
        const auto slices = cube.dimensions.size() - 1;
        // Rows are appended as they come; a second one for the same categories does not replace
        // the first.
        cube.rows.push_back({{categories, categories + slices}, {values, values + cube.measures.size()}});
        return true;
    });
}
// The partition is ignored and the row goes with the others, in keeping with GetPartitionInfo,
// which knows partition 0 alone.
QmdsStatus DRIVER_EXPORT(InsertPartitionData)(void* driver, QmdsConnection number, std::uint16_t, QmdsId,
                                              const QmdsId* categories, const QmdsValue* values) {
    return DRIVER_EXPORT(InsertData)(driver, number, categories, values);
}
QmdsStatus DRIVER_EXPORT(SetLeaf)(void* driver, QmdsConnection number, QmdsId, QmdsId, std::uint32_t, QmdsId) {
    return change(driver, number, [](Cube&) { return true; });
}
QmdsStatus DRIVER_EXPORT(GetPartitionInfo)(void* driver, QmdsConnection number, std::uint16_t partition,
                                           std::uint16_t* level, QmdsId* headCategory, std::uint32_t* rows) {
    return with(driver, number, [&](Connection& c) {
        // Returned as a status of its own, without setting the driver's error.
        if (partition > 0) return StatusNotFound;
        *level = 0;
        *headCategory = 0;
        *rows = static_cast<std::uint32_t>(c.cube.rows.size());
        return StatusOk;
    });
}
// Eight capabilities share a byte: number 10 is bit 2 of byte 1, so the mask is 4. The other bits
// stay, and the caller's array must reach to byte number / 8.
void DRIVER_EXPORT(SetCapability)(std::uint16_t number, std::uint8_t on, std::uint8_t* bits) {
    const auto bit = static_cast<std::uint8_t>(1 << (number % 8));
    bits[number / 8] = static_cast<std::uint8_t>(on ? bits[number / 8] | bit : bits[number / 8] & ~bit);
}
// Clears the flag first and then sets it if asked. Just the lowest bit of `on` counts, so 2
// switches off here, while SetCapability takes it as on.
void DRIVER_EXPORT(SetTextFlag)(std::uint16_t kind, std::uint8_t on, std::uint32_t* flags) {
    *flags = (*flags & ~textFlag(kind)) | ((on & 1) != 0 ? textFlag(kind) : 0);
}

QmdsStatus DRIVER_EXPORT(InsertText)(void* driver, QmdsConnection number, std::uint16_t, QmdsId object,
                                     std::uint16_t kind, const char* text) {
    return change(driver, number, [&](Cube& cube) {
        // The text "refuse" is turned down before it is stored, which gives a test a way to make
        // an insertion fail. A text that already exists for the object and kind is kept and fails
        // the call, too.
        return std::strcmp(text, "refuse") != 0 && cube.texts.emplace(std::pair{object, kind}, text).second;
    });
}
// Needs an existing text; "refuse" has no special meaning here.
QmdsStatus DRIVER_EXPORT(UpdateText)(void* driver, QmdsConnection number, std::uint16_t, QmdsId object,
                                     std::uint16_t kind, const char* text) {
    return change(driver, number, [&](Cube& cube) {
        const auto found = cube.texts.find({object, kind});
        if (found == cube.texts.end()) return false;
        found->second = text;
        return true;
    });
}
QmdsStatus DRIVER_EXPORT(DeleteText)(void* driver, QmdsConnection number, std::uint16_t, QmdsId object,
                                     std::uint16_t kind) {
    return change(driver, number, [&](Cube& cube) { return cube.texts.erase({object, kind}) > 0; });
}

QmdsStatus DRIVER_EXPORT(InsertCurrency)(void* driver, QmdsConnection number, const QmdsCurrency* record) {
    return change(driver, number, [&](Cube& cube) { return insertRecord(cube.currencies, *record); });
}
QmdsStatus DRIVER_EXPORT(UpdateCurrency)(void* driver, QmdsConnection number, const QmdsCurrency* record) {
    return change(driver, number, [&](Cube& cube) { return updateRecord(cube.currencies, *record); });
}
// Goes by the code, whereas inserting and updating go by the id, so several currencies with one
// code go together.
QmdsStatus DRIVER_EXPORT(DeleteCurrency)(void* driver, QmdsConnection number, const char* code) {
    return change(driver, number, [&](Cube& cube) {
        return std::erase_if(cube.currencies, [&](const auto& each) { return std::strcmp(each.code, code) == 0; }) > 0;
    });
}
// Rates are told apart by currency and category together; whatever matches both is removed.
QmdsStatus DRIVER_EXPORT(DeleteExchangeRate)(void* driver, QmdsConnection number, QmdsId currency, QmdsId category) {
    return change(driver, number, [&](Cube& cube) {
        return std::erase_if(cube.rates, [&](const auto& each) {
                   return each.currency == currency && each.category == category;
               }) > 0;
    });
}
// Appends without looking for a rate of the same currency and category; UpdateExchangeRate is what
// replaces one.
QmdsStatus DRIVER_EXPORT(InsertExchangeRate)(void* driver, QmdsConnection number, const QmdsExchangeRate* record) {
    return change(driver, number, [&](Cube& cube) {
        cube.rates.push_back(*record);
        return true;
    });
}
// Deletes and inserts, so the rate moves to the end and the operation counts as two calls. Without
// an old rate the deletion fails, and nothing is inserted.
QmdsStatus DRIVER_EXPORT(UpdateExchangeRate)(void* driver, QmdsConnection number, const QmdsExchangeRate* record) {
    const auto status = DRIVER_EXPORT(DeleteExchangeRate)(driver, number, record->currency, record->category);
    return status == StatusOk ? DRIVER_EXPORT(InsertExchangeRate)(driver, number, record) : status;
}

// ---- Files, by path

QmdsStatus DRIVER_EXPORT(GetHeader)(void* driver, const char* path, char* source, char* description) {
    // Comes first, so a packed file does not give away its header.
    if (packed.contains(path)) return fail(driver, Packed);
    // A pointer takes precedence over a cube file of the same path. The caller's buffers must have
    // room for the texts and their closing zeros.
    if (const auto pointer = pointers.find(path); pointer != pointers.end()) {
        std::strcpy(source, pointer->second.source.c_str());
        std::strcpy(description, pointer->second.description.c_str());
        return StatusOk;
    }
    const auto file = files.find(path);
    if (file == files.end()) return fail(driver, FileMissing);
    // Read from the file's cube, so texts changed on a connection show up after Commit. A text
    // that is not there comes out empty.
    std::strcpy(source, file->second.texts[{1, 8}].c_str());
    std::strcpy(description, file->second.texts[{1, 2}].c_str());
    return StatusOk;
}
// Replaces a pointer that already exists; the new one starts without drill targets.
QmdsStatus DRIVER_EXPORT(CreateHeader)(void*, const char* path, const char* source, const char* description) {
    pointers[path] = {source, description, {}};
    return StatusOk;
}
QmdsStatus DRIVER_EXPORT(UpdateHeader)(void* driver, const char* path, const char* source, const char* description) {
    return pointers.contains(path) ? DRIVER_EXPORT(CreateHeader)(driver, path, source, description)
                                   : fail(driver, FileMissing);
}
// The length counts the closing zero, so "ab" gives 3. It is set even without a buffer, which lets
// a caller ask for the size first and then pass that many bytes.
QmdsStatus DRIVER_EXPORT(GetDrillTargets)(void* driver, const char* path, char** buffer, std::uint16_t* length) {
    const auto pointer = pointers.find(path);
    if (pointer == pointers.end()) return fail(driver, FileMissing);
    const auto& targets = pointer->second.drillTargets;
    *length = static_cast<std::uint16_t>(targets.size() + 1);
    if (buffer != nullptr && *buffer != nullptr) std::strcpy(*buffer, targets.c_str());
    return StatusOk;
}
QmdsStatus DRIVER_EXPORT(UpdateDrillTargets)(void*, const char* path, const char* text, std::uint16_t length) {
    const auto pointer = pointers.find(path);
    if (pointer == pointers.end()) return StatusNotSupported;  // a cube's own file
    // Takes exactly `length` bytes and looks for no closing zero. GetDrillTargets adds 1 for that
    // itself, so 2 bytes come back as length 3.
    pointer->second.drillTargets.assign(text, length);
    return StatusOk;
}
// The cube stays where it is and the path is merely marked. As long as it is, connect gives 0 and
// GetHeader fails with Packed. Packing twice succeeds.
QmdsStatus DRIVER_EXPORT(PackMDC)(void* driver, const char* path) {
    if (!files.contains(path)) return fail(driver, FileMissing);
    packed.insert(path);
    return StatusOk;
}
// Removes the mark; a path that is not packed gives FileMissing, even if its cube exists.
QmdsStatus DRIVER_EXPORT(UnpackMDC)(void* driver, const char* path) {
    return packed.erase(path) > 0 ? QmdsStatus{StatusOk} : fail(driver, FileMissing);
}
// Answers with a connection that does not write, or 0 if there is no such file or it is packed.
QmdsConnection DRIVER_EXPORT(CheckMDCStatus)(void* driver, QmdsClient, void*, const char* source, const char*,
                                             const char*) {
    return connect(driver, source, false);
}
void DRIVER_EXPORT(SetExternalSecurity)(void*, void*) {}
QmdsStatus DRIVER_EXPORT(LockCube)(void* driver, QmdsClient, const char* path, const char*, const char*, const char*,
                                   const char*, QmdsConnection, std::uint8_t lock, std::uint8_t* previous) {
    // Shared by all drivers of the process and kept until it ends. No other operation sees the
    // set, so a lock stops nothing but a second lock.
    static std::set<std::string> locked;
    // Must be read before the set changes, as it tells the state before this call.
    if (previous != nullptr) *previous = locked.contains(path);
    // Locking what is locked gives 7, releasing what is not gives 73.
    if (lock != 0) return locked.insert(path).second ? QmdsStatus{StatusOk} : fail(driver, 7);
    return locked.erase(path) > 0 ? QmdsStatus{StatusOk} : fail(driver, 73);
}
// Looks the name up as a path among the files; an absent one is StatusNotFound, and no driver
// error is set.
QmdsStatus DRIVER_EXPORT(CheckCubeMetaData)(void*, const char* cube) {
    return files.contains(cube) ? StatusOk : StatusNotFound;
}
QmdsStatus DRIVER_EXPORT(FetchCubeMetaData)(void* driver, const char* cube, QmdsReport report) {
    // The report is optional. It comes before the check, so it is made for an unknown cube as
    // well.
    if (report != nullptr) report("Processing\n");
    return DRIVER_EXPORT(CheckCubeMetaData)(driver, cube);
}
// Nothing is analysed; the status just tells whether the connection exists. UpdateHexarray does
// the same.
QmdsStatus DRIVER_EXPORT(AnalyseCube)(void* driver, QmdsConnection number, std::uint32_t, std::uint32_t) {
    return with(driver, number, [](Connection&) { return StatusOk; });
}
QmdsStatus DRIVER_EXPORT(UpdateHexarray)(void* driver, QmdsConnection number, std::uint32_t, std::uint32_t) {
    return with(driver, number, [](Connection&) { return StatusOk; });
}

}  // extern "C"
