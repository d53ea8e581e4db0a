// Paints a report on a cube as a window shows it, after what a user did there; into a .pdf as it is printed.
//
//   picture CUBE FILE.png [--rows NAME,NAME] [--columns NAME,NAME] [--layers NAME] [--reporter] [--empty] [--page]
//   [--displays 3]
//   [--layout 1] [--chart Clustered] [--alone] [--nested]
//           [--click X,Y]... [--scroll ROWS] [--over X,Y] [--points 15] [--dark] [--size WIDTHxHEIGHT] [--density 2]
#include <cstdio>
#include <exception>

#include <QCommandLineParser>
#include <QGuiApplication>
#include <QImage>
#include <QPdfWriter>

#include "client/charts/chartframe.h"
#include "client/formats/celllooks.h"
#include "client/formats/formateditor.h"
#include "client/page/crosstab/crosstab.h"
#include "client/page/page.h"
#include "desktop/palette.h"

namespace {

// A report with its page, and the window that it believes to be in.
class Window : public page::PageHost, public grid::Host {
  public:
    // Puts the default report on the page as a single crosstab. The looks have to be in use in
    // both grid and page before anything is painted. use() relies on this crosstab being the only
    // frame at first.
    Window(cube::Cube& cube, int points)
        : report_(cube, *this), formats_(cube, defaults(points)), page_(report_, *this) {
        report_.fillByDefault();
        report_.use(looks_);
        page_.use(looks_, formats_);
        page_.add("Crosstab");
    }

    // Passes on what the grid reports, so that the page can follow each change of the report.
    void tell(grid::Hint hint, const grid::HintInfo& info) override { page_.hear(hint, info); }

    // The dimensions of a list, the first one outermost, take the place of what stands on an axis.
    void put(grid::AxisId axis, const QStringList& names) {
        // Only the first dimension found replaces the axis; each later one goes inside all that is
        // there. With "Products,Stores" Products takes over the axis and Stores is nested in it.
        grid::Insert how = grid::Insert::Replace;
        for (const QString& name : names)
            for (const cube::Dimension& dimension : report_.cube().dimensions()) {
                // Labels must match exactly. A name that no dimension has changes nothing.
                if (dimension.label() != name.toStdString()) continue;
                grid::Change change(report_, grid::UndoText::AddCategory);
                const std::vector<QmdsId> root{dimension.root().id()};
                const grid::Position position = how == grid::Insert::Replace ? grid::NoPosition : 0;
                // done() is called only after a successful edit, here and in the other methods
                // that change the report.
                if (report_.edit().insert({axis, position, 0}, root, how) == grid::Outcome::Done) change.done();
                how = grid::Insert::InsideAll;
            }
    }
    void toReporter() {
        grid::Change change(report_, grid::UndoText::ToReporter);
        if (report_.edit().setMode(grid::Mode::Reporter) == grid::Outcome::Done) change.done();
    }
    void markAbove(double value) {
        formats::FormatEditor edit(report_, formats_);
        // Only a lower limit is given, so the range is open above. The exception is stored under
        // its name first, because applyException finds it by that name.
        edit.setException({.name = "Large", .ranges = {{.style = "High Automatic Exceptions", .low = value}}});
        edit.applyException("Large");
    }
    void dragSelectionOver(page::Point at) {
        // The members go through pack and unpack, so the page gets what comes out of packed data
        // and not the selection's own members.
        page_.dragOver(at, {report_.unpack(report_.pack(page_.selection().members()))});
    }

    page::Page& page() { return page_; }

    // "Clustered", or "Clustered:depth"; "crosstab" adds none.
    void add(const QString& told, bool isNested) {
        // The first part is the kind, the rest are switches in any order. "SimpleBar:lying:values"
        // gives a bar chart that isn't upright, shows its values and has no depth.
        const QStringList parts = told.split(':');
        auto* chart = dynamic_cast<charts::ChartFrame*>(page_.add(parts[0].toStdString()));
        // The cast gives null for a frame that isn't a chart, and such a frame has no chart
        // settings to change.
        if (chart == nullptr) return;
        charts::ChartSettings settings = chart->settings();
        settings.hasDepth = parts.contains("depth");
        settings.isUpright = !parts.contains("lying");
        // Unlike the other switches this one can only turn something on: a kind that shows values
        // by itself keeps them.
        settings.showsValues = settings.showsValues || parts.contains("values");
        settings.showsFeelers = parts.contains("feelers");
        chart->set(settings);
        chart->setNested(isNested);
    }

