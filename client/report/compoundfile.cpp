/*
 * Packs an archived report into an OLE compound file in memory, and takes its two streams out
 * again. Writing hands libgsf the report's bytes and a small property set, which is built by hand
 * with its places and size filled in afterwards; the finished file is then copied into a string.
 * Reading gets the streams from the platform's reader instead. Both directions share the stream
 * names and numbers at the top, so they have to change together.
 */
#include "client/report/compoundfile.h"

#include <memory>
#include <utility>

#include <gsf/gsf-outfile-msole.h>
#include <gsf/gsf-outfile.h>
#include <gsf/gsf-output-memory.h>

#include "client/support/bytes.h"
#include "platform/compoundfile/compoundfile.h"

namespace report {

namespace {

constexpr const char* ContentsName = "Contents";
// Three octal digits end the escape, so the Q is a letter of its own. By convention a leading
// character 5 marks a stream that holds a property set.
constexpr const char* SummaryName = "\005QuellmarkInformation";

// Objects of libgsf are GObjects, counted by reference: a holder gives up its reference instead of
// deleting.
struct Release {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class Object>
using Held = std::unique_ptr<Object, Release>;

// ---- The property set

constexpr std::uint8_t Format[] = {0xAE, 0x7C, 0xA4, 0xF9, 0x21, 0x7F, 0xC5, 0x5E,
                                   0xB5, 0xB9, 0x34, 0x12, 0x5A, 0x28, 0x41, 0xCB};
// The header takes 2 + 2 + 4 + 16 + 4 = 28 bytes, the entry of the one section 16 for its format
// and 4 for its place, so the section begins at byte 48.
constexpr std::uint32_t System = 0x20105, SetHeaderSize = 28, SectionEntrySize = 20, Alignment = 4;
// Each number is also the row in the table that propertySet fills, so they must run from 0 without
// gaps, and PropertyCount must match.
enum Property : std::uint32_t { Names = 0, CodePage = 1, CubeName = 2, ExplorerMode = 3 };
constexpr std::uint32_t PropertyCount = 4;
enum Type : std::uint32_t { Int16 = 2, Bool = 11, Text = 30 };
constexpr std::uint16_t Utf8 = 65001;

// The length counts the closing zero: "Sales" gives 6, five letters and a 0.
void putText(support::ByteWriter& out, std::string_view text) {
    out.put<std::uint32_t>(static_cast<std::uint32_t>(text.size() + 1));
    out.putBytes({reinterpret_cast<const std::uint8_t*>(text.data()), text.size()});
    out.put<std::uint8_t>(0);
}

std::vector<std::uint8_t> propertySet(const Summary& summary) {
    support::ByteWriter out;
    out.put<std::uint16_t>(0xFFFE);
    out.put<std::uint16_t>(0);
    out.put<std::uint32_t>(System);
    out.putBytes(std::vector<std::uint8_t>(16));
    out.put<std::uint32_t>(1);
    out.putBytes(Format);
    const std::size_t section = SetHeaderSize + SectionEntrySize;
    out.put<std::uint32_t>(section);
    out.put<std::uint32_t>(0);  // its size, when it is known
    out.put<std::uint32_t>(PropertyCount);
    const std::size_t places = out.size();
    out.putBytes(std::vector<std::uint8_t>(PropertyCount * 2 * sizeof(std::uint32_t)));
    // Starts a property at the next multiple of 4 and enters it in the table. Places count from
    // the section, not from the file: Names lies at 40, behind size, count and four pairs (8 +
    // 32). Its 43 bytes end at 83, so CodePage begins at 84.
    const auto begin = [&](Property property) {
        while ((out.size() - section) % Alignment != 0) out.put<std::uint8_t>(0);
        out.replace<std::uint32_t>(places + property * 2 * sizeof(std::uint32_t), property);
        out.replace<std::uint32_t>(places + (property * 2 + 1) * sizeof(std::uint32_t),
                                   static_cast<std::uint32_t>(out.size() - section));
    };
    begin(Names);
    out.put<std::uint32_t>(2);
    out.put<std::uint32_t>(CubeName);
    putText(out, "MDC Name");
    out.put<std::uint32_t>(ExplorerMode);
    putText(out, "Explorer Mode");
    begin(CodePage);
    out.put<std::uint32_t>(Int16);
    out.put<std::uint16_t>(Utf8);
    begin(CubeName);
    out.put<std::uint32_t>(Text);
    putText(out, summary.cube);
    begin(ExplorerMode);
    out.put<std::uint32_t>(Bool);
    // True has all 16 bits set, as this type wants it; reading takes any number but 0.
    out.put<std::uint16_t>(summary.isExplorer ? 0xFFFF : 0);
    while ((out.size() - section) % Alignment != 0) out.put<std::uint8_t>(0);
    // Comes after the last padding, so that the size includes it.
    out.replace<std::uint32_t>(section, static_cast<std::uint32_t>(out.size() - section));
    return std::move(out).bytes();
}

// Goes by the numbers in the table, in whatever order they stand, and passes over unknown ones.
// What the set lacks keeps the defaults of Summary.
Summary readPropertySet(std::span<const std::uint8_t> bytes) {
    support::ByteReader in(bytes);
    in.moveTo(SetHeaderSize + sizeof Format);
    const std::size_t section = in.get<std::uint32_t>();
    in.moveTo(section + sizeof(std::uint32_t));
    Summary summary;
    for (auto count = in.get<std::uint32_t>(); count > 0; --count) {
        const auto property = in.get<std::uint32_t>(), place = in.get<std::uint32_t>();
        support::ByteReader value(bytes);
        value.moveTo(section + place);
        // The type is read only when the number fits, and reading it moves on to the value itself.
        if (property == CubeName && value.get<std::uint32_t>() == Text) {
            const auto text = value.getBytes(value.get<std::uint32_t>());
            // Drops the closing zero that the length counts; a length of 0 has none to drop.
            summary.cube.assign(text.begin(), text.end() - (text.empty() ? 0 : 1));
        } else if (property == ExplorerMode && value.get<std::uint32_t>() == Bool) {
            summary.isExplorer = value.get<std::uint16_t>() != 0;
        }
    }
    return summary;
}

// ---- Streams

void addStream(GsfOutfile* file, const char* name, std::span<const std::uint8_t> bytes) {
    const Held<GsfOutput> stream(gsf_outfile_new_child(file, name, FALSE));
    gsf_output_write(stream.get(), bytes.size(), bytes.data());
    gsf_output_close(stream.get());
}

}  // namespace

std::string makeCompoundFile(std::span<const std::uint8_t> contents, const Summary& summary) {
    const Held<GsfOutput> memory(gsf_output_memory_new());
    const Held<GsfOutfile> file(gsf_outfile_msole_new(memory.get()));
    addStream(file.get(), ContentsName, contents);
    addStream(file.get(), SummaryName, propertySet(summary));
    // Closing completes the file in memory, so it must come before the bytes are fetched. The
    // string copies them, since the buffer goes with `memory`.
    gsf_output_close(GSF_OUTPUT(file.get()));
    return {reinterpret_cast<const char*>(gsf_output_memory_get_bytes(GSF_OUTPUT_MEMORY(memory.get()))),
            static_cast<std::size_t>(gsf_output_size(memory.get()))};
}

std::optional<std::vector<std::uint8_t>> readContents(std::string_view file) {
    const auto bytes = platform::readCompoundStream(file, ContentsName);
    return bytes ? std::optional(std::vector<std::uint8_t>(bytes->begin(), bytes->end())) : std::nullopt;
}

// A BytesError from a broken set gives nothing, just like an absent stream.
std::optional<Summary> readSummary(std::string_view file) {
    const auto bytes = platform::readCompoundStream(file, SummaryName);
    if (!bytes) return std::nullopt;
    try {
        return readPropertySet({reinterpret_cast<const std::uint8_t*>(bytes->data()), bytes->size()});
    } catch (const support::BytesError&) {
        return std::nullopt;
    }
}

}  // namespace report
