// The cubes of a group, and the cube that shows those of a time-based partitioned one together.
#include <algorithm>
#include <filesystem>
#include <optional>

#include "builder/engine/build/build.h"
#include "builder/engine/build/buildlist.h"
#include "builder/engine/build/cubewriter.h"
#include "builder/engine/session/message.h"
#include "platform/result.h"

namespace engine {
namespace {

// Rows can lie above the parts of a time-based partitioned cube, such as a plan of the year for its months. Readers add
// up all members below, so only the first of them has such rows.
class RowsAbove {
  public:
    enum Place : char { Unknown, Below, Here, Elsewhere };  // below: or at the part itself

    RowsAbove(Ref<Cube> member, const CubePlan::DimensionPlan& dimension)
        : member_(member), categories_(*dimension.categories), known_(categories_.size()) {}

    Place place(CategoryNumber number) {
        Place& known = known_[number];
        return known == Unknown ? known = find(number) : known;
    }

  private:
    Place find(CategoryNumber number) const {
        const Ref<Category> filed = number != NoCategory ? categories_[number] : DimensionRoot(categories_.dimension());
        const auto isBelow = [filed](Ref<Cube> cube) {
            return CubeCategory(cube) != filed && CategoryIsDescendentOf(CubeCategory(cube), filed);
        };
        if (!isBelow(member_)) return Below;
        Ref<Cube> first = BorgNextCube(member_->group, {});
        while (first != member_ && (CubyMakeCube(first) == MakeCube::Off || !isBelow(first)))
            first = BorgNextCube(member_->group, first);
        return first == member_ ? Here : Elsewhere;
    }

