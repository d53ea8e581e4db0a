/*
 * Gives scripts the list of suspended models and the single models in it. An item carries no data
 * of its own: its path ends in the encoded work copy, and suspendedAt looks that up in the
 * application's current list, so an item can outlive its model. The listing, by contrast, keeps
 * the models it found when it was opened, so that count, part and find agree. Texts that a client
 * writes are kept in its session under the item's path and hide the found ones from then on.
 */
#include "builder/automation/suspended.h"

#include <algorithm>
#include <charconv>

namespace loomauto {
namespace {

// Paths have letters, digits and "_" only: all else is "_" with two digits.
std::string pathElement(std::string_view text) {
    static constexpr char Digits[] = "0123456789abcdef";
    std::string element;
    for (const char each : text) {
        const auto byte = static_cast<unsigned char>(each);
        // "_" is encoded as well, so that different texts cannot end in the same element: "a_b"
        // becomes "a_5fb" and "a/b" becomes "a_2fb".
        if (byte < 0x80 && std::isalnum(byte))
            element += each;
        else
            element += {'_', Digits[byte >> 4], Digits[byte & 15]};
    }
    return element;
}

Object itemOf(const Object& list, const SuspendedModel& model) {
    return {list.program, &classes::suspendedModel(), list.path + "/" + pathElement(model.workCopy)};
}

class SuspendedListing : public Listing {
  public:
    explicit SuspendedListing(const Object& list)
        : list_(list), models_(sessionOf(list).document().application().suspendedModels()) {}
    std::size_t count() const override { return models_.size(); }
    std::vector<Object> part(std::size_t from, std::size_t count) const override {
        std::vector<Object> items;
        for (; from < models_.size() && items.size() < count; ++from) items.push_back(itemOf(list_, models_[from]));
        return items;
    }
    Object find(const std::string& name) const override {
        // Looks for the model's own path, though the item's path is made from the work copy. If
        // several share it, the first is taken.
        const auto found = std::ranges::find(models_, name, &SuspendedModel::path);
        return found == models_.end() ? Object() : itemOf(list_, *found);
    }

  private:
    Object list_;
    std::vector<SuspendedModel> models_;
};

std::unique_ptr<Listing> open(const Object& list) {
    return std::make_unique<SuspendedListing>(list);
}

}  // namespace

SuspendedModel suspendedAt(const Object& item) {
    for (const SuspendedModel& model : sessionOf(item).document().application().suspendedModels())
        if (item.path.ends_with("/" + pathElement(model.workCopy))) return model;
    throw Trouble(Problem::Gone);
}

const Class& classes::suspendedModels() {
    static const Class made{"lwSuspendedModels",
                            51,
                            {collection(open, classes::suspendedModel)},
                            {reads("Parent", [](const Object& self) { return sessionOf(self).currentModel(); })}};
    return made;
}

namespace {

// Texts can be written, which changes only what this client reads.
Members text(const char* name, std::string SuspendedModel::*part) {
    return property(
        name,
        [part](const Object& self) {
            // Looked up even if the session holds written texts, so that a vanished work copy
            // still throws.
            const SuspendedModel found = suspendedAt(self);
            return (sessionOf(self).hasState(self) ? *sessionOf(self).state<SuspendedModel>(self) : found).*part;
        },
        [part](const Object& self, const std::string& text) {
            Session& session = sessionOf(self);
            const SuspendedModel found = suspendedAt(self);
            // The first write keeps a copy of the whole model, so that the other text still reads
            // as it was found. Later writes change that copy.
            if (!session.hasState(self)) session.keepAt(self.path, classes::suspendedModel(), found);
            session.state<SuspendedModel>(self)->*part = text;
        });
}

}  // namespace

const Class& classes::suspendedModel() {
    static const Class made{"lwSuspendedModel",
                            21,
                            {basics()},
                            {
                                reads("Parent", [](const Object& self) { return sessionOf(self).root(); }),
                                text("ModelName", &SuspendedModel::path),
                                text("QyPath", &SuspendedModel::workCopy),
                                reads("IsBad", [](const Object& self) { return suspendedAt(self).damaged; }),
                            }};
    return made;
}

}  // namespace loomauto
