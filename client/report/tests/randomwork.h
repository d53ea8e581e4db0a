// What a user can do to a report besides editing its grid, drawn at random: formats, styles, exceptions and subsets.
#pragma once

#include <string>
#include <vector>

#include "client/formats/formateditor.h"
#include "client/grid/tests/randomedits.h"
#include "client/queries/queries.h"
#include "client/report/report.h"

namespace report {

// Each draw goes through the RandomEdits it is given, so that edits and other work form one
// sequence that a single seed repeats. Adding, dropping or moving a draw changes what follows for
// a given seed.
class RandomWork {
  public:
    // Keeps references to both arguments, which must outlive it.
    RandomWork(Report& report, grid::RandomEdits& edits)
        : report_(report), edits_(edits), looks_(report.grid(), report.formats()) {}

    // Each is a step of its own for Undo, or nothing. made() tells which.
    void make() {
        // A new kind of work needs a row here and a method without arguments. Each row is drawn
        // with the same chance.
        static constexpr struct {
            const char* name;
            void (RandomWork::*make)();
        } all[] = {{"looks of members", &RandomWork::setLooks}, {"style", &RandomWork::changeStyle},
                   {"exception", &RandomWork::changeException}, {"automatic exceptions", &RandomWork::changeAutomatic},
                   {"subset", &RandomWork::addSubset},          {"subset again", &RandomWork::changeSubset}};
        const auto& chosen = all[below(std::size(all))];
        // Set before the call, as the method appends the numbers it draws. "style 2 1" means that
        // changeStyle() took the third name and removed that style.
        made_ = chosen.name;
        (this->*chosen.make)();
    }
    const std::string& made() const { return made_; }

  private:
    int below(int count) { return edits_.below(count); }
    // Hands the number back, so that it can be wrapped around a draw in the middle of an
    // expression.
    int noted(int number) {
        made_ += " " + std::to_string(number);
        return number;
    }
    std::string name() {
        // Few names, so that later draws meet styles and exceptions that exist already. The second
        // has quotes, brackets, an ampersand and a letter beyond ASCII, which must come through
        // saving unharmed.
        constexpr const char* names[] = {"Loud", "<\"a, b\" & ü>", "Hidden style"};
        return names[noted(below(3))];
    }
    // From -20 to 39, so that ranges also start below zero.
    double bound() { return static_cast<double>(below(60) - 20); }

    void setLooks() {
        const std::vector<grid::MemberRef> members = edits_.someMembers();
        if (members.empty()) return;
        // Two of the five cases hide or unhide across the grid and ignore the chosen members.
        switch (noted(below(5))) {
            case 0:
                return looks_.toggleBold(members);
            case 1:
                return looks_.showAsMoney(members);
            case 2:
                return looks_.hideAboveLowest();
            case 3:
                return looks_.unhideAll();
            default:
                return looks_.set(members, {.number = formats::NumberFormat{formats::NumberMask::Plain, below(4)}});
        }
    }
    void changeStyle() {
        // Drawn first, so the number of the name comes before that of the case in made().
        const std::string style = name();
        switch (noted(below(4))) {
            case 0:
                looks_.setStyle(style, {.font = formats::Font{.italic = true},
                                        .number = formats::NumberFormat{formats::NumberMask::Plain, below(4)}});
                return;
            case 1:
                // The style may not have been set yet, so this also tries removing one that is not
                // there.
                looks_.removeStyle(report_.formats().findStyle(style));
                return;
            default:
                looks_.applyStyle(edits_.someMembers(), style);
        }
    }
    void changeException() {
        const std::string rule = name();
        switch (noted(below(5))) {
            case 0:
            case 1: {
                // Needed twice below: the upper end is 0 to 99 above it, so a range never runs
                // backwards. With 12 and a draw of 30 it goes from 12 to 42.
                const double low = bound();
                // Braces evaluate from left to right, which keeps the draws inside them in a fixed
                // order, unlike the arguments of a function call.
                formats::ExceptionRule made{.name = rule,
                                            .where = formats::ExceptionRule::Where(noted(below(4))),
                                            .ranges = {{name(), below(2) == 0, low, low + below(100)}}};
                // Member 0 means that the axis has none. Otherwise one rule in four gets a driver,
                // stored as the expression of that member.
                if (const grid::MemberRef driver = edits_.anyMember(grid::AxisId(below(2)));
                    driver.member != 0 && below(4) == 0)
                    made.driver = report_.grid().axis(driver.axis).expression(driver.member);
                return looks_.setException(made);
            }
            case 2:
                return below(2) == 0 ? looks_.removeException(rule) : looks_.clearException(rule);
            default:
                looks_.applyException(rule, edits_.someMembers());
        }
    }
    template <class Edit>
    void change(Edit&& edit) {
        // Without done() the change does not become a step, so edits that are refused or find no
        // room leave the history alone.
        grid::Change change(report_.grid(), grid::UndoText::AddSubset);
        if (edit() == grid::Outcome::Done) change.done();
    }
    void changeAutomatic() {
        change([this] {
            grid::Settings settings = report_.grid().settings();
            // Switched and not set, so a second draw turns them off again. The sensitivity changes
            // either way.
            settings.automaticExceptions = !settings.automaticExceptions;
            settings.sensitivity = 1 + below(10);
            report_.grid().set(settings);
            return grid::Outcome::Done;
        });
    }

