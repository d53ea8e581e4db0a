// What a diagram asks of the program around it. Each function has a body that answers for a program without sheets.
#pragma once

#include "builder/modelaccess/edit.h"
#include "builder/modelaccess/error.h"
#include "builder/modelaccess/model.h"

namespace diagram {

using namespace modelaccess;

class DiagramHost {
  public:
    virtual ~DiagramHost() = default;

    virtual LwModel model() const = 0;
    // False: the user has cancelled.
    virtual bool showProperties(const LwObject&) { return false; }
    // Lets the user fill a new object in, which enters the model then. An empty one: he has cancelled.
    virtual LwObject insert(Edit<LwCategory> category) {
        category.update();
        return category.object();
    }
    virtual LwObject insert(Edit<LwLevel> level) {
        level.update();
        return level.object();
    }
    // The calculation of a category that has one, or gets one now.
    virtual void editCalculation(const LwCategory&) {}
    virtual Answer ask(const Message& question) { return question.standard; }
    // User classes are being looked at, not the dimension itself: what holds in all cubes can't be changed.
    virtual bool isRestricted() const { return false; }
};

}  // namespace diagram
