/*
 * Offers the formats for the labels of a date level, and lets the user pick, type or remove them
 * in a dialog. The dialog works on its own copy of the format and fills its list from
 * offeredFormats(); OK checks the format and has storeFormats() write the list to the main
 * preferences, and only then does the caller's format change. Formats are stored under numbered
 * keys and read up to the first empty one, so they have to be written without gaps.
 */
#include "builder/windows/sheets/dimensions/dateformats.h"

#include <algorithm>

#include <QLabel>
#include <QListWidget>
#include <QPushButton>

#include "builder/language/preferences.h"
#include "builder/modelaccess/calendar.h"
#include "builder/modelaccess/error.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/guard.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {
namespace {

using language::MessageId;
using modelaccess::DateFunction;
using modelaccess::LabelFormats;

// The number is the single last character of a key, so there is no room for a tenth.
constexpr std::size_t MostFormats = 9;

LabelFormats formatsOf(DateFunction function) {
    auto& preferences = language::GetMainPreferences();
    return modelaccess::labelFormats(function, preferences[MessageId::KeySShortDate].text(),
                                     preferences[MessageId::KeySLongDate].text());
}

// "Monfmt1" to "Monfmt9".
std::string keyAt(std::string key, std::size_t place) {
    // Places 0 to 8 become '1' to '9'. The key must not be empty, which both callers check first.
    key.back() = static_cast<char>('1' + place);
    return key;
}

class DateFormatDialog : public desktop::Dialog {
  public:
    DateFormatDialog(DateFunction function, std::string format, QWidget* parent)
        : Dialog("Date Format", parent), function_(function), format_(std::move(format)) {
        constexpr int LongestFormat = 256;
        desktop::Form form(body());
        list_ = new QListWidget(&body());
        form.add("&Format codes:", list_);
        remove_ = form.button("&Remove");
        bind(form.edit("C&ode:"), format_).atMost(LongestFormat);
        sample_ = form.value("Sample:");
        const std::vector<std::string> offered = offeredFormats(function);
        // A format that is in use but not among those offered comes first in the list, so that it
        // can be selected like the others.
        if (!format_.empty() && std::ranges::find(offered, format_) == offered.end())
            list_->addItem(desktop::qt(format_));
        for (const std::string& each : offered) list_->addItem(desktop::qt(each));
        select(format_);
        connect(list_, &QListWidget::itemSelectionChanged, this, [this] {
            // No selection means that the typed format matches no entry; the text then stays as it
            // is.
            if (const QList<QListWidgetItem*> chosen = list_->selectedItems(); !chosen.isEmpty())
                format_ = desktop::utf8(chosen.front()->text());
            bind.show();
        });
        // takeItem() hands the entry over to the caller, hence the delete. The preferences keep
        // the format until OK.
        connect(remove_, &QPushButton::clicked, this, [this] { delete list_->takeItem(list_->currentRow()); });
        bind.onChange([this] { select(format_); });
        bind.onShow([this] { follow(); });
        addOkCancel();
    }
    const std::string& format() const { return format_; }

  protected:
    bool agreed() override {
        // Must come before anything is stored, so that a faulty format leaves the preferences
        // untouched.
        modelaccess::dateSample(format_);  // throws what is wrong with it
        std::vector<std::string> formats;
        for (int i = 0; i < list_->count(); ++i) formats.push_back(desktop::utf8(list_->item(i)->text()));
        if (!format_.empty() && std::ranges::find(formats, format_) == formats.end()) formats.push_back(format_);
        storeFormats(function_, formats);
        return true;
    }

  private:
    void select(const std::string& format) {
        // Otherwise selecting an entry for the typed text would set off the handler that copies
        // the entry back into the text.
        const QSignalBlocker quiet(list_);
        const QList<QListWidgetItem*> same = list_->findItems(desktop::qt(format), Qt::MatchExactly);
        list_->setCurrentItem(same.isEmpty() ? nullptr : same.front());
    }
    // Runs at each showing, thus also with half a format. The sample is then left blank instead of
    // reporting the error.
    void follow() {
        remove_->setEnabled(!list_->selectedItems().isEmpty());
        std::string format = format_, sample;
        try {
            if (!format.empty()) sample = modelaccess::dateSample(format);
        } catch (const modelaccess::LwError&) {
            // It is still being typed.
        }
        sample_->setText(desktop::qt(sample));
    }

    DateFunction function_;
    std::string format_;
    QListWidget* list_;
    QPushButton* remove_;
    QLabel* sample_;
};

}  // namespace

// The user's own formats, if there are any, replace the built-in ones altogether; otherwise the
// standard, short and long formats are offered, without blanks or duplicates.
std::vector<std::string> offeredFormats(DateFunction function) {
    const LabelFormats formats = formatsOf(function);
    std::vector<std::string> offered;
    const auto offer = [&](std::string format) {
        // With one kind of quotes, formats that differ only in ' and " count as the same.
        std::ranges::replace(format, '\'', '"');
        if (!format.empty() && std::ranges::find(offered, format) == offered.end())
            offered.push_back(std::move(format));
        return !offered.empty();
    };
    for (std::size_t i = 0; !formats.key.empty() && i < MostFormats; ++i) {
        const std::string stored = language::GetMainPreferences().GetDateFormatA(keyAt(formats.key, i));
        if (stored.empty()) break;
        offer(stored);
    }
    if (!offered.empty()) return offered;
    for (const std::string& format : {formats.standard, formats.shortDate, formats.longDate}) offer(format);
    return offered;
}

// Writes all nine places: with three formats, places 4 to 9 are emptied, or longer lists from
// before would show up again. Formats past the ninth are not stored, and without a key nothing is.
void storeFormats(DateFunction function, const std::vector<std::string>& formats) {
    const std::string key = formatsOf(function).key;
    for (std::size_t i = 0; !key.empty() && i < MostFormats; ++i)
        language::GetMainPreferences().SetDateFormat(keyAt(key, i), i < formats.size() ? formats[i] : std::string());
}

bool editDateFormat(DateFunction function, std::string& format, QWidget& parent) {
    DateFormatDialog dialog(function, format, &parent);
    if (!dialog.run()) return false;
    format = dialog.format();
    return true;
}

}  // namespace windows
