// The strip of a page in which a title, header or footer stands.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "client/page/frame.h"
#include "client/page/surface.h"
#include "client/texts/pagetexts.h"
#include "client/texts/textlayout.h"

namespace texts {

class TextStrip final : public page::Frame {
  public:
    TextStrip(page::Page& page, const PageTexts& texts, Place place) : Frame(page), texts_(texts), place_(place) {}

    int height(const page::Surface& surface, int width) const override;
    int share() const override { return shareOf(place_); }
    std::unique_ptr<page::Drawing> layOut(const page::Surface& surface, page::Rect room,
                                          const page::PagePart& part) override;
    bool pointer(const page::Pointer& pointer) override;
    void hear(grid::Hint hint, const grid::HintInfo& info) override;

    void forget() { layout_ = nullptr; }  // another text

  private:
    // What decides how the text stands. While it is the same, so is the layout.
    struct Facts {
        std::vector<std::string> values;  // of its variables
        int width = 0;
        page::Scale scale = page::Scale::screen();
        page::Target target = page::Target::Screen;
        bool operator==(const Facts&) const = default;
    };
    std::shared_ptr<const TextLayout> layOut(const page::Surface& surface, int width,
                                             const page::SheetNumbers& sheet) const;

    const PageTexts& texts_;
    const Place place_;
    mutable Facts facts_;
    mutable std::shared_ptr<const TextLayout> layout_;
};

// What a text keeps free round it, as stored.
inline constexpr int RoomAcross = 8, RoomDown = 4;

}  // namespace texts
