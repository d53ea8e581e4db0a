/*
 * Turns the bytes of a text model, or of an expression that somebody typed, into tokens, one for
 * each call of read. The inputs form a stack: an include puts a file on top, look refills the
 * buffer of the top one, and skipBlanks drops it at its end, so the caller sees one stream. read
 * picks a reader by the first byte; the readers look ahead as far as they need and advance only
 * over what they take. The flags for expressions and typed input decide what belongs to a word,
 * and whether unreadable input throws or comes back as a token.
 */
#include "builder/engine/text/scanner.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "builder/engine/session/session.h"
#include "platform/recordstore/enginefailure.h"

namespace engine {
namespace {

constexpr std::size_t Block = 8192;
constexpr char EndOfFileMark = 0x1A;

// Takes an int because look gives -1 at the end of the input, which lies outside every range
// tested here and in the two functions below.
bool isDigit(int c) {
    return c >= '0' && c <= '9';
}
bool isLetter(int c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}
bool isWordByte(int c) {
    return isLetter(c) || isDigit(c) || c == '_';
}

// The operator or bracket that a sign stands for in expressions.
calc::TokenCode codeOfSign(std::string_view sign) {
    // The codes are tried in order, so where two share a text the lower one wins. The texts are
    // trimmed because the sign comes without blanks.
    for (std::size_t i = 0; i < calc::TokenCodes; ++i)
        if (const auto code = static_cast<calc::TokenCode>(i); platform::trim(calc::textOf(code, false)) == sign)
            return code;
    return calc::TokenCode::None;
}

// The character sets that text models name, where they aren't UTF-8 or plain ASCII.
std::string_view codePageOf(std::string_view set) {
    constexpr struct {
        std::string_view set, page;
    } Sets[] = {
        {"nlsCSroman8", "hp-roman8"}, {"nlsCS850", "ibm-850"},   {"nlsCSsJIS", "shift_jis"},
        {"nlsCSeucj", "euc-jp"},      {"nlsCSkorean", "euc-kr"}, {"nlsCSbig5", "big5"},
        {"nlsCSsCHINESE", "gbk"},     {"nlsCStCHINESE", "big5"}, {"nlsCSWindows_874", "windows-874"},
        {"nlsCSTIS620", "tis-620"},
    };
    for (const auto& row : Sets)
        if (platform::equalIgnoringCase(row.set, set)) return row.page;
    return {};
}
// "nlsCS8859_2" is "iso-8859-2", "nlsCSWindows_1252" is "windows-1252".
std::string pageByNumber(std::string_view set) {
    // A name shorter than the prefix is no problem: substr from 0 gives what there is, and that
    // compares unequal.
    for (const auto& [start, page] : {std::pair("nlsCS8859_", "iso-8859-"), std::pair("nlsCSWindows_", "windows-")})
        if (platform::equalIgnoringCase(set.substr(0, std::string_view(start).size()), start))
            return page + std::string(set.substr(std::string_view(start).size()));
    return {};
}

}  // namespace

// The outcome has to be in the session before the throw, because the exception holds none of it.
void stopImport(Outcome error) {
    session().importError = error;
    throw recordstore::EngineFailure{recordstore::FailureKind::Import, 1, {}};
}

// One file, or one text in memory.
struct Scanner::Input {
    std::string name;
    std::FILE* file = nullptr;
    // Only files that include opened are owned. Once ended is set, fill no longer touches the
    // file.
    bool owned = false, ended = false;
    std::string buffer;
    // The next unread byte in the buffer. before + at is the offset in the whole input, which
    // tokens give as begin and end.
    std::size_t at = 0;
    std::uint64_t before = 0;  // bytes that have left the buffer
    std::uint32_t line = 1;

    ~Input() {
        if (owned) std::fclose(file);
    }
    Input(std::string title, std::FILE* stream, bool own) : name(std::move(title)), file(stream), owned(own) {}

    void skipByteOrderMark() {
        constexpr std::string_view Mark = "\xEF\xBB\xBF";
        // The mark is stepped over, not erased, so that offsets still count its three bytes.
        if (buffer.starts_with(Mark)) at = Mark.size();
    }