    Ref<Cube> member_;
    const CategoryNumbers& categories_;
    std::vector<Place> known_;
};

// Takes a member's records out of its group's.
void divide(CubeWork& group, CubeWork& member) {
    CubePlan& plan = member.plan;
    const RecordLayout &from = group.plan.layout(), &to = plan.layout();
    std::vector<std::pair<std::size_t, std::size_t>> values;  // places in both
    for (const CubePlan::MeasurePlan& measure : plan.measures()) {
        const auto same = std::ranges::find(group.plan.measures(), measure.measure, &CubePlan::MeasurePlan::measure);
        if (measure.slot >= 0 && same != group.plan.measures().end() && same->slot >= 0)
            values.emplace_back(static_cast<std::size_t>(same->slot), static_cast<std::size_t>(measure.slot));
        if (measure.slot >= 0 && measure.ownWeight >= 0 && same != group.plan.measures().end() && same->ownWeight >= 0)
            values.emplace_back(static_cast<std::size_t>(same->ownWeight), static_cast<std::size_t>(measure.ownWeight));
    }
    std::vector<std::size_t> words;  // of the group's record, by dimension of the member
    for (const CubePlan::DimensionPlan& dimension : plan.dimensions()) {
        const auto& all = group.plan.dimensions();
        const auto same = std::ranges::find(all, dimension.categories, &CubePlan::DimensionPlan::categories);
        words.push_back(static_cast<std::size_t>(same - all.begin()));
    }
    std::optional<RowsAbove> above;
    const Ref<Cube> cube = as<Cube>(plan.cube());
    std::size_t main = 0;
    while (!plan.dimensions()[main].member.category) ++main;
    if (BorgVirtualCube(cube->group)) above.emplace(cube, plan.dimensions()[main]);
    bool hasOwn = false;
    group.records->forEach([&](const RecordView& record) {
        const auto numberOf = [&](std::size_t i) { return words[i] < from.cell ? record.word(words[i]) : NoCategory; };
        const RowsAbove::Place filed = above ? above->place(numberOf(main)) : RowsAbove::Below;
        if (filed == RowsAbove::Elsewhere) return;
        const auto drops = [&](std::size_t i) {
            return plan.place(plan.dimensions()[i], numberOf(i)) == CubePlan::DroppedRow;
        };
        for (std::size_t i = 0; i < words.size(); ++i)
            if (drops(i)) return;
        hasOwn |= filed == RowsAbove::Below;
        const RecordView taken(member.records->add(1), to);
        for (std::size_t i = 0; i < words.size(); ++i) plan.file(plan.dimensions()[i], i, numberOf(i), taken);
        for (std::size_t value = 0; value < to.values; ++value) taken.value(value) = NoValue;
        for (const auto& [source, target] : values) taken.value(target) = record.value(source);
    });
    // A part that gets no new rows of its own keeps its file.
    if (!hasOwn && std::filesystem::exists(CubeGetOutputName(cube))) member.records->clear();
}

// Readers look for a row in the parts of its period. A period whose parent no source tells lies in none of them.
bool hasOrphanedPeriods(CubeWork& group, Ref<Dimension> time) {
    const auto& dimensions = group.plan.dimensions();
    std::size_t word = 0;
    while (word < dimensions.size() && dimensions[word].categories->dimension() != time) ++word;
    if (word >= group.plan.layout().cell) return false;
    const CategoryNumbers& periods = *dimensions[word].categories;
    bool found = false;
    group.records->forEach([&](const RecordView& record) {
        const CategoryNumber period = record.word(word);
        found = found || (period != NoCategory && periods[period]->flags.belowKeyOrphanage);
    });
    return found;
}

// Relative to the directory of the definition when it lies there or below.
std::string pathFrom(const std::string& definition, const std::string& member) {
    const std::string folder = std::filesystem::path(definition).parent_path().string() + "/";
    return member.starts_with(folder) ? "./" + member.substr(folder.size()) : member;
}

}  // namespace

// Each member gets the records of its category, and of others what the group sums up.
Outcome Build::makeGroup(CubeWork& work) {
    const Ref<CubeGroup> group = as<CubeGroup>(work.plan.cube());
    if (BorgVirtualCube(group) && hasOrphanedPeriods(work, group->mainDimension)) {
        ++incomplete_;
        Message_PutMessage({MessageId::GroupUsesKeyOrphanages, CubyGetName(group)}, group);
        return MessageId::None;
    }
    for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));) {
        constexpr std::uint8_t KeepsFile = 2;
        if (CubyMakeCube(cube) == MakeCube::Off || cube->updateLock == KeepsFile) continue;
        CubeWork member;
        if (const Outcome error = member.plan.make(cube, state_.categories); error != MessageId::None)
            return fail(error);
        member.records.emplace(member.plan.layout(), roomFor("D"));
        divide(work, member);
        if (member.records->error() != MessageId::None) return member.records->error();
        TRY(tryToMake(member, cube));
    }
    const Outcome error = BorgVirtualCube(group) ? makeControlCube(work) : MessageId::None;
    if (error == MessageId::None || error == MessageId::Cancelled) return error;
    ++incomplete_;
    Message_PutMessage(error, group);
    return MessageId::None;
}

// It has no rows: readers take them from the members that its definition names.
Outcome Build::makeControlCube(CubeWork& work) {
    const Ref<CubeGroup> group = as<CubeGroup>(work.plan.cube());
    const std::string path = CubeGetOutputName(group);
    std::vector<std::pair<std::string, std::string>> members;
    for (Ref<Cube> cube; (cube = BorgNextCube(group, cube));)
        if (const std::string file = CubeGetOutputName(cube); std::filesystem::exists(file))
            members.emplace_back(CategoryGetCode(CubeCategory(cube)), pathFrom(path, file));
    if (members.empty()) {
        return fail(MessageId::PartitionedCubeEmpty, CubyGetName(group));
    }
    CubeWriter writer(work.plan);
    Outcome error = writer.open(CubeWriter::Way::New);
    if (error == MessageId::None) error = writer.writeMetadata();
    if (error == MessageId::None) error = writer.writeDefinition(members);
    return error == MessageId::None ? writer.finish(CubeStatus::Ok) : error;
}

}  // namespace engine
