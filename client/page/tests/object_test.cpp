// An object of another program that a report's file brings: a labelled place among the displays of the page view.
#include <QImage>

#include <re2/re2.h>

#include "client/page/page.h"
#include "client/report/tests/reportfixture.h"
#include "platform/paths/paths.h"

namespace page {
namespace {

// Tests an object element that was written into a saved report by hand: it is read, moved by a
// drag, saved and undone, and all but its place must come back as it was. The fixture is itself
// the host of each page, so pages are built with `*this`.
class ObjectTest : public report::ReportTest, public PageHost {
  protected:
    // The middle Rect is the place that the test drags. The other two, the attributes and the
    // ImageSpec only have to survive.
    static constexpr const char* Object =
        "<OLE Count=\"1\" Other=\"kept\"><Rect T=\"0\" B=\"9\" L=\"0\" R=\"9\" />"
        "<Rect T=\"300\" B=\"400\" L=\"200\" R=\"350\" /><Rect T=\"0\" B=\"9\" L=\"0\" R=\"9\" />"
        "<ImageSpec Specification=\"AAECAwQ=\" /></OLE>";

    // As another program would have saved it.
    std::string withObject() {
        // Saving with a page added gives the file a ChartLayout, before whose end tag the object
        // is then put.
        const auto report = open(build());
        Page page(report->grid(), *this);
        report->add(page);
        report->save(file("object.qmx"));
        report->remove(page);
        const std::string text = platform::readFile(file("object.qmx")).value();
        write("object.qmx", replaced(text, "</ChartLayout>", Object + std::string("</ChartLayout>")));
        return file("object.qmx");
    }
    // `pattern` is a regular expression, and every match is replaced.
    static std::string replaced(std::string text, const char* pattern, const std::string& with) {
        RE2::GlobalReplace(&text, pattern, with);
        return text;
    }
    // The element as the report has it now, in one line.
    static std::string elementIn(const std::string& text) {
        // The 6 is the length of the end tag, which belongs to the element. Without an object the
        // result is empty.
        const std::size_t begin = text.find("<OLE"), end = text.find("</OLE>");
        return begin == text.npos ? "" : replaced(text.substr(begin, end + 6 - begin), ">\\s+<", "><");
    }
    // Lays the page out anew for each question, since a hit depends on the target it was laid out
    // for.
    static const Frame* at(Page& page, Target target, Point point) {
        QImage image(850, 1100, QImage::Format_RGB32);
        Surface surface(image, target, Theme::paper(), target == Target::Screen ? Scale::screen() : Scale::paper());
        page.layOut(surface, {50, 50, 800, 1050});
        return page.hit(point).frame;
    }
};

TEST_F(ObjectTest, KeepsAllButItsPlace) {
    const auto report = open(withObject());
    Page page(report->grid(), *this);
    page.setPaper({});
    report->add(page);
    const std::string before = elementIn(report->history().present());
    EXPECT_EQ(replaced(before, "/>", " />"), Object);
    const Point inside{250, 350}, border{200, 320};
    const auto isObject = [](const Frame* frame) { return frame != nullptr && frame->kind() == "OLE"; };
    EXPECT_FALSE(isObject(at(page, Target::Screen, inside)));
    EXPECT_FALSE(isObject(at(page, Target::Pdf, inside)));
    ASSERT_TRUE(isObject(at(page, Target::Preview, inside)));

    // The point lies on the left border, between top 300 and bottom 400. The drag adds 100 across
    // and 50 down, so L 200 becomes 300 and T 300 becomes 350.
    page.pointer(Pointer::Act::Press, border);
    page.pointer(Pointer::Act::Move, {border.x + 100, border.y + 50});
    page.pointer(Pointer::Act::Release, {border.x + 100, border.y + 50});
    EXPECT_TRUE(isObject(at(page, Target::Preview, {440, 440})));
    const std::string moved =
        replaced(before, "T=\"300\" B=\"400\" L=\"200\" R=\"350\"", "T=\"350\" B=\"450\" L=\"300\" R=\"450\"");
    // Had the pattern found nothing, `moved` would equal `before`, and the next check would pass
    // for an object that never moved.
    EXPECT_NE(moved, before);
    report->save(file("object.qmx"));
    EXPECT_EQ(elementIn(replaced(platform::readFile(file("object.qmx")).value(), " />", "/>")), moved);
    // A single undo must take back the whole drag.
    report->go(report::UndoHistory::Way::Undo);
    EXPECT_EQ(elementIn(report->history().present()), before);
    report->remove(page);
}

}  // namespace
}  // namespace page
