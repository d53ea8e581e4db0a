/*
 * Splits delimited text into rows of fields. open must come first, as it makes the decoder and the
 * parser; then describe or next takes the row of names, whichever is called first, and namesAhead_
 * keeps the other from doing it again. nextRows gets whole lines from the file and gives them to
 * scan, either at once or through scanInParts, which runs scan on several threads and joins the
 * results in order. scan itself splits plain lines and leaves the others to addCarefully. It
 * reports how far it got, and the text behind that is offered again later.
 */
#include "builder/engine/sources/read/delimitedreader.h"

#include <algorithm>
#include <bit>
#include <utility>
#if defined(__SSE2__)
#include <emmintrin.h>
#endif

#include "platform/result.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

// marksOf reads this many bytes even where the text ends sooner, so the file's buffer needs as
// much padding behind its text. It must also stay 64, the number of bits in Marks.
constexpr std::size_t Chunk = SourceFile::Padding;
constexpr std::size_t PartSize = 1 << 17;

// One bit for each of 64 bytes.
struct Marks {
    std::uint64_t fieldEnds = 0;  // separators and line ends
    std::uint64_t high = 0;       // no ASCII
};

#if defined(__SSE2__)
// Each step yields 16 bits, which are moved to their place among the 64: byte 20 is bit 4 of the
// second step. The loads are unaligned because a chunk can begin behind any line. For high, the
// mask of the bytes themselves is enough, as it takes the top bit of each.
Marks marksOf(const char* at, char separator) {
    const __m128i separators = _mm_set1_epi8(separator), lineEnds = _mm_set1_epi8('\n');
    Marks marks;
    for (unsigned i = 0; i < Chunk; i += sizeof(__m128i)) {
        const __m128i bytes = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at + i));
        const __m128i found = _mm_or_si128(_mm_cmpeq_epi8(bytes, separators), _mm_cmpeq_epi8(bytes, lineEnds));
        marks.fieldEnds |= std::uint64_t{static_cast<std::uint32_t>(_mm_movemask_epi8(found))} << i;
        marks.high |= std::uint64_t{static_cast<std::uint32_t>(_mm_movemask_epi8(bytes))} << i;
    }
    return marks;
}
#else
Marks marksOf(const char* at, char separator) {
    Marks marks;
    for (unsigned i = 0; i < Chunk; ++i) {
        marks.fieldEnds |= std::uint64_t{at[i] == separator || at[i] == '\n'} << i;
        marks.high |= std::uint64_t{(at[i] & 0x80) != 0} << i;
    }
    return marks;
}
#endif

// False when the row gets too long.
bool decode(const TextDecoder& decoder, std::span<Field> row, RowBlock& block) {
    std::string buffer;
    std::size_t bytes = 0;
    for (Field& field : row) {
        const std::string_view text = decoder.decode(field.view(), buffer);
        bytes += text.size() + 1;
        // The decoder returned the field's own bytes, so nothing changed. Otherwise the text may
        // be in buffer, which the next field overwrites, and has to be kept in the block.
        if (text.data() == field.text) continue;
        field.text = block.keep(text).data();
        field.length = static_cast<std::uint32_t>(text.size());
    }
    return bytes <= LongestRow;
}

}  // namespace

Outcome DelimitedReader::open(const SourceSpec& spec) {
    decoder_.emplace(spec.characters);
    parser_.emplace(spec.characters, decoder_->separator(spec.separator));
    characters_ = spec.characters;
    // The decoders in the parts were made for the characters of the file before.
    parts_.clear();
    rowsBefore_ = 0;
    fieldCount_ = 0;
    namesAhead_ = spec.kind == SourceType::DelimitedWithNames;
    return file_.open(spec.path);
}

Outcome DelimitedReader::close() {
    return file_.close() ? MessageId::None : MessageId::CannotCloseFile;
}

Outcome DelimitedReader::describe(std::vector<FieldDescription>& fields) {
    RowBlock names;
    const bool hasNames = std::exchange(namesAhead_, false);
    // In a row of names, a separator at the end adds no column: "A,B," gives two. Without names
    // the same row of values gives three, the last one empty.
    const Outcome error = nextRows(names, {.rows = 1, .text = LongestHeading, .lastEmpty = !hasNames});
    if (names.rows() == 0) return error;
    for (const Field& name : names.lastRow())
        fields.push_back({.name = std::string(name.view()), .offset = static_cast<std::uint32_t>(fields.size())});
    return MessageId::None;
}

