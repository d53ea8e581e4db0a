// Stands for what this program can't show: a display whose library isn't there, or an object of another program. What
// the file holds of it is written back as it was read, but for places that have changed.
#pragma once

#include "client/page/frame.h"

namespace page {

class Placeholder final : public Frame {
  public:
    using Frame::Frame;

    std::unique_ptr<Drawing> layOut(const Surface& surface, Rect room, const PagePart& part) override;
    void write(pugi::xml_node element) const override;
    void read(pugi::xml_node element) override;

  private:
    pugi::xml_document kept_;
    std::array<Rect, ViewCount> places_{};  // as they were read
};

}  // namespace page
