/*
 * Describes data source columns to the builder and builds the General, Time and Array pages of
 * their sheet. Controls are bound to the sheet's edit copy; where a control needs another form of
 * the value, such as a position counted from 1, a page member stands between, filled on show and
 * written back on change. Whether a column is calculated follows from its expression when the page
 * is built, and its stored origin is settled when the General page is left.
 */
#include "builder/windows/sheets/sources/columnsheet.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLineEdit>
#include <QPlainTextEdit>

#include "builder/document/objectlists.h"
#include "builder/language/preferences.h"
#include "builder/windows/sheets/shared/calculationbutton.h"
#include "builder/windows/sheets/sources/sourcesheet.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/objectsheet.h"
#include "builder/windows/views/sources/sourcepages.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

namespace {

// The classes a calculation can work with, the same three that the dialog below offers. A column
// of another class leads to the question in chooseOrigin().
bool isCalculable(DataClass dataClass) {
    return dataClass == DataClass::Description || dataClass == DataClass::Date || dataClass == DataClass::Quantity;
}

class DataClassDialog : public desktop::Dialog {
  public:
    explicit DataClassDialog(QWidget* parent) : Dialog("Column Data Class", parent) {
        Form form(body());
        form.note(
            "The data class for this column is unspecified. Columns used in a calculation must have a data class "
            "specified.");
        const auto value = [](DataClass dataClass) { return static_cast<std::int64_t>(dataClass); };
        bind(form.choice("", {{"&Text", value(DataClass::Description)},
                              {"&Date", value(DataClass::Date)},
                              {"&Numeric", value(DataClass::Quantity)}}),
             chosen);
        addButton("OK", [this] { accept(); });
    }
    // Bound to the choice, so Numeric is preselected and a plain OK returns it.
    DataClass chosen = DataClass::Quantity;
};

// Fixed widths are the modeller's to tell.
bool hasWidths(SourceType type) {
    return type == SourceType::PortableFile || type == SourceType::FixedText ||
           type == SourceType::FixedTextWithoutLineEnds;
}

}  // namespace

// None stands for cancelled, which is unambiguous because the dialog does not offer it.
DataClass askDataClass(QWidget& parent) {
    DataClassDialog dialog(&parent);
    return dialog.run() ? dialog.chosen : DataClass::None;
}

// ---- The kind

std::string ColumnKind::name(const LwObject&) const {
    return textOf(MessageId::KindColumn);
}
const char* ColumnKind::icon(const LwObject& column) const {
    return column.kind() == ObjectType::CalculatedColumn ? "calculated" : "source-column";
}
std::string ColumnKind::nameLabel(const LwObject&) const {
    return textOf(MessageId::ColumnNameLabel);
}
std::span<const ObjectHandler> ColumnKind::commands() const {
    return columnCommands();
}
std::vector<PageMaker> ColumnKind::pages(const LwObject&) const {
    // Reads the edit copy, so the condition goes by the class as it stands in the sheet, saved or
    // not.
    const auto isNoMember = [](EditedObject& edited) {
        return dynamic_cast<EditCopy<LwColumn>&>(edited).edit->dataClass != DataClass::Member;
    };
    return {page<ColumnGeneralPage>("General", 148), page<ColumnTimePage>("Time", 136),
            page<ColumnArrayPage>("Array", 137, isNoMember)};
}
std::vector<ViewerPageMaker> ColumnKind::viewerPages(const LwObject& column) const {
    return sourcePages(column);
}

// A column still being created has no object yet; its source is then the place where the copy is
// to go.
LwDataSource ColumnPage::source() const {
    return edit.object() ? edit.object().source() : edit.copy().place().as<LwDataSource>();
}

// ---- General

void ColumnGeneralPage::build() {
    const Edit<LwDataSource> from(source());
    Form form(*this);
    addOrigin(form);

    std::vector<desktop::Option> classes = options(MessageId::ListDataClass);
    const bool isMember = edit->dataClass == DataClass::Member;
    // Relies on Member being the last entry of the message list. Other columns are not offered it,
    // and a member column shows it in a list that cannot be used.
    if (!isMember) classes.pop_back();
    bind(form.list("Data c&lass:", classes), edit->dataClass).usable([isMember] { return !isMember; });

    constexpr double Last = 65535;
    // Positions count from 1 and offsets from 0: offset 4 is shown as 5 and goes back as 4. The
    // lower limit of 1 keeps the offset from falling below 0.
    bind(form.number("&Position:"), position_).between(1, Last).usable([this] { return !calculated_; }).changed([this] {
        edit->offset = position_ - 1;
    });
    bind.onShow([this] { position_ = edit->offset + 1; });
    const bool hasWidth = hasWidths(from->type) && !isMember;
    bind(form.number("Si&ze:"), edit->width).usable([hasWidth] { return hasWidth; });
    constexpr double MostScale = 16;
    bind(form.number("&Input scale:"), edit->inputScale).between(-MostScale, MostScale);

    // The second list for detail is made only for a pre-summarized source, and only if levels are
    // found for the name the column has when the page is built.
    if (!from->preSummarized) return;
    const std::vector<std::string> levels =
        document::levelNames(BuilderWindow::of(*this).document().model(), edit->name);
    if (levels.empty()) return;
    std::vector<desktop::Option> details{{"Unspecified", 0}};
    // The list already holds "Unspecified", so its size is the next value: the first level gets 1,
    // the second 2.
    for (const std::string& level : levels) details.push_back({level, static_cast<std::int64_t>(details.size())});
    // Values are one more than the place in `levels`: choosing 2 stores the name levels[1], and 0
    // stores an empty name.
    bind(form.list("D&egree of detail:", details), detail_).changed([this, levels] {
        edit->detailLevel = detail_ ? levels[static_cast<std::size_t>(detail_) - 1] : std::string();
    });
    // The way back from name to value. A stored level that is not among them is shown as
    // "Unspecified".
    bind.onShow([this, levels] {
        const auto found = std::ranges::find(levels, edit->detailLevel);
        detail_ = found == levels.end() ? 0 : static_cast<int>(found - levels.begin()) + 1;
    });
}

