#include "builder/engine/build/partitionplan.h"

#include <algorithm>
#include <array>
#include <bit>
#include <map>
#include <set>
#include <unordered_set>

#include "builder/engine/build/cubeplan.h"
#include "builder/engine/dimension/drillpath.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/model/application.h"
#include "builder/language/preferences.h"
#include "platform/threads/workpool.h"

namespace engine {
namespace {

using Heads = std::vector<CategoryNumber>;

// Well-mixed bits of a number.
std::uint64_t mix(std::uint64_t x) {
    x += 0x9E3779B97F4A7C15;
    x = (x ^ (x >> 30)) * 0xBF58476D1CE4E5B9;
    x = (x ^ (x >> 27)) * 0x94D049BB133111EB;
    return x ^ (x >> 31);
}

// Estimates how many different hashes it was given, to some 3 per cent, from the longest runs of zeros in them.
class DistinctCounter {
  public:
    void add(std::uint64_t hash) {
        const auto zeros = static_cast<std::uint8_t>(std::countl_zero(hash | 1) + 1);
        std::uint8_t& longest = longest_[hash & (Registers - 1)];
        longest = std::max(longest, zeros);
    }
    void add(const DistinctCounter& other) {
        for (std::size_t i = 0; i < Registers; ++i) longest_[i] = std::max(longest_[i], other.longest_[i]);
    }
    double count() const {
        double sum = 0;
        std::size_t empty = 0;
        for (const std::uint8_t longest : longest_) {
            sum += std::ldexp(1.0, -longest);
            empty += longest == 0;
        }
        constexpr double registers = Registers;
        const double estimate = 0.7213 / (1 + 1.079 / registers) * registers * registers / sum;
        return estimate > 2.5 * registers || empty == 0 ? estimate
                                                        : registers * std::log(registers / static_cast<double>(empty));
    }

  private:
    static constexpr std::size_t Registers = 1024;
    std::array<std::uint8_t, Registers> longest_{};
};

// For each category the head that it lies under. A category without one is a head itself, with all below it, as far up
// as no other head gets below it. Empty when that can't be.
template <class IsHead>
Heads headsOf(CubePlan::DimensionPlan& dimension, const IsHead& isHead) {
    CategoryNumbers& categories = *dimension.categories;
    std::unordered_set<Number> above;  // those that have heads below them
    for (CategoryNumber number = 1; number < categories.size(); ++number)
        for (Ref<Category> at = categories[number]; at; at = CategoryMom(at))
            if (isHead(at))
                for (at = CategoryMom(at); at && above.insert(at.number).second; at = CategoryMom(at)) {
                }
    Heads heads(categories.size(), NoCategory);
    for (CategoryNumber number = 1; number < heads.size(); ++number) {
        Ref<Category> head;
        for (Ref<Category> at = categories[number]; at && at != dimension.root; at = CategoryMom(at)) {
            if (above.contains(at.number)) break;
            // What lies below the top of a subdimension goes with it: rows can lie at the top itself.
            if (at->kind == CategoryKind::Drill) {
                if (CategoryMom(at)->level) continue;
                break;
            }
            if (dimension.placeOf(at) == CubePlace::Written) head = at;
            // Further up, a head would take the rows away from other drill paths.
            if (isHead(at) || dimension.countsBeside(at)) break;
        }
        heads[number] = categories.numberOf(head);
    }
    return heads;
}

class Planner {
  public:
    Planner(CubePlan& plan, const WorkSet& records)
        : plan_(plan), records_(records), wanted_(desiredSize(plan.cube())), used_(plan.dimensions().size()) {}

    std::vector<PartitionPass> choose(bool automatic) {
        if (records_.size() <= wanted_ || !plan_.knowsWeights() || (!automatic && !hasManualPartitions())) return {};
        findUsed();
        if (std::vector<PartitionPass> manual = manualPasses(); !manual.empty()) return manual;
        if (!automatic) return {};
        findCuts();
        return search();
    }

  private:
    struct Cut {
        std::size_t dimension;
        Heads heads;
        std::size_t count = 0;  // of heads that have rows
        std::vector<std::uint64_t> hashes;
        unsigned height = 0;  // above the lowest one of its dimension
    };
    // A way to divide the cube so far: the cut that is in force in each dimension, or none.
    struct State {
        std::vector<int> cuts;
        std::vector<std::size_t> passes;  // the cuts in the order of the passes
        double rows = 0, total = 0;       // left after the last pass; written in all
    };

    static std::size_t desiredSize(Ref<CubeDefinition> cube) {
        if (const int preferred = language::GetPrefStructPtr()->partitionSizeOverride; preferred > 0)
            return static_cast<std::size_t>(preferred);
        return as<Cube>(cube) ? CubeDesiredPartitionSize(as<Cube>(cube)) : CubyDesiredPartitionSize(cube);
    }

