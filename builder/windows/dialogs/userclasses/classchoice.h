// Which classes of the security directory a model is to have. No widget.
//
// The directory is read one class at a time, when somebody asks what lies below it. A chosen class brings those above
// it, and all below.
#pragma once

#include <functional>
#include <set>
#include <unordered_map>

#include "builder/modelaccess/directoryclasses.h"

namespace windows {

using namespace modelaccess;

class ClassChoice {
  public:
    using Id = std::uint32_t;
    using Read = std::function<std::vector<DirectoryClass>(Id)>;
    // False: stop.
    using GoOn = std::function<bool(std::size_t added)>;

    ClassChoice(const DirectoryClass& root, Read read);
    // What the model has already.
    void begin(const LwUserClass& root);

    Id root() const { return root_; }
    const DirectoryClass& find(Id id) const { return known_.at(id).its; }
    Id parent(Id id) const { return known_.at(id).parent; }
    const std::vector<Id>& children(Id id);  // in the directory

    bool isChosen(Id id) const { return chosen_.contains(id); }
    std::vector<Id> chosenBelow(Id id) const;
    std::size_t count() const { return chosen_.size(); }

    // All or none: a directory that fails half-way, or a user who stops, leaves the choice as it was.
    void add(Id id, const GoOn& goOn = {});
    void remove(Id id);  // with all below; the root stays

    // What the model has to be told: parents first, and the lowest first of those that go.
    UserClassChoice difference() const;

  private:
    struct Known {
        DirectoryClass its;
        Id parent = 0;
        bool isRead = false;
        std::vector<Id> children{};
    };
    void learn(const DirectoryClass& its, Id parent);

    const Id root_;
    const Read read_;
    std::unordered_map<Id, Known> known_;
    std::set<Id> chosen_, before_;
};

}  // namespace windows
