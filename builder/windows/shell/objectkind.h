// What the windows know of each kind of model object: its name and icon, its sheet, its commands. One ObjectKind
// without state for each, registered in a folder's add...(Registry&) (registry.h).
//
//     class LevelKind : public EditedKind<LwLevel> {
//         std::vector<PageMaker> pages(const LwObject& level) const override {
//             return {page<LevelSourcePage>("Source", 1201), page<LevelTimePage>("Time", 1202, isTimeLevel)};
//         }
//         std::span<const ObjectHandler> commands() const override { return handlers; }
//     };
//     class LevelTimePage : public ObjectPage<LwLevel> {
//         void build() override {
//             Form form(*this);
//             bind(form.number("&Time level ranking:"), edit->period.timeRank);
//         }
//     };
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "builder/modelaccess/edit.h"
#include "desktop/commands/command.h"
#include "desktop/sheets/page.h"

namespace windows {

using namespace modelaccess;

class BuilderWindow;

// The one edit copy on which all pages of a sheet work.
class EditedObject {
  public:
    virtual ~EditedObject() = default;
    virtual LwObject object() const = 0;     // empty while a new one isn't in the model
    virtual std::string& name() = 0;         // of a category its label
    virtual std::string* description() = 0;  // null: it has none
    virtual bool isChanged() const = 0;
    virtual void verify() = 0;  // throws LwError, changes nothing
    virtual void update() = 0;
};

template <class T>
class EditCopy : public EditedObject {
  public:
    explicit EditCopy(Edit<T> copy) : edit(std::move(copy)) {}

    LwObject object() const override { return edit.object(); }
    std::string& name() override {
        if constexpr (requires { edit->name; })
            return edit->name;
        else
            return edit->label;
    }
    std::string* description() override {
        if constexpr (requires { edit->description; })
            return &edit->description;
        else
            return nullptr;
    }
    bool isChanged() const override { return edit.isChanged(); }
    void verify() override { edit.verify(); }
    void update() override { edit.update(); }

    Edit<T> edit;
};

// A page on that copy. `edit->name` is a setting, `edit.copy()` the whole copy.
template <class T>
class ObjectPage : public desktop::Page {
  public:
    class Shared {
      public:
        typename T::Settings* operator->() const { return &*copy(); }
        typename T::Settings& operator*() const { return *copy(); }
        const T& object() const { return copy().object(); }
        Edit<T>& copy() const { return *copy_; }

      private:
        friend class ObjectPage;
        Edit<T>* copy_ = nullptr;
    };
    Shared edit;
    EditedObject* edited = nullptr;  // with what its kind keeps beside the settings

    // The sheet says so, before it is built.
    void share(EditedObject& object) {
        edited = &object;
        edit.copy_ = &dynamic_cast<EditCopy<T>&>(object).edit;
    }
};

struct PageMaker {
    std::string title;
    int help = 0;  // its help page
    std::function<desktop::Page*(EditedObject&)> make{};
    std::function<bool(EditedObject&)> usable{};  // whether its tab can be chosen; asked again after each change
};

template <class PageType>
PageMaker page(std::string title, int help = 0, std::function<bool(EditedObject&)> usable = {}) {
    return {std::move(title), help,
            [](EditedObject& edited) {
                auto* page = new PageType;
                page->share(edited);
                return page;
            },
            std::move(usable)};
}

// What a command does to the selected object, and when it can. They also fill its context menu, in their order; an id
// of desktop::Separator draws a line.
struct ObjectHandler {
    int id;
    std::function<void(const LwObject&, BuilderWindow&)> run{};
    std::function<desktop::CommandState(const LwObject&, BuilderWindow&)> state{};  // none: always
};

class ViewerPage;

// A page of the data source viewer (viewerpane.h).
struct ViewerPageMaker {
    std::string title;
    std::function<ViewerPage*()> make;
};

// What preferences can add to the title of a sheet, by their flags.
enum class TitleText : unsigned { Code = 0x08, ShortName = 0x10, Source = 0x20 };

class ObjectKind {
  public:
    virtual ~ObjectKind() = default;

    virtual std::string name(const LwObject& object) const = 0;  // "Level"
    virtual const char* icon(const LwObject& object) const = 0;
    virtual std::span<const ObjectHandler> commands() const { return {}; }

    // ---- Its sheet, which ends with a page for the description in any case

    virtual std::string nameLabel(const LwObject& object) const { return name(object) + " &name:"; }
    // Stands in the name row while the object has none: "<<Source Value>>". It is never stored; whoever types it means
    // the empty name.
    virtual std::string emptyName(const LwObject&) const { return {}; }
    // How the sheet's title calls an object whose name row holds this.
    virtual std::string titleName(const LwObject& object, const std::string& name) const {
        return name.empty() ? emptyName(object) : name;
    }
    // Further texts for that title, which the user's preferences ask for.
    virtual std::string titleText(const LwObject&, TitleText) const { return {}; }
    virtual std::vector<PageMaker> pages(const LwObject& /*object; empty for a new one*/) const { return {}; }
    virtual std::unique_ptr<EditedObject> edit(const LwObject& object) const;
    // False: the user has cancelled.
    virtual bool showProperties(const LwObject& object, BuilderWindow& window) const;

    // ---- In views

    virtual std::string text(const LwObject& object) const { return object.name(); }
    virtual bool canRename(const LwObject&) const { return true; }
    // Another object of this kind, which enters the model when its sheet ends with OK. `selected` is one beside or
    // above it, or none.
    virtual bool canInsert(const LwObject& /*selected*/) const { return false; }
    virtual std::unique_ptr<EditedObject> insert(const LwObject& /*selected*/, BuilderWindow&) const { return nullptr; }
    // Has the user make it. An empty one: he has cancelled.
    virtual LwObject make(const LwObject& selected, BuilderWindow& window) const;
    // Whether another object can be dropped on it, and what is done then; returns what is selected afterwards.
    virtual bool takes(const LwObject& target, const LwObject& dragged) const;
    virtual LwObject take(const LwObject& target, const LwObject& dragged, const LwModel& model) const;
    // What the data source viewer shows of it.
    virtual std::vector<ViewerPageMaker> viewerPages(const LwObject&) const { return {}; }
};

// A kind whose settings are edited as a whole.
template <class T>
class EditedKind : public ObjectKind {
  public:
    std::unique_ptr<EditedObject> edit(const LwObject& object) const override { return copy(Edit<T>(object.as<T>())); }
    // For its sheet; also of an object that isn't in the model yet.
    virtual std::unique_ptr<EditedObject> copy(Edit<T> edit) const {
        return std::make_unique<EditCopy<T>>(std::move(edit));
    }
};

// A new object for the sheet of its kind.
template <class T>
std::unique_ptr<EditedObject> editedCopy(const ObjectKind& kind, Edit<T> made) {
    if (auto* own = dynamic_cast<const EditedKind<T>*>(&kind)) return own->copy(std::move(made));
    return std::make_unique<EditCopy<T>>(std::move(made));
}

}  // namespace windows