    queries::Definition definition() {
        const QmdsId category = edits_.anyCategory();
        // The query searches the dimension of a category that was drawn, so its scope always fits
        // the category.
        const cube::Category root = report_.cube().category(category).dimension().root();
        switch (noted(below(3))) {
            case 0:
                // One character, which may be a blank, so that results range from many categories
                // to none.
                return queries::FindQuery{
                    .text = std::string(1, "aeTP1 "[below(6)]), .match = support::Match(below(3)), .scope = root.id()};
            case 1:
                return queries::ParentageQuery{category, queries::Reach(below(3))};
            default:
                queries::AdvancedSubset subset{.dimension = root.id(), .included = {{category, 0}}};
                // A dimension of measures gets no value filter. With one, the result depends on
                // the values in the cube, and RandomReports then does not compare reopened files.
                if (const auto& measures = report_.cube().measures(); below(2) == 0 && !root.dimension().isMeasures())
                    subset.valueFilter = report_.queries().add(
                        {.dimension = root.id(),
                         .measure = measures[static_cast<std::size_t>(below(int(measures.size())))].id(),
                         .mode = queries::ValueFilter::Mode::Count,
                         .comparison = queries::ValueFilter::Operator(below(2)),
                         .count = 1 + below(3)});
                return subset;
        }
    }
    void addSubset() {
        const grid::Place place = edits_.anyPlace();
        // The ways to insert are single bits: a draw of 0 gives 1, a draw of 3 gives 8, a draw of
        // 6 gives 64.
        const grid::Insert how = grid::Insert(1 << noted(below(7)));
        change([&] {
            const auto key = report_.queries().add(definition());
            // Without a key there is no query to insert. The outcome TooLarge then keeps change()
            // from marking a step.
            return key ? report_.grid().sets().insert(place, *key, how) : grid::Outcome::TooLarge;
        });
    }
    void changeSubset() {
        const auto sets = report_.grid().sets().on(edits_.anyAxis());
        // Nothing happens on an axis without subsets, and made() then shows the bare name without
        // a number.
        if (sets.empty()) return;
        const grid::CategorySet& set = *sets[static_cast<std::size_t>(below(int(sets.size())))];
        change([&] {
            switch (noted(below(5))) {
                case 0:
                    return report_.grid().sets().breakUp(set.query);
                case 1:
                    return report_.grid().sets().remove(set.query);
                case 2:
                    return report_.grid().sets().rerun(set.query);
                default:
                    return report_.grid().sets().addCalculation(
                        set, {.operation = grid::CalculationRequest::Operation(below(2) == 0 ? 1 : 256)});
            }
        });
    }

    Report& report_;
    grid::RandomEdits& edits_;
    formats::FormatEditor looks_;
    // The name of the last work and the numbers noted for it, replaced at each call of make().
    std::string made_;
};

}  // namespace report