    // Switches to Reporter mode first, with a Change of its own, and then removes all members on
    // rows and columns. Layers aren't selected, so they stay.
    void empty() {
        toReporter();
        grid::Change change(report_, grid::UndoText::DeleteCategories);
        grid::Selection all(report_);
        all.selectAll(grid::AxisId::Rows);
        all.selectAll(grid::AxisId::Columns);
        if (report_.edit().remove(all.members()) == grid::Outcome::Done) change.done();
    }

    // Paints the whole sheet, but lays the page out only within its printable part, so the margins
    // show the ground.
    QImage paintPage(const QPalette& palette, double density) {
        const page::Size paper = page_.paper().size;
        QImage image(QSize(paper.width, paper.height) * density, QImage::Format_RGB32);
        // Dividing by the image's own dots per inch keeps the scale in step with the image, whose
        // size depends on density alone. At 96 dots and a density of 2 the factor is 200 / 96,
        // about 2.08.
        page::Surface surface(image, page::Target::Preview, page::Theme(palette),
                              page::Scale::paper(1, density * 100 / image.logicalDpiX()));
        surface.fill({0, 0, paper.width, paper.height}, page::Tone::Ground);
        page_.layOut(surface, page_.paper().printable);
        page_.draw(surface);
        return image;
    }
    // The size is in units of the window, the image in pixels: 800x600 at a density of 2 gives
    // 1600x1200. The page is laid out in pixels, which is why pointOf scales positions as well.
    // Laying out comes before drawing, and each call does both.
    QImage paint(const QPalette& palette, QSize size, double density) {
        QImage image(size * density, QImage::Format_RGB32);
        image.setDevicePixelRatio(density);
        page::Surface surface(image, page::Target::Screen, page::Theme(palette), page::Scale::screen(density));
        const page::Rect window{0, 0, image.width(), image.height()};
        surface.fill(window, page::Tone::Ground);
        page_.layOut(surface, window);
        page_.draw(surface);
        return image;
    }
    void print(const QString& file) {
        QPdfWriter writer(file);
        // Uses the fixed theme and scale for paper, so palette, size and density have no influence
        // on a PDF.
        page::Surface surface(writer, page::Target::Pdf, page::Theme::paper(), page::Scale::paper());
        page_.print(surface);
    }

  private:
    // Static, because the constructor calls it while the members are still being made.
    static formats::Defaults defaults(int points) {
        formats::Defaults defaults;
        defaults.font.setPoints(points);
        return defaults;
    }

    // The order matters, as members are made from top to bottom: looks_ needs the grid and the
    // formats, and page_ needs the grid.
    grid::Grid report_;
    formats::FormatList formats_;
    formats::CellLooks looks_{report_, formats_, support::Region::user()};
    page::Page page_;
};

// Turns "X,Y" in units of the window into pixels; "10,20" at a density of 1.5 gives 15 and 30. A
// part that is missing or no number counts as 0.
page::Point pointOf(const QString& text, double density) {
    const QStringList parts = text.split(',');
    return {static_cast<int>(parts.value(0).toInt() * density), static_cast<int>(parts.value(1).toInt() * density)};
}

// Plays the user's actions in a fixed order, whatever the order of the options: frames first, then
// clicks, scrolling and dragging. It paints in between because painting is what lays out the page.
// The last picture is the result.
QImage use(Window& window, const QCommandLineParser& wishes) {
    const QStringList size = wishes.value("size").split('x');
    const double density = wishes.value("density").toDouble();
    const QPalette palette = wishes.isSet("dark") ? desktop::darkColours() : desktop::lightColours();
    const auto paint = [&] {
        if (wishes.isSet("page")) return window.paintPage(palette, density);
        return window.paint(palette, {size.value(0).toInt(), size.value(1).toInt()}, density);
    };
    paint();
    // The cast isn't checked. It holds because the page has just the crosstab from the constructor
    // at this point.
    auto& crosstab = static_cast<page::Crosstab&>(*window.page().active());
    page::CrosstabSettings settings = crosstab.settings();
    settings.layout = static_cast<page::CrosstabLayout>(wishes.value("layout").toInt());
    crosstab.set(settings);
    // Starts at 1 since one crosstab is there already, so 3 displays mean two more.
    for (int i = 1; i < wishes.value("displays").toInt(); ++i) window.page().add("Crosstab");
    for (const QString& chart : wishes.values("chart")) window.add(chart, wishes.isSet("nested"));
    // The crosstab goes only now, after its settings were made and the charts added. The reference
    // must not be used from here on.
    if (wishes.isSet("alone")) window.page().remove(crosstab);
    // Lays out the added frames, so that the clicks meet them where the final picture has them.
    paint();
    Qt::KeyboardModifiers keys;
    for (const QString& click : wishes.values("click")) {
        window.page().pointer(page::Pointer::Act::Press, pointOf(click, density), keys);
        window.page().pointer(page::Pointer::Act::Release, pointOf(click, density), keys);
        keys = Qt::ShiftModifier;
    }
    // Rows are turned into the page's own units by its step. The number may be a fraction; the
    // product is cut to a whole number.
    if (wishes.isSet("scroll"))
        window.page().scrollBy(
            page::Direction::Down,
            static_cast<int>(wishes.value("scroll").toDouble() * window.page().scrolling(page::Direction::Down).step));
    // Must follow the clicks, since it drags what they have selected.
    if (wishes.isSet("over")) window.dragSelectionOver(pointOf(wishes.value("over"), density));
    return paint();
}

}  // namespace

