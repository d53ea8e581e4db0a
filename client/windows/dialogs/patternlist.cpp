/*
 * Builds the list of filling patterns and paints a sample beside each entry. addPattern joins that
 * list with two color lists, binds all three to one Pattern and paints the samples anew on a
 * change. Its handlers keep a reference to the Pattern, which must outlive them.
 */
#include "client/windows/dialogs/patternlist.h"

#include <QComboBox>

#include "client/page/surface.h"
#include "client/windows/dialogs/colorlist.h"
#include "desktop/sheets/binder.h"
#include "desktop/sheets/form.h"

namespace windows {

using formats::Pattern;

namespace {

constexpr page::Rect Sample{0, 0, 48, 16};

}  // namespace

QComboBox* addPatternList(desktop::Form& form) {
    constexpr int Last = 18;
    std::vector<desktop::Option> options = {{"None", Pattern::None}, {"Solid", SolidPattern}};
    for (int style = SolidPattern + 1; style <= Last; ++style)
        options.push_back({"Pattern " + std::to_string(style), style});
    QComboBox* list = form.list("&Pattern:", options);
    list->setIconSize({Sample.width(), Sample.height()});
    return list;
}

void showSamples(QComboBox& list, const Pattern& colors) {
    for (int i = 0; i < list.count(); ++i) {
        QPixmap picture(list.iconSize());
        {
            // The surface ends with this block, so nothing paints on the picture any more when it
            // becomes an icon.
            page::Surface surface(picture, page::Target::Screen, page::Theme(list.palette()), page::Scale::screen());
            surface.fill(Sample, page::Tone::Ground);
            Pattern sample = colors;
            // The row's index is taken as the style, so the list must hold the styles from 0
            // upwards without a gap: row 1 is Solid, row 5 is Pattern 5.
            sample.style = i;
            surface.fill(Sample, sample);
            surface.frame(Sample, {.ink = page::Tone::StrongLine});
        }
        list.setItemIcon(i, picture);
    }
}

void addPattern(desktop::Form& form, desktop::Binder& bind, Pattern& pattern) {
    QComboBox* patterns = addPatternList(form);
    bind(patterns, pattern.style);
    bind(addColorList(form, "&Background color:"), pattern.background).usable([&pattern] {
        return pattern.style > SolidPattern;
    });
    bind(addColorList(form, "&Foreground color:"), pattern.foreground).usable([&pattern] {
        return pattern.isVisible();
    });
    showSamples(*patterns, pattern);
    bind.onChange([patterns, &pattern] { showSamples(*patterns, pattern); });
}

}  // namespace windows