    void findUsed() {
        for (std::size_t i = 0; i < used_.size(); ++i) {
            // All get their numbers now, so that each table of heads has a place for every other head.
            CategoryNumbers& categories = *plan_.dimensions()[i].categories;
            TreeWalk walk(DimensionRoot(categories.dimension()));
            while (const Ref<Category> category = walk.next()) categories.numberOf(category);
            used_[i].resize(categories.size());
        }
        records_.forEach([this](const RecordView& record) {
            for (std::size_t i = 0; i < used_.size(); ++i) used_[i][record.word(i)] = true;
        });
    }

    // Whether each row has a head, and how many heads there are.
    bool covers(std::size_t dimension, const Heads& heads, std::size_t& count) const {
        std::set<CategoryNumber> different;
        for (std::size_t number = 1; number < used_[dimension].size(); ++number) {
            if (!used_[dimension][number]) continue;
            if (heads[number] == NoCategory) return false;
            different.insert(heads[number]);
        }
        count = different.size();
        // Partitions may not overlap.
        CategoryNumbers& categories = *plan_.dimensions()[dimension].categories;
        return std::ranges::none_of(different, [&](CategoryNumber head) {
            Ref<Category> at = CategoryMom(categories[head]);
            while (at && !different.contains(categories.numberOf(at))) at = CategoryMom(at);
            return bool(at);
        });
    }

    static bool hasManualPartitions() {
        if (recordstore::nextRecord<Partition>({})) return true;
        for (Ref<Level> level; (level = ApplicationNextLevel(level));)
            if (LevelPartition(level) != 0) return true;
        return false;
    }

    // Partition numbers that the user gave decide, the highest first.
    std::vector<PartitionPass> manualPasses() {
        std::map<std::uint16_t, std::set<std::size_t>, std::greater<>> numbers;
        for (std::size_t i = 0; i < used_.size(); ++i) {
            const Ref<Dimension> dimension = plan_.dimensions()[i].categories->dimension();
            if (!canBeDivided(dimension)) continue;
            TreeWalk walk(DimensionRoot(dimension));
            while (const Ref<Category> category = walk.next())
                if (const std::uint16_t number = CategoryPartition(category); number != 0) numbers[number].insert(i);
        }
        std::vector<PartitionPass> passes;
        for (const auto& [number, dimensions] : numbers)
            for (const std::size_t dimension : dimensions) {
                Heads heads = headsOf(plan_.dimensions()[dimension], [number = number](Ref<Category> category) {
                    return CategoryPartition(category) == number;
                });
                std::size_t count;
                if (!covers(dimension, heads, count)) continue;
                // What the next pass finds are the heads of this one.
                std::vector<bool> left(heads.size());
                for (std::size_t at = 1; at < heads.size(); ++at)
                    if (used_[dimension][at]) left[heads[at]] = true;
                used_[dimension] = std::move(left);
                passes.push_back({dimension, std::move(heads)});
            }
        return passes;
    }

    // Whether a total of the dimension is made of totals below it, for all measures.
    bool canBeDivided(Ref<Dimension> dimension) const {
        return std::ranges::none_of(plan_.measures(), [dimension](const CubePlan::MeasurePlan& plan) {
            const Ref<Level> counted = MeasureCategoryCountLevel(plan.measure);
            return (DimensionTime(dimension) && MeasureTimeRollup(plan.measure) > TimeRollup::Default) ||
                   (MeasureIsCategoryCount(plan.measure) && counted && counted->dimension == dimension);
        });
    }

    // Each level of a primary drill path, from where all paths are one, can give heads.
    void findCuts() {
        for (std::size_t i = 0; i < used_.size(); ++i) {
            CubePlan::DimensionPlan& dimension = plan_.dimensions()[i];
            const Ref<Category> root = DimensionRoot(dimension.categories->dimension());
            if (DimensionExcludeAutoPartition(dimension.categories->dimension()) ||
                !canBeDivided(dimension.categories->dimension()))
                continue;
            const Ref<Level> common = RootCommonLevel(root);
            const std::size_t first = cuts_.size();
            for (Ref<Level> level = common ? common : DrillFirstLevel(RootPrimaryDrill(root)); level && level->next;
                 level = level->next) {
                Cut cut{.dimension = i,
                        .heads = headsOf(dimension, [level](Ref<Category> at) { return at->level == level; }),
                        .hashes = {}};
                if (!covers(i, cut.heads, cut.count)) continue;
                for (const CategoryNumber head : cut.heads) cut.hashes.push_back(mix(head * 64 + i));
                cuts_.push_back(std::move(cut));
            }
            for (std::size_t cut = first; cut < cuts_.size(); ++cut)
                cuts_[cut].height = static_cast<unsigned>(cuts_.size() - cut);
        }
        plain_.resize(used_.size());
        for (std::size_t i = 0; i < used_.size(); ++i)
            for (std::size_t number = 0; number < used_[i].size(); ++number) plain_[i].push_back(mix(number * 64 + i));
    }

