/*
 * Gives a text its place on a page: the height its strip needs, and a drawing of the text inside
 * the room it gets. Both ask the private layOut, which breaks the text anew only when the facts
 * differ from last time or the layout was forgotten. The drawing shares that layout, so the strip
 * may drop or replace its own meanwhile.
 */
#include "client/texts/textstrip.h"

#include <utility>

#include "client/page/page.h"
#include "client/texts/variables.h"

namespace texts {

namespace {

class StripDrawing final : public page::Drawing {
  public:
    StripDrawing(page::Frame& frame, page::Rect room, std::shared_ptr<const TextLayout> layout)
        : frame_(frame), room_(room), layout_(std::move(layout)) {}

    void draw(page::Surface& surface) const override {
        const auto saved = surface.within(room_);
        const page::Scale scale = surface.scale();
        // These are the margins that layOut took off the width and height added.
        layout_->draw(surface, {room_.left + scale(RoomAcross), room_.top + scale(RoomDown)});
    }
    page::Hit hit(page::Point point) const override {
        if (!room_.has(point)) return {};
        return {.what = page::Hit::What::Content, .frame = &frame_, .area = room_};
    }

  private:
    page::Frame& frame_;
    page::Rect room_;
    std::shared_ptr<const TextLayout> layout_;
};

}  // namespace

int TextStrip::height(const page::Surface& surface, int width) const {
    // A title has room everywhere; a header or footer needs paper, and a picture does not count as
    // such.
    const bool isOnPage = surface.isPaper() && surface.target() != page::Target::Picture;
    if (place_ != Place::Title && !isOnPage) return 0;
    const int text = layOut(surface, width, {})->height();
    // A text without lines gets no margins either. At a scale of one to one, a text 20 high takes
    // 28.
    return text == 0 ? 0 : text + 2 * surface.scale()(RoomDown);
}

std::unique_ptr<page::Drawing> TextStrip::layOut(const page::Surface& surface, page::Rect room,
                                                 const page::PagePart& part) {
    return std::make_unique<StripDrawing>(*this, room, layOut(surface, room.width(), part.sheet));
}

std::shared_ptr<const TextLayout> TextStrip::layOut(const page::Surface& surface, int width,
                                                    const page::SheetNumbers& sheet) const {
    const RichText text =
        surface.target() == page::Target::Pdf && place_ == Place::Title ? texts_.titleOfPdf() : texts_.text(place_);
    Facts facts{.values = texts_.values(text, sheet),
                .width = width - 2 * surface.scale()(RoomAcross),
                .scale = surface.scale(),
                .target = surface.target()};
    // The text itself is not among the facts, so forget must be called when it changes.
    if (layout_ != nullptr && facts == facts_) return layout_;
    std::size_t next = 0;  // variables come in their order
    // Values are handed out by count, not by name, so they must stand in the order in which the
    // layout meets the variables. It asks for them only while it is built; facts may be moved away
    // after that, not before.
    layout_ = std::make_shared<const TextLayout>(text, surface, facts.width,
                                                 [&](std::string_view) { return facts.values[next++]; });
    facts_ = std::move(facts);
    return layout_;
}

bool TextStrip::pointer(const page::Pointer& pointer) {
    if (pointer.act != page::Pointer::Act::DoubleClick || place_ != Place::Title) return false;
    page().host().editTitle();
    return true;
}

// A text that names what is current changes with it.
void TextStrip::hear(grid::Hint hint, const grid::HintInfo&) {
    if (hint == grid::Hint::PlaceMoved && !facts_.values.empty()) page().layOutAgain();
}

}  // namespace texts
