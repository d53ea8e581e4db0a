// Paints the report on a cube as a window shows it.
//
//   picture CUBE FILE.png [--dark] [--size WIDTHxHEIGHT] [--density 2]
#include <cstdio>
#include <exception>

#include <QCommandLineParser>
#include <QGuiApplication>
#include <QImage>

#include "client/cube/cube.h"
#include "client/grid/grid.h"
#include "client/page/page.h"
#include "client/page/surface.h"
#include "desktop/palette.h"

namespace {

QImage paint(page::Page& page, const QPalette& palette, QSize size, double density) {
    QImage image(size * density, QImage::Format_RGB32);
    image.setDevicePixelRatio(density);
    const page::Rect window{0, 0, image.width(), image.height()};
    page::Surface surface(image, page::Target::Screen, page::Theme(palette), page::Scale::screen(density));
    surface.fill(window, page::Tone::Ground);
    page.layOut(surface, window);
    page.draw(surface);
    return image;
}

}  // namespace

int main(int count, char** arguments) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    const QGuiApplication program(count, arguments);
    QCommandLineParser parser;
    parser.addPositionalArgument("cube", "The cube file.");
    parser.addPositionalArgument("picture", "The picture to write.");
    parser.addOption({"dark", "As on a dark desktop."});
    parser.addOption({"size", "Of the window.", "WIDTHxHEIGHT", "800x600"});
    parser.addOption({"density", "Pixels of the screen for each of the window.", "number", "1"});
    parser.addHelpOption();
    parser.process(program);
    if (parser.positionalArguments().size() != 2) parser.showHelp(2);
    const QStringList size = parser.value("size").split('x');
    try {
        const cube::DataServer server;
        cube::Cube cube(server, {.source = parser.positionalArguments()[0].toStdString()});
        grid::Host host;
        grid::Grid report(cube, host);
        report.fillByDefault();
        page::PageHost window;
        page::Page page(report, window);
        page.add("Crosstab");
        const QPalette palette = parser.isSet("dark") ? desktop::darkColours() : desktop::lightColours();
        const QImage picture =
            paint(page, palette, {size.value(0).toInt(), size.value(1).toInt()}, parser.value("density").toDouble());
        if (picture.save(parser.positionalArguments()[1])) return 0;
        std::fprintf(stderr, "%s can't be written.\n", qPrintable(parser.positionalArguments()[1]));
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s\n", error.what());
    }
    return 1;
}