Outcome DelimitedReader::next(RowBlock& block, RowLimits limits) {
    // Reads past the names when describe hasn't done so; what this puts into the block isn't
    // wanted.
    if (std::exchange(namesAhead_, false)) TRY(nextRows(block, {.rows = 1, .text = LongestHeading}));
    return nextRows(block, limits);
}

// Headings have line ends in quotes, too: then the next row has as many fields.
std::size_t DelimitedReader::fieldsOfFirstRow(std::string_view lines) const {
    const auto lineFrom = [lines](std::size_t start) { return lines.substr(start, lines.find('\n', start) - start); };
    // Lines without fields are passed over, as they make no row.
    std::size_t start = 0;
    while (start + 1 < lines.size() && parser_->countFields(lineFrom(start)) == 0) start = lines.find('\n', start) + 1;
    const std::string_view line = lineFrom(start);
    const auto [stop, fields] = parser_->rowEnd(line.begin(), line.end(), lines.end());
    const bool goesOn = stop && stop != line.end();
    const std::size_t next = goesOn ? lines.find('\n', static_cast<std::size_t>(stop - lines.begin())) + 1 : 0;
    // The longer row is believed only if the line behind it has as many fields. With the lines "a
    // and b",c and 1,2 the quoted row has two fields and so has the next line, hence 2. Otherwise
    // the quote is text, and the first line counts alone.
    return goesOn && parser_->countFields(lineFrom(next)) == fields ? fields : parser_->countFields(line);
}

Outcome DelimitedReader::nextRows(RowBlock& block, RowLimits limits) {
    // Enough for a part on each thread: 8 threads ask for 1 MiB.
    if (limits.allAtHand) file_.readAtOnce(platform::WorkPool::shared().threads() * PartSize);
    return file_.readRows(block, rowsBefore_, [&, limits](std::string_view lines, std::size_t& taken) mutable {
        // Has to be known before the parts are scanned, since addCarefully reads it on their
        // threads.
        if (fieldCount_ == 0) fieldCount_ = fieldsOfFirstRow(lines);
        if (limits.allAtHand) limits.rows = lines.size();  // more than there are
        if (!limits.allAtHand || lines.size() <= PartSize || platform::WorkPool::shared().threads() == 1)
            return scan(lines, file_.hasEnded(), *decoder_, block, limits, taken);
        return scanInParts(lines, block, limits, taken);
    });
}

Outcome DelimitedReader::scanInParts(std::string_view lines, RowBlock& block, RowLimits limits, std::size_t& taken) {
    // Rounded up: 300000 bytes make 3 parts if there are that many threads.
    const std::size_t count =
        std::min<std::size_t>((lines.size() + PartSize - 1) / PartSize, platform::WorkPool::shared().threads());
    while (parts_.size() < count) parts_.push_back({TextDecoder(characters_)});
    // The search begins one byte before the cut, so a cut right behind a line end stays where it
    // is. The lines must end with a line end: the start behind the last part is then their size. A
    // line longer than a part leaves some parts empty, which does no harm.
    const auto startOf = [&](std::size_t part) {
        return part == 0 ? 0 : lines.find('\n', lines.size() * part / count - 1) + 1;
    };
    // Each thread writes only to its own part, with its own decoder. No part is told that its
    // lines are the last, so a quote left open at its end makes it stop before that row.
    platform::WorkPool::shared().run(count, [&](std::size_t index, unsigned) {
        Part& part = parts_[index];
        const std::size_t start = startOf(index);
        part.rows.clear();
        part.error =
            scan(lines.substr(start, startOf(index + 1) - start), false, part.decoder, part.rows, limits, part.taken);
        // scan counts from the start of the part, the loop below from the start of the text.
        part.taken += start;
    });
    taken = 0;
    for (std::size_t index = 0; index < count; ++index) {
        const Part& part = parts_[index];
        // A part that wasn't taken whole has a row reaching into the next one, whose rows then
        // began at the wrong place. So everything behind that point is dropped and scanned again
        // in one pass. After an error, taken still stands at the part's beginning.
        const bool isWhole = part.error == MessageId::None && part.taken == startOf(index + 1);
        if (part.error == MessageId::None) {
            block.append(part.rows);
            taken = part.taken;
        }
        if (isWhole) continue;
        // Also to tell a message the row's number.
        std::size_t more = 0;
        const Outcome error = scan(lines.substr(taken), file_.hasEnded(), *decoder_, block, limits, more);
        taken += more;
        return error;
    }
    return MessageId::None;
}

