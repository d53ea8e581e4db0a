// Puts numbers and texts of files together.
#pragma once

#include <cstring>
#include <filesystem>
#include <fstream>
#include <string>

namespace tables {

class ByteWriter {
  public:
    template <class T>
    ByteWriter& put(T value) {
        bytes_.append(reinterpret_cast<const char*>(&value), sizeof value);
        return *this;
    }
    ByteWriter& text(std::string_view text) {
        bytes_ += text;
        return *this;
    }
    ByteWriter& text(std::string_view text, std::size_t width, char fill = '\0') {
        bytes_ += text.substr(0, width);
        return pad(bytes_.size() + width - std::min(text.size(), width), fill);
    }
    ByteWriter& pad(std::size_t size, char fill = '\0') {
        bytes_.resize(std::max(size, bytes_.size()), fill);
        return *this;
    }
    template <class T>
    void set(std::size_t place, T value) {
        pad(place + sizeof value);
        std::memcpy(bytes_.data() + place, &value, sizeof value);
    }
    const std::string& bytes() const { return bytes_; }
    std::size_t size() const { return bytes_.size(); }

  private:
    std::string bytes_;
};

// A file that is emptied and written again goes to the disk at once, which takes long; a new one doesn't.
inline void writeFile(const std::string& path, const std::string& bytes) {
    std::filesystem::remove(path);
    std::ofstream(path, std::ios::binary) << bytes;
}

}  // namespace tables