int main(int count, char** arguments) {
    // Has to be set before the application is made, because Qt chooses its platform then.
    // Offscreen needs no display.
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    QCommandLineParser parser;
    parser.addPositionalArgument("cube", "The cube file.");
    parser.addPositionalArgument("picture", "The picture to write, or a .pdf.");
    // Serves twice, for declaring the options and for applying them. Axes are therefore filled as
    // rows, columns, layers, in whatever order they were given.
    const std::pair<const char*, grid::AxisId> axes[] = {
        {"rows", grid::AxisId::Rows}, {"columns", grid::AxisId::Columns}, {"layers", grid::AxisId::Layers}};
    for (const auto& [name, axis] : axes)
        parser.addOption({name, QString("The dimensions on the %1, the outermost first.").arg(name), "NAME,NAME"});
    parser.addOptions({{"reporter", "As a Reporter report."},
                       {"empty", "As a Reporter report without members."},
                       {"above", "Marks figures from this one on.", "number"},
                       {"page", "In the page view."},
                       {"displays", "How many crosstabs share the window.", "number", "1"},
                       {"chart", "Adds a chart: \"Pie\", \"Clustered:depth\", \"SimpleBar:lying:values\".", "KIND"},
                       {"alone", "Without the crosstab."},
                       {"nested", "A chart for each group."},
                       {"layout", "0: a column for each level of rows; 1, 2: one for all.", "number", "0"},
                       {"click", "Where the pointer clicks; with Shift from the second click on.", "X,Y"},
                       {"scroll", "By how many rows.", "number"},
                       {"over", "Where the selected members are dragged to.", "X,Y"},
                       {"points", "The size of the report's font.", "number", "10"},
                       {"dark", "As on a dark desktop."},
                       {"size", "Of the window.", "WIDTHxHEIGHT", "800x600"},
                       {"density", "Pixels of the screen for each of the window.", "number", "1"}});
    parser.addHelpOption();
    // Ends the program by itself for --help and for unknown options.
    parser.process(program);
    // showHelp doesn't return, so both arguments exist below.
    if (parser.positionalArguments().size() != 2) parser.showHelp(2);
    const QString file = parser.positionalArguments()[1];
    try {
        // Comes before any chart is added, since page_.add looks for a kind by its name.
        charts::registerKinds();
        const cube::DataServer server;
        cube::Cube cube(server, {.source = parser.positionalArguments()[0].toStdString()});
        Window window(cube, parser.value("points").toInt());
        for (const auto& [name, axis] : axes)
            if (parser.isSet(name)) window.put(axis, parser.value(name).split(','));
        if (parser.isSet("reporter")) window.toReporter();
        if (parser.isSet("empty")) window.empty();
        if (parser.isSet("above")) window.markAbove(parser.value("above").toDouble());
        // A PDF takes the report and its charts, but none of the clicks, scrolling or layout that
        // use() handles.
        if (file.endsWith(".pdf")) {
            // Taken before the charts are added, as another frame could be the active one
            // afterwards.
            page::Frame& crosstab = *window.page().active();
            for (const QString& chart : parser.values("chart")) window.add(chart, parser.isSet("nested"));
            if (parser.isSet("alone")) window.page().remove(crosstab);
            return window.print(file), 0;
        }
        // Qt picks the format by the file's ending. If saving fails, the message follows and the
        // program returns 1.
        if (use(window, parser).save(file)) return 0;
        std::fprintf(stderr, "%s can't be written.\n", qPrintable(file));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
    }
    return 1;
}
