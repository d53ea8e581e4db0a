/*
 * Shows a frame's kind as a heading in the room it is given, and carries its element from file to
 * file. read() keeps a copy of the element and of its places; write() puts the copy back and then
 * corrects the places that differ from those read.
 */
#include "client/page/placeholder.h"

#include "client/page/surface.h"

namespace page {

namespace {

class LabelledPlace final : public Drawing {
  public:
    LabelledPlace(Frame& frame, Rect room) : frame_(frame), room_(room) {}

    void draw(Surface& surface) const override {
        surface.fill(room_, Tone::Heading);
        surface.setFont({});
        surface.text(room_, frame_.kind(), {.across = formats::Align::Center});
    }
    Hit hit(Point point) const override {
        if (!room_.has(point)) return {};
        return {.what = Hit::What::Content, .frame = &frame_, .area = room_};
    }

  private:
    Frame& frame_;
    Rect room_;
};

}  // namespace

std::unique_ptr<Drawing> Placeholder::layOut(const Surface&, Rect room, const PagePart&) {
    return std::make_unique<LabelledPlace>(*this, room);
}

void Placeholder::read(pugi::xml_node element) {
    Frame::read(element);
    kept_.reset();
    kept_.append_copy(element);
    places_ = properties().places;
}

void Placeholder::write(pugi::xml_node element) const {
    const pugi::xml_node kept = kept_.first_child();
    for (const pugi::xml_attribute& attribute : kept.attributes()) element.append_copy(attribute);
    for (const pugi::xml_node& child : kept.children()) element.append_copy(child);
    const auto& places = properties().places;
    pugi::xml_node rect = element.child("Rect");
    // The Rects belong to the views by their order. Where the file has too few, the rest are
    // appended, but just when some place has changed.
    for (std::size_t view = 0; view < places.size(); ++view) {
        if (!rect && places == places_) break;
        if (!rect) {
            writePlace(element.append_child("Rect"), places[view]);
            continue;
        }
        // An unchanged place keeps its attributes as the file had them.
        if (places[view] != places_[view]) {
            while (rect.first_attribute()) rect.remove_attribute(rect.first_attribute());
            writePlace(rect, places[view]);
        }
        rect = rect.next_sibling("Rect");
    }
}

}  // namespace page
