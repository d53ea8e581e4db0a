/*
 * Gives scripts a list of texts that come from a function instead of from objects in the model.
 * namesOf runs that function once and has the session keep the result as a Names state;
 * NameListing then answers from this state. Item and _NewEnum pass through refreshing, which may
 * run the function again first. What they hand out are Name states with their own copy of a text,
 * so a later refill leaves them as they are.
 */
#include "builder/automation/names.h"

#include <algorithm>

#include "platform/text/text.h"

namespace loomauto {
namespace {

struct Names {
    Object owner;
    ReadNames read;
    bool anew;
    std::vector<std::string> texts{};

    void fill() {
        try {
            // When read throws, the assignment doesn't happen and the texts of the last successful
            // read stay.
            texts = read();
        } catch (const LwError& error) {
            throw sessionOf(owner).failure(owner, "Collection initialization", error);
        }
    }
};

// One text. Changing it changes nothing else.
struct Name {
    Object owner;
    std::string text;
};

class NameListing : public Listing {
  public:
    explicit NameListing(const Object& list) : session_(sessionOf(list)), names_(session_.state<Names>(list)) {}
    std::size_t count() const override { return names_->texts.size(); }
    // Stops at the end of the texts or after count items, whichever comes first: with 5 texts,
    // part(3, 10) gives those at 3 and 4, and part(5, 1) gives none.
    std::vector<Object> part(std::size_t from, std::size_t count) const override {
        std::vector<Object> items;
        for (; from < names_->texts.size() && items.size() < count; ++from)
            items.push_back(session_.keep(classes::name(), Name{names_->owner, names_->texts[from]}));
        return items;
    }
    Object find(const std::string& name) const override {
        const auto found = std::ranges::find_if(
            names_->texts, [&](const std::string& text) { return platform::equalIgnoringCase(text, name); });
        if (found == names_->texts.end()) return {};
        return part(static_cast<std::size_t>(found - names_->texts.begin()), 1).front();
    }

  private:
    Session& session_;
    Names* names_;
};

std::unique_ptr<Listing> open(const Object& list) {
    return std::make_unique<NameListing>(list);
}

// Items and enumerators are those of the list as it is now.
Members refreshing(Members rows) {
    for (Member& row : rows)
        for (Member::Function* function : {&row.call, &row.read})
            if (*function && (row.name == "Item" || row.name == "_NewEnum"))
                *function = [run = *function](const Object& self, const Values& arguments) {
                    Names* names = sessionOf(self).state<Names>(self);
                    // The refill comes before run, as run answers from texts. Rows that aren't
                    // wrapped here go on with the last read.
                    if (names->anew) names->fill();
                    try {
                        return run(self, arguments);
                    } catch (const Trouble& trouble) {
                        if (trouble.problem == Problem::NotFound) throw Trouble(Problem::OutOfRange);
                        throw;
                    }
                };
    return rows;
}

}  // namespace

Object namesOf(const Object& owner, ReadNames read, bool anew) {
    Names names{owner, std::move(read), anew};
    // Filling before keep means that a failing first read leaves no list behind in the session.
    names.fill();
    return sessionOf(owner).keep(classes::names(), std::move(names));
}

const Class& classes::names() {
    static const Class made{"lwNames",
                            58,
                            {refreshing(collection(open)), releases()},
                            {reads("Parent", [](Names* names) { return names->owner; })}};
    return made;
}

const Class& classes::name() {
    static const Class made{"lwName",
                            28,
                            {basics(), releases()},
                            {
                                reads("Parent", [](Name* name) { return name->owner; }),
                                property(
                                    "Name", [](Name* name) { return name->text; },
                                    [](Name* name, const std::string& text) { name->text = text; }),
                            }};
    return made;
}

}  // namespace loomauto
