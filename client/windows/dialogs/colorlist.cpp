/*
 * Fills a combo box with a fixed table of named colours, each with a small painted swatch as its
 * icon and its number as the item's data.
 */
#include "client/windows/dialogs/colorlist.h"

#include <QComboBox>
#include <QPainter>

#include "client/formats/color.h"
#include "desktop/drawing.h"
#include "desktop/palette.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

const std::vector<desktop::Option>& standardColors() {
    using formats::rgb;
    // Static, so the table is built once and the returned reference stays valid.
    static const std::vector<desktop::Option> colors = {
        {"Black", rgb(0, 0, 0)},       {"Maroon", rgb(128, 0, 0)},    {"Green", rgb(0, 128, 0)},
        {"Olive", rgb(128, 128, 0)},   {"Navy", rgb(0, 0, 128)},      {"Purple", rgb(128, 0, 128)},
        {"Teal", rgb(0, 128, 128)},    {"Gray", rgb(128, 128, 128)},  {"Silver", rgb(192, 192, 192)},
        {"Red", rgb(255, 0, 0)},       {"Lime", rgb(0, 255, 0)},      {"Yellow", rgb(255, 255, 0)},
        {"Blue", rgb(0, 0, 255)},      {"Fuchsia", rgb(255, 0, 255)}, {"Aqua", rgb(0, 255, 255)},
        {"White", rgb(255, 255, 255)},
    };
    return colors;
}

}  // namespace

void fillColorList(QComboBox& list) {
    for (const desktop::Option& each : standardColors()) {
        // An option holds its value as a plain integer; the cast brings back the colour for the
        // swatch.
        const auto color = static_cast<formats::Color>(each.value);
        QPixmap picture(list.iconSize());
        picture.fill(Qt::transparent);
        QPainter painter(&picture);
        desktop::drawBox(painter, picture.rect(),
                         QColor(formats::redOf(color), formats::greenOf(color), formats::blueOf(color)),
                         desktop::tone(list.palette(), desktop::Tone::StrongLine));
        // The painter has to let go of the picture before the list copies it.
        painter.end();
        list.addItem(picture, desktop::qt(each.text), QVariant::fromValue<qlonglong>(each.value));
    }
    // A combo box selects its first item by itself when it is filled. Without this, a colour
    // outside the table would appear as Black.
    list.setCurrentIndex(-1);
}

QComboBox* addColorList(desktop::Form& form, std::string_view label) {
    QComboBox* list = form.list(label);
    fillColorList(*list);
    return list;
}

}  // namespace windows
