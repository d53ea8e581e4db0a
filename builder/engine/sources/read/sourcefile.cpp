/*
 * Reads a text file through one buffer that slides along it, and hands out views of whole lines.
 * readRows() asks lines() for text, which asks text(), which calls fill() until enough bytes lie
 * between begin_ and end_; take() then moves begin_ past what was used. Only fill() moves the
 * text, so views last until more must be read. ended_ means that nothing more will come: the
 * system's end, a Ctrl-Z or a failed read sets it.
 */
#include "builder/engine/sources/read/sourcefile.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>

#include "platform/result.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

constexpr std::size_t FirstPiece = 1 << 15;  // for those who only look at the first rows; then they double
constexpr char EndMark = 26;
constexpr std::string_view ByteOrderMark = "\xEF\xBB\xBF";

// Leaves errno as it was, for those who ask the user.
Outcome cannotOpen(const std::string& path, int reason) {
    const Outcome outcome(MessageId::CannotOpenFile, path, std::strerror(reason));
    errno = reason;
    return outcome;
}

}  // namespace

// Without a mark, zeros must alternate in the first four bytes: "A", 0, "B", 0 passes, while
// shorter texts and plain ASCII don't.
bool isUtf16(std::string_view text) {
    if (text.starts_with("\xFF\xFE") || text.starts_with("\xFE\xFF")) return true;
    if (text.size() < 4) return false;
    const bool isFirstZero = text[0] == 0;
    return (text[1] == 0) != isFirstZero && (text[2] == 0) == isFirstZero && (text[3] == 0) != isFirstZero;
}

Outcome readError(std::string reason) {
    return Outcome(MessageId::DataSourceReadError, std::move(reason));
}

Outcome rowTooLong(std::uint64_t row, std::size_t longest) {
    return readError("Row " + std::to_string(row) + " is longer than " + std::to_string(longest) + " bytes");
}

Outcome SourceFile::open(const std::string& path) {
    close();
    file_ = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (file_ < 0) return cannotOpen(path, errno);
    posix_fadvise(file_, 0, 0, POSIX_FADV_SEQUENTIAL);
    ended_ = false;
    piece_ = FirstPiece;
    begin_ = end_ = 1;  // one byte may be read before the text
    std::string_view first;
    // Four bytes: enough for the mark and for the zeros that isUtf16() compares.
    if (text(ByteOrderMark.size() + 1, first) != MessageId::None) {  // a directory, say
        // close() may change errno, so the reason is saved first.
        const int reason = errno;
        close();
        return cannotOpen(path, reason);
    }
    if (isUtf16(first)) {
        close();
        return Outcome(MessageId::CannotOpenFile, path, "Its characters are UTF-16. Save it as UTF-8.");
    }
    if (first.starts_with(ByteOrderMark)) take(ByteOrderMark.size());
    return MessageId::None;
}

double SourceFile::done() const {
    struct stat file {};
    if (file_ < 0 || ::fstat(file_, &file) != 0 || file.st_size <= 0) return 0;
    // The position counts what went into the buffer, so it runs ahead of what was taken.
    return static_cast<double>(::lseek(file_, 0, SEEK_CUR)) / static_cast<double>(file.st_size);
}

bool SourceFile::close() {
    if (file_ < 0) return true;
    const int file = file_;
    file_ = -1;
    buffer_.reset();
    size_ = 0;
    return ::close(file) == 0;
}

// Copying out of the system's cache takes as long as looking through the text.
ssize_t SourceFile::read(char* to, std::size_t size) {
    constexpr std::size_t PartSize = 1 << 17;
    // Parts are read at their own offsets, 1 MiB as 8 of 128 KiB, which leaves the file's position
    // alone. If one comes up short, the plain read below starts again from the same place;
    // otherwise lseek() moves the position past them all. A file that can't seek gives -1 and is
    // read plainly too.
    const off_t start = onAllCores_ && size >= 2 * PartSize ? ::lseek(file_, 0, SEEK_CUR) : -1;
    std::atomic<bool> isWhole = start >= 0;
    if (isWhole) {
        platform::WorkPool::shared().run((size + PartSize - 1) / PartSize, [&](std::size_t part, unsigned) {
            const std::size_t at = part * PartSize, wanted = std::min(PartSize, size - at);
            const ssize_t count = ::pread(file_, to + at, wanted, start + static_cast<off_t>(at));
            if (count != static_cast<ssize_t>(wanted)) isWhole = false;
        });
        if (isWhole && ::lseek(file_, static_cast<off_t>(size), SEEK_CUR) >= 0) return static_cast<ssize_t>(size);
    }
    ssize_t count;  // at the file's end, or when something goes wrong
    do count = ::read(file_, to, size);
    while (count < 0 && errno == EINTR);
    return count;
}

