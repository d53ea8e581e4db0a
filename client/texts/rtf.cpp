/*
 * Writes a text as RTF and reads RTF as far as texts can keep it. toRtf makes the body first,
 * because fonts and colours get their numbers as runs use them, and then puts the tables in front.
 * Reader goes through the scanner's groups, words and texts with one current format, which is
 * saved where a group begins and comes back when it is left; what it has collected goes through
 * tidied. Variables travel as text between two marks, so both directions have to agree on these.
 */
#include "client/texts/rtf.h"

#include <algorithm>
#include <optional>
#include <utility>

#include <QString>

#include "client/support/texts/matching.h"
#include "client/support/texts/richtext.h"

namespace texts {

namespace {

using formats::Align;
using formats::Font;
using formats::TextLines;

// Adds a value that isn't there yet at the end. The number is taken before push_back, which may
// make the iterator invalid.
template <class Value>
std::size_t numberOf(std::vector<Value>& table, const Value& value) {
    const auto found = std::ranges::find(table, value);
    const std::size_t number = found - table.begin();
    if (found == table.end()) table.push_back(value);
    return number;
}

// Letters that aren't in ASCII go by their number, with a "?" for readers that know none.
std::string escaped(const std::string& text, bool isRightToLeft) {
    constexpr char digits[] = "0123456789abcdef";
    std::string rtf;
    for (const QChar letter : QString::fromStdString(text)) {
        const ushort code = letter.unicode();
        // In runs from right to left ASCII letters are written in hex, too: "A" becomes \'41. That
        // test stands before those for tabs and braces, which then need no form of their own.
        if (code >= 0x80)
            rtf += "\\u" + std::to_string(static_cast<short>(code)) + "?";
        else if (isRightToLeft || code == Mark)
            rtf += {'\\', '\'', digits[code >> 4], digits[code & 0xF]};
        else if (code == '\t')
            rtf += "\\tab ";
        else if (code == '\\' || code == '{' || code == '}')
            rtf += {'\\', static_cast<char>(code)};
        else
            rtf += static_cast<char>(code);
    }
    return rtf;
}

// A line over the text has no word here: Over gives nothing, and OverAndDoubleUnder only the
// double line below.
std::string styleOf(const Font& font) {
    std::string style;
    if (font.isBold()) style += "\\b";
    if (font.italic) style += "\\i";
    if (font.lines == TextLines::DoubleUnder || font.lines == TextLines::OverAndDoubleUnder)
        style += "\\uldb";
    else if (font.lines != TextLines::None && font.lines != TextLines::Over)
        style += "\\ul";
    if (font.strikeOut) style += "\\strike";
    return style;
}

}  // namespace

// A run of 12 points in the first font and colour comes out as {\f0\ltrch\fs24\cf1 Sales}. Sizes
// are in half points, the blank ends the last word, and the group keeps the format from reaching
// the next run.
std::string toRtf(const RichText& text) {
    std::vector<std::string> faces;
    std::vector<formats::Color> colors;
    std::string body = "\\pard";
    for (const Paragraph& paragraph : text.paragraphs) {
        if (&paragraph != &text.paragraphs.front()) body += "\\par";
        // Written for each paragraph, since in RTF an alignment goes on behind \par until another
        // word changes it.
        body += paragraph.align == Align::Center ? "\\qc" : paragraph.align == Align::Right ? "\\qr" : "\\ql";
        for (const Run& run : paragraph.runs) {
            const std::string written = run.isVariable ? Mark + run.text + Mark : run.text;
            // Colours count from 1, because the table below begins with an empty entry, number 0.
            body += "{\\f" + std::to_string(numberOf(faces, run.font.face)) +
                    (run.isRightToLeft ? "\\rtlch" : "\\ltrch") + "\\fs" + std::to_string(2 * run.font.points()) +
                    "\\cf" + std::to_string(1 + numberOf(colors, run.font.color)) + styleOf(run.font) + " " +
                    escaped(written, run.isRightToLeft) + "}";
        }
    }
    std::string rtf = "{\\rtf1\\ansi\\deff0{\\fonttbl";
    // A semicolon ends a name in this table, so one within a name is written in hex. That happens
    // after the escaping, which would otherwise double the new backslash.
    for (std::size_t i = 0; i < faces.size(); ++i)
        rtf += "{\\f" + std::to_string(i) + "\\fcharset0 " +
               support::replaceAll(escaped(faces[i], false), ";", "\\'3b") + ";}";
    rtf += "}{\\colortbl;";
    for (const formats::Color color : colors)
        rtf += "\\red" + std::to_string(formats::redOf(color)) + "\\green" + std::to_string(formats::greenOf(color)) +
               "\\blue" + std::to_string(formats::blueOf(color)) + ";";
    return rtf + "}" + body + "}";
}

namespace {

// Good for one read, which moves the text out. From the constructor on there is a last paragraph,
// so back() can be used without a check.
class Reader {
  public:
    explicit Reader(std::string_view rtf) : scanner_(rtf) { text_.paragraphs.emplace_back(); }

