// The builder as one client has it: the open model, and all that waits to go into it.
//
// Objects go by their paths, so nothing is kept for what was handed out:
//
//     /Application
//     /2                      the second model that was opened
//     /2/42                   the object of that id
//     /2/42/LevelCategories   a list of it
//     /2/New3                 made by Add; keeps its path when it enters the model
//     /2/Own4                 has a state of its own, until it is released or the model closes
//
// Settings that were written wait in a draft, an edit copy, until Update. Reads see them.
#pragma once

#include <array>
#include <map>
#include <memory>
#include <unordered_map>

#include "automation/class.h"
#include "automation/error.h"
#include "builder/automation/trouble.h"
#include "builder/document/document.h"
#include "builder/document/unattended.h"
#include "builder/modelaccess/edit.h"

namespace loomauto {

using namespace modelaccess;
using automation::Class;
using automation::Object;

// The settings of one object that aren't in the model yet.
class Draft {
  public:
    virtual ~Draft() = default;
    virtual LwObject update() = 0;
};
template <class T>
class DraftOf : public Draft {
  public:
    explicit DraftOf(Edit<T> edit) : edit(std::move(edit)) {}
    LwObject update() override { return edit.update(); }
    Edit<T> edit;
};

// A time dimension chooses in which of its periods dates are made, from years to days. These are settings of its
// levels; a new one gets its levels by them.
template <>
class DraftOf<LwDimension> : public Draft {
  public:
    static constexpr std::size_t Periods = 5;
    explicit DraftOf(Edit<LwDimension> edit) : edit(std::move(edit)) {}
    LwObject update() override;
    Edit<LwDimension> edit;
    std::array<std::optional<DateGeneration>, Periods> generation{};
};

class Session : public automation::Program {
  public:
    explicit Session(PackageService* packages = nullptr) : document_(host_, packages) {}

    document::Document& document() { return document_; }
    LwModel model() const { return document_.model(); }  // empty when none is open
    // Closes the model that is open, with all that hangs on it, and opens another one.
    Object open(const std::function<void(document::Document&)>& another);
    void close();

    std::function<void()> quit;  // ends the program

    // Runs a build. Cubes that couldn't be made are a failure, with all that was told of them; and so is one that was
    // in use, as its own file stayed as it was.
    void build(const std::function<BuildResult()>& run);

    // ---- Objects

    Object find(const std::string& path) override;
    automation::Error failure(const Object& object, const std::string& detail, const std::exception& reason) override;

    Object root();                              // the application
    Object currentModel();                      // none when no model is open
    Object object(const LwObject& handle);      // none for an empty handle
    Object owner(const Object& object);         // the next one above on the path, or what a new object was added to
    static Object above(const Object& object);  // the same by its path alone, which may lead nowhere
    // What it is in the model: empty while it hasn't entered it, none for lists and the like. Throws when it is gone.
    std::optional<LwObject> record(const Object& object) const { return recordAt(object.path); }
    LwObject handle(const Object& object) const { return record(object).value_or(LwObject()); }
    bool isNew(const Object& object) const;
    bool hasDraft(const Object& object) const { return drafts_.contains(object.path); }

    // ---- Drafts

    // The settings as callers see them.
    template <class T>
    Edit<T> settings(const Object& object) {
        const auto draft = drafts_.find(object.path);
        return draft == drafts_.end() ? Edit<T>(T(handle(object))) : edit<T>(object);
    }
    // To write into.
    template <class T>
    DraftOf<T>& draft(const Object& object) {
        auto found = drafts_.find(object.path);
        if (found == drafts_.end()) {
            auto made = std::make_unique<DraftOf<T>>(Edit<T>(T(handle(object))));
            found = drafts_.emplace(object.path, Kept{std::move(made)}).first;
        }
        auto& draft = dynamic_cast<DraftOf<T>&>(*found->second.draft);
        draft.edit.refresh();
        return draft;
    }
    template <class T>
    Edit<T>& edit(const Object& object) {
        return draft<T>(object).edit;
    }
    // An object that enters the model at its first update.
    template <class T>
    Object add(const Class& type, Edit<T> edit, const Object& owner) {
        const std::string path = newPath(true);
        drafts_[path] = {std::make_unique<DraftOf<T>>(std::move(edit)), &type, owner};
        return {this, &type, path};
    }
    // Into the model. When it fails, the draft stays.
    void update(const Object& object);
    void updateBelow(const Object& owner);  // the drafts of its members
    void forget(const Object& object);      // its draft

    // ---- Objects with a state of their own

    template <class T>
    Object keep(const Class& type, T state) {
        return keepAt(newPath(false), type, std::move(state));
    }
    template <class T>
    Object keepAt(const std::string& path, const Class& type, T state) {
        own_[path] = {&type, std::make_shared<T>(std::move(state))};
        return {this, &type, path};
    }
    template <class T>
    T* state(const Object& object) const {
        const auto own = own_.find(object.path);
        if (own == own_.end()) throw Trouble(Problem::Gone);
        return static_cast<T*>(own->second.state.get());
    }
    bool hasState(const Object& object) const { return own_.contains(object.path); }
    void release(const Object& object) { own_.erase(object.path); }

  private:
    struct Kept {
        std::unique_ptr<Draft> draft{};
        const Class* type = nullptr;  // of a new object
        Object owner{};
    };
    struct State {
        const Class* type = nullptr;
        std::shared_ptr<void> state{};
    };

    std::string newPath(bool forModel);
    std::optional<LwObject> recordAt(const std::string& path) const;
    const Class* classAt(const std::string& path);

    struct Host : document::UnattendedHost {
        Answer show(const Message& message) override;
        std::vector<std::string>* told = nullptr;  // while a build runs
    };

    Host host_;
    document::Document document_;
    unsigned models_ = 0, made_ = 0;  // opened and made so far
    std::map<std::string, Kept> drafts_;
    std::map<std::string, State> own_;
    // What was new keeps its path.
    std::map<std::string, LwObject> entered_;
    std::unordered_map<LwObject, std::string> paths_;
};

inline Session& sessionOf(const Object& object) {
    return static_cast<Session&>(*object.program);
}

}  // namespace loomauto
