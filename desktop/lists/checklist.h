// A short list of texts with boxes before them.
//
//     list.setItems({{"Sunday", 0}, {"Monday", 1, Tick::All}});
//     connect(&list, &CheckList::ticked, this, [&](int place) { ... list.items()[place] ... });
#pragma once

#include <functional>
#include <memory>

#include "desktop/lists/tree.h"

namespace desktop {

struct CheckItem {
    std::string text;
    std::int64_t value = 0;
    Tick tick = Tick::None;
    bool enabled = true;    // disabled ones can't be clicked
    bool readOnly = false;  // can be selected, not ticked
    bool italic = false;
    bool bold = false;
    bool marked = false;   // with the list's colour behind it
    std::string tip = {};  // without one, a text that is cut off shows whole
};

class CheckList : public Tree {
    Q_OBJECT
  public:
    explicit CheckList(QWidget* parent = nullptr);
    ~CheckList() override;

    void setItems(std::vector<CheckItem> items);
    const std::vector<CheckItem>& items() const;
    // Clicks go round through "some", too.
    void setThreeStates(bool three);
    void setMarkColour(std::uint32_t colour);  // a stored one (icons/icon.h)
    int currentPlace() const;                  // -1: none
    // What is dragged with an item; without this none can be.
    void setDrag(std::function<std::unique_ptr<QMimeData>(int place)> drag);

  signals:
    void ticked(int place);  // by the user

  private:
    class Items;
    explicit CheckList(std::unique_ptr<Items> items, QWidget* parent);
    std::unique_ptr<Items> items_;
};

}  // namespace desktop