    RichText read() {
        using Kind = support::RichTextScanner::Kind;
        while (scanner_.next()) {
            const bool begins = scanner_.kind() == Kind::GroupBegins;
            // outer_ holds one saved format for each open group. Where a group begins, depth
            // already counts it: at depth 2 one format stays, and the push makes it two. Comparing
            // depths also catches up with groups that skipGroup has gone through.
            leaveGroups(scanner_.depth() - (begins ? 1 : 0));
            if (begins) outer_.push_back(now_);
            if (scanner_.kind() == Kind::Word) readWord();
            if (scanner_.kind() == Kind::Text) addText(scanner_.text());
        }
        return tidied(std::move(text_));
    }

  private:
    struct Format {
        Font font = usualFont();
        bool isRightToLeft = false;
        int replacements = 1;  // letters behind one that is told by its number, for readers that know none
    };

    // So many stay open.
    void leaveGroups(int open) {
        // A negative depth, as from more ends than beginnings, counts as 0.
        while (static_cast<int>(outer_.size()) > std::max(open, 0)) {
            now_ = std::move(outer_.back());
            outer_.pop_back();
        }
    }

    // Parts that are no text: up to the end of the group in which they stand.
    void skipGroup() {
        // Goes on until the depth falls below that of the group in which the word stands, so
        // groups inside it are passed over, too. The end of the input stops it as well.
        const int outside = scanner_.depth() - 1;
        while (scanner_.depth() > outside && scanner_.next()) {
        }
    }

    void readWord() {
        const std::string word = scanner_.text();
        const std::optional<int> number = scanner_.number();
        const auto is = [&](std::string_view other) { return word == other; };
        constexpr std::string_view others[] = {"stylesheet", "info",    "pict",    "object",  "footnote",
                                               "header",     "headerl", "headerr", "headerf", "footer",
                                               "footerl",    "footerr", "footerf", "filetbl", "listtable"};
        // A word ends the skipping, even if fewer letters came than were announced.
        toSkip_ = 0;
        if (is("fonttbl")) {
            fonts_ = scanner_.readFonts();
        } else if (is("colortbl")) {
            colors_ = scanner_.readColours();
        } else if (std::ranges::find(others, word) != std::end(others)) {
            skipGroup();
        } else if (!readFont(word, number) && !readParagraph(word) && is("u") && number) {
            // Negative numbers wrap round, so -1279 becomes 0xFB01 again.
            const auto code = static_cast<ushort>(*number);
            units_ += QChar(code);
            // Set before the return below, since the first half of a pair has its own replacements
            // behind it.
            toSkip_ = now_.replacements;
            if (QChar::isHighSurrogate(code)) return;  // the other half follows
            add(std::exchange(units_, {}).toStdString());
        }
    }

    bool readFont(const std::string& word, std::optional<int> number) {
        Font& font = now_.font;
        // A word without a number switches on and one with 0 off, as \b and \b0 do.
        const bool isOn = number.value_or(1) != 0;
        const auto is = [&](std::string_view other) { return word == other; };
        if (is("b")) {
            font.weight = isOn ? Font::Bold : Font::Normal;
        } else if (is("i")) {
            font.italic = isOn;
        } else if (is("ul") || is("uldb") || is("ulnone")) {
            font.lines = !isOn || is("ulnone") ? TextLines::None : is("ul") ? TextLines::Under : TextLines::DoubleUnder;
        } else if (is("strike")) {
            font.strikeOut = isOn;
        } else if (is("plain")) {
            // Face, size, colour and direction stay as they are.
            font.weight = Font::Normal;
            font.italic = font.strikeOut = false;
            font.lines = TextLines::None;
        } else if (is("fs") && number) {
            constexpr int Most = 2 * 1000;
            // Half points are rounded up, so 23 gives 12 just as 24 does. The wide limit only
            // keeps the sum from overflowing; tidied later brings the size down to 127.
            font.setPoints((std::clamp(*number, 2, Most) + 1) / 2);
        } else if (is("f") && number) {
            // Looked up at once, so the font table has to come before the text that uses it. An
            // unknown number or a font without a name leaves the face as it was.
            const auto found = std::ranges::find(fonts_, *number, &support::RichTextFont::number);
            if (found != fonts_.end() && !found->name.empty()) font.face = found->name;
        } else if (is("cf") && number) {
            // A number outside the table and an entry without a colour both give black.
            const bool isThere = *number >= 0 && *number < static_cast<int>(colors_.size());
            font.color = isThere ? colors_[*number].value_or(formats::Black) : formats::Black;
        } else if (is("rtlch") || is("rtlpar") || is("ltrch") || is("ltrpar")) {
            now_.isRightToLeft = word.starts_with('r');
        } else if (is("uc") && number) {
            now_.replacements = std::clamp(*number, 0, 16);
        } else {
            return false;
        }
        return true;
    }

