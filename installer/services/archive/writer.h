// Writes an archive, or adds to one. The file is the old one until close() has succeeded, whatever happens before.
//
//     Writer writer = ...Writer::create(path, {.packed = true}, tell);
//     writer->add("bin/quellmark", folder, {});
//     writer->close();
//
// A new archive is written beside the old one. What is added to an archive is written behind its end, which becomes the
// beginning of the addition as the last thing:
//
//     entries | end             | addition without its first bytes, end
//             | its first bytes |
//
// For that, the end of a packed archive is packed on its own.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>

#include <sys/stat.h>

#include "installer/services/archive/gzip.h"
#include "installer/services/archive/header.h"
#include "installer/services/archive/message.h"

namespace installer::archive {

struct Adding {
    bool recursive = true;
    bool keepsAbsoluteNames = false;
};

// Takes the archive's bytes, and makes them count at the end.
class Output {
  public:
    virtual ~Output() = default;
    virtual Result<void> write(std::string_view bytes) = 0;
    virtual Result<void> finish() = 0;
    virtual int descriptor() const = 0;
};

class Writer {
  public:
    // Null when it can't be written, which was told. `appends`: adds to the archive, if there is one.
    static std::unique_ptr<Writer> open(const std::string& path, bool packed, bool appends, const Tell& tell);
    Writer(const Writer&) = delete;

    // False: it, or something in it, wasn't added. The archive can still be completed, unless a file's data ended early
    // or can't be written.
    bool add(const std::string& name, const std::string& folder, const Adding& how);
    bool close();

  private:
    Writer(std::string path, std::unique_ptr<Output> output, bool packed, const Tell& tell);
    Result<void> write(std::string_view bytes);
    bool addEntry(const std::string& path, const std::string& name, bool recursive);
    bool addFile(int file, const struct stat& status, const std::string& path, const std::string& name);
    bool addFolder(int folder, const struct stat& status, const std::string& path, const std::string& name,
                   bool recursive);
    bool writeHeader(const Entry& entry, const std::string& path);
    bool refuse(Code code, const std::string& path, int reason = 0);
    bool isArchive(const struct stat& status) const;

    std::string path_;
    std::unique_ptr<Output> output_;
    std::unique_ptr<Packer> packer_;  // only of a packed archive
    const Tell& tell_;
    bool isBroken_ = false;
};

}  // namespace installer::archive
