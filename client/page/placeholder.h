// Stands for a display that this program can't show, as the library that has its kind isn't there. What the file holds
// of it is written back as it was read.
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
};

}  // namespace page
