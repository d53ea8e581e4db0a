// A report on the sales cube of dataserver/api/tests/salescube.h, and a host that notes what it hears.
#pragma once

#include <optional>
#include <sstream>
#include <string>
#include <vector>

#include "client/cube/tests/cubefixture.h"
#include "client/grid/grid.h"

namespace grid {

class NotingHost : public Host {
  public:
    void tell(Hint hint, const HintInfo&) override { hints.push_back(static_cast<int>(hint)); }
    void changed(const UndoText& text) override { changes.push_back(text); }
    void restore() override { ++restored; }
    bool cancelled() override { return patience-- == 0; }

    std::vector<int> hints;
    std::vector<UndoText> changes;
    int restored = 0;
    int patience = -1;  // how often it may be asked before Escape is pressed; -1: it never is
};

class GridTest : public cube::CubeTest {
  protected:
    Grid& report() {
        if (!grid_) {
            grid_.emplace(sales(), host);
            grid_->fillByDefault();
        }
        return *grid_;
    }

    // Lines joined by "|", cells by blanks.
    static std::string text(const Grid& grid) {
        std::ostringstream out;
        grid.writeText(out, {.column = " ", .line = "|", .quote = ""});
        return out.str();
    }

    static std::string stored(Grid& grid) {
        pugi::xml_document document;
        grid.write(document.append_child("ReportSpecification"));
        std::ostringstream out;
        document.print(out, "", pugi::format_raw);
        return out.str();
    }

    NotingHost host;

  private:
    std::optional<Grid> grid_;
};

}  // namespace grid
