// The header text of a cube file: what it says of itself to those who have not opened it.
//
// It is the text record of the cube object. Cubes that lie in a database have a small file with nothing but this text:
// their data-source text, a description, and the targets that users may drill through to.
#pragma once

#include <memory>
#include <string>

#include "dataserver/local/records/textrecord.h"
#include "dataserver/local/session/storage.h"

namespace local {

class HeaderFile {
  public:
    static constexpr std::size_t MaxSource = 4096, MaxDescription = 128;

    static Result<std::unique_ptr<HeaderFile>> open(DriverContext& context, const std::string& path, CubeMode mode);
    // Nothing is there until it is written.
    static Result<std::unique_ptr<HeaderFile>> create(DriverContext& context, const std::string& path);
    ~HeaderFile();

    // Empty when there is none.
    std::string item(TextKind kind) const;
    void set(TextKind kind, std::string_view text);
    void keepOnly(std::initializer_list<TextKind> kinds);
    std::size_t size() const { return texts_.bytes().size(); }
    // Whether the file is a cube itself, not a pointer to one.
    bool isCube() const { return isCube_; }

    Result<> write();

  private:
    explicit HeaderFile(StorageFile file) : file_(std::move(file)) {}
    Result<> read();

    StorageFile file_;
    MainRecord main_;
    bool isCube_ = false;
    bool isStored_ = false;  // the text record is there
    TextRecord texts_{{}};
};

// All failures of header operations: the storage's own where it has one.
DriverFailure headerFailure(const DriverFailure& failure);

}  // namespace local
