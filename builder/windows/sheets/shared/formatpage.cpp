/*
 * Ties a list of number formats, a spin box for decimals and an example line to the two references
 * that the page was given. The handlers of both controls store their value and then call one
 * shared lambda, which sets all three widgets from the stored pair. The same lambda runs when the
 * page is shown, so the references are the only state.
 */
#include "builder/windows/sheets/shared/formatpage.h"

#include <algorithm>

#include <QLabel>
#include <QListWidget>
#include <QSpinBox>

#include "builder/windows/sheets/shared/numberformat.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

void FormatPage::build() {
    constexpr int MostDecimals = 9;
    const std::vector<NumberFormatChoice>& formats = numberFormats();
    const NumberSigns signs = NumberSigns::ofRegion();
    desktop::Form form(*this);
    auto* list = new QListWidget(this);
    form.add("&Format:", list);
    for (const NumberFormatChoice& format : formats)
        list->addItem(desktop::qt(format.pattern.empty() ? textOf(MessageId::FormatGeneral)
                                                         : displayed(format.pattern, 0, signs)));
    auto* decimals = new QSpinBox(this);
    decimals->setRange(0, MostDecimals);
    form.add("&Decimal places:", decimals);
    QLabel* example = form.value("Example:");

    const auto follow = [=, this, &formats] {
        const auto known = std::ranges::find(formats, format_, &NumberFormatChoice::stored);
        // A stored format that is not in the list gives -1: no row is selected, the decimals are
        // disabled and the example stays empty.
        const int place = known == formats.end() ? -1 : static_cast<int>(known - formats.begin());
        // Unblocked, the setters below would fire the handlers, which store values and call this
        // lambda again.
        const QSignalBlocker quietList(list), quietDecimals(decimals);
        list->setCurrentRow(place);
        decimals->setValue(static_cast<int>(decimals_));
        decimals->setEnabled(place > 0);
        example->setText(place > 0 ? desktop::qt(displayed(known->example, decimals_, signs)) : QString());
    };
    connect(list, &QListWidget::currentRowChanged, this, [=, this, &formats](int place) {
        if (place < 0) return;
        format_ = formats[static_cast<std::size_t>(place)].stored;
        // Row 0 is the general format, which takes no decimals, so a count left over from another
        // format is dropped.
        if (place == 0) decimals_ = 0;
        follow();
    });
    connect(decimals, &QSpinBox::valueChanged, this, [=, this](int value) {
        decimals_ = static_cast<unsigned>(value);
        follow();
    });
    bind.onShow(follow);
}

}  // namespace windows