    bool readParagraph(const std::string& word) {
        constexpr std::pair<std::string_view, Align> aligns[] = {
            {"pard", Align::Left}, {"ql", Align::Left}, {"qc", Align::Center}, {"qr", Align::Right}};
        constexpr std::pair<std::string_view, std::string_view> signs[] = {
            {"tab", "\t"},   {"cell", "\t"},  {"~", " "},      {"_", "-"},         {"emdash", "—"},   {"endash", "–"},
            {"bullet", "•"}, {"lquote", "‘"}, {"rquote", "’"}, {"ldblquote", "“"}, {"rdblquote", "”"}};
        for (const auto& [name, align] : aligns)
            if (word == name) return text_.paragraphs.back().align = align, true;
        for (const auto& [name, sign] : signs)
            if (word == name) return add(std::string(sign)), true;
        if (word != "par" && word != "line" && word != "row") return false;
        // A variable can't go over the end of a line. Without its second mark the name so far
        // stays plain text, and the empty run added next stands by itself instead of going into
        // it.
        isInVariable_ = false;
        add({});  // whose font an empty paragraph keeps
        // The new paragraph takes over the alignment, which holds until a word changes it.
        text_.paragraphs.push_back({.runs = {}, .align = text_.paragraphs.back().align});
        return true;
    }

    void addText(std::string_view text) {
        for (; toSkip_ > 0 && !text.empty(); --toSkip_) {
            // A letter is its first byte and those behind it whose top bits are 10, so no UTF-8
            // letter is cut in two. What is still to be skipped when the text is used up waits for
            // the next one.
            text.remove_prefix(1);
            while (!text.empty() && (text.front() & 0xC0) == 0x80) text.remove_prefix(1);
        }
        add(text);
    }

    // Marks stand on both sides of a variable, whose name may come in pieces.
    void add(std::string_view text) {
        std::vector<Run>& runs = text_.paragraphs.back().runs;
        // Of "Sales, ", mark, "Date", mark, the first round makes the run "Sales, " and an empty
        // one behind the mark. The second puts "Date" into that and makes it a variable at the
        // closing mark. Empty runs left over go in tidied.
        while (true) {
            const std::size_t end = std::min(text.find(Mark), text.size());
            // A name in several pieces grows in the run that was begun at its mark, and keeps the
            // font from there.
            if (isInVariable_ && !runs.empty())
                runs.back().text += text.substr(0, end);
            else
                runs.push_back({std::string(text.substr(0, end)), now_.font, false, now_.isRightToLeft});
            if (end == text.size()) return;
            text.remove_prefix(end + 1);
            // The run at the back holds nothing but the name, since each mark begins a new one.
            if (isInVariable_) runs.back().isVariable = true;
            isInVariable_ = !isInVariable_;
            runs.push_back({{}, now_.font, false, now_.isRightToLeft});
        }
    }

    support::RichTextScanner scanner_;
    std::vector<support::RichTextFont> fonts_;
    std::vector<std::optional<std::uint32_t>> colors_;
    Format now_;
    std::vector<Format> outer_;  // of the groups round this one
    RichText text_;
    // Holds the first half of a letter that is told by two numbers until the second one comes.
    QString units_;
    int toSkip_ = 0;
    bool isInVariable_ = false;
};

}  // namespace

RichText fromRtf(std::string_view rtf) {
    return Reader(rtf).read();
}

}  // namespace texts
