/*
 * Finds out where a cell can be drilled to, and what to hand to the chosen target. The server
 * answers in delimited text, which is fetched in two calls, one for the length and one for the
 * content, and then cut into DrillTarget or DrillLink values. The same part of Cube turns contexts
 * into text and back, and writes a part of the cube to another file.
 */
#include "client/cube/drillthrough.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "client/cube/contexts.h"
#include "client/cube/extraction.h"
#include "client/cube/state.h"

namespace cube {

namespace {

constexpr char FieldEnd = 0x1C, RecordEnd = 0x1E;

// Empty parts in the middle are kept, so fields hold their positions, but a separator at the end
// adds none: "a,,b," gives "a", "" and "b". Empty text gives no parts.
std::vector<std::string> split(std::string_view text, char separator) {
    std::vector<std::string> parts;
    while (!text.empty()) {
        const auto end = std::min(text.find(separator), text.size());
        parts.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return parts;
}

// Text that is empty, not a number or too large gives 0, because from_chars then leaves the number
// as it was.
unsigned numberIn(const std::string& text) {
    unsigned number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// type, scope, file, description, and options as key=value.
DrillTarget targetIn(const std::string& record) {
    constexpr unsigned oneMeasure = 2;
    auto fields = split(record, FieldEnd);
    DrillTarget target;
    // A short record is filled up with empty fields, so the four fixed ones can be read and the
    // options can start at index 4.
    fields.resize(std::max<std::size_t>(fields.size(), 4));
    target.type = DrillTarget::Type(numberIn(fields[0]));
    target.ofOneMeasure = numberIn(fields[1]) == oneMeasure;
    target.file = fields[2];
    target.description = fields[3];
    for (const std::string& option : std::span(fields).subspan(4)) {
        // Cut at the first "=" only: "a=b=c" becomes "a" and "b=c". An option without one becomes
        // a key with an empty value.
        const auto equals = std::min(option.find('='), option.size());
        target.options.emplace_back(option.substr(0, equals), option.substr(std::min(equals + 1, option.size())));
    }
    return target;
}

// For texts whose length a first call tells, and a second one fills in.
constexpr std::size_t withEnd(std::size_t length) {
    return length + 1;
}

}  // namespace

std::vector<DrillTarget> Cube::drillTargets(QmdsId measure, std::span<const QmdsId> cell) const {
    const auto list = ended(cell);
    std::uint16_t length = 0, count = 0;
    state_->connection.call(qmdsGetDrillList, measure, list.data(), std::uint16_t{0}, nullptr, &length, &count);
    std::string records(withEnd(length), '\0');
    // The length is told in 16 bits. A length of 65535 makes a buffer of 65536, which would turn
    // into 0 without the limit.
    const auto size = static_cast<std::uint16_t>(std::min<std::size_t>(records.size(), UINT16_MAX));
    state_->connection.call(qmdsGetDrillList, measure, list.data(), size, records.data(), &length, &count);
    std::vector<DrillTarget> targets;
    // c_str() ends the text at its first zero, so the unused rest of the buffer doesn't become
    // part of the last record.
    for (const std::string& record : split(records.c_str(), RecordEnd)) targets.push_back(targetIn(record));
    return targets;
}

DrillLink Cube::drillLink(QmdsId measure, std::span<const QmdsId> cell, const DrillTarget& target) const {
    const auto list = ended(cell);
    std::uint32_t linkLength = 0;
    std::uint16_t noteLength = 0;
    std::string link, note;
    // Captures the strings by reference: the first call passes size 0 for both and learns the
    // lengths, the second passes the grown buffers.
    const auto ask = [&] {
        state_->connection.call(qmdsGetDrillLinkEx, measure, list.data(), static_cast<std::uint16_t>(target.type),
                                target.file.c_str(), static_cast<std::uint32_t>(link.size()), link.data(), &linkLength,
                                static_cast<std::uint16_t>(std::min<std::size_t>(note.size(), UINT16_MAX)), note.data(),
                                &noteLength, nullptr, nullptr);
    };
    ask();
    link.resize(withEnd(linkLength));
    note.resize(withEnd(noteLength));
    ask();
    const std::string_view text = link.c_str();
    // The first line is the file and, after a tab, the extra; all that follows is the filter.
    // "a.rpt\tx\nctx" has its tab at 5 and line end at 7, giving "a.rpt", "x" and "ctx". A tab
    // beyond the line end belongs to the filter, and without a tab the extra is empty.
    const auto lineEnd = std::min(text.find('\n'), text.size());
    const auto tab = std::min(text.find('\t'), lineEnd);
    DrillLink answer;
    answer.file = text.substr(0, tab);
    answer.extra = text.substr(std::min(tab + 1, lineEnd), lineEnd - std::min(tab + 1, lineEnd));
    answer.filter = text.substr(std::min(lineEnd + 1, text.size()));
    answer.note = note.c_str();
    return answer;
}

std::string Cube::encodeContext(std::span<const QmdsId> categories) const {
    // The namespace must be named, since the bare name would find this method itself.
    return cube::encodeContext(*state_->opened.connection, categories);
}
std::vector<QmdsId> Cube::decodeContext(const std::string& context) const {
    return cube::decodeContext(*state_->opened.connection, context);
}
void Cube::extract(std::span<const QmdsId> categories, const std::string& path) const {
    std::error_code error;
    // Compares the files themselves, so another spelling of the same path is caught too. A path
    // that doesn't exist yet sets the error, gives false and goes on to the extraction.
    if (std::filesystem::equivalent(path, source().path(), error))
        throw CubeError(
            Cause::ServerFailed, 0,
            "A part of " + path + " can't take its place: all the rest would be lost. Choose another name.");
    cube::extract(*state_->opened.connection, categories, path, source().format());
}

}  // namespace cube
