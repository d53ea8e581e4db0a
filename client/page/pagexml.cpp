// A page in a report's file, below the element of its view:
//
//   <ChartLayout TileStyle="3" AutoFitMode="2">
//     <CompoundExtentList ExtentDim="col" square="false"> <Info Key="1" Value="330"/> </CompoundExtentList>
//     <Crosstab FirstRow="12"> ... </Crosstab> <Pie> ... </Pie>
//   </ChartLayout>
//   <DisplayPattern PatternIndex="3"/>
#include <algorithm>
#include <array>
#include <string_view>

#include "client/page/page.h"
#include "client/page/placeholder.h"

namespace page {

namespace {

// All kinds that a file may hold, whoever shows them.
constexpr std::string_view displayNames[] = {"Crosstab",  "Pie",         "Bar3D",      "3DBar",     "SimpleBar",
                                             "Clustered", "Stacked",     "SimpleLine", "MultiLine", "Correlation",
                                             "Scatter",   "LegendFrame", "OLE"};
constexpr std::string_view ObjectName = "OLE";
constexpr std::string_view FieldName = "Bar3D", OtherFieldName = "3DBar";  // both name one kind

template <class Names>
bool isOneOf(const Names& names, std::string_view name) {
    return std::ranges::find(names, name) != std::end(names);
}

constexpr int AutoFitMode = 2;

// Ties the attributes that mark a list in the file to the map it fills, so that write() and read()
// follow the same table and can't drift apart.
struct ExtentList {
    const char *axis, *square;  // null: not said
    TileExtents::Extents TileExtents::*extents;
};
// A row list says nothing of squares: it is written without the attribute, and read whatever the
// attribute holds.
constexpr ExtentList extentLists[] = {{"col", "false", &TileExtents::columns},
                                      {"col", "true", &TileExtents::squareColumns},
                                      {"row", nullptr, &TileExtents::rows}};

}  // namespace

void TileExtents::write(pugi::xml_node layout) const {
    for (const ExtentList& list : extentLists) {
        if ((this->*list.extents).empty()) continue;
        pugi::xml_node element = layout.append_child("CompoundExtentList");
        element.append_attribute("ExtentDim") = list.axis;
        if (list.square != nullptr) element.append_attribute("square") = list.square;
        for (const auto& [key, extent] : this->*list.extents) {
            pugi::xml_node info = element.append_child("Info");
            info.append_attribute("Key") = key;
            info.append_attribute("Value") = extent;
        }
    }
}

// Starts from empty maps, so that nothing survives from a page read before. Of two infos with one
// key the later wins, and a missing value is read as 0.
void TileExtents::read(pugi::xml_node layout) {
    *this = {};
    for (const pugi::xml_node& element : layout.children("CompoundExtentList"))
        for (const ExtentList& list : extentLists) {
            // A column list without the attribute counts as not square.
            const std::string_view square = element.attribute("square").as_string("false");
            if (element.attribute("ExtentDim").as_string() != std::string_view(list.axis) ||
                (list.square != nullptr && square != list.square))
                continue;
            for (const pugi::xml_node& info : element.children("Info"))
                (this->*list.extents)[info.attribute("Key").as_uint()] = info.attribute("Value").as_uint();
        }
}

void Page::write(pugi::xml_node report) const {
    pugi::xml_node layout = report.child("ChartLayout");
    if (!layout) layout = report.append_child("ChartLayout");
    // 0 stands for no tiling; read() turns it back into an empty optional.
    layout.append_attribute("TileStyle") = tiling_ ? static_cast<int>(*tiling_) : 0;
    layout.append_attribute("AutoFitMode") = AutoFitMode;
    tileExtents_.write(layout);
    palette_.write(layout);
    // Strips and footers aren't written, so read() doesn't get them from the file.
    for (const auto& frame : frames_)
        if (frame->role() != Role::Strip && frame->role() != Role::Footer)
            frame->write(layout.append_child(frame->kind().c_str()));
    writePattern(report, ground_);
}

void Page::read(pugi::xml_node report) {
    const pugi::xml_node layout = report.child("ChartLayout");
    // The old frames are kept aside so that a display of the same kind can be taken over instead
    // of made anew. The bare pointers below are cleared, since their frames may not return to the
    // page.
    std::vector<std::unique_ptr<Frame>> before = std::move(frames_);
    frames_.clear();
    standing_.clear();
    moving_.reset();
    active_ = pressed_ = layerStrip_ = nullptr;
    dragLeave();
    // Without the attribute the page is tiled as squares. 0 means untiled, and other numbers are
    // brought into range: 7 becomes 3, -2 becomes 1.
    const int style = layout.attribute("TileStyle").as_int(static_cast<int>(Tiling::Square));
    tiling_ = style == 0 ? std::nullopt : std::optional(static_cast<Tiling>(std::clamp(style, 1, 3)));
    mustTile_ = tiling_.has_value();
    tileExtents_.read(layout);
    palette_.read(layout);
    Frame* active = nullptr;
    for (const pugi::xml_node& element : layout.children()) {
        const std::string_view name = element.name() == OtherFieldName ? FieldName : std::string_view(element.name());
        const Kind* kind = kinds().find(name);
        // Skips what is no display, such as the lists of extents. A known name without a kind goes
        // on and gets a placeholder.
        if (kind == nullptr && !isOneOf(displayNames, element.name())) continue;
        // A slot that has been emptied is passed over, so two pies in the file can't share one old
        // frame.
        const auto same =
            std::ranges::find_if(before, [&](const auto& each) { return each != nullptr && each->kind() == name; });
        Frame& frame = same != before.end() ? adoptAgain(*same)
                       : kind != nullptr    ? adopt(kind->make(*this), kind->name, kind->role)
                                            : adopt(std::make_unique<Placeholder>(*this), element.name(),
                                                 element.name() == ObjectName ? Role::Object : Role::Display);
        frame.read(element);
        // The first selected frame that is no object becomes active; later ones don't replace it.
        if (active == nullptr && frame.properties().isSelected && frame.role() != Role::Object) active = &frame;
    }
    // What the file didn't claim moves to gone_ and isn't destroyed here.
    for (auto& frame : before)
        if (frame != nullptr) gone_.push_back(std::move(frame));
    // A file without displays gets a first one, for front() below needs an element.
    if (displays().empty()) addFirstDisplay_(*this);
    active_ = active != nullptr ? active : displays().front();
    readPattern(report, ground_);
    updateLayerStrip();
    updateMeasurePlaces();
    isOutdated_ = true;
    layOutAgain();
}

}  // namespace page
