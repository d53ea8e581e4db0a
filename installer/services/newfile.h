// A new version of a file, written beside it until it takes the old one's place. Who reads the file sees one of both,
// whenever this process ends, and a running program goes on with the old one.
//
//     NewFile file = TRY(NewFile::create(path, 0644));
//     TRY(file.write(text));
//     TRY(file.replace());
//
// Its name follows from the file's, so the next writer finds and removes what a killed one has left.
#pragma once

#include <string>
#include <string_view>

#include <sys/stat.h>

#include "platform/result.h"

namespace installer {

using platform::Result;

class NewFile {
  public:
    // The mode loses what the process's mask takes away.
    static Result<NewFile> create(const std::string& path, mode_t mode);
    // In an open folder, which must stay open.
    static Result<NewFile> create(int folder, const std::string& name, mode_t mode);
    NewFile(NewFile&& other) noexcept;
    NewFile& operator=(NewFile&& other) noexcept;
    ~NewFile();

    int descriptor() const { return descriptor_; }
    Result<void> write(std::string_view bytes);
    // Belongs to the same user as the old version, and has its mode.
    void takeOwner(const struct stat& old);
    // Takes the place of a file or link, never of a folder or device.
    Result<void> replace();

    // Makes a link in place of a file or another link.
    static Result<void> link(int folder, const std::string& name, const std::string& target);
    // Removes what a killed writer of this file has left.
    static void removeLeftover(int folder, const std::string& name);

  private:
    NewFile(int folder, std::string name) : folder_(folder), name_(std::move(name)) {}
    int folder_ = -1;
    bool ownsFolder_ = false;
    std::string name_, temporary_;
    int descriptor_ = -1;
};

}  // namespace installer