    // Adds a block of the file, and gives its size; 0 at the end.
    std::size_t fill() {
        // A text in memory was in the buffer as a whole from the start, so there is never more to
        // add.
        if (ended || !file) return 0;
        // Bytes already used are dropped before the next block comes in. With at = 8000 in a
        // buffer of 8192, before grows by 8000, the 192 unread bytes move to the front, and up to
        // 8192 new ones follow them. The sum of before and at stays the same.
        before += at;
        buffer.erase(0, at);
        at = 0;
        const std::size_t size = buffer.size();
        buffer.resize(size + Block);
        const std::size_t read = std::fread(buffer.data() + size, 1, Block, file);
        buffer.resize(size + read);
        // True only for the first block, when nothing has left the buffer and nothing was in it.
        if (before + size == 0) skipByteOrderMark();
        // The last block may be a full one.
        const int next = read < Block ? EOF : std::getc(file);
        // A file of exactly 8192 bytes fills the block without showing its end. The byte read
        // ahead shows it, so the closing mark is still cut off while it is the last byte in the
        // buffer.
        if (next != EOF) {
            std::ungetc(next, file);
        } else {
            // A short read can be a failure as well as the end, and only ferror tells them apart.
            if (std::ferror(file)) stopImport({MessageId::ImportReadError, name});
            ended = true;
            if (buffer.ends_with(EndOfFileMark)) buffer.pop_back();
        }
        // This is what was read, not what was kept. A block holding just the closing mark gives 1
        // and adds nothing; look then calls again and gets 0.
        return read;
    }
};

Scanner::Scanner(std::FILE* file, std::string name) {
    inputs_.push_back(std::make_unique<Input>(std::move(name), file, false));
}
Scanner::Scanner(std::string_view text, std::string name) {
    inputs_.push_back(std::make_unique<Input>(std::move(name), nullptr, false));
    // The buffer is a copy, so the caller's text needn't outlive the scanner.
    inputs_.back()->buffer = text;
    inputs_.back()->skipByteOrderMark();
}
Scanner::~Scanner() = default;

GivenIds Scanner::givenIds() const {
    const Input& input = *inputs_.front();
    return input.file ? idsIn(input.file) : idsIn(input.buffer);
}

const std::string& Scanner::name() const {
    return inputs_.back()->name;
}
std::uint32_t Scanner::line() const {
    return inputs_.back()->line;
}

// The line is passed in because a text or comment may end far below the line where it began, and
// the message should point to its beginning.
void Scanner::stop(MessageId message, std::uint32_t line, std::string_view wrong) {
    session().lineNumber = line;
    constexpr std::size_t LongestShown = 60;
    const bool unfit = message == MessageId::ImportKeywordInvalid || message == MessageId::ImportSyntaxError;
    // Whose first line makes no sense is no text model at all.
    stopImport({unfit && line == 1 ? MessageId::ImportTypeOrSyntaxError : message, name(), line,
                platform::cutAtCharacter(wrong, LongestShown)});
}

void Scanner::setCharacterSet(std::string_view name) {
    // The former set goes first, so after a name without a code page texts stay as they are in the
    // file and aren't read in the old set.
    characterSet_.reset();
    std::string page(codePageOf(name));
    if (page.empty()) page = pageByNumber(name);
    if (page.empty()) return;
    if (auto opened = platform::CodePage::open(page)) characterSet_ = std::move(*opened);
}

// Gives a byte as 0 to 255, or -1 at the end of the top input; it doesn't look on into the
// including file. A refill moves the buffer, so no pointer into it may be kept over a call.
int Scanner::look(std::size_t ahead) {
    Input& input = *inputs_.back();
    while (input.at + ahead >= input.buffer.size()) {
        const std::size_t read = input.fill();
        if (read == 0) return -1;
        if (tell_) tell_(read);
    }
    // Without the cast, bytes from 0x80 could turn negative and be taken for the end.
    return static_cast<unsigned char>(input.buffer[input.at + ahead]);
}

// Neither checks for the end nor counts lines: pass only over bytes that look has seen, and count
// a line end at the place that passes it.
void Scanner::advance(std::size_t bytes) {
    inputs_.back()->at += bytes;
}

void Scanner::skipBlanks() {
    for (;;) {
        const int c = look();
        if (c == '\n') {
            ++inputs_.back()->line;
            advance(1);
        } else if (c == ' ' || c == '\t' || c == '\r') {
            advance(1);
        } else if (!typed_ && c == '/' && look(1) == '/') {
            while (look() >= 0 && look() != '\n') advance(1);
        } else if (!typed_ && c == '/' && look(1) == '*') {
            // Kept for the message, since a comment that isn't closed is noticed only at the end
            // of the file.
            const std::uint32_t begin = line();
            for (advance(2); look() != '*' || look(1) != '/'; advance(1)) {
                if (look() < 0) stop(MessageId::ImportKeywordInvalid, begin, "/*");
                if (look() == '\n') ++inputs_.back()->line;
            }
            advance(2);
        } else if (c < 0 && inputs_.size() > 1) {
            // Closes the included file and goes on in the one below, right behind the quoted name.
            // The first input is never dropped, so there is always a top one.
            inputs_.pop_back();
        } else {
            return;
        }
    }
}

void Scanner::include() {
    TextToken name;
    skipBlanks();
    const std::uint32_t at = line();
    if (look() != '"') stop(MessageId::ImportKeywordInvalid, at, std::string(1, static_cast<char>(look())));
    readText(name);
    // The size counts the first input too: with it and ten nested files there are 11 inputs, and
    // another one is refused. This also ends a file that includes itself.
    if (inputs_.size() > DeepestInclude) stop(MessageId::ImportNestedTooDeep, at);
    const std::string path = includedPath(name.text);
    // Binary, so that offsets and line ends stay as they are in the file.
    std::FILE* file = std::fopen(path.c_str(), "rbe");
    if (!file) {
        // This message is about the path and not about a word on the line, so it doesn't go
        // through stop, and the line has to be set here.
        session().lineNumber = at;
        stopImport({MessageId::ImportCannotOpen, path});
    }
    inputs_.push_back(std::make_unique<Input>(path, file, true));
}

void Scanner::read(TextToken& token) {
    if (verbatim_) return readVerbatim(token);
    for (;;) {
        // Only these fields are reset for each token. The integer, number, quote and hasLineEnd
        // may be left from an earlier token and count only for the kinds that set them.
        token.keyword = Keyword::Unknown;
        token.function = calc::TokenCode::None;
        token.text.clear();
        skipBlanks();
        // Must come after skipBlanks, which may have removed the input that was on top.
        const Input& input = *inputs_.back();
        token.line = input.line;
        token.begin = input.before + input.at;
        const int c = look();
        if (c < 0) {
            token.kind = TokenKind::End;
        } else if (c == '"' || c == '\'') {
            readText(token);
        } else if (isDigit(c) || (c == '.' && isDigit(look(1)))) {
            // Outside expressions 2024-01-05 is a number with signs and numbers behind it. A
            // failed readDate has taken nothing, so readNumber starts at the same byte.
            if (!inExpression_ || !readDate(token)) readNumber(token);
        } else if (isLetter(c) || (inExpression_ && c >= 0x80)) {
            readWord(token);
            if (token.keyword == Keyword::Use || token.keyword == Keyword::OpenMDL) {
                // An include gives no token of its own; the loop goes on with the first one of the
                // new file. Typed input doesn't get here, because its words have no keyword.
                include();
                continue;
            }
        } else {
            readSign(token);
        }
        token.end = inputs_.back()->before + inputs_.back()->at;
        return;
    }
}

void Scanner::giveUp(TextToken& token, char quote) {
    token.kind = TokenKind::Unreadable;
    token.quote = quote;
}

void Scanner::readText(TextToken& token) {
    token.kind = TokenKind::Text;
    token.quote = static_cast<char>(look());
    token.hasLineEnd = false;
    token.text.clear();
    const std::uint32_t begin = line();
    // The limit is for bytes as they stand in the file, before the conversion to UTF-8.
    const std::size_t longest = inExpression_ ? LongestInExpression : LongestText;
    for (advance(1);;) {
        if (look() < 0) {
            if (typed_) return giveUp(token, token.quote);
            refuseText(token, begin, false);
        }
        // Taken anew in each round, after look, which may have moved the buffer. A text that
        // crosses blocks is put together piece by piece.
        Input& input = *inputs_.back();
        const char* const start = input.buffer.data() + input.at;
        const std::size_t left = input.buffer.size() - input.at;
        const auto* const quote = static_cast<const char*>(std::memchr(start, token.quote, left));
        const std::size_t size = quote ? static_cast<std::size_t>(quote - start) : left;
        token.text.append(start, size);
        input.at += size;
        // Keeps a missing quote from gathering the rest of a large file. Twice the limit is right
        // because CR LF still counts double here: 256 line ends are 512 bytes now and 256 after
        // the CRs are gone.
        if (!typed_ && token.text.size() > 2 * longest) refuseText(token, begin, true);
        if (quote) break;
    }
    advance(1);
    if (const auto ends = std::ranges::count(token.text, '\n'); ends > 0) {
        token.hasLineEnd = true;
        inputs_.back()->line += static_cast<std::uint32_t>(ends);
        // Lines end with LF whatever wrote the file.
        for (std::size_t at = 0; (at = token.text.find("\r\n", at)) != std::string::npos;) token.text.erase(at, 1);
    }
    if (token.text.size() > longest) {
        // The text is closed, so the quote is set back to 0; a quote would mean that its end is
        // missing.
        if (typed_) return giveUp(token);
        refuseText(token, begin, true);
    }
    if (characterSet_) token.text = characterSet_->toUtf8(token.text);
}

// What runs over lines to a quote far away, or to none, wants one at the end of its first line.
void Scanner::refuseText(const TextToken& token, std::uint32_t line, bool closed) {
    const std::size_t end = token.text.find_first_of("\r\n");
    // Here closed says only that the input didn't end first. A text over the limit is called too
    // long if it has no line end, and otherwise an open quote.
    const bool tooLong = closed && end == std::string::npos;
    stop(tooLong ? MessageId::ImportStringTooLong : MessageId::ImportOpenQuote, line, token.text.substr(0, end));
}

// "7Only" begins with a digit but is a word.
bool Scanner::readWordOfDigits(TextToken& token, std::size_t digits) {
    const std::size_t length = wordLength();
    // For "7Only" there is 1 digit and a length of 5. "1e3" is longer than its digits too, but is
    // no keyword, so nothing is taken and readNumber goes on.
    if (typed_ || digits == 0 || length <= digits) return false;
    std::string text;
    for (std::size_t i = 0; i < length; ++i) text.push_back(static_cast<char>(look(i)));
    const Keyword keyword = findKeyword(text);
    if (keyword == Keyword::Unknown) return false;
    advance(length);
    token.kind = TokenKind::Word;
    token.keyword = keyword;
    return true;
}

namespace {

// Gives a token the value of its digits. Whole numbers that are too large become the largest one.
void evaluate(TextToken& token) {
    // A copy, because the token keeps the number as written. It has at least one byte, as
    // readNumber starts at a digit or at a point before one.
    std::string plain = token.text;
    std::ranges::replace_if(
        plain, [](char c) { return c == 'd' || c == 'D'; }, 'e');
    if (plain.front() == '.') plain.insert(0, 1, '0');
    constexpr auto Largest = ~std::uint64_t{0};
    // from_chars leaves its target alone when it fails, so both values are set beforehand.
    token.number = 0;
    std::from_chars(plain.data(), plain.data() + plain.size(), token.number);
    token.integer = 0;
    // 1.8e19 lies just below 2^64, about 1.845e19, so the cast stays in range. The fraction is cut
    // off: 12.7 gives 12.
    if (token.kind == TokenKind::Real)
        token.integer = token.number < 1.8e19 ? static_cast<std::uint64_t>(token.number) : Largest;
    else if (std::from_chars(plain.data(), plain.data() + plain.size(), token.integer).ec != std::errc())
        token.integer = Largest;
}

}  // namespace

// Digits, a point and digits, and an exponent; a comma belongs to no number.
void Scanner::readNumber(TextToken& token) {
    std::size_t size = 0;
    while (isDigit(look(size))) ++size;
    if (readWordOfDigits(token, size)) return;
    token.kind = TokenKind::Integer;
    if (look(size) == '.') {
        token.kind = TokenKind::Real;
        for (++size; isDigit(look(size));) ++size;
    }
    const int letter = look(size);
    if (letter == 'e' || letter == 'E' || letter == 'd' || letter == 'D') {
        std::size_t exponent = size + 1;
        if (look(exponent) == '+' || look(exponent) == '-') ++exponent;
        // Without a digit behind it the letter isn't an exponent: of "3e+" only the 3 is taken.
        if (isDigit(look(exponent))) {
            token.kind = TokenKind::Real;
            for (size = exponent; isDigit(look(size));) ++size;
        }
    }
    for (std::size_t i = 0; i < size; ++i) token.text.push_back(static_cast<char>(look(i)));
    advance(size);
    evaluate(token);
}

// YYYY-MM-DD
bool Scanner::readDate(TextToken& token) {
    constexpr std::string_view Form = "dddd-dd-dd";
    // Tests the form alone, not the calendar, and takes nothing until all ten bytes fit.
    for (std::size_t i = 0; i < Form.size(); ++i)
        if (Form[i] == 'd' ? !isDigit(look(i)) : look(i) != Form[i]) return false;
    // With one digit more it is a subtraction: 2024-01-055 gives three numbers and two signs.
    if (isDigit(look(Form.size()))) return false;
    token.kind = TokenKind::Date;
    for (std::size_t i = 0; i < Form.size(); ++i) token.text.push_back(static_cast<char>(look(i)));
    advance(Form.size());
    return true;
}

// Measures without taking anything. In an expression a "-" belongs to the word before a letter,
// and before a digit only if withNumbers is set: "today-30" is 8 bytes long with it and 5 without.
std::size_t Scanner::wordLength(bool withNumbers) {
    std::size_t size = 0;
    for (;; ++size) {
        const int c = look(size);
        if (isWordByte(c)) continue;
        if (!typed_ && c == '/' && isLetter(look(size + 1))) continue;  // N/A
        const bool goesOn = isLetter(look(size + 1)) || (withNumbers && isDigit(look(size + 1)));
        if (inExpression_ && (c >= 0x80 || (c == '-' && goesOn))) continue;
        return size;
    }
}

void Scanner::readWord(TextToken& token) {
    std::string& word = token.text;
    const auto see = [&](std::size_t size) {
        word.clear();
        for (std::size_t i = 0; i < size; ++i) word.push_back(static_cast<char>(look(i)));
        if (inExpression_) token.function = calc::ExprTokenLookup(word);
    };
    // "date-to-days-from-1900" is one word, "today-30" are three.
    if (inExpression_) see(wordLength(true));
    // The second, shorter try replaces the word of the first, so advance below takes just what the
    // last try saw. Outside expressions it is the only one.
    if (token.function == calc::TokenCode::None) see(wordLength());
    advance(word.size());
    token.kind = TokenKind::Word;
    token.keyword = typed_ ? Keyword::Unknown : findKeyword(word);
    if (token.keyword == Keyword::Unknown && token.function == calc::TokenCode::None) {
        if (typed_) return giveUp(token);
        const bool truth = platform::equalIgnoringCase(word, "True");
        if (!truth && !platform::equalIgnoringCase(word, "False"))
            stop(MessageId::ImportKeywordInvalid, token.line, word);
        token.kind = TokenKind::Boolean;
        token.integer = truth;
    }
    // The text behind ExpMark follows no rules of this scanner, so the very next call of read must
    // take it raw.
    verbatim_ = token.keyword == Keyword::ExpMark;
}

void Scanner::readSign(TextToken& token) {
    token.kind = TokenKind::Word;
    std::size_t size = 1;
    const int c = look(), next = look(1);
    // Signs of two bytes exist only in expressions: <=, <>, >= and !=. Elsewhere just + and - are
    // looked up, and others are refused.
    if (inExpression_ && ((c == '<' && (next == '=' || next == '>')) || ((c == '>' || c == '!') && next == '=')))
        size = 2;
    for (std::size_t i = 0; i < size; ++i) token.text.push_back(static_cast<char>(look(i)));
    const bool known = inExpression_ || c == '+' || c == '-';
    if (known) token.function = codeOfSign(token.text);
    advance(size);
    if (token.function != calc::TokenCode::None) return;
    if (typed_) return giveUp(token);
    stop(MessageId::ImportKeywordInvalid, token.line, token.text);
}

void Scanner::readVerbatim(TextToken& token) {
    constexpr std::string_view Mark = "ExpMarkEnd";
    verbatim_ = false;
    token.kind = TokenKind::Verbatim;
    token.text.clear();
    token.line = line();
    // The end of the gathered text is compared after each byte, as the mark may follow anything
    // directly. While there are fewer than ten bytes, min keeps the start at 0 and the comparison
    // fails.
    while (!platform::equalIgnoringCase(
        std::string_view(token.text).substr(token.text.size() - std::min(token.text.size(), Mark.size())), Mark)) {
        const int c = look();
        if (c < 0) stop(MessageId::ImportKeywordInvalid, token.line, "ExpMark");
        if (c == '\n') ++inputs_.back()->line;
        if (c != '\r' || look(1) != '\n') token.text.push_back(static_cast<char>(c));
        advance(1);
    }
    token.text.resize(token.text.size() - Mark.size());
    // The writer puts a blank on either side.
    if (token.text.starts_with(' ')) token.text.erase(0, 1);
    // Just one blank goes on each side, so " a+b " becomes "a+b" and further blanks stay part of
    // the expression.
    if (token.text.ends_with(' ')) token.text.pop_back();
    if (characterSet_) token.text = characterSet_->toUtf8(token.text);
}

}  // namespace engine
