/*
 * Builds the pages on which a level is edited and binds their fields to the level's settings. Most
 * fields write straight into the settings; generation in time and the order of a drill path go
 * through members of the page, which are filled when something is shown and written back when the
 * user changes it. The Time and Order By pages first let LevelPage::build() find out where the
 * level lies, since their fields depend on it.
 */
#include "builder/windows/sheets/dimensions/levelpages.h"

#include <algorithm>

#include <QAbstractButton>
#include <QButtonGroup>
#include <QComboBox>
#include <QLabel>
#include <QPushButton>

#include "builder/modelaccess/calendar.h"
#include "builder/windows/sheets/dimensions/dateformats.h"
#include "builder/windows/sheets/shared/associationlist.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/messages.h"
#include "desktop/guard.h"
#include "desktop/sheets/sheet.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// ---- Source

// A role that is selected shows what can be said of it.
void LevelSourcePage::build() {
    // LevelPage::build() isn't called on this page, so place_ stays empty; a field that needs the
    // level's place would have to call it first.
    Form form(*this);
    auto* list = new AssociationList(ObjectType::Level, edit->associations, {}, this);
    form.fill(list);
    connect(list, &AssociationList::changed, this, [this] { sheet()->refresh(); });
    connect(list, &AssociationList::selected, this, [this] { bind.show(); });
    // The inner lambda copies list and role, as it is still asked after build() has returned, when
    // references to them would dangle.
    const auto check = [&](const char* caption, bool& value, AssociationRole role) -> desktop::Binding& {
        return bind(form.check(caption), value).usable([list, role] { return list->role() == role; });
    };
    check("&Unique", edit->unique, AssociationRole::Source).changed([this] { askUnique(); });
    bind(form.check("Mo&ve"), edit->uniqueMove).usable([this] { return edit->unique; });
    form.group("Refresh");
    check("&Label", edit->refreshLabels, AssociationRole::Label);
    check("&Description", edit->refreshDescriptions, AssociationRole::Description);
    check("&Short Name", edit->refreshShortNames, AssociationRole::Tag);
}

void LevelSourcePage::askUnique() {
    // The box has already changed the setting when this runs. Only switching it on asks; any
    // answer but Yes switches it off again, and uniqueMove then goes with it.
    if (edit->unique)
        edit->unique = ask(modelaccess::messageOf({MessageId::MarkedAsUnique}, Answer::No)) == Answer::Yes;
    if (!edit->unique) edit->uniqueMove = false;
}

// ---- General

void LevelGeneralPage::build() {
    constexpr int LongestSubstitute = 256, HighestPartition = 15;
    Form form(*this);
    bind(form.edit("&Blank substitution:"), edit->blankSubstitute).atMost(LongestSubstitute);
    bind(form.list("&Inclusion:", options(MessageId::ListLevelInclusion)), edit->inclusion);
    bind(form.number("&Partition number:"), edit->partition).between(0, HighestPartition);
    bind(form.check("Prohibit auto&matic creation of new categories"), edit->newCategoriesLocked);
}

// ---- Time

void LevelTimePage::build() {
    LevelPage::build();
    Form form(*this);
    // Relies on the order of the enumeration: whatever stands after None counts as a period.
    const auto isPeriod = [this] { return edit->period.function > DateFunction::None; };
    // A new function replaces the whole period, and also unique, uniqueMove and inclusion, which
    // belong to other pages.
    bind(form.list("&Date function:", options(MessageId::ListDateFunction)), edit->period.function).changed([this] {
        chooseDateFunction(*edit, edit->period.function, place_.isFirst);
    });
    bind(form.number("&Time level ranking:"), edit->period.timeRank).usable(isPeriod);

    // The box knows two states, but generation has more. It is written back only when the user
    // changes the box, so just opening the page doesn't turn Default into All.
    bind(form.check("&Generate all categories in the period"), generatesAll_)
        .usable([this, isPeriod] { return isPeriod() && !place_.isFirst; })
        .changed([this] { edit->period.generation = generatesAll_ ? DateGeneration::All : DateGeneration::None; });

    QLabel* format = form.value("Date format:");
    QPushButton* modify = form.button("Modif&y Format...");
    connect(modify, &QPushButton::clicked, this, desktop::guard([this] {
                if (editDateFormat(edit->period.function, edit->period.labelFormat, *this)) sheet()->refresh();
            }));
    bind.onShow([=, this] {
        const DateGeneration generation = edit->period.generation;
        // Default shows as ticked, like All. On the first level the box stays empty, whatever is
        // stored.
        generatesAll_ = isPeriod() && !place_.isFirst &&
                        (generation == DateGeneration::All || generation == DateGeneration::Default);
        format->setText(desktop::qt(edit->period.labelFormat));
        modify->setEnabled(isPeriod());
    });
}

// ---- Order By

void LevelOrderPage::build() {
    LevelPage::build();
    Form form(*this);
    // With one path or none there is nothing to choose, and path_ keeps its 0.
    if (place_.drillDowns.size() > 1) {
        std::vector<desktop::Option> paths;
        // The value of each option is its index in place_.drillDowns: the second path is added
        // when paths holds one entry and so gets 1. showPath() and store() use it as that index.
        for (const LwDrillDown& path : place_.drillDowns)
            paths.push_back({Edit<LwDrillDown>(path)->code, static_cast<int>(paths.size())});
        bind(form.list("D&rill-down:", paths), path_).changed([this] { showPath(); });
    }
    columns_ = new AssociationList(ObjectType::Level, edit->associations, {.onlyOrderBy = true}, this);
    form.fill(columns_);
    connect(columns_, &AssociationList::changed, this, [this] {
        // Without columns there is nothing to sort, so both choices fall back before store()
        // writes them: ascending and alphabetic.
        if (columns_->empty()) descending_ = numeric_ = false;
        store();
        sheet()->refresh();
    });
    const auto isOrdered = [this] { return !columns_->empty(); };
    const auto stores = [this] { store(); };
    bind(form.choice("", {{"&Ascending", false}, {"D&escending", true}}), descending_)
        .usable(isOrdered)
        .changed(stores);
    bind(form.choice("", {{"Al&phabetic", false}, {"N&umeric", true}}), numeric_).usable(isOrdered).changed(stores);
    // Must come after columns_ is set, because it uses the list, and it gives both choices their
    // first values.
    showPath();
}

void LevelOrderPage::showPath() {
    if (place_.drillDowns.empty()) return;
    const LwDrillDown& path = place_.drillDowns[static_cast<std::size_t>(path_)];
    columns_->setContext(path, path_ == 0);
    const auto order = std::ranges::find(edit->orders, path, &LevelOrder::drillDown);
    const bool known = order != edit->orders.end() && !columns_->empty();
    descending_ = known && order->descending;
    // Default and Text both show as alphabetic, every other storage as numeric.
    numeric_ = known && order->storage != ColumnStorage::Text && order->storage != ColumnStorage::Default;
}

void LevelOrderPage::store() {
    if (place_.drillDowns.empty()) return;
    const LwDrillDown& path = place_.drillDowns[static_cast<std::size_t>(path_)];
    auto order = std::ranges::find(edit->orders, path, &LevelOrder::drillDown);
    // A path gets its entry when something is first stored for it. The result of insert() has to
    // be taken, since the old iterator may be invalid once the vector has grown.
    if (order == edit->orders.end()) order = edit->orders.insert(order, {.drillDown = path});
    order->descending = descending_ != 0;
    order->storage = numeric_ ? ColumnStorage::Int16 : ColumnStorage::Text;
}

}  // namespace windows
