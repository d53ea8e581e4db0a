// How a Dimvault is divided: its partitions, and the categories for which a group has one each.
#include <algorithm>
#include <limits>

#include <QComboBox>
#include <QHBoxLayout>
#include <QLabel>
#include <QSlider>

#include "builder/windows/sheets/cubes/cubepages.h"
#include "builder/windows/sheets/shared/texts.h"
#include "desktop/dialogs/edits.h"
#include "desktop/dialogs/numberedit.h"
#include "desktop/guard.h"
#include "desktop/text.h"

namespace windows {

using desktop::Form;

// ---- Auto-Partition

void CubePartitionPage::build() {
    constexpr int MostPasses = 99;
    CubePage::build();
    Form form(*this);
    partition_ = std::make_unique<PartitionSize>(edit->estimatedRows, edit->desiredPartitionSize);
    // Ties a field to two variables: the double it edits and the whole number kept in the
    // settings. The functions below hold references to both, so these must live as long as the
    // page; hence the members rows_ and size_.
    const auto number = [&](const char* label, double& value, std::uint32_t& stored) {
        auto* field = new desktop::NumberEdit(this);
        field->setFormat({.decimals = 0});
        form.add(label, field);
        const auto isPositive = [&value] { return value >= 1 && value <= std::numeric_limits<std::uint32_t>::max(); };
        // While the user is typing, the stored number isn't put back. Otherwise a field emptied or
        // set to 0 on the way to a new number would be overwritten at the next show.
        bind.onShow([&value, &stored, field] {
            if (!field->hasFocus()) value = stored;
        });
        bind(field, value)
            .rule([isPositive] { return isPositive() ? std::string() : textOf(MessageId::PositiveIntegerExpected); })
            .changed([this, &value, &stored, isPositive] {
                // The check has to precede the cast, since converting a double beyond the range of
                // the integer type is undefined. A rejected number leaves the stored one as it
                // was.
                if (!isPositive()) return;
                stored = static_cast<std::uint32_t>(value);
                // The addresses tell which field this is. Only the desired size is limited, and it
                // is then read back so that the field shows what limit() left.
                if (&stored != &edit->desiredPartitionSize) return;
                partition_->limit();
                value = stored;
            });
    };
    rows_ = edit->estimatedRows;
    size_ = edit->desiredPartitionSize;
    number("&Estimated number of consolidated records:", rows_, edit->estimatedRows);
    number("Desired &partition size:", size_, edit->desiredPartitionSize);

    auto* slider = new QSlider(Qt::Horizontal, this);
    slider->setObjectName("share");
    form.add("Share of all &records:", slider);
    auto* ends = new QWidget(this);
    auto* row = new QHBoxLayout(ends);
    row->setContentsMargins(0, 0, 0, 0);
    row->addWidget(new desktop::QuietLabel("Faster cube creation", ends));
    row->addStretch();
    row->addWidget(new desktop::QuietLabel("Faster cube access", ends));
    form.add("", ends);
    // Small partitions lie at the right.
    const auto mirrored = [this](int place) { return partition_->largestShare() - place + 1; };
    // The mirroring is its own inverse, so it serves in both directions: with a largest share of
    // 50, share 10 lies at place 41, and place 41 gives share 10.
    bind.onShow([=, this] {
        // Without this, setting the range or value would emit valueChanged, whose handler sets the
        // share and shows everything again, so that mere showing could change the size.
        const QSignalBlocker quiet(slider);
        // The range comes first because QSlider confines a value to the range it has at that time.
        slider->setRange(1, partition_->largestShare());
        slider->setValue(mirrored(partition_->share()));
        slider->setToolTip(QStringLiteral("%1 %").arg(partition_->share()));
    });
    // bind.show() carries the new size into the field above and the share into the tooltip.
    connect(slider, &QSlider::valueChanged, this, desktop::guard([=, this](int place) {
                partition_->setShare(mirrored(place));
                bind.show();
            }));
    bind(form.number("&Maximum number of passes:"), edit->maximumPartitionLevels).between(0, MostPasses);
}

// ---- Cube Group

void CubeGroupPage::build() {
    CubePage::build();
    Form form(*this);
    bind(form.check("Enable &Time-based Partitioning"), edit->group.timePartitioned)
        .usable([this] { return can_.timePartitioned.enabled; })
        .changed([this] {
            // Without time partitioning the dimension chosen for it is dropped, too, and settle()
            // then sees a Dimvault without one.
            if (!edit->group.timePartitioned) edit->group.dimension = {};
            settle(*edit, facts_);
        });
    list_ = form.list("D&imension:");
    bind.onShow([this] { showDimensions(); });
    bind(list_, dimension_).usable([this] { return can_.dimension.enabled; }).changed([this] {
        // The empty entry of the list stores an empty dimension, which means no group.
        edit->group.dimension = dimensions_[static_cast<std::size_t>(dimension_)];
        settle(*edit, facts_);
    });
    const auto limited = [this] { return can_.limits.enabled; };
    // The level of the group needs just a dimension. The other two follow the rules in can_, and
    // their lists start from the level chosen here.
    addLevel(form, "&Level:", group_, [this] { return bool(edit->group.dimension); });
    addLevel(form, "Lowest detail o&f categories in the level:", detail_, limited);
    addLevel(form, "Summari&ze all external categories in the level:", summary_, limited);
}

// A new Dimvault needn't be a group; one that is stays it.
void CubeGroupPage::showDimensions() {
    dimensions_.clear();
    if (facts_.isNew && !edit->group.timePartitioned) dimensions_.emplace_back();
    // Dimensions without levels can't divide anything; for partitioning by time only date
    // dimensions remain.
    for (const LwDimension& dimension : model_.dimensions())
        if (!dimension.levels().empty() &&
            (!edit->group.timePartitioned || dimension.kind() == ObjectType::DateDimension))
            dimensions_.push_back(dimension);
    list_->clear();
    for (const LwDimension& dimension : dimensions_)
        list_->addItem(dimension ? desktop::qt(dimension.name()) : QString(), list_->count());
    // A dimension that isn't in the list gives the place after the last entry, as when none is set
    // while partitioning by time, for which no empty entry is offered.
    dimension_ = static_cast<int>(std::ranges::find(dimensions_, edit->group.dimension) - dimensions_.begin());
}

// The functions keep a reference to the choice, so it must be a member of the page. Its pointer to
// member says which field of the grouping is written: detail_ leads to detailLevel.
void CubeGroupPage::addLevel(Form& form, const char* label, LevelChoice& choice, std::function<bool()> usable) {
    choice.list = form.list(label);
    bind.onShow([this, &choice] { showLevels(choice); });
    bind(choice.list, choice.place).usable(std::move(usable)).changed([this, &choice] {
        edit->group.*choice.level = choice.levels[static_cast<std::size_t>(choice.place)];
        settle(*edit, facts_);
    });
}

void CubeGroupPage::showLevels(LevelChoice& choice) {
    const CubeGrouping& group = edit->group;
    choice.levels.clear();
    // The address tells the level of the group from the two limits. Without a dimension its list
    // stays empty.
    if (&choice == &group_) {
        if (group.dimension) choice.levels = groupLevels(group.dimension, group.timePartitioned);
    } else {
        choice.levels = levelsFrom(group.level);
        // The empty entry at the end lets a limit be unset.
        choice.levels.emplace_back();
    }
    choice.list->clear();
    for (const LwLevel& level : choice.levels)
        choice.list->addItem(level ? desktop::qt(level.qualifiedName()) : QString(), choice.list->count());
    // An unset limit is found at that last entry: with three levels from the group's level down it
    // gets place 3.
    choice.place = static_cast<int>(std::ranges::find(choice.levels, group.*choice.level) - choice.levels.begin());
}

}  // namespace windows
