// The forms in which texts are kept and exchanged: what goes in comes out again, whoever wrote it.
#include <sstream>

#include <gtest/gtest.h>

#include "client/texts/markup.h"
#include "client/texts/pagetexts.h"
#include "client/texts/rtf.h"
#include "client/texts/tests/randomtext.h"

namespace texts {
namespace {

// Paragraphs by "|", each behind "c:" or "r:" where it stands in the middle or right; variables in brackets, and how a
// run looks before it.
std::string shown(const RichText& text) {
    std::string all;
    for (const Paragraph& paragraph : text.paragraphs) {
        // Compares addresses, because a first paragraph without text leaves the string empty and
        // would lose its bar: "|b" is an empty paragraph and then b.
        if (&paragraph != &text.paragraphs.front()) all += '|';
        if (paragraph.align != formats::Align::Left) all += paragraph.align == formats::Align::Center ? "c:" : "r:";
        for (const Run& run : paragraph.runs) {
            const formats::Font& font = run.font;
            if (font.isBold()) all += '*';
            if (font.italic) all += '/';
            if (font.lines == formats::TextLines::Under) all += '_';
            if (font.strikeOut) all += '-';
            // Ten points are the usual size and aren't shown.
            if (font.points() != 10) all += std::to_string(font.points());
            if (font.color == formats::rgb(255, 0, 0)) all += '!';
            if (run.isRightToLeft) all += '<';
            all += run.isVariable ? '[' + run.text + ']' : run.text;
        }
    }
    return all;
}

TEST(Markup, IsReadAsOthersWriteIt) {
    // A Br begins a new paragraph with the same alignment. Font sizes are steps, so 5 gives 16
    // points and 1 gives 8, and a closed Font returns to the one around it. An element that isn't
    // known, such as Center, stays in the text as it was written.
    const std::pair<const char*, const char*> cases[] = {
        {"<P Align=Center>Sales</P>", "c:Sales"},
        {"<P>Sales, <Var>Date</Var></P>", "Sales, [Date]"},
        {"<p>By <var>CURRENT ROW</var> and <VAR>date(yyyy)</VAR></p>", "By [Current Row] and [Date(yyyy)]"},
        {"<P>a</P> <P>b</P>\n  <P>c</P>", "a|b|c"},
        {"<P></P><P>b</P>", "|b"},
        {"<P Align=\"right\">a<Br>b</P>", "r:a|r:b"},
        {"<DIV Align=Center><P>a</P><P Align=Left>b</P></DIV><P>c</P>", "c:a|b|c"},
        {"<B>a</B><I>b</I><U>c</U><S>d</S>e", "*a/b_c-de"},
        {"<Font Size=5 Color=red>a<Font Size=1>b</Font>c</Font>d", "16!a8!b16!cd"},
        {"<Font Color=#ff0000>a</Font><Font Color=orange>b</Font>", "!ab"},
        {"<Span Style=\"font-size:12pt;font-weight:bold;zoom:2\">a</Span>b", "*12ab"},
        {"<Span DIR=RTL>a</Span>", "<a"},
        // Each reference is decoded once.
        {"a &amp;lt; b &amp;nbsp; &lt;B&gt; &#9786; &no;", "a &lt; b &nbsp; <B> ☺ &no;"},
        {"a < b <B>c", "a < b *c"},
        {"<HTML><HEAD><TITLE>x</TITLE></HEAD><BODY class=y>Sales", "Sales"},
        // A tag ends at its ">", whatever its attributes are.
        {"<P Align>a</P><Font Color>b</Font>", "a|b"},
        {"<Font Face=\"Arial>a", "a"},
        {"<Center>a</Center>", "<Center>a"},
        {"", ""},
        {"<P></P>", ""},
    };
    for (const auto& [markup, expected] : cases) EXPECT_EQ(shown(fromMarkup(markup)), expected) << markup;
}

TEST(Rtf, IsReadAsOthersWriteIt) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({\rtf1\ansi\deff0{\fonttbl{\f37 Code;}}{\colortbl;\red255;}{\stylesheet Normal;}\pard\qc\f37\fs24 a{\b b}c})",
         "c:12a*12b12c"},
        {R"({\rtf1 {\*\generator x;}\cf7 a\par\ql\strike b\strike0 c\line{\pict 00ff}d\par})", "a|-bc|d|"},
        {R"({\rtf1 \u8364?\'80 \u-10179?\u-8704? \~\emdash{}\rtlch x)", "€€ 😀  —<x"},
        {"{\\rtf1 \x7F"
         "Date\x7F, \\'7fCurrent Row\\'7f \x7Fopen",
         "[Date], [Current Row] open"},
        {"}}}{{{", ""},
    };
    for (const auto& [rtf, expected] : cases) EXPECT_EQ(shown(fromRtf(rtf)), expected) << rtf;
}

TEST(RichText, ComesBackFromEachForm) {
    std::mt19937 random(50);
    for (int round = 0; round < 400; ++round) {
        const RichText text = randomText(random);
        pugi::xml_document written, read;
        write(written.append_child("TextFrame"), text);
        std::ostringstream out;
        // The tabs and line breaks between the elements must not become part of the text.
        written.save(out, "\t");  // as files have it
        ASSERT_TRUE(read.load_string(out.str().c_str()));
        // The document called `read` hides the function of that name, hence the namespace.
        ASSERT_EQ(texts::read(read.first_child()), text) << out.str();
        ASSERT_EQ(fromMarkup(toMarkup(text)), text) << toMarkup(text);
        // Scripts get their paragraphs as Div, so this form has to come back as well.
        ASSERT_EQ(fromMarkup(toMarkup(text, "Div")), text) << toMarkup(text, "Div");
        ASSERT_EQ(fromRtf(toRtf(text)), text) << toRtf(text);
    }
}

