// Writes text models: the words, texts and numbers of which all statements are made.
//
// Two kinds of output: a file, whose lines are wrapped behind column 70 and whose statements are parted by a blank
// line; and the lines for a build server, one for each statement. What can't be written ends the whole run with
// WriteFailure.
#pragma once

#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "builder/engine/text/context.h"
#include "builder/engine/text/keyword.h"

namespace engine {

enum class StatementForm : std::uint8_t;

struct WriteFailure {
    language::Outcome error;
};

// Takes the lines for a build server. Both return a message when it refuses.
class LineSink {
  public:
    virtual ~LineSink() = default;
    virtual Outcome line(std::string_view line) = 0;
    virtual Outcome flush() = 0;
};

class Writer {
  public:
    // The file stays open.
    explicit Writer(std::FILE* file) : file_(file) {}
    // With `echo`, each line is also added to that file.
    explicit Writer(LineSink& lines, std::FILE* echo = nullptr) : file_(echo), lines_(&lines) {}
    Writer(const Writer&) = delete;
    Writer& operator=(const Writer&) = delete;

    bool toFile() const { return lines_ == nullptr; }
    bool withIds = true;

    void word(Keyword keyword);
    void word(std::string_view text);
    // The word for a code in a list of words.
    void item(language::MessageId list, unsigned code);
    // In the quotes that the text lacks. One with both kinds has its double quotes turned into single ones. Names have
    // to stand on one line: where they have line ends, as codes from data can, blanks take their place.
    void text(std::string_view text);
    // The same, but one with both kinds, or too long for one token, comes in pieces that the reader joins.
    void exactText(std::string_view text);
    // In pieces of at most 71 bytes, none of which has both kinds of quotes. Also when empty.
    void longText(std::string_view text);
    void number(std::uint64_t number);
    void signedNumber(std::int64_t number);
    // With as many digits as it takes to read the same number back.
    void real(double number);
    void flag(bool value);
    // As it stands, with line ends.
    void verbatim(std::string_view text);
    void marked(std::string_view text);  // the same between its marks

    // By its id; without ids by its name, a level by the name it goes by.
    void reference(Ref<Object> object);
    // Id, if wanted, and name of the object that a statement is about.
    void head(ObjectId id, std::string_view name);

    void endStatement();
    void newLine();
    // All that was written reaches the file or the server.
    void finish();

  private:
    void put(std::string_view text);
    void quoted(std::string_view text);
    void wrap();
    void writeOut();

    std::FILE* file_;
    LineSink* lines_ = nullptr;
    std::string buffer_;
    std::size_t column_ = 0;
};

}  // namespace engine
