// What the dimension map marks: where a measure or source reaches, and what reports leave out.
#include <algorithm>

#include "builder/language/preferences.h"
#include "builder/language/strings.h"
#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/savepoint.h"
#include "builder/windows/views/map/mapprint.h"
#include "builder/windows/views/map/mapview.h"
#include "desktop/icons/icon.h"

namespace windows {

// ---- The panel

void MapView::setScopeShown(bool shown) {
    // The panel is refreshed before the map, whose colours are read from it. Empty changes are
    // enough: the columns are taken over and markScope colours them anew.
    scope_.setVisible(shown);
    scope_.refresh();
    refresh({});
    if (!shown) map_.setFocus();
}

void MapView::showScope(const LwObject& object) {
    // An empty object hides the panel.
    setScopeShown(bool(object));
    if (object) scope_.choose(object);
}

// ---- Colours and tips

static LevelScope scopeOf(const LwLevel& level, const LwObject& of) {
    // What isn't a measure is taken for a data source.
    const auto measure = of.as<LwMeasure>();
    return measure ? level.scope(measure) : level.scope(of.as<LwDataSource>());
}

QRgb MapView::scopeColour(const LwObject& object) const {
    const auto colour = [this](MessageId key) {
        const auto number = static_cast<std::uint32_t>(language::GetMainPreferences()[key].number());
        // rgb() gives an opaque alpha, so even black differs from the 0 that means no mark.
        return desktop::colour(number, palette()).rgb();
    };
    const auto level = object.as<LwLevel>();
    if (scope_.mode() == ScopePanel::Reports) {
        // Expects a level or a dimension: what isn't a level is asked as a dimension.
        const bool excluded = level ? level.isExcluded(scope_.object(), scope_.report())
                                    : object.as<LwDimension>().isExcluded(scope_.object(), scope_.report());
        return excluded ? colour(MessageId::KeyMapContstClr) : 0;
    }
    // Outside the reports mode levels alone are marked, so dimensions get 0.
    if (!level) return 0;
    switch (scopeOf(level, scope_.object())) {
        case LevelScope::Indirect:
            return colour(MessageId::KeyMapLiteClr);
        case LevelScope::Inside:
            return colour(MessageId::KeyMapDarkClr);
        case LevelScope::Allocated:
            return colour(MessageId::KeyMapAllocClr);
        default:
            return 0;
    }
}

void MapView::markScope(MapContents& contents) const {
    const bool shown = !scope_.isHidden() && scope_.isComplete();
    const LwModel model = document().model();
    // 0 is written as well, since columns taken over from the earlier contents still hold their
    // old colours.
    for (MapColumn& column : contents.columns) {
        column.colour = shown ? scopeColour(model.find(column.id)) : 0;
        for (MapLevel& level : column.levels) level.colour = shown ? scopeColour(model.find(level.id)) : 0;
    }
}

std::string MapView::scopeTip(const LwLevel& level) const {
    const LwObject of = scope_.object();
    // Follows the same cases as scopeColour, so that tip and colour agree.
    const auto says = [&] {
        switch (scopeOf(level, of)) {
            case LevelScope::Indirect:
                return MessageId::LevelInScopeIndirectly;
            case LevelScope::Inside:
                return MessageId::LevelInScope;
            case LevelScope::Allocated:
                return MessageId::LevelAllocatedTo;
            default:
                return MessageId::LevelOutOfScope;
        }
    };
    // The text made here for the measure or query becomes a part of the message below.
    const language::Message subject(of.as<LwMeasure>() ? MessageId::TheMeasure : MessageId::TheQuery, of.name());
    return language::Message(says(), level.name(), subject.text).text;
}

// ---- What a report leaves out

desktop::CommandState MapView::excludeState() const {
    const LwObject object = selectedObject();
    // These conditions come before scopeColour is asked, because outside the reports mode its
    // colours don't tell what is excluded.
    const bool can = !scope_.isHidden() && scope_.mode() == ScopePanel::Reports && scope_.isComplete() &&
                     (object.as<LwLevel>() || object.as<LwDimension>());
    return desktop::CommandState::ticked(can && scopeColour(object) != 0, can);
}

void MapView::toggleExcluded() {
    const LwObject object = selectedObject();
    // Takes the Edit of a cube or of a measure, as both hold a list of reports. Without a report
    // of the chosen name nothing is written back.
    const auto toggle = [&](auto edit) {
        const auto report = std::ranges::find(edit->reports, scope_.report(), &Report::name);
        if (report == edit->reports.end()) return;
        // std::erase returns how many it removed: 0 means that the object wasn't excluded yet, so
        // it is added.
        if (std::erase(report->excluded, object) == 0) report->excluded.push_back(object);
        edit.update();
    };
    changeInOneStep(document().model(), [&] {
        if (const auto cube = scope_.object().as<LwCube>())
            toggle(Edit<LwCube>(cube));
        else
            toggle(Edit<LwMeasure>(scope_.object().as<LwMeasure>()));
    });
}

// ---- On paper, with what is marked

void MapView::print() {
    std::string title = scope_.isHidden() ? std::string() : scope_.title();
    // With the panel hidden, or without a title from it, the caption of the map is used, which has
    // to hold a %s for the document's title.
    if (title.empty()) {
        title = language::LoadStringT(MessageId::CaptionDimensionMap);
        title.replace(title.find("%s"), 2, document().title());
    }
    MapPrint(map_.contents(), map_.layout(), map_.font(), title).run(this);
}

}  // namespace windows