TEST(RichText, EndsWhereItIsDamaged) {
    std::mt19937 random(51);
    // Spoils up to four places: about one in three loses as many as 19 bytes, the others get a
    // sign that means something in markup or RTF. It works on bytes, so a letter of several bytes
    // may be cut in two.
    const auto damaged = [&](std::string text) {
        for (int i = 0; i < 4 && !text.empty(); ++i) {
            const std::size_t at = random() % text.size();
            if (random() % 3 == 0)
                text.erase(at, random() % 20);
            else
                text[at] = "<>&;\"'=\\{}/u \x7F"[random() % 14];
        }
        return text;
    };
    for (int round = 0; round < 2000; ++round) {
        const RichText text = randomText(random);
        const RichText markup = fromMarkup(damaged(toMarkup(text))), rtf = fromRtf(damaged(toRtf(text)));
        // What a damaged text should say can't be known. It is enough that reading ends and that
        // tidying the result again changes nothing.
        ASSERT_EQ(tidied(markup), markup);
        ASSERT_EQ(tidied(rtf), rtf);
    }
}

// ---- Pictures

QImage sample(QImage::Format format) {
    // Five pixels of one byte don't fill a multiple of four bytes, so the indexed rows end in
    // padding that mustn't be taken for pixels.
    QImage image(5, 3, format);
    // The table has to be there before the pixels, which are only indexes into it.
    if (format == QImage::Format_Indexed8) image.setColorTable({qRgb(1, 2, 3), qRgb(200, 100, 0)});
    // Indexed pixels alternate between the two colours. The others differ in each place, so
    // swapped rows or columns would show, and their alpha runs from 100 to 104.
    for (int y = 0; y < 3; ++y)
        for (int x = 0; x < 5; ++x)
            format == QImage::Format_Indexed8 ? image.setPixel(x, y, (x + y) % 2)
                                              : image.setPixel(x, y, qRgba(50 * x, 80 * y, 7, 100 + x));
    return image;
}

TEST(Pictures, KeepEachPixel) {
    for (const QImage::Format format : {QImage::Format_RGB32, QImage::Format_ARGB32, QImage::Format_Indexed8}) {
        const QImage image = sample(format);
        const auto again = unpack(pack(image));
        ASSERT_NE(again, nullptr);
        // Both are brought to one format, since the image may come back in another than it had.
        EXPECT_EQ(again->convertToFormat(QImage::Format_ARGB32), image.convertToFormat(QImage::Format_ARGB32))
            << format;
    }
}

TEST(Pictures, AreNoneWhenTheirBytesAreMissing) {
    const QByteArray bytes = pack(sample(QImage::Format_RGB32));
    // Changes a fresh copy each time, so one case doesn't spoil the next. Numbers in the header
    // have their lowest byte first: 255, 255, 255, 127 is 2147483647.
    const auto with = [&](qsizetype offset, std::initializer_list<int> values) {
        QByteArray changed = bytes;
        for (const int value : values) changed[offset++] = static_cast<char>(value);
        return unpack(changed);
    };
    // The header says 40 already, so this changes nothing and proves that the bytes can be read
    // before they are spoiled.
    EXPECT_NE(with(0, {40}), nullptr);
    EXPECT_EQ(with(0, {41}), nullptr);                   // no such header
    EXPECT_EQ(with(4, {255, 255, 255, 255}), nullptr);   // width -1
    EXPECT_EQ(with(8, {4}), nullptr);                    // a row more than there are
    EXPECT_EQ(with(4, {255, 255, 255, 127}), nullptr);   // as wide as can be
    EXPECT_EQ(with(14, {7}), nullptr);                   // bits for each pixel
    EXPECT_EQ(with(32, {255, 255, 255, 255}), nullptr);  // colours
    std::mt19937 random(52);
    for (int round = 0; round < 3000; ++round) {
        QByteArray damaged = bytes;
        // The places lie in the 40 bytes of the header and the four behind it, where damage
        // changes sizes and not just colours.
        for (int i = 0; i < 3; ++i) damaged[random() % 44] = static_cast<char>(random());
        // One in four is also cut to a random shorter length, down to nothing.
        damaged.resize(random() % 4 == 0 ? random() % damaged.size() : damaged.size());
        // An image or null are both fine here; only the reading itself is tested.
        unpack(damaged);
    }
}

TEST(Pictures, StandAsTheyAreAligned) {
    // The picture is 40 wide. In a width of 200 the middle puts it at (200 - 40) / 2 = 80 and the
    // right at 160, while the default keeps its own 10. Top and bottom never change.
    const Picture picture{.image = nullptr, .place = {10, 5, 50, 25}};
    const std::pair<formats::Align, int> cases[] = {{formats::Align::Default, 10},
                                                    {formats::Align::Left, 0},
                                                    {formats::Align::Center, 80},
                                                    {formats::Align::Right, 160}};
    for (const auto& [align, left] : cases) {
        Picture aligned = picture;
        aligned.align = align;
        EXPECT_EQ(aligned.placeIn(200), (page::Rect{left, 5, left + 40, 25}));
    }
    const auto sizeOf = [](int width, int height) {
        const page::Rect place = placed(std::make_shared<QImage>(width, height, QImage::Format_RGB32)).place;
        return std::pair(place.width(), place.height());
    };
    EXPECT_EQ(sizeOf(400, 100), std::pair(400, 100));
    // Too large a picture is made smaller in both directions alike, here to half.
    EXPECT_EQ(sizeOf(600, 400), std::pair(300, 200));
}

}  // namespace
}  // namespace texts
