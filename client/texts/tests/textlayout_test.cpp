// Lines of a text, measured by characters of 10 by 20.
#include "client/texts/textlayout.h"

#include <gtest/gtest.h>

#include <QPainter>

#include "client/texts/markup.h"

namespace texts {
namespace {

std::string value(std::string_view name) {
    return "<" + std::string(name) + ">";
}

TEST(TextLayout, BreaksLinesWhereTheyMayEnd) {
    const page::Surface surface = page::Surface::measuring({10, 20});
    const auto lines = [&](const char* markup, int width) {
        return TextLayout(fromMarkup(markup), surface, width, value).height() / 20;
    };
    EXPECT_EQ(lines("", 100), 0);
    EXPECT_EQ(lines("<P></P><P>a</P>", 100), 2);
    EXPECT_EQ(lines("<P>one two</P>", 70), 1);
    EXPECT_EQ(lines("<P>one two </P>", 70), 1);  // a blank at the end needs no room
    EXPECT_EQ(lines("<P>one two</P>", 60), 2);
    EXPECT_EQ(lines("<P>one <B>tw</B>o</P>", 60), 2);  // a word in two fonts is one
    EXPECT_EQ(lines("<P>abcdefghij</P>", 40), 3);      // one that is wider than the text
    EXPECT_EQ(lines("<P><Var>Date</Var> <Var>x</Var></P>", 60), 2);
    EXPECT_EQ(lines("<P>abcdef</P>", 1), 6);
    EXPECT_EQ(lines("<P>a&#9;b</P>", 82), 1);
    EXPECT_EQ(lines("<P>a&#9;b</P>", 81), 2);
}

// Who reads from right to left meets the first words on the right, in whatever font they are.
TEST(TextLayout, OrdersWhatIsReadFromTheRight) {
    const auto middleOf = [](const char* markup, bool (*isInk)(QColor)) {
        QImage image(400, 40, QImage::Format_RGB32);
        image.fill(Qt::white);
        {
            page::Surface surface(image, page::Target::Picture, page::Theme::paper(), page::Scale::screen());
            TextLayout(fromMarkup(markup), surface, 400, value).draw(surface, {0, 0});
        }
        double sum = 0, count = 0;
        for (int y = 0; y < image.height(); ++y)
            for (int x = 0; x < image.width(); ++x)
                if (isInk(image.pixelColor(x, y))) sum += x, ++count;
        return sum / count;
    };
    const auto isRed = [](QColor color) { return color.red() > color.blue() + 100; };
    const auto isBlue = [](QColor color) { return color.blue() > color.red() + 100; };
    constexpr const char *latin = "<P><Font Color=red>one</Font><Font Color=blue> two</Font></P>",
                         *hebrew = "<P><Font Color=red>אחת</Font><Font Color=blue> שתיים</Font></P>";
    EXPECT_LT(middleOf(latin, isRed), middleOf(latin, isBlue));
    EXPECT_GT(middleOf(hebrew, isRed), middleOf(hebrew, isBlue));
}

// The letters of one line stand on the same level, however large they are.
TEST(TextLayout, SharesTheBaseline) {
    QImage image(400, 200, QImage::Format_RGB32);
    image.fill(Qt::white);
    {
        page::Surface surface(image, page::Target::Picture, page::Theme::paper(), page::Scale::screen());
        const auto text =
            fromMarkup("<P><Span Style=\"font-size:40pt\">H</Span><Span Style=\"font-size:12pt\">H</Span></P>");
        TextLayout(text, surface, 400, value).draw(surface, {0, 0});
    }
    std::vector<int> bottoms;  // of each letter, from the left
    bool wasInk = false;
    for (int x = 0; x < image.width(); ++x) {
        int bottom = -1;
        for (int y = 0; y < image.height(); ++y)
            if (qGray(image.pixel(x, y)) < 100) bottom = y;
        if (bottom >= 0 && !wasInk) bottoms.push_back(bottom);
        wasInk = bottom >= 0;
    }
    ASSERT_GE(bottoms.size(), 2U);
    EXPECT_NEAR(bottoms.front(), bottoms.back(), 1);
}

}  // namespace
}  // namespace texts
