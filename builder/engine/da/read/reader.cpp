/*
 * Maps each kind of source to a function that makes its reader. The kinds of text files are there
 * from the start, and ReaderRow objects enter further ones.
 */
#include "builder/engine/da/read/reader.h"

#include <map>

#include "builder/engine/da/read/delimitedreader.h"
#include "builder/engine/da/read/fixedreader.h"

namespace engine {
namespace {

template <class Reader>
std::unique_ptr<SourceReader> makeOne() {
    return std::make_unique<Reader>();
}

// Built at the first call, so a ReaderRow may add to it even while static objects are still being
// set up.
std::map<SourceType, ReaderMaker>& makers() {
    static std::map<SourceType, ReaderMaker> makers{
        {SourceType::DelimitedWithNames, makeOne<DelimitedReader>},
        {SourceType::Delimited, makeOne<DelimitedReader>},
        {SourceType::FixedText, makeOne<FixedLineReader>},
        {SourceType::FixedTextWithoutLineEnds, makeOne<FixedRecordReader>},
        {SourceType::PortableFile, makeOne<FixedRecordReader>},
    };
    return makers;
}

}  // namespace

// A kind that is there already gets the new maker.
ReaderRow::ReaderRow(std::initializer_list<SourceType> kinds, ReaderMaker maker) {
    for (const SourceType kind : kinds) makers()[kind] = maker;
}

// Null for an unknown kind, which callers must check.
std::unique_ptr<SourceReader> makeReader(SourceType kind) {
    const auto found = makers().find(kind);
    return found == makers().end() ? nullptr : found->second();
}

}  // namespace engine
