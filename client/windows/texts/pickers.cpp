/*
 * Asks for a choice from a list in a modal window and hands back the values behind the chosen
 * lines. Both questions fill a list of entries, run the same Picker and read its chosen values:
 * dimensions may be several, a format is one. A format is shown as the present moment written that
 * way, while its value is the picture in brackets that is put behind a variable's name. Giving up
 * and choosing the usual form are different answers for a format; for dimensions, giving up is an
 * empty list.
 */
#include "client/windows/texts/pickers.h"

#include <algorithm>
#include <ctime>

#include <QListWidget>
#include <QPushButton>

#include "client/support/datetext.h"
#include "desktop/application.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using support::Region;
using texts::AskedFormat;

constexpr int HelpOfDimensions = 780, HelpOfDates = 781;

// A list of entries, each with a value. OK needs a choice; a double-click is one.
class Picker : public desktop::Dialog {
  public:
    // The text is what the list shows, the value what chosen() returns: "2025" is shown for
    // "(yyyy)".
    struct Entry {
        std::string text, value;
    };
    Picker(const std::string& title, const std::string& label, const std::vector<Entry>& entries, bool takesMany,
           QWidget* parent)
        : Dialog(title, parent), list_(new QListWidget(&body())) {
        desktop::Form form(body());
        if (!label.empty()) form.note(label);
        list_->setObjectName(desktop::qt(title));
        list_->setAccessibleName(desktop::qt(title));
        list_->setSelectionMode(takesMany ? QListWidget::ExtendedSelection : QListWidget::SingleSelection);
        for (const Entry& entry : entries) {
            auto* item = new QListWidgetItem(desktop::qt(entry.text), list_);
            item->setData(Qt::UserRole, desktop::qt(entry.value));
        }
        constexpr int Lines = 10, Width = 14;  // in heights of a line
        list_->setMinimumSize(Width * fontMetrics().height(), Lines * (fontMetrics().height() + 4));
        form.fill(list_);
        QPushButton* ok = addButton("OK", [this] { accept(); });
        addButton("Cancel", [this] { reject(); });
        // The first click of the two has already selected the entry, so there is a choice to
        // accept.
        connect(list_, &QListWidget::itemDoubleClicked, this, desktop::guard([this] { accept(); }));
        connect(list_, &QListWidget::itemSelectionChanged, this,
                [this, ok] { ok->setEnabled(!list_->selectedItems().isEmpty()); });
        // Must come before the first row is set: that selection sends the signal above, which
        // enables OK again. A list that takes many begins with nothing chosen, and so with OK
        // disabled.
        ok->setEnabled(false);
        if (!takesMany) list_->setCurrentRow(0);
        setSizable();
    }

    // In their order.
    std::vector<std::string> chosen() const {
        // Walks the rows rather than the selection, so rows clicked as third, then first, come
        // back as first, then third.
        std::vector<std::string> values;
        for (int row = 0; row < list_->count(); ++row)
            if (const QListWidgetItem* item = list_->item(row); item->isSelected())
                values.push_back(desktop::utf8(item->data(Qt::UserRole).toString()));
        return values;
    }

  private:
    QListWidget* list_;
};

// What people write, besides the region's own forms.
constexpr const char* usualDates[] = {"yyyy-MM-dd",  "dd.MM.yyyy",        "dd/MM/yyyy",  "MM/dd/yyyy", "d MMM yyyy",
                                      "MMM d, yyyy", "dddd, d MMMM yyyy", "d MMMM yyyy", "MMMM yyyy",  "yyyy"};
constexpr const char* usualTimes[] = {"H:mm", "HH:mm", "HH:mm:ss", "h:mm tt", "h:mm:ss tt", "hh:mm tt"};

std::vector<Picker::Entry> formatsOf(AskedFormat format, const Region& region) {
    const bool isDate = format == AskedFormat::Date;
    // Taken once, so that all samples show the same moment and can be compared.
    const std::time_t now = std::time(nullptr);
    // Stands first, where the Picker selects it, so that OK at once means the usual form. Its
    // empty value adds nothing to a variable's name.
    std::vector<Picker::Entry> entries{{std::string(text(support::TextId::UsualFormat)), ""}};
    const auto add = [&](const std::string& picture) {
        if (picture.empty()) return;
        const std::string sample =
            isDate ? support::dateText(region, picture, now) : support::timeText(region, picture, now);
        // Compares what is seen, not the pictures. On 5 May, dd/MM/yyyy and MM/dd/yyyy both give
        // 05/05 and the year, and only the first one added is kept. The region's own forms are
        // added first and so win over the usual ones.
        if (std::ranges::find(entries, sample, &Picker::Entry::text) == entries.end())
            entries.push_back({sample, "(" + picture + ")"});
    };
    if (isDate) {
        add(region.value("sShortDate"));
        add(region.value("sLongDate"));
        for (const char* picture : usualDates) add(picture);
    } else {
        add(region.value("sTimeFormat"));
        for (const char* picture : usualTimes) add(picture);
    }
    return entries;
}

}  // namespace

std::vector<std::string> chooseDimensions(const report::Report* report, QWidget* parent) {
    std::vector<Picker::Entry> entries;
    for (const texts::DimensionVariable& each : texts::dimensionVariables(report))
        entries.push_back({each.label, each.name});
    Picker picker("Dimensions", "Select one or more dimensions.", entries, true, parent);
    desktop::setHelp(picker, HelpOfDimensions);
    return picker.run() ? picker.chosen() : std::vector<std::string>();
}

std::optional<std::string> chooseFormat(AskedFormat format, const Region& region, QWidget* parent) {
    const bool isDate = format == AskedFormat::Date;
    Picker picker(isDate ? "Date" : "Time", "", formatsOf(format, region), false, parent);
    desktop::setHelp(picker, HelpOfDates);
    // No answer at all, unlike the empty text, which is the choice of the usual form.
    if (!picker.run()) return std::nullopt;
    const std::vector<std::string> chosen = picker.chosen();
    // front() needs an entry; without a chosen row the usual form is the answer.
    return chosen.empty() ? std::string() : chosen.front();
}

}  // namespace windows
