/*
 * Collects words, texts and numbers in a buffer and hands them to a file in large blocks or to a
 * LineSink line by line. Nearly all output goes through put, which counts the column; the methods
 * for values then let wrap decide on a line break. Each token ends with a blank, so callers can
 * string them together. finish has to come last, since the rest of a file may still wait in the
 * buffer.
 */
#include "builder/engine/text/writer.h"

#include <algorithm>
#include <charconv>

#include "builder/engine/dimension/level.h"
#include "builder/engine/model/lineends.h"
#include "builder/engine/text/scanner.h"
#include "builder/language/outcome.h"
#include "platform/text/text.h"

namespace engine {
namespace {

constexpr std::size_t LastColumn = 70, LongestPiece = 71, BufferSize = 1 << 16;

}  // namespace

// The column counts bytes, not characters. Lines for a server stay in the buffer whatever their
// length, until newLine passes them on.
void Writer::put(std::string_view text) {
    buffer_ += text;
    column_ += text.size();
    if (toFile() && buffer_.size() >= BufferSize) writeOut();
}

void Writer::writeOut() {
    // Without an echo file there is nothing to write, and the buffer is just emptied.
    if (file_ && std::fwrite(buffer_.data(), 1, buffer_.size(), file_) != buffer_.size())
        throw WriteFailure{language::MessageId::CannotWriteFile};
    buffer_.clear();
}

// Breaks come after a token, never within one. A piece of 71 bytes at the start of a line reaches
// column 74 with quotes and blank, and the next token starts a new line.
void Writer::wrap() {
    if (toFile() && column_ > LastColumn) newLine();
}

void Writer::newLine() {
    if (!toFile()) {
        // The sink gets the line before the line end is added, which is meant for the echo only.
        const language::Outcome error = lines_->line(buffer_);
        if (error != language::MessageId::None) throw WriteFailure{error};
    }
    put("\n");
    column_ = 0;
    if (!toFile()) {
        writeOut();
        if (file_) std::fflush(file_);
    }
}

void Writer::endStatement() {
    // The last value may have ended its line already.
    if (!toFile() || column_ > 0) newLine();
    if (toFile()) newLine();
}

void Writer::finish() {
    if (toFile()) {
        writeOut();
        if (std::fflush(file_) != 0) throw WriteFailure{language::MessageId::CannotWriteFile};
        return;
    }
    // For a server, only lines ended by newLine count; what is left in the buffer is dropped.
    buffer_.clear();
    if (const language::Outcome error = lines_->flush(); error != language::MessageId::None) throw WriteFailure{error};
}

void Writer::word(std::string_view text) {
    put(text);
    put(" ");
}
void Writer::word(Keyword keyword) {
    word(spelling(keyword));
}
void Writer::item(language::MessageId list, unsigned code) {
    const auto words = wordsOf(list);
    // Codes count from 1: code 1 gives the first word. Code 0, or one past the list, writes no
    // word.
    if (code >= 1 && code <= words.size()) word(words[code - 1]);
    wrap();
}

void Writer::text(std::string_view text) {
    if (text.find('\n') == std::string_view::npos) return quoted(text);
    quoted(onOneLine(text));
}

void Writer::quoted(std::string_view text) {
    const bool hasDouble = text.find('"') != std::string_view::npos;
    const bool hasSingle = text.find('\'') != std::string_view::npos;
    // Double quotes are the rule. Single ones serve only for a text that has double quotes and no
    // single ones.
    const std::string_view quote = hasDouble && !hasSingle ? "'" : "\"";
    put(quote);
    if (hasDouble && hasSingle) {
        std::string plain(text);
        std::ranges::replace(plain, '"', '\'');
        put(plain);
    } else {
        put(text);
    }
    put(quote);
    put(" ");
    wrap();
}

void Writer::exactText(std::string_view text) {
    const bool hasBoth = text.find('"') != std::string_view::npos && text.find('\'') != std::string_view::npos;
    if (!hasBoth && text.size() <= Scanner::LongestText) return this->text(text);
    longText(onOneLine(text));
}

void Writer::longText(std::string_view text) {
    // The loop runs at least once, so an empty text still gives a pair of quotes.
    do {
        std::size_t size = platform::cutAtCharacter(text, LongestPiece).size();
        // Where no whole character fits, the piece is cut by bytes. Each round must take
        // something, or the loop would never end.
        if (size == 0 && !text.empty()) size = std::min(text.size(), LongestPiece);
        // A piece ends before the second kind of quotes.
        if (const std::size_t first = text.substr(0, size).find_first_of("\"'"); first != std::string_view::npos)
            size = std::min(size, text.find(text[first] == '"' ? '\'' : '"', first));
        // For a"b'c the double quote comes first and the single one stands at 3, so the pieces are
        // a"b and 'c, and each fits into the other kind of quotes.
        quoted(text.substr(0, size));
        text.remove_prefix(size);
    } while (!text.empty());
}

void Writer::number(std::uint64_t number) {
    word(std::to_string(number));
    wrap();
}
void Writer::signedNumber(std::int64_t number) {
    word(std::to_string(number));
    wrap();
}
void Writer::real(double number) {
    char text[64];
    word({text, static_cast<std::size_t>(std::to_chars(text, text + sizeof text, number).ptr - text)});
    wrap();
}
void Writer::flag(bool value) {
    word(value ? "True" : "False");
    wrap();
}
void Writer::verbatim(std::string_view text) {
    put(text);
    put(" ");
    // Counts what follows the last line end, with the blank: for "a\nbc" the size is 4 and the
    // line end stands at 1, which gives column 3.
    if (const std::size_t end = text.rfind('\n'); end != std::string_view::npos) column_ = text.size() - end;
}

void Writer::marked(std::string_view text) {
    word(language::LoadStringT(language::MessageId::KeywordExpressionBegin));
    verbatim(text);
    word(language::LoadStringT(language::MessageId::KeywordExpressionEnd));
    wrap();
}

void Writer::reference(Ref<Object> object) {
    if (withIds) return number(ObjectUniqueId(object));
    // A level without a name of its own goes by its effective name; no object at all gives empty
    // quotes.
    if (const Ref<Level> level = as<Level>(object); level && !level->name) return text(LevelGetEffectiveName(level));
    text(object ? object->name.view() : std::string_view());
}

void Writer::head(ObjectId id, std::string_view name) {
    // Written with word, not number, so that no line break can part the id from the name.
    if (withIds) word(std::to_string(id));
    text(name);
}

}  // namespace engine