Outcome SourceFile::fill() {
    // The rest goes to the front; one that needs more than half of the room gets more room.
    const std::size_t rest = end_ - begin_;
    if (rest > size_ / 2 || size_ < largestPiece_) {
        const std::size_t size = std::max(largestPiece_, rest * 2);
        auto larger = std::make_unique_for_overwrite<char[]>(size + 2 * Padding);
        larger[0] = '\n';
        if (rest) std::memcpy(larger.get() + 1, buffer_.get() + begin_, rest);
        buffer_ = std::move(larger);
        size_ = size;
    } else {
        std::memmove(buffer_.get() + 1, buffer_.get() + begin_, rest);
    }
    begin_ = 1;
    end_ = 1 + rest;

    // The rest now fills at most half of the buffer, so at least one byte is asked for and a count
    // of 0 can only mean the file's end.
    const ssize_t count = read(buffer_.get() + end_, std::min(size_ - end_, piece_));
    piece_ = std::min(piece_ * 2, largestPiece_);
    if (count < 0) {
        ended_ = true;
        return readError(std::strerror(errno));
    }
    const char* const mark = static_cast<const char*>(std::memchr(buffer_.get() + end_, EndMark, count));
    ended_ = count == 0 || mark;
    end_ = mark ? mark - buffer_.get() : end_ + count;
    std::memset(buffer_.get() + end_, 0, Padding);
    return MessageId::None;
}

Outcome SourceFile::text(std::size_t bytes, std::string_view& text) {
    while (end_ - begin_ < bytes && !ended_) TRY(fill());
    text = {buffer_.get() + begin_, end_ - begin_};
    return MessageId::None;
}

Outcome SourceFile::lines(std::uint64_t row, std::string_view& lines, std::size_t known) {
    std::string_view text;
    for (;;) {
        // One byte beyond `known` forces a read when that much was already searched in vain; the
        // search then looks only at the new bytes.
        TRY(this->text(known + 1, text));
        const void* const last =
            text.size() > known ? memrchr(text.data() + known, '\n', text.size() - known) : nullptr;
        if (last) {
            lines = text.substr(0, static_cast<const char*>(last) - text.data() + 1);
            return MessageId::None;
        }
        known = text.size();
        if (ended_) break;
        if (known > LongestLine) return rowTooLong(row, LongestLine);
    }
    // The last line has no end: it gets one. A single CR before it is text.
    if (!text.empty()) {
        // "abc\r" becomes "abc\r\r\n", so that taking CR LF as the line's end still leaves one CR.
        // The added bytes fit, since the buffer has two Paddings beyond size_.
        if (text.back() == '\r') buffer_[end_++] = '\r';
        buffer_[end_++] = '\n';
        std::memset(buffer_.get() + end_, 0, Padding);
    }
    lines = {buffer_.get() + begin_, end_ - begin_};
    return MessageId::None;
}

Outcome SourceFile::readRows(RowBlock& block, std::uint64_t& rowsBefore, const AddRows& addRows) {
    block.clear();
    for (std::size_t known = 0; isOpen() && block.rows() == 0;) {
        std::string_view lines;
        std::size_t taken = 0;
        Outcome error = this->lines(rowsBefore + 1, lines, known);
        // At the end this runs once more with empty lines, before the file closes.
        if (error == MessageId::None) error = addRows(lines, taken);
        if (error != MessageId::None || lines.empty()) {
            block.clear();
            close();
            return error;
        }
        take(taken);
        // When nothing was taken, the next round must bring more than these lines. After lines
        // that were taken without making a row, the search starts over at 0.
        known = taken == 0 ? lines.size() : 0;
    }
    rowsBefore += block.rows();
    return MessageId::None;
}

}  // namespace engine
