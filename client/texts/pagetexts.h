// Title, header and footer of a report: keeps them, writes and reads them, and stands behind the strips that show them.
// Whoever shows or prints a report has one beside its page:
//
//     PageTexts texts(report, page);
//     grid::Change change(report.grid(), {TextId::UndoTitle, TextId::RedoTitle});
//     texts.set(Place::Title, fromMarkup("<P Align=Center>Sales, <Var>Date</Var></P>"));
//     change.done();
//
// In its file:
//
//   <TextFrame AppendPDFTitle="true" Type="title" FrameVisible="false"> <Text> ... (markup.h)
//   <TextFrame Type="header"> ... <TextFrame Type="footer"> ...            where they aren't empty
#pragma once

#include <array>
#include <functional>
#include <memory>

#include "client/report/reportoptions.h"
#include "client/report/reportpart.h"
#include "client/texts/richtext.h"

namespace page {
class Page;
struct SheetNumbers;
}  // namespace page
namespace report {
class Report;
}

namespace texts {

class TextStrip;
struct PictureForm;

enum class Place : std::uint8_t { Title, Header, Footer };
inline constexpr Place allPlaces[] = {Place::Title, Place::Header, Place::Footer};
// In percent of the height that is left on a page.
constexpr int shareOf(Place place) {
    return place == Place::Title ? 50 : 20;
}

class PageTexts final : public report::ReportPart {
  public:
    PageTexts(report::Report& report, page::Page& page);
    ~PageTexts() override;
    PageTexts(const PageTexts&) = delete;
    PageTexts& operator=(const PageTexts&) = delete;

    const RichText& text(Place place) const { return at(place).text; }
    // These change the report, inside a grid::Change.
    void set(Place place, RichText text);
    void showTitle(bool shows);
    void extendPdfTitle(bool extends) { extendsPdfTitle_ = extends; }
    bool isTitleShown() const;

    // Whether PDF files have the dimension line and the default measure behind the title, where it doesn't name them.
    bool extendsPdfTitle() const { return extendsPdfTitle_; }
    RichText titleOfPdf() const;

    // ---- ReportPart
    std::vector<std::string> elements() const override { return {"TextFrame"}; }
    Item item() const override { return Item::Texts; }
    void write(pugi::xml_node report) const override;
    void read(pugi::xml_node report) override;
    void writeStep(pugi::xml_node report, report::StepValues& values) const override;
    void readStep(pugi::xml_node report, const report::StepValues& values) override;

  private:
    friend class TextStrip;
    struct Part {
        RichText text;
        std::unique_ptr<TextStrip> strip;
    };
    const Part& at(Place place) const { return parts_[static_cast<std::size_t>(place)]; }
    Part& at(Place place) { return parts_[static_cast<std::size_t>(place)]; }
    void write(pugi::xml_node report, const PictureForm& form) const;
    void read(pugi::xml_node report, const PictureForm& form);
    RichText preferred(Place place) const;
    std::vector<std::string> values(const RichText& text, const page::SheetNumbers& sheet) const;

    report::Report& report_;
    page::Page& page_;
    std::array<Part, 3> parts_;
    bool extendsPdfTitle_ = true;
};

// ---- The text with which a new report begins, from the preferences and back

template <class PreferredTexts>
auto& preferredOf(PreferredTexts& all, Place place) {
    return place == Place::Title ? all.title : place == Place::Header ? all.header : all.footer;
}

// Tells which pictures can't be read; without a listener they are only left away.
RichText fromPreferences(const report::PreferredText& preferred,
                         const std::function<void(const std::string& file)>& missing = {});
void toPreferences(const RichText& text, report::PreferredText& preferred);
// Of what is typed first in a text.
formats::Font firstFont(const report::PreferredText& preferred);

}  // namespace texts
