// Writes a cube file through the data-server API. One cube is open at a time.
//
// A new cube is made beside its target and takes the target's place when it is whole and closed, and so is the updated
// copy of a cube that has several files. Until then the old one stays as it is. A single file is updated in place and
// goes back to its last commit when something fails.
#pragma once

#include <string>

#include "builder/engine/build/cellsink.h"
#include "builder/engine/build/cubereplacement.h"
#include "builder/engine/build/metadatawriter.h"

namespace engine {

class CubeWriter : public CellSink {
  public:
    explicit CubeWriter(CubePlan& plan) : plan_(plan) {}
    ~CubeWriter() override;  // drops what isn't finished
    CubeWriter(const CubeWriter&) = delete;
    CubeWriter& operator=(const CubeWriter&) = delete;

    enum class Way { New, Update };
    Outcome open(Way way);
    Outcome writeMetadata(const MetadataParts& parts = {});
    // Only a new cube does: in one that has rows each finds its partition itself.
    bool takesPartitions() const override { return isNew(); }
    Outcome write(std::byte* record, std::uint16_t height, QmdsId head) override;
    Outcome write(std::span<Records> cells, std::size_t recordSize, std::uint16_t height) override;
    Outcome settle() override;
    void traceSize(std::size_t records);  // that are written next
    // The file beside the cube that names the members of a time-based partitioned one: codes of categories, and paths.
    Outcome writeDefinition(const std::vector<std::pair<std::string, std::string>>& members);
    // Stamps the cube, commits, closes and puts the file in its place.
    Outcome finish(CubeStatus status);

    bool isNew() const { return file_.isNew(); }

    // The stamp of a build that follows another one.
    static std::uint32_t stampAfter(std::uint32_t stamp);
    // The model knows the file of this stamp for the cube's own, with all changes up to now.
    static void noteWritten(Ref<Cube> cube, std::uint32_t stamp);

  private:
    Outcome create(const TargetCube::Place& place);
    Outcome alter(const TargetCube::Place& place);
    Outcome checkOwner();
    Outcome writePassword();
    bool prepareRows();
    void findIds();
    void fillRow(const RecordView& record, QmdsId* categories, QmdsValue* values) const;
    Outcome failure() const;  // of the data server

    CubePlan& plan_;
    TargetCube file_;
    std::string path_;
    CubeReplacement replacement_;
    std::vector<QmdsId> row_;
    std::vector<QmdsValue> values_;
    std::vector<std::size_t> dimensionOf_;  // of the plan, by place in the row; past the end likewise
    struct ValueColumn {
        int slot = -1;       // in records; none for a measure that has no value there, or that the plan doesn't have
        unsigned scale = 0;  // the cube divides by so many powers of ten
    };
    std::vector<ValueColumn> columns_;      // by place in the row
    std::vector<std::vector<QmdsId>> ids_;  // by dimension of the plan and number of the category
};

// The data server's last failure as a message: of an open cube, or with 0 of the last call without one.
Outcome dataServerFailure(QmdsConnection cube, const std::string& path);

// Opens a built cube to be read, with the password that its file has; 0 when the data server refuses.
QmdsConnection OpenQmds(Ref<CubeDefinition> cube, const std::string& path);
QmdsConnection OpenQmds(const std::string& path, const ClearText& password);

// Packed files can't be read: one is unpacked while this lives.
class UnpackedCube {
  public:
    explicit UnpackedCube(std::string path);
    ~UnpackedCube();
    UnpackedCube(const UnpackedCube&) = delete;
    UnpackedCube& operator=(const UnpackedCube&) = delete;

  private:
    std::string path_;
    bool wasPacked_;
};
bool isPackedCube(const std::string& path);

// Whether a packed or foreign file can be written, unpacking it first.
Outcome checkCubeHeader(const std::string& path);

}  // namespace engine