void ColumnGeneralPage::addOrigin(Form& form) {
    // Taken from the expression and not from the stored origin, which is only brought into line in
    // leave().
    calculated_ = !edit->expression.empty();
    // In a button's text a single ampersand marks a shortcut key, so "R&D" has to be passed as
    // "R&&D" to be shown as it is.
    const QString original = desktop::qt(edit->originalName).replace(u'&', QStringLiteral("&&"));
    bind(form.choice("", {{"&Original name: " + desktop::utf8(original), 0}, {"&Calculated", 1}}), calculated_)
        .changed([this] { chooseOrigin(); });
    constexpr int Lines = 3;
    QPlainTextEdit* calculation = form.text("Calc&ulation:", Lines);
    calculation->setMaximumHeight(calculation->minimumHeight());
    bind(calculation, edit->expression).usable([this] { return calculated_ != 0; });
    const auto askClass = [this](QWidget& window) {
        ObjectSheet::of(*this)->beginStep();
        return askDataClass(window);
    };
    QPushButton* write =
        addCalculationButton(form, bind, edit.copy(), MessageId::ColumnCalculation, {.askDataClass = askClass});
    // The button is not bound to a value, so its state is set again whenever the page is shown.
    bind.onShow([this, write] { write->setEnabled(calculated_ != 0); });
}

// Going back to the original name drops the expression. Turning to a calculation asks for a class
// only if the present one does not suit; when that question is cancelled, the class stays as it
// was and the column still counts as calculated.
void ColumnGeneralPage::chooseOrigin() {
    if (!calculated_)
        edit->expression.clear();
    else if (!isCalculable(edit->dataClass))
        if (const DataClass chosen = askDataClass(*this); chosen != DataClass::None) edit->dataClass = chosen;
}

// A calculation without an expression ends in an exception, before the origin is touched.
bool ColumnGeneralPage::leave() {
    if (calculated_ && edit->expression.empty()) throw LwError(messageOf({MessageId::ColumnExpressionHint}));
    // Only a switch is recorded: a column that was calculated and no longer is becomes Source,
    // while another origin stays as it is.
    edit->origin = calculated_                                ? ColumnOrigin::Calculated
                   : edit->origin == ColumnOrigin::Calculated ? ColumnOrigin::Source
                                                              : edit->origin;
    return true;
}

// ---- Time

namespace {

// In which order the desktop writes dates, when the preferences ask for that.
DateInput desktopOrder() {
    language::LwUiPreferences& preferences = language::GetMainPreferences();
    if (preferences[MessageId::KeyWindowsDateFormat].number() != 1) return DateInput::Predefined;
    // The order is that of the Windows setting iDate: 0 month first, 1 day first, 2 year first.
    constexpr DateInput Orders[] = {DateInput::Mdy, DateInput::Dmy, DateInput::Ymd};
    // A negative number becomes a huge unsigned one, so the single comparison below refuses values
    // at both ends.
    const auto order = static_cast<std::size_t>(preferences[MessageId::KeyIDate].number());
    return order < std::size(Orders) ? Orders[order] : DateInput::Predefined;
}

}  // namespace

void ColumnTimePage::build() {
    // Done before the list is bound, so that it opens on the desktop's order. An order already
    // chosen is kept.
    if (edit->dateInput == DateInput::Predefined) edit->dateInput = desktopOrder();
    Form form(*this);
    bind(form.list("Date inp&ut format:", options(MessageId::ListDateInput)), edit->dateInput);
    // For a pre-summarized source the General page offers the degree of detail by level name
    // instead.
    if (!Edit<LwDataSource>(source())->preSummarized)
        bind(form.list("&Degree of detail:", options(MessageId::ListDateDetail)), edit->dateDetail);
}

// ---- Array

void ColumnArrayPage::build() {
    constexpr int Months = 12;
    // Compares by order, so values above Off count as an array. The two fields below are usable
    // only then.
    const auto isArray = [this] { return edit->timeArray > TimeArray::Off; };
    Form form(*this);
    bind(form.list("&Array type:", options(MessageId::ListTimeArray)), edit->timeArray).changed([this, isArray] {
        // Switching the array off resets the fields that depend on it, as they can no longer be
        // reached by hand.
        if (isArray()) return;
        edit->timeArrayStartMonth = 1;
        edit->timeColumn.clear();
    });
    QComboBox* dates = form.editableList("&Date column:");
    // Suggests the columns of the model's queries except ignored ones. The list is editable, so
    // other names can be typed as well.
    for (const LwColumn& column : document::queryColumns(BuilderWindow::of(*this).document().model()))
        if (Edit<LwColumn>(column)->dataClass != DataClass::Ignore) dates->addItem(desktop::qt(column.name()));
    bind(dates, edit->timeColumn).usable(isArray);
    bind(form.number("&Start month:"), edit->timeArrayStartMonth).between(1, Months).usable(isArray);
}

}  // namespace windows
