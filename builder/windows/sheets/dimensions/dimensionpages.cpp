/*
 * Builds the General and Time pages of a dimension's sheet and binds their fields to the edited
 * copy. What a field cannot hold directly, such as a single working day, sits in a member of the
 * page and is carried over to the copy at each change. For a new time dimension, leaving the
 * General page asks once which date levels to create. The answer is kept in the levels of the
 * DimensionCopy, where a change of type makes it void.
 */
#include "builder/windows/sheets/dimensions/dimensionpages.h"

#include <algorithm>

#include <QBoxLayout>
#include <QButtonGroup>
#include <QCheckBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/shared/associationlist.h"
#include "builder/windows/sheets/shared/datesource.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/builderwindow.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/drawing.h"
#include "desktop/sheets/form.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

namespace {

// Values that the source has rolled up need a column that says to what they belong.
bool hasRolledUpSource(const LwModel& model) {
    return std::ranges::any_of(model.sources().all(), [](const LwDataSource& source) {
        // The kind is checked first, so a package is never opened as an ordinary source.
        return source.kind() != ObjectType::PackageSource && Edit<LwDataSource>(source)->preSummarized;
    });
}

// Asked once for a new time dimension.
class DateLevelsDialog : public desktop::Dialog {
  public:
    DateLevelsDialog(DateLevels& levels, const LwModel& model, QWidget* parent)
        : Dialog("Date Level Creation", parent), levels_(levels) {
        Form form(body());
        bind(
            form.choice("", {{"&Create standard levels (Year/Quarter/Month)", true}, {"&Do not create levels", false}}),
            standard_);
        form.note("Please choose the source column containing the dates for this dimension:");
        source_ = new DateSource(model, levels.source, &body());
        form.add(source_);
        // The column matters only for the standard levels, so it can't be chosen without them.
        bind.onShow([this] { source_->setEnabled(standard_ != 0); });
        addOkCancel();
    }

  protected:
    bool agreed() override {
        const SourceElement source = source_->element();
        // Standard levels need a column with dates. Without one, OK is refused and the focus goes
        // to the missing name; without levels an empty column will do.
        if (standard_ && source.label.empty()) {
            ask(modelaccess::messageOf({MessageId::TimeDimensionColumnNeeded}));
            source_->name().setFocus();
            return false;
        }
        // The only place that writes the answer, so after Cancel the question is still undecided
        // and will be asked again.
        levels_ = {.decided = true, .standard = standard_ != 0, .source = source};
        return true;
    }

  private:
    DateLevels& levels_;
    // The value of the chosen option: 1 creates the levels, which is preset, and 0 does not.
    int standard_ = true;
    DateSource* source_;
};

}  // namespace

// ---- General

void DimensionGeneralPage::build() {
    const LwModel model = BuilderWindow::of(*this).document().model();
    // A reference into the edited copy, which the handler below goes on using after build() has
    // ended. The cast throws if the sheet was opened with another kind of copy.
    DateLevels& levels = dynamic_cast<DimensionCopy&>(*edited).levels;
    Form form(*this);
    time_ = edit->time;
    bind(form.choice("Type:", {{"&Regular", false}, {"Tim&e", true}}), time_)
        .usable([model] { return !model.hasPartitionedCube(); })
        .changed([this, &levels] {
            edit->time = time_ != 0;
            // An earlier answer belonged to the earlier type, so leave() has to ask again.
            levels.decided = false;
        });
    bind(form.edit("De&fault category:"), edit->defaultCategory);
    bind(form.check("&Prohibit automatic creation of new categories"), edit->newCategoriesLocked);
    bind(form.check("E&xclude the dimension from auto-partitioning"), edit->excludeAutoPartition);
    // The rollup column is shown only if a source needs it, so whatever is added below this line
    // appears in such models alone.
    if (!hasRolledUpSource(model)) return;
    form.group("External rollup column");
    auto* columns = new AssociationList(ObjectType::Dimension, edit->associations, {}, this);
    form.fill(columns);
    connect(columns, &AssociationList::changed, this, [this] { sheet()->refresh(); });
}

bool DimensionGeneralPage::leave() {
    DateLevels& levels = dynamic_cast<DimensionCopy&>(*edited).levels;
    // Only a time dimension that is not yet in the model and has no answer so far leads to the
    // question. Cancelling it returns false, which refuses to leave the page.
    if (!edit->time || edit.object() || levels.decided) return true;
    return DateLevelsDialog(levels, BuilderWindow::of(*this).document().model(), this).run();
}

// ---- Time

void DimensionTimePage::build() {
    Form form(*this);
    const auto date = [&](const char* label, std::uint32_t& value) {
        auto* picker = new desktop::DateEdit(this);
        form.add(label, picker);
        bind(picker, value);
    };
    date("Earl&iest date:", edit->calendar.earliestDate);
    date("&Latest date:", edit->calendar.latestDate);

    form.group("Working days");
    auto* days = new QWidget(this);
    auto* grid = new QGridLayout(days);
    grid->setContentsMargins(0, 0, 0, 0);
    // The order is that of the bits in workDays: Sunday is bit 0 and Saturday bit 6.
    constexpr const char* Names[DaysOfWeek] = {"&Sunday",   "&Monday", "&Tuesday", "&Wednesday",
                                               "Thu&rsday", "&Friday", "Sat&urday"};
    constexpr int Columns = 4;
    for (int day = 0; day < static_cast<int>(DaysOfWeek); ++day) {
        auto* box = new QCheckBox(Names[day], days);
        box->setObjectName(desktop::qt(desktop::nameOf(Names[day])));
        // Seven days in rows of four: Friday, day 5, lands in the second row and second column.
        grid->addWidget(box, day / Columns, day % Columns);
        // Monday to Friday are bits 1 to 5, together 62. Shifted right by 1 this ends in 1, so
        // Monday is ticked; Sunday's bit is 0.
        workDays_[day] = edit->calendar.workDays >> day & 1;
        // Flips the day's bit: ticking Saturday turns 62 into 62 ^ 64 = 126. This stays right only
        // because the box starts out equal to its bit and each change flips it once.
        bind(box, workDays_[day]).changed([this, day] { edit->calendar.workDays ^= 1u << day; });
    }
    form.add(days);

    form.group("Current period");
    // The box says the opposite of what the calendar stores, so it is turned round both here and
    // in the handler.
    automatic_ = !edit->calendar.manualPeriod;
    bind(form.check("Automatically set the &current time period"), automatic_).changed([this] {
        edit->calendar.manualPeriod = !automatic_;
    });
    // Only a DateDimension is asked for its current period; for others, and while there is no
    // period, the value is blank.
    const LwCategory period =
        edit.object().kind() == ObjectType::DateDimension ? currentPeriod(edit.object()) : LwCategory();
    form.value("Current period:", period ? period.name() : std::string());
}

}  // namespace windows
