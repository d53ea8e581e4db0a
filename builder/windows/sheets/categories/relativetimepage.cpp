/*
 * Edits the relative time of a special category, either as one of the usual times or as "Custom"
 * by its parts. The truth is edit->relativeTime; choice_ and the choice of each LevelList are just
 * positions in the lists on the page. Callbacks turn a position into a setting, and follow() turns
 * the settings back into positions when the page is shown. offer() fills the lists for the chosen
 * drill path and has to run before the others, which look up places in times_ and levels_.
 */
#include <algorithm>

#include <QComboBox>
#include <QLineEdit>

#include "builder/windows/sheets/categories/categorypages.h"
#include "builder/windows/sheets/shared/choice.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/sheets/form.h"
#include "desktop/text.h"

namespace windows {

bool isInTime(EditedObject& category) {
    // The cast is to a reference, so it throws std::bad_cast if it is given the copy of something
    // other than a category.
    return dimensionOf(dynamic_cast<EditCopy<LwCategory>&>(category).edit).kind() == ObjectType::DateDimension;
}

void RelativeTimePage::build() {
    dimension_ = dimensionOf(edit.copy());
    paths_ = dimension_.drillDowns().all();
    desktop::Form form(*this);
    list_ = form.list("R&elative time:");
    bind(list_, choice_).changed([this] { choose(); });
    if (paths_.size() > 1) {
        std::vector<desktop::Option> codes;
        for (const LwDrillDown& path : paths_)
            codes.push_back({Edit<LwDrillDown>(path)->code, static_cast<int>(codes.size())});
        const LwDrillDown& now = edit->relativeTime.drillDown;
        // Starts at the path that is set, or else at the primary one. One that isn't found falls
        // back to the first.
        const auto place = std::ranges::find(paths_, now ? now : dimension_.primaryDrillDown());
        path_ = place == paths_.end() ? 0 : static_cast<int>(place - paths_.begin());
        // The order counts: offer() reads path_ to refill the lists, and choose() then takes the
        // entry at choice_ from the new times_.
        bind(form.list("&Drill category:", codes), path_).changed([this] {
            edit->relativeTime.drillDown = paths_[static_cast<std::size_t>(path_)];
            offer();
            choose();
        });
    }
    RelativeTime& time = edit->relativeTime;
    const auto isCustom = [this] { return custom_; };
    const auto isToDate = [this, &time] {
        return custom_ && (time.aggregate == TimeAggregate::ToDate || time.aggregate == TimeAggregate::ToDateGroup);
    };
    constexpr int MostPeriods = 99, MostOffset = 32767;
    bind(form.list("&Basic approach:", options(MessageId::ListTimeApproach, static_cast<int>(TimeAggregate::Single))),
         time.aggregate)
        .usable(isCustom);
    // Compares by the order of the enumeration: Running and whatever stands behind it use a number
    // of periods.
    bind(form.number("N&umber of periods:"), time.runningPeriods).between(0, MostPeriods).usable([this, &time] {
        return custom_ && time.aggregate >= TimeAggregate::Running;
    });
    const auto level = [&](const char* label, LevelList& of, std::function<bool()> usable) {
        of.list = form.list(label);
        // The callback keeps a reference to a LevelList, which is sound because the three passed
        // in are members of the page. A place past the levels means none: with three levels,
        // choice 3 stores an empty LwLevel.
        bind(of.list, of.choice).usable(std::move(usable)).changed([this, &of] {
            const auto place = static_cast<std::size_t>(of.choice);
            edit->relativeTime.*of.part = place < levels_.size() ? levels_[place] : LwLevel();
        });
    };
    level("&To-date period:", toDate_, isToDate);
    level("Tar&get period:", target_, isCustom);
    bind(form.number("Target o&ffset:"), time.targetOffset).between(-MostOffset, MostOffset).usable(isCustom);
    level("Conte&xt period:", context_, isCustom);
    QLineEdit* context = form.number("C&ontext offset:");
    bind(context, time.contextOffset).between(-MostOffset, MostOffset).usable(isCustom);
    bind.onShow([context, &time] {  // grouped, it is how many periods there are
        const bool isGroup =
            time.aggregate == TimeAggregate::ToDateGroup || time.aggregate == TimeAggregate::RunningGroup;
        setLabel(*context, isGroup ? "C&ontext range:" : "C&ontext offset:");
    });
    offer();
    // Needs the times_ that offer() has just filled. A search that ends at times_.size() found no
    // usual time with these parts, so the page opens as custom.
    custom_ = findTime(times_, time) == times_.size();
    bind.onShow([this] { follow(); });
}

// With a single path an empty one is passed on, since there was no list to choose it from.
void RelativeTimePage::offer() {
    const LwDrillDown path = paths_.size() > 1 ? paths_[static_cast<std::size_t>(path_)] : LwDrillDown();
    times_ = predefinedTimes(dimension_, path);
    levels_ = periodLevels(dimension_, path);
    list_->clear();
    for (const PredefinedTime& time : times_) list_->addItem(desktop::qt(time.name), list_->count());
    // "Custom" goes last, at place times_.size(). choose() and follow() count on that, as they do
    // on the empty choice at the end of each level list.
    list_->addItem(QStringLiteral("Custom"), list_->count());
    for (LevelList* of : {&toDate_, &target_, &context_}) {
        of->list->clear();
        for (const LwLevel& level : levels_) of->list->addItem(desktop::qt(level.name()), of->list->count());
        of->list->addItem(desktop::qt(textOf(of->none)), of->list->count());
    }
}

void RelativeTimePage::choose() {
    const auto place = static_cast<std::size_t>(choice_);
    // With six usual times the places 0 to 5 are theirs and 6 is "Custom". A usual time replaces
    // the whole setting, parts entered by hand included. "Custom" keeps the parts as a start, but
    // turns an aggregate of None into Single.
    custom_ = place >= times_.size();
    if (!custom_)
        edit->relativeTime = times_[place].time;
    else if (edit->relativeTime.aggregate == TimeAggregate::None)
        edit->relativeTime.aggregate = TimeAggregate::Single;
}

void RelativeTimePage::follow() {
    // While custom_ is set the list stays on "Custom", even if the parts have come to match a
    // usual time. Otherwise it would jump away while the user is still changing them.
    choice_ = static_cast<int>(custom_ ? times_.size() : findTime(times_, edit->relativeTime));
    for (LevelList* of : {&toDate_, &target_, &context_}) {
        const LwLevel& level = edit->relativeTime.*of->part;
        // A level that isn't in the list gives the end, which is the place of the empty choice: 4
        // with four levels.
        of->choice = static_cast<int>(std::ranges::find(levels_, level) - levels_.begin());
    }
}

}  // namespace windows
