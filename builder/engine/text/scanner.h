// Cuts a text model into tokens.
//
//   word        CatMake, in whatever case; in expressions also functions and operators
//   text        "..." or '...' without any escape; it may run over line ends
//   number      12  1.5  .5  1e3, always with "."; a sign is a token of its own
//   verbatim    what stands between ExpMark and ExpMarkEnd
//
// Comments are /* ... */ and // to the end of the line. Use "file" and OpenMDL "file" go on with another file in this
// place. An error ends the import: the message is left in the session, and EngineFailure is thrown.
#pragma once

#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "builder/engine/expr/calc/functions.h"
#include "builder/engine/text/givenids.h"
#include "builder/engine/text/keyword.h"
#include "platform/text/text.h"

namespace engine {

using language::MessageId;
using language::Outcome;

enum class TokenKind : std::uint8_t {
    End,
    Word,
    Text,
    Integer,
    Real,
    Boolean,
    Date,
    Verbatim,
    Unreadable,  // in what people type; with a quote it is a text that doesn't end
};

struct TextToken {
    TokenKind kind = TokenKind::End;
    Keyword keyword = Keyword::Unknown;                // of a word
    calc::TokenCode function = calc::TokenCode::None;  // of a word or sign in an expression
    char quote = 0;                                    // around a text
    bool hasLineEnd = false;                           // in a text
    std::string text;                                  // without quotes; of a number as written
    std::uint64_t integer = 0;                         // also 1 for True
    double number = 0;
    std::uint32_t line = 1;
    std::uint64_t begin = 0, end = 0;  // bytes read before and behind it
};

class Scanner {
  public:
    static constexpr std::size_t LongestText = 256;  // bytes between the quotes
    // Long names with kind and id, and literals.
    static constexpr std::size_t LongestInExpression = 4096;
    static constexpr std::size_t DeepestInclude = 10;

    // The name stands for the input in messages. The file stays open.
    Scanner(std::FILE* file, std::string name);
    Scanner(std::string_view text, std::string name);
    ~Scanner();
    Scanner(const Scanner&) = delete;
    Scanner& operator=(const Scanner&) = delete;

    // The next token, into a record that is used again and again.
    void read(TextToken& token);
    // Called for each block that was read from a file.
    void whenRead(std::function<void(std::size_t bytes)> tell) { tell_ = std::move(tell); }
    // In an expression, functions and operators are words too.
    void setInExpression(bool on) { inExpression_ = on; }
    // For what people type: an expression and nothing else, neither statements nor comments nor other files. What can't
    // be read is a token, too.
    void readTyped() { typed_ = inExpression_ = true; }
    // Texts that follow are in this character set, by its name in text models; an unknown one changes nothing.
    void setCharacterSet(std::string_view name);

    // What the whole input says of ids, with the files that it includes. Only before anything was read.
    GivenIds givenIds() const;

    const std::string& name() const;
    std::uint32_t line() const;

    // Ends the import with a message about a line of the present file, and about the word or text that is wrong there.
    [[noreturn]] void stop(MessageId message, std::uint32_t line, std::string_view wrong = {});

  private:
    struct Input;

    int look(std::size_t ahead = 0);
    void advance(std::size_t bytes);
    void skipBlanks();
    void include();
    void readText(TextToken& token);
    void readNumber(TextToken& token);
    bool readWordOfDigits(TextToken& token, std::size_t digits);
    void readWord(TextToken& token);
    void readSign(TextToken& token);
    void readVerbatim(TextToken& token);
    void giveUp(TextToken& token, char quote = 0);
    [[noreturn]] void refuseText(const TextToken& token, std::uint32_t line, bool closed);
    bool readDate(TextToken& token);
    std::size_t wordLength(bool withNumbers = false);  // behind a "-"

    std::vector<std::unique_ptr<Input>> inputs_;  // the including ones below
    std::optional<platform::CodePage> characterSet_;
    std::function<void(std::size_t bytes)> tell_;
    bool inExpression_ = false, verbatim_ = false, typed_ = false;
};

// Ends an import: what stopped it stands in the session.
[[noreturn]] void stopImport(Outcome error);

}  // namespace engine
