// Goes through everything that introspection tells: finds an object of each class, and uses each of its members. It
// knows callers only, so it works in this process and over the bus alike.
#pragma once

#include <cstdlib>
#include <map>
#include <string>
#include <vector>

#include "builder/automation/tests/callers.h"

namespace loomauto {

// Models are saved often here. To be made before the folders that tests use.
struct InMemory {
    InMemory() { ::setenv("TMPDIR", "/dev/shm", 0); }
};

// What introspection says of a member. Types are the bus's.
struct Told {
    std::string name{};
    bool isMethod = false, canRead = false, canWrite = false;
    std::vector<std::string> arguments{};  // a property's own type
};
struct Thing {
    std::string path{}, type{};  // type: the name of its class
    std::vector<Told> members{};
    std::string owner{}, property{};  // where it was read
    std::int64_t count = 0;           // of a list
    bool has(const std::string& member) const;
};

// Each function gives what is wrong, one fault a line: nothing when all is as told.
class Walk {
  public:
    // `folder` is for the models that it saves.
    Walk(Caller& caller, std::string folder) : caller_(caller), folder_(std::move(folder)) {}
    virtual ~Walk() = default;

    virtual void open();  // the model anew, as it was
    Thing describe(const std::string& path);
    std::map<std::string, Thing> reach(const std::string& path);  // one of each class, by its name

    // What is written reads back at once and changes nothing else. It is in the model after Update, and not before.
    std::vector<std::string> changeAll();
    std::vector<std::string> callAll();
    // Whatever a member gets that it doesn't take, it says so and changes nothing.
    std::vector<std::string> refuseAll();
    // Objects that are no more say so, whatever is asked of them.
    std::vector<std::string> deleteAll();
    // What a saved model reads like when it is opened again.
    std::vector<std::string> reopen();

    std::map<std::string, Thing> things;

  protected:
    Caller& caller() { return caller_; }
    virtual void refresh() { open(); }  // after a method was called
    bool isThere(const Thing& thing);
    std::string model_;

  private:
    std::vector<std::string> text();
    std::map<std::string, automation::Value> plainValues(const Thing& thing);
    automation::Values valuesFor(const Thing& thing, const Told& member, const automation::Value& told);
    std::string change(const Thing& thing, const Told& member, const automation::Value& value);
    void collect();
    bool follow(const std::string& before);  // the things into another opened model
    std::string callWith(const Thing& thing, const Told& member, automation::Values& arguments, std::size_t place);
    std::string callOne(const Thing& thing, const Told& member);
    void expectGone(const Thing& thing, std::vector<std::string>& wrong);

    Caller& caller_;
    std::string folder_;
};

}  // namespace loomauto
