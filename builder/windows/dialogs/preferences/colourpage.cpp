// Colours that views are painted in. While they are the standard ones, views follow the desktop.
#include <QColorDialog>
#include <QFontDialog>
#include <QLabel>
#include <QPainter>
#include <QPushButton>

#include "builder/windows/dialogs/preferences/preferencepages.h"
#include "desktop/guard.h"
#include "desktop/icons/icon.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

using diagram::Look;

namespace {

// Red goes into the lowest byte and blue into the third: rgb(255, 218, 91) is 0x5BDAFF. The parts
// aren't masked, so each must lie within 0 to 255.
constexpr int rgb(int red, int green, int blue) {
    return blue << 16 | green << 8 | red;
}

// A row holds its caption, the key of the preference, the standard colour and the member of Look
// that stands in for it while the standard is kept.
constexpr ColourRow diagram[] = {
    {"&Text:", MessageId::KeyWinForGndClr, rgb(0, 0, 0), &Look::text},
    {"&Background:", MessageId::KeyWinBacGndClr, rgb(255, 255, 255), &Look::ground},
    {"&Categories:", MessageId::KeyCatRClr, rgb(192, 192, 192), &Look::categories},
    {"&Lines:", MessageId::KeyLineClr, rgb(128, 128, 128), &Look::links},
    {"Le&vels:", MessageId::KeyLevelRClr, rgb(128, 255, 255), &Look::levels},
    {"&Selected categories:", MessageId::KeyCatSClr, rgb(0, 255, 0), &Look::specials},
};
// These rows name no member of Look, so their standard colours are painted as they are.
constexpr ColourRow map[] = {
    {"&Allocated levels:", MessageId::KeyMapAllocClr, rgb(174, 255, 174)},
    {"&Indirect levels:", MessageId::KeyMapLiteClr, rgb(255, 255, 128)},
    {"&Levels in scope:", MessageId::KeyMapDarkClr, rgb(255, 218, 91)},
    {"&Conflicts:", MessageId::KeyMapContstClr, rgb(255, 0, 0)},
};

// A field filled with a colour. Its tip tells the colour to those who can't see it.
class ColourButton : public QPushButton {
  public:
    // Both arguments are kept as references: the row and the number must outlive the button, and a
    // choice is written straight into that number.
    ColourButton(const ColourRow& row, int& value, QWidget* parent) : QPushButton(parent), row_(row), value_(value) {
        setAutoDefault(false);
        connect(this, &QPushButton::clicked, this, desktop::guard([this] {
                    const QColor chosen = QColorDialog::getColor(colour(), this);
                    // A cancelled dialog returns an invalid colour, which leaves the number alone.
                    if (chosen.isValid()) value_ = static_cast<int>(desktop::colourNumber(chosen));
                    update();
                }));
    }

  protected:
    void paintEvent(QPaintEvent* event) override {
        constexpr int Margin = 5;
        QPushButton::paintEvent(event);
        QPainter painter(this);
        painter.fillRect(rect().adjusted(Margin, Margin, -Margin, -Margin), colour());
        // Set while painting, so the tip names the colour just painted, even when that comes from
        // the desktop and not from the number.
        setToolTip(colour().name());
    }

  private:
    QColor colour() const {
        // Only the number tells whether a colour is standard. For "&Text:" a value of 0 shows the
        // desktop's text colour, even if the user picked black, while 1 shows as itself.
        if (row_.desktop && value_ == row_.standard) return Look::ofDesktop(*this).*row_.desktop;
        return desktop::colour(static_cast<std::uint32_t>(value_), palette());
    }
    const ColourRow& row_;
    int& value_;
};

}  // namespace

DiagramPage::DiagramPage(PreferenceCopy& copy) : ColourPage(copy, diagram) {}

// Called by build() between the colour rows and the button for the defaults.
void DiagramPage::addMore(desktop::Form& form) {
    QLabel* font = form.value("Font:");
    QPushButton* choose = form.button("&Font...");
    choose->setEnabled(!PreferenceCopy::isFixed(MessageId::KeyDiagFont));
    connect(choose, &QPushButton::clicked, this, desktop::guard([this] { chooseFont(); }));
    bind.onShow([this, font] {
        const std::string& family = copy_.text(MessageId::KeyDiagFont);
        font->setText(family.empty() ? QStringLiteral("From the desktop") : desktop::qt(family));
    });
    addRow(form, {PreferenceRow::Check, "Font scalin&g", MessageId::KeyDiagScaleFont});
}

// The three references lead into the preference copy, so the assignments at the end are the whole
// of the storing. Until then nothing is changed, and a cancelled dialog leaves family, weight and
// italic as they were.
void DiagramPage::chooseFont() {
    std::string& family = copy_.text(MessageId::KeyDiagFont);
    int& weight = copy_.number(MessageId::KeyDiagFontWeight);
    int& italic = copy_.number(MessageId::KeyDiagFontItalic);
    // Starts from the page's own font, which supplies what isn't stored: an empty family or a
    // weight of 0 means that none is set.
    QFont now = font();
    if (!family.empty()) now.setFamily(desktop::qt(family));
    if (weight != 0) now.setWeight(static_cast<QFont::Weight>(weight));
    now.setItalic(italic != 0);
    bool isChosen = false;
    const QFont chosen = QFontDialog::getFont(&isChosen, now, this);
    if (!isChosen) return;
    family = desktop::utf8(chosen.family());
    weight = chosen.weight();
    italic = chosen.italic();
    // Runs the onShow handlers again, which puts the new family into the label.
    bind.show();
}

// Lets code outside this file reach the table in the unnamed namespace. The span stays valid
// because the table is static.
std::span<const ColourRow> mapColours() {
    return map;
}

void ColourPage::build() {
    constexpr int Width = 8;  // in line heights, like fields for numbers
    desktop::Form form(*this);
    for (const ColourRow& row : colours_) {
        auto* button = new ColourButton(row, copy_.number(row.key), this);
        button->setMaximumWidth(Width * fontMetrics().height());
        button->setEnabled(!PreferenceCopy::isFixed(row.key));
        form.add(row.caption, button);
        // The button paints from a number that others can change, so it has to be repainted
        // whenever the page is shown anew.
        bind.onShow([button] { button->update(); });
    }
    addMore(form);
    auto* standard = new QPushButton(QStringLiteral("&Default Colors"), this);
    standard->setAutoDefault(false);
    standard->setMaximumWidth(Width * fontMetrics().height());
    form.add("", standard);
    standard->setObjectName("Default Colors");
    connect(standard, &QPushButton::clicked, this, desktop::guard([this] {
                // Fixed preferences keep their value. The others get the standard number, and
                // those with a member of Look thereby follow the desktop again; show() then
                // repaints the buttons.
                for (const ColourRow& row : colours_)
                    if (!PreferenceCopy::isFixed(row.key)) copy_.number(row.key) = row.standard;
                bind.show();
            }));
}

}  // namespace windows