bool DelimitedReader::addCarefully(const char* line, const char*& rowEnd, const char* end, bool areLast,
                                   RowLimits limits, RowBlock& block) const {
    const auto parse = [&] { return parser_->parse({line, static_cast<std::size_t>(rowEnd - line)}, limits, block); };
    // The count grows when the line has a double quote that isn't closed. If it doesn't, the row
    // parsed is final.
    const std::size_t openQuotes = block.openQuotes;
    const bool fits = parse();
    if (block.openQuotes == openQuotes) return fits;
    const auto [found, fields] = parser_->rowEnd(line, rowEnd, end);
    // The quote is text if the row can't go on, or if going on would give it another number of
    // fields than the first row. With two fields expected, 1,"a followed by b" becomes one row
    // with a line end in its second field.
    const bool isText = found ? found == rowEnd || fields != fieldCount_ : areLast;
    if (isText) return fits;
    // The row made from the line alone is taken back before it is parsed up to its new end; parse
    // sees that end because it captures rowEnd by reference.
    block.dropLastRow();
    block.openQuotes = openQuotes;
    rowEnd = found;
    return !found || parse();
}

Outcome DelimitedReader::scan(std::string_view lines, bool areLast, const TextDecoder& decoder, RowBlock& block,
                              RowLimits limits, std::size_t& taken) const {
    const std::array<bool, 256>& careful = parser_->careful();
    const auto isCareful = [&careful](char byte) { return careful[static_cast<unsigned char>(byte)]; };
    const char separator = parser_->separator();
    const char* const end = lines.data() + lines.size();
    const char* line = lines.data();
    const char* start = line;  // of the field
    std::size_t count = 0;
    bool odd = parser_->alwaysCareful(), high = false;

    for (const char* chunk = line; chunk < end; chunk += Chunk) {
        // 64 bytes can end at most 64 fields. Those of a row begun in an earlier chunk are kept.
        Field* fields = block.room(count + Chunk, count);
        Marks marks = marksOf(chunk, separator);
        // The padding may hold anything, so marks behind the end are cleared: with 10 bytes left,
        // only bits 0 to 9 stay.
        if (static_cast<std::size_t>(end - chunk) < Chunk) marks.fieldEnds &= (std::uint64_t{1} << (end - chunk)) - 1;
        high |= marks.high != 0;
        // Takes the lowest mark, then clears it, so the fields come in their order.
        for (; marks.fieldEnds; marks.fieldEnds &= marks.fieldEnds - 1) {
            const char* stop = chunk + std::countr_zero(marks.fieldEnds);
            const char* const next = stop + 1;
            const bool lineEnds = *stop == '\n';
            if (lineEnds && stop > line && stop[-1] == '\r') --stop;
            // Only the first and last byte of a field matter: in o'clock the apostrophe is text
            // for the parser too.
            odd |= isCareful(*start) | isCareful(stop[-1]);
            fields[count] = Field::of({start, static_cast<std::size_t>(stop - start)});
            start = next;
            if (!lineEnds) {
                ++count;
                continue;
            }

            // An empty line leaves the count at 0 and makes no row.
            count += fields[count].length != 0 || (limits.lastEmpty && count > 0);
            const auto length = static_cast<std::size_t>(stop - line);
            const std::size_t rows = block.rows();
            bool fits = true;
            const char* rowEnd = stop;
            // A line shorter than the limit can't have a field that needs cutting, so only long
            // ones go the slow way for that.
            if (odd || length >= limits.text)
                fits = addCarefully(line, rowEnd, end, areLast, limits, block);
            else if (count)
                block.endRow(count);
            if (!rowEnd) {
                // Stops before this row, which is read again when there is more text.
                taken = static_cast<std::size_t>(line - lines.data());
                return MessageId::None;
            }
            const bool goesOn = rowEnd != stop;
            // The marks cover only what was scanned, so a row that goes on behind its line is
            // decoded in any case. A line of blanks has made no row, and lastRow would be an
            // earlier one.
            if ((high || goesOn) && fits && block.rows() > rows) fits = decode(decoder, block.lastRow(), block);
            if (!fits) return rowTooLong(rowsBefore_ + rows + 1, LongestRow);
            line = goesOn ? std::find(rowEnd, end, '\n') + 1 : next;
            count = 0;
            odd = parser_->alwaysCareful();
            // The chunk's marks may belong to the line before; at worst a row is decoded without
            // need.
            high = !goesOn && marks.high != 0;
            if (block.rows() == limits.rows) {
                taken = static_cast<std::size_t>(line - lines.data());
                return MessageId::None;
            }
            if (goesOn) {
                start = line;
                chunk = line - Chunk;  // where the next one begins
                break;
            }
            // The finished row has used up the space asked for before, and the rest of the chunk
            // needs its own.
            fields = block.room(Chunk);
        }
    }
    taken = lines.size();
    return MessageId::None;
}

}  // namespace engine