    // How many different cells there are in each of these states.
    std::vector<double> countCells(const std::vector<State>& states) const {
        std::vector<std::vector<const std::uint64_t*>> hashes;
        for (const State& state : states) {
            auto& row = hashes.emplace_back();
            for (std::size_t i = 0; i < used_.size(); ++i)
                row.push_back(state.cuts[i] < 0 ? plain_[i].data()
                                                : cuts_[static_cast<std::size_t>(state.cuts[i])].hashes.data());
        }
        const std::size_t pieces = platform::WorkPool::shared().threads();
        std::vector<std::vector<DistinctCounter>> counters(pieces, std::vector<DistinctCounter>(states.size()));
        platform::WorkPool::shared().run(pieces, [&](std::size_t piece, unsigned) {
            records_.forEach(
                [&](const RecordView& record) {
                    for (std::size_t s = 0; s < states.size(); ++s) {
                        std::uint64_t hash = 0;
                        for (std::size_t i = 0; i < used_.size(); ++i) hash += hashes[s][i][record.word(i)];
                        counters[piece][s].add(mix(hash));
                    }
                },
                piece, pieces);
        });
        std::vector<double> counts;
        for (std::size_t s = 0; s < states.size(); ++s) {
            for (std::size_t piece = 1; piece < pieces; ++piece) counters[0][s].add(counters[piece][s]);
            counts.push_back(counters[0][s].count());
        }
        return counts;
    }

    // Goes on from the best states of each pass: those that leave the fewest rows, as long as all passes together write
    // at most twice the rows of the first one.
    std::vector<PartitionPass> search() {
        constexpr std::size_t KeptStates = 4;
        State start{.cuts = std::vector<int>(used_.size(), -1), .passes = {}};
        start.rows = start.total = countCells({start}).front();
        const double limit = 2 * start.rows;
        State best = start;
        std::vector<State> kept = {start};
        const Ref<CubeDefinition> cube = plan_.cube();
        const std::uint32_t most = as<Cube>(cube) ? CubeMaxNumPartLevels(as<Cube>(cube)) : CubyMaxNumPartLevels(cube);
        for (std::uint32_t pass = 0; pass < most && best.rows > static_cast<double>(wanted_) && !kept.empty(); ++pass) {
            std::vector<State> next;
            for (const State& state : kept)
                for (std::size_t i = 0; i < cuts_.size(); ++i) {
                    const int before = state.cuts[cuts_[i].dimension];
                    if (before >= 0 && cuts_[static_cast<std::size_t>(before)].height >= cuts_[i].height) continue;
                    // Very small partitions cost more than they save.
                    constexpr double Smallest = 1.0 / 32;
                    if (state.rows / static_cast<double>(cuts_[i].count) < static_cast<double>(wanted_) * Smallest)
                        continue;
                    State& made = next.emplace_back(state);
                    made.cuts[cuts_[i].dimension] = static_cast<int>(i);
                    made.passes.push_back(i);
                }
            if (next.empty()) break;
            const std::vector<double> counts = countCells(next);
            for (std::size_t i = 0; i < next.size(); ++i) {
                next[i].rows = counts[i];
                next[i].total += counts[i];
            }
            std::erase_if(next, [limit](const State& state) { return state.total > limit; });
            std::ranges::sort(next, {}, &State::rows);
            if (next.size() > KeptStates) next.resize(KeptStates);
            if (!next.empty() && next.front().rows < best.rows) best = next.front();
            kept = std::move(next);
        }
        std::vector<PartitionPass> passes;
        for (const std::size_t cut : best.passes) passes.push_back({cuts_[cut].dimension, cuts_[cut].heads});
        return passes;
    }

    CubePlan& plan_;
    const WorkSet& records_;
    std::size_t wanted_;
    std::vector<std::vector<bool>> used_;  // by dimension and category
    std::vector<Cut> cuts_;
    std::vector<std::vector<std::uint64_t>> plain_;  // hashes of the categories themselves
};

}  // namespace

std::vector<PartitionPass> planPartitions(CubePlan& plan, const WorkSet& records, bool automatic) {
    return Planner(plan, records).choose(automatic);
}

}  // namespace engine
