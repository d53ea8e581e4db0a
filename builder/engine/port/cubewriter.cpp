/*
 * Makes a cube file in a temporary folder through the qmds calls and moves it over the target at
 * the end. create() opens the cube and writes its metadata, write() inserts rows, and finish()
 * commits, closes and moves; the calls have to come in that order. A cube_ other than 0 means an
 * open cube, which the destructor rolls back and closes before it deletes the folder.
 */
#include "builder/engine/port/cubewriter.h"

#include <algorithm>
#include <filesystem>

#include "builder/engine/dimension/category.h"
#include "builder/engine/port/metadatawriter.h"
#include "builder/engine/session/engine.h"
#include "builder/engine/session/message.h"
#include "builder/engine/session/paths.h"

namespace engine {
namespace {

namespace fs = std::filesystem;

QmdsValue valueOf(Ref<Measure> measure, double value) {
    if (std::isnan(value)) return QmdsValue::absent(qmds::State::Missing);
    // The cube divides by it.
    for (unsigned i = 0; i < MeasureScale(measure); ++i) value *= 10;
    // Clamping comes first, since converting a double outside the range is undefined. 1.25 with a
    // scale of 2 becomes 125 and is stored whole; 3e9 is clamped to 2147483647, differs from that
    // and stays a double.
    const auto whole = static_cast<std::int32_t>(std::clamp(value, -0x1p31, 0x1p31 - 1));
    return whole == value ? QmdsValue::int32(whole) : QmdsValue::float64(value);
}

}  // namespace

CubeWriter::~CubeWriter() {
    if (cube_ != 0) {
        qmdsRollback(cube_);
        qmdsClose(cube_);
    }
    std::error_code ignored;
    if (!folder_.empty()) fs::remove_all(folder_, ignored);
}

MessageId CubeWriter::failure() const {
    constexpr std::uint16_t Longest = 257;
    char text[Longest] = "";
    if (qmdsExplain(cube_, text, Longest) == qmds::StatusNothingToExplain) return fail(MessageId::DataServerFailed);
    language::Message_SetSubstitutionParameters(std::string(text), path_);
    return fail(MessageId::OneInAnother);
}

MessageId CubeWriter::create(const std::string& path) {
    path_ = path;
    if (dataServerClient() == 0) return fail(MessageId::DataServerNotStarted);
    std::error_code error;
    fs::create_directories(fs::path(path).parent_path(), error);
    // Beside the target, a rename needn't cross file systems, and the process id keeps builds of
    // other processes apart.
    folder_ = path + ".new" + std::to_string(::getpid());
    fs::create_directory(folder_, error);
    if (error) {
        language::Message_SetSubstitutionParameters(folder_);
        return fail(MessageId::CannotCreate);
    }
    newPath_ = folder_ + "/" + fileNameOf(path);
    const Ref<CubeDefinition> cube = plan_.cube();
    const std::string name = as<Cube>(cube) ? cubeEffectiveName(as<Cube>(cube)) : CubyGetName(cube);
    cube_ =
        qmdsCreate(dataServerClient(), newPath_.c_str(), ("local;" + newPath_).c_str(), name.c_str(), folder_.c_str(),
                   qmds::CreateSubcube | qmds::CreateDrillThrough, nullptr, nullptr, nullptr, nullptr);
    if (cube_ == 0 || !MetadataWriter(cube_, plan_).write()) return failure();

    row_.assign(plan_.dimensions().size() + 1, 0);
    // Measures without a slot keep this missing value in each row.
    values_.assign(plan_.measures().size(), QmdsValue::absent(qmds::State::Missing));
    ids_.resize(plan_.dimensions().size());
    return MessageId::None;
}

MessageId CubeWriter::write(std::byte* bytes, std::uint16_t pass, QmdsId head) {
    const RecordView record(bytes, plan_.layout());
    for (std::size_t i = 0; i < ids_.size(); ++i) {
        const CategoryNumbers& categories = *plan_.dimensions()[i].categories;
        const CategoryNumber number = record.word(i);
        // Ids are fetched when a number first lies beyond the table, which then grows to all
        // categories numbered so far. Entry 0 isn't looked up.
        if (ids_[i].size() <= number) {
            const std::size_t known = ids_[i].size();
            ids_[i].resize(categories.size());
            for (std::size_t n = std::max<std::size_t>(known, 1); n < ids_[i].size(); ++n)
                ids_[i][n] = categories[static_cast<CategoryNumber>(n)]->id;
        }
        row_[i] = ids_[i][number];
    }
    for (std::size_t i = 0; i < values_.size(); ++i)
        if (const CubePlan::MeasurePlan& measure = plan_.measures()[i]; measure.slot >= 0)
            values_[i] = valueOf(measure.measure, record.value(static_cast<std::size_t>(measure.slot)));
    return qmdsInsertPartitionData(cube_, pass, head, row_.data(), values_.data()) == 0 ? MessageId::None : failure();
}

MessageId CubeWriter::finish() {
    if (qmdsCommit(cube_) != 0) return failure();
    // Taken out first so that the destructor doesn't close the cube a second time, even if closing
    // fails.
    const QmdsConnection cube = std::exchange(cube_, 0);
    if (qmdsClose(cube) != 0) return failure();
    return moveIntoPlace();
}

// The files beside the cube's own come first: a reader finds them when it opens the cube.
MessageId CubeWriter::moveIntoPlace() const {
    std::error_code error;
    // After a failed rename the rest are skipped, as a later success would clear `error`.
    for (const fs::directory_entry& file : fs::directory_iterator(folder_, error))
        if (file.path() != newPath_ && !error)
            fs::rename(file.path(), fs::path(path_).parent_path() / file.path().filename(), error);
    // The rename replaces the old cube in one step.
    if (!error) fs::rename(newPath_, path_, error);
    if (!error) return MessageId::None;
    language::Message_SetSubstitutionParameters(path_);
    return fail(MessageId::CannotCreate);
}

}  // namespace engine
