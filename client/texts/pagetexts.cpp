/*
 * Keeps the title, header and footer of one report and ties them to two sides: the report, which
 * has them written and read with its file and its steps, and the page, which shows them in strips.
 * A new text goes through set, which brings it into the tidied form, so the rest may count on a
 * run in each paragraph. Writing and reading for files and for steps share one way through the
 * elements and differ only in the form they give pictures. The free functions at the end turn the
 * preferences into a text and back, and find the font in them.
 */
#include "client/texts/pagetexts.h"

#include <algorithm>
#include <charconv>
#include <utility>

#include "client/page/page.h"
#include "client/report/report.h"
#include "client/texts/markup.h"
#include "client/texts/textstrip.h"
#include "client/texts/variables.h"
#include "platform/text/text.h"

namespace texts {

namespace {

using support::TextId;

constexpr const char* Element = "TextFrame";
constexpr const char* typeNames[] = {"title", "header", "footer"};

// Takes the number of the place as index, so the names have to stand in the order of Place: Footer
// is 2 and gives "footer".
const char* typeOf(Place place) {
    return typeNames[static_cast<std::size_t>(place)];
}

}  // namespace

PageTexts::PageTexts(report::Report& report, page::Page& page) : report_(report), page_(page) {
    // This is the order in which the page gets the strips, header before title. parts_ goes by the
    // number of the place and doesn't depend on it.
    for (const Place place : {Place::Header, Place::Title, Place::Footer}) {
        at(place).strip = std::make_unique<TextStrip>(page, *this, place);
        page.addStrip(*at(place).strip, place == Place::Footer ? page::Role::Footer : page::Role::Strip);
    }
    // Comes last, because set needs the strip of its place and read calls set for all three.
    report.add(*this);
}

PageTexts::~PageTexts() {
    report_.remove(*this);
    // The page has to let go of the strips here, since parts_ destroys them as soon as this body
    // is done.
    for (const Part& part : parts_) page_.removeStrip(*part.strip);
}

// The strip becomes visible whatever it was before, so whoever wants a hidden title has to hide it
// after this call, as read does.
void PageTexts::set(Place place, RichText text) {
    Part& part = at(place);
    part.text = tidied(std::move(text));
    part.strip->properties().isVisible = true;
    part.strip->forget();
    page_.layOutAgain();
}

void PageTexts::showTitle(bool shows) {
    at(Place::Title).strip->properties().isVisible = shows;
    page_.layOutAgain();
}
bool PageTexts::isTitleShown() const {
    return at(Place::Title).strip->properties().isVisible;
}

// Works on a copy, so the report's own title stays as it is. With the extension on, an empty title
// ends up as one paragraph of three runs: dimension line, blank, measure.
RichText PageTexts::titleOfPdf() const {
    RichText title = text(Place::Title);
    if (!extendsPdfTitle_) return title;
    // Looks at the title as it stands at the call, with what the loop has added by then. Only the
    // start of the keyword is compared, so every variable whose keyword begins that way counts.
    const auto names = [&](std::string_view start) {
        return std::ranges::any_of(title.paragraphs, [&](const Paragraph& paragraph) {
            return std::ranges::any_of(paragraph.runs, [&](const Run& run) {
                const Variable* variable = run.isVariable ? findVariable(run.text) : nullptr;
                return variable != nullptr && std::string_view(variable->keyword).starts_with(start);
            });
        });
    };
    const std::pair<std::string_view, TextId> wanted[] = {{"DIMENSION", TextId::VariableDimensionLine},
                                                          {"DEFAULT MEASURE", TextId::VariableMeasure}};
    for (const auto& [start, name] : wanted) {
        if (names(start)) continue;
        // A title without paragraphs gets one with an empty run, so that back() has something to
        // refer to below. That run only lends its font and goes when the title is tidied.
        if (title.paragraphs.empty())
            title.paragraphs.push_back({.runs = {{.text = {}, .font = firstFont(report_.options().texts.title)}}});
        std::vector<Run>& runs = title.paragraphs.back().runs;
        // A copy, since push_back may move the runs elsewhere and would leave a reference
        // dangling.
        const Run last = runs.back();
        if (!last.text.empty()) runs.push_back({.text = " ", .font = last.font});
        runs.push_back({.text = std::string(support::text(name)), .font = last.font, .isVariable = true});
    }
    return tidied(std::move(title));
}

// What its variables show, in their order.
std::vector<std::string> PageTexts::values(const RichText& text, const page::SheetNumbers& sheet) const {
    const Situation situation{.report = report_, .sheet = sheet};
    std::vector<std::string> values;
    for (const Paragraph& paragraph : text.paragraphs)
        for (const Run& run : paragraph.runs)
            if (run.isVariable) values.push_back(valueOf(run.text, situation));
    return values;
}

// ---- Files and steps

void PageTexts::write(pugi::xml_node report) const {
    write(report, PictureForm::bytes());
}
void PageTexts::read(pugi::xml_node report) {
    read(report, PictureForm::bytes());
}

// A step has no picture bytes in its elements: the image goes into the step's values, and the
// element keeps the number that add returns, by which readStep finds it again.
void PageTexts::writeStep(pugi::xml_node report, report::StepValues& values) const {
    write(report,
          {.write = [&](pugi::xml_node element,
                        const Picture& picture) { element.append_attribute("Step") = values.add(picture.image); },
           .read = {}});
}
void PageTexts::readStep(pugi::xml_node report, const report::StepValues& values) {
    read(report, {.write = {}, .read = [&](pugi::xml_node element) {
                      return values.at<QImage>(element.attribute("Step").as_int());
                  }});
}

// The title's element is always there: it tells a report without texts from a new one.
void PageTexts::write(pugi::xml_node report, const PictureForm& form) const {
    for (const Place place : allPlaces) {
        if (place != Place::Title && text(place).isEmpty()) continue;
        pugi::xml_node element = report.append_child(Element);
        if (place == Place::Title) element.append_attribute("AppendPDFTitle") = extendsPdfTitle_;
        element.append_attribute("Type") = typeOf(place);
        // Only a hidden title is marked, because read takes a missing attribute as visible.
        if (place == Place::Title && !isTitleShown()) element.append_attribute("FrameVisible") = false;
        texts::write(element, text(place), form);
    }
}

void PageTexts::read(pugi::xml_node report, const PictureForm& form) {
    // Both have to hold: a report that comes from a file without any text element isn't new and
    // doesn't get the texts of the preferences.
    const bool isNew = !report.child(Element) && report_.file().empty();
    if (isNew) extendsPdfTitle_ = report_.options().texts.extendsPdfTitle;
    for (const Place place : allPlaces) {
        const pugi::xml_node element = report.find_child_by_attribute(Element, "Type", typeOf(place));
        // So reports say that come from the web and have no title of their own.
        const bool isUsual = isNew || element.attribute("IsWebDefault").as_bool();
        set(place, isUsual ? preferred(place) : texts::read(element, form));
        // Has to follow set, which makes the strip visible. A new report leaves here with its
        // title shown and the flag from the options.
        if (place != Place::Title || isNew) continue;
        // Without a title element the flag is on, but an element that lacks the attribute turns it
        // off.
        extendsPdfTitle_ = !element || element.attribute("AppendPDFTitle").as_bool();
        at(place).strip->properties().isVisible = element.attribute("FrameVisible").as_bool(true);
    }
}

RichText PageTexts::preferred(Place place) const {
    return fromPreferences(preferredOf(report_.options().texts, place), [this](const std::string& file) {
        report_.user().tell(support::text(TextId::PictureNotLoaded, {file}));
    });
}

// ---- Preferences

namespace {

// By their numbers there.
constexpr formats::Align aligns[] = {formats::Align::Center, formats::Align::Left, formats::Align::Right,
                                     formats::Align::Default};

}  // namespace

// Pictures keep their order, and one that can't be read is dropped while the rest go on. The
// number of an alignment is clamped to the table, so 7 counts as 3, Default, and -1 as 0, Center.
RichText fromPreferences(const report::PreferredText& preferred,
                         const std::function<void(const std::string& file)>& missing) {
    RichText text = fromMarkup(preferred.markup);
    for (const report::PreferredText::Picture& each : preferred.pictures) {
        Picture picture{.image = readPicture(each.file),
                        .place = {each.left, each.top, each.right, each.bottom},
                        .align = aligns[std::clamp(each.align, 0, 3)],
                        .file = each.file};
        if (picture.image != nullptr)
            text.pictures.push_back(std::move(picture));
        else if (missing)
            missing(each.file);
    }
    return text;
}

void toPreferences(const RichText& text, report::PreferredText& preferred) {
    preferred.markup = toMarkup(text);
    preferred.pictures.clear();
    // The position of an alignment in the table is its number, so Right is stored as 2 and
    // fromPreferences finds it there again. Of the image only the file's name is stored.
    for (const Picture& each : text.pictures)
        preferred.pictures.push_back({.file = each.file,
                                      .top = each.place.top,
                                      .left = each.place.left,
                                      .bottom = each.place.bottom,
                                      .right = each.place.right,
                                      .align = static_cast<int>(std::ranges::find(aligns, each.align) - aligns)});
}

// Takes face, size and colour from between commas. "Courier New, 200" gives that face, 127 points,
// because the size is clamped to 6 to 127, and black, because the third part is missing.
formats::Font firstFont(const report::PreferredText& preferred) {
    formats::Font font = usualFont();
    std::string_view rest = preferred.font;
    const auto next = [&] {
        const std::size_t end = std::min(rest.find(','), rest.size());
        const std::string_view part = platform::trim(rest.substr(0, end));
        // No comma follows the last part, so the step is limited to what is left. Further calls
        // then return empty parts.
        rest.remove_prefix(std::min(end + 1, rest.size()));
        return part;
    };
    if (const std::string_view face = next(); !face.empty()) font.face = face;
    const auto number = [&](unsigned otherwise) {
        const std::string_view part = next();
        // from_chars leaves the number alone when it can't read one, so an empty or unreadable
        // part keeps the default.
        std::from_chars(part.data(), part.data() + part.size(), otherwise);
        return otherwise;
    };
    // Limited to 1000 while still unsigned, since a huge number could turn negative as an int and
    // end as the smallest size. The size has to be read before the colour, as each call uses up
    // one part.
    font.setPoints(std::clamp(static_cast<int>(std::min(number(10), 1000U)), LeastPoints, MostPoints));
    font.color = number(formats::Black) & 0xFFFFFF;
    return font;
}

}  // namespace texts
