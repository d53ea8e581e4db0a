/*
 * Keeps the hidden folders as a list of dimension names and looks them up on the cube's line when
 * a place is asked about. The text form carries just the hidden names, while the archive also
 * carries the state of the line and an entry for each folder. Both ways of reading start by
 * emptying the list, and readItem has to take its values in the very order in which writeItem puts
 * them. The functions at the end send the visible dimensions back to their initial categories.
 */
#include "client/page/actions/dimensionfolders.h"

#include <algorithm>
#include <string_view>

#include "client/cube/cube.h"
#include "client/page/actions/edits.h"

namespace actions {
namespace {

constexpr char Element[] = "DimBar", Hidden[] = "DimBarHidden";
constexpr std::int32_t Schema = 1;

pugi::xml_node settingsOf(pugi::xml_node report) {
    // In pugixml a missing child gives a null node whose children are null as well, so a report
    // without these elements reads as an empty list.
    return report.child("ReportSpecification").child("ReportSettings");
}

bool startsWithName(std::string_view list, std::string_view name) {
    // The name must end at a comma or at the end of the list, so "Years" is not found at the start
    // of "Years2,Stores".
    return list.starts_with(name) && (list.size() == name.size() || list[name.size()] == ',');
}

}  // namespace

std::string DimensionFolders::nameOf(std::size_t place) const {
    // This code is what gets saved, so reading and writing must both go through here.
    return cube_.line().dimension(place).code();
}

bool DimensionFolders::isHidden(std::size_t place) const {
    return !hidden_.empty() && std::ranges::find(hidden_, nameOf(place)) != hidden_.end();
}

std::size_t DimensionFolders::hiddenCount() const {
    std::size_t count = 0;
    // Places on the line are counted, not names in the list, so a hidden name that the cube lacks
    // adds nothing.
    for (std::size_t place = 0; place < cube_.line().size(); ++place) count += isHidden(place);
    return count;
}

void DimensionFolders::hide(std::span<const std::size_t> places) {
    // The test keeps a name from entering the list twice, even when `places` repeats itself.
    for (const std::size_t place : places)
        if (!isHidden(place)) hidden_.push_back(nameOf(place));
}

void DimensionFolders::show(std::span<const std::size_t> places) {
    for (const std::size_t place : places) std::erase(hidden_, nameOf(place));
}

// ---- As text

void DimensionFolders::write(pugi::xml_node report) const {
    std::string names;
    for (const std::string& name : hidden_) names += (names.empty() ? "" : ",") + name;
    if (names.empty()) return;
    // Existing folders are reused on the way down, so that other settings in them stay together
    // with this one.
    for (const char* folder : {"ReportSpecification", "ReportSettings"}) {
        const pugi::xml_node known = report.child(folder);
        report = known ? known : report.append_child(folder);
    }
    report.append_child(Element).append_attribute(Hidden) = names.c_str();
}

// Names may hold commas, so whole names of dimensions are looked for, the longest first. Others are passed over.
void DimensionFolders::read(pugi::xml_node report) {
    hidden_.clear();
    // This is a view into the document's own text, so the names found are copied out of the cube's
    // line instead.
    std::string_view list = settingsOf(report).child(Element).attribute(Hidden).value();
    while (!list.empty()) {
        std::string found;
        // With dimensions "Stores" and "Stores,East", the list "Stores,East,Years" yields
        // "Stores,East" first and then "Years".
        for (std::size_t place = 0; place < cube_.line().size(); ++place)
            if (std::string name = nameOf(place); name.size() > found.size() && startsWithName(list, name))
                found = std::move(name);
        // An unknown name is passed over up to the next comma, or to the end if there is none.
        const std::size_t length = found.empty() ? std::min(list.find(','), list.size()) : found.size();
        if (!found.empty()) hidden_.push_back(std::move(found));
        // One more character is taken for the comma, bounded at the last name. At least one goes
        // in each round, so the loop ends.
        list.remove_prefix(std::min(length + 1, list.size()));
    }
}

// ---- In archives

void DimensionFolders::writeItem(support::ArchiveWriter& archive) const {
    archive.putSchema(Schema);
    archive.put<std::int32_t>(most);
    archive.put<std::int32_t>(isFloating);
    // The side is left out for a floating line, and the reader has to make the same choice from
    // the flag before it.
    if (!isFloating) archive.put<std::int32_t>(static_cast<std::int32_t>(side));
    for (const std::int32_t corner : corners) archive.put<std::int32_t>(corner);
    const std::size_t count = cube_.line().size();
    archive.put<std::int32_t>(static_cast<std::int32_t>(count));
    for (std::size_t place = 0; place < count; ++place) {
        archive.putText(nameOf(place));
        archive.put<std::int32_t>(isHidden(place));
        archive.put<std::int32_t>(place == first);
    }
}

// Older archives have no schema and no names: there folders stand in the order of the cube.
void DimensionFolders::readItem(support::ArchiveReader& archive) {
    const bool hasNames = archive.getSchema() != support::ArchiveReader::NoSchema;
    // At least one folder stays in sight, whatever number was stored.
    most = std::max(archive.get<std::int32_t>(), 1);
    isFloating = archive.get<std::int32_t>() != 0;
    // A number other than that of Below counts as Above.
    if (!isFloating)
        side = archive.get<std::int32_t>() == static_cast<std::int32_t>(Side::Below) ? Side::Below : Side::Above;
    for (std::int32_t& corner : corners) corner = archive.get<std::int32_t>();
    hidden_.clear();
    first = 0;
    const auto count = archive.get<std::int32_t>();
    for (std::int32_t i = 0; i < count; ++i) {
        auto place = static_cast<std::size_t>(i);
        if (hasNames) {
            const std::string name = archive.getText();
            // If the cube has no such dimension, the place ends up equal to the size of the line.
            for (place = 0; place < cube_.line().size() && nameOf(place) != name;) ++place;
        }
        // Both flags are read before an unknown folder is skipped, or the next entry would begin
        // in the wrong spot.
        const bool hides = archive.get<std::int32_t>() != 0, begins = archive.get<std::int32_t>() != 0;
        if (place >= cube_.line().size()) continue;
        if (hides) hide({&place, 1});
        if (begins) first = place;
    }
}

// ---- Back to the top

namespace {

std::vector<QmdsId> toReset(const cube::DimensionLine& line, const DimensionFolders& folders) {
    std::vector<QmdsId> categories;
    // Measures stand from firstMeasurePlace on and are left out by ending the loop there.
    for (std::size_t place = 0; place < line.firstMeasurePlace(); ++place)
        if (!folders.isHidden(place) && line.shown(place) != line.initial(place))
            categories.push_back(line.initial(place).id());
    return categories;
}

}  // namespace

bool canResetDimensions(const Scene& scene, const DimensionFolders& folders) {
    return !toReset(scene.report.cube().line(), folders).empty();
}

void resetDimensions(const Scene& scene, const DimensionFolders& folders) {
    change(scene, grid::UndoText::ResetToTop, [&](grid::Editor& edit) {
        // This answer remains if there is nothing to reset. The list is built once before the
        // loop, so choosing a category doesn't disturb it, and the first failure ends the loop
        // with its own outcome.
        grid::Outcome outcome = grid::Outcome::NoTarget;
        for (const QmdsId category : toReset(scene.report.cube().line(), folders))
            if ((outcome = edit.choose(category)) != grid::Outcome::Done) break;
        return outcome;
    });
}

}  // namespace actions
