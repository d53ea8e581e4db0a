// A text file that is read from front to back in large pieces. Memory holds one piece, whatever the file's size.
//
// A byte order mark at the start is passed over, and Ctrl-Z ends the file. What is not taken yet stays, and moves when
// more is read: views of the text are good until the next call of text().
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "builder/engine/sources/read/reader.h"

namespace engine {

class SourceFile {
  public:
    SourceFile() = default;
    ~SourceFile() { close(); }
    SourceFile(const SourceFile&) = delete;
    SourceFile& operator=(const SourceFile&) = delete;

    Outcome open(const std::string& path);
    bool isOpen() const { return file_ >= 0; }
    // Reads so much at once, on all cores.
    void readAtOnce(std::size_t bytes) {
        largestPiece_ = bytes;
        onAllCores_ = true;
    }
    double done() const;  // how much of it was read, from 0 to 1
    bool close();         // false when the system reports a failure

    // The text that comes next: at least `bytes` of it unless the file ends before. Behind it lie Padding more bytes
    // that may be read, and one before it.
    Outcome text(std::size_t bytes, std::string_view& text);
    // Whole lines: text that ends in a line end, which the last line gets if it has none. Empty at the file's end. A
    // line that is longer than LongestLine is refused; `row` is its number for the message. More than `known` bytes, if
    // the file has them.
    Outcome lines(std::uint64_t row, std::string_view& lines, std::size_t known = 0);
    // Whether the file has no more behind these lines.
    bool hasEnded() const { return ended_; }
    void take(std::size_t bytes) { begin_ += bytes; }

    // Fills a block with the rows of whole lines. `addRows` adds some and tells how many bytes it took; when it took
    // none, it gets more of them. At the end, or with a failure, the file closes and the block is empty.
    using AddRows = std::function<Outcome(std::string_view lines, std::size_t& taken)>;
    Outcome readRows(RowBlock& block, std::uint64_t& rowsBefore, const AddRows& addRows);

    static constexpr std::size_t Padding = 64;
    static constexpr std::size_t LongestLine = 16 << 20;

  private:
    Outcome fill();
    ssize_t read(char* to, std::size_t size);

    int file_ = -1;
    bool ended_ = false, onAllCores_ = false;
    std::unique_ptr<char[]> buffer_;
    std::size_t size_ = 0, begin_ = 0, end_ = 0;
    std::size_t piece_ = 0;               // how much to read next
    std::size_t largestPiece_ = 1 << 20;  // stays in a core's cache
};

// Whether a text begins as one in UTF-16: by its mark, or by the zeros beside its first letters.
bool isUtf16(std::string_view text);

// The message for text that can't be read: 35272 with a reason.
Outcome readError(std::string reason);
// The same for a row that is too long.
Outcome rowTooLong(std::uint64_t row, std::size_t longest);

}  // namespace engine
