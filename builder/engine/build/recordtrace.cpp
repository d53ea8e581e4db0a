/*
 * Writes the categories and the sorted records of a cube as text into files next to the cube's
 * own. A switch, set by a preference or by a call, tells whether tracing is wanted; the trace
 * functions here don't look at it, so that is up to their caller. Both open their file through
 * openBeside and return at once when there is none.
 */
#include "builder/engine/build/recordtrace.h"

#include <algorithm>

#include "builder/engine/build/partitionplan.h"
#include "builder/engine/dimension/tree.h"
#include "builder/engine/session/family.h"
#include "builder/engine/session/message.h"
#include "builder/language/preferences.h"

namespace engine {
namespace {

bool on = false;

// Only a preference other than 0 does something: 0 leaves the switch as it is, even when a call
// turned it on.
const FamilyRow preferences{{.preferencesChanged = [] {
    if (language::GetPrefStructPtr()->workFileTrace != 0) TurnWorkFileDebugOn();
}}};

// The cube's file with another extension. When it can't be made, the user gets a message and the build goes on.
OpenFile openBeside(const CubePlan& plan, const std::string& extension) {
    constexpr std::size_t Extension = 3;
    const std::string cube = CubeGetOutputName(plan.cube());
    // Takes off three characters but leaves the dot: sales.abc becomes sales.L0.4-write. A shorter
    // name is dropped whole.
    const std::string path = cube.substr(0, cube.size() - std::min(cube.size(), Extension)) + extension;
    OpenFile file;
    if (const Outcome error = openForWriting(path, "w", file); error != MessageId::None) Message_PutMessage(error);
    return file;
}

// The widths have to match those in traceRecords: 8 for a number, 15 and 6 for a value and its
// flag.
void printHead(std::FILE* file, const RecordLayout& layout, bool divided) {
    const auto columns = [file](const char* name, std::size_t count, int width) {
        for (std::size_t i = 1; i <= count; ++i) std::fprintf(file, "%-*s", width, (name + std::to_string(i)).c_str());
    };
    columns("Base", divided ? 1 : 0, 8);
    columns("D", layout.cell, 8);
    columns("Time", layout.time, 8);
    columns("NTme", layout.own, 8);
    for (std::size_t i = 1; i <= layout.values; ++i)
        std::fprintf(file, "%-15s%-6s", ("M" + std::to_string(i)).c_str(), ("F" + std::to_string(i)).c_str());
    std::fprintf(file, "\n");
}

}  // namespace

void TurnWorkFileDebugOn() {
    on = true;
}
void turnWorkFileDebugOff() {
    on = false;
}
bool isWorkFileDebugOn() {
    return on;
}

void traceCategories(CubePlan& plan) {
    const OpenFile file = openBeside(plan, "s" + std::to_string(plan.cube()->id));
    if (!file) return;
    std::fprintf(file.get(), "Index,UId,Parent,Weight,Manual Partition\n");
    for (CubePlan::DimensionPlan& dimension : plan.dimensions()) {
        CategoryNumbers& categories = *dimension.categories;
        const auto print = [&](Ref<Category> category, CategoryNumber parent) {
            std::fprintf(file.get(), "%u,%u,%u,%u,%u\n", categories.numberOf(category), category->id, parent,
                         CategoryDistance(category), unsigned{CategoryPartition(category)});
        };
        print(dimension.root, NoCategory);
        TreeWalk walk(dimension.root);
        while (const Ref<Category> category = walk.next()) {
            const CategoryNumber number = categories.numberOf(category);
            // Only categories that stand for themselves in the cube get a line. The parent goes
            // through place() too, so that the line names the category that stands for the mom in
            // the cube.
            if (category->kind != CategoryKind::Drill && plan.place(dimension, number) == number)
                print(category, plan.place(dimension, categories.numberOf(CategoryMom(category))));
        }
    }
}

void traceRecords(const CubePlan& plan, WorkSet& records, std::size_t pass, const PartitionPass* divided) {
    const OpenFile file = openBeside(plan, "L" + std::to_string(pass) + (divided ? ".4-write" : ".3-write"));
    if (!file) return;
    const RecordLayout& layout = plan.layout();
    printHead(file.get(), layout, divided != nullptr);
    // next() moves through the set, so it stands at its end afterwards; without a file no record
    // is read.
    while (std::byte* const bytes = records.next()) {
        const RecordView record(bytes, layout);
        if (divided) std::fprintf(file.get(), "%-8u", divided->heads[record.word(divided->dimension)]);
        for (std::size_t word = 0; word < layout.words(); ++word) std::fprintf(file.get(), "%-8u", record.word(word));
        for (std::size_t i = 0; i < layout.values; ++i) {
            // A missing value is a NaN. It is printed as 0 with flag 1, while a real 0 has flag 0.
            const bool missing = std::isnan(record.value(i));
            std::fprintf(file.get(), "%-15g%-6X", missing ? 0 : record.value(i), unsigned{missing});
        }
        std::fprintf(file.get(), "\n");
    }
}

}  // namespace engine
