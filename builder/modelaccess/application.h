// The way in: the engine runs while an LwApplication lives. There is one at a time, and one open model; all is used
// from one thread.
//
//     LwApplication application(host);
//     LwModel model = application.openModel("shop.mdl");
//     for (const LwMeasure& measure : model.measures()) print(measure.name());
#pragma once

#include "builder/modelaccess/host.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

class LwApplication {
  public:
    // Reads the user's preferences. The host must live longer.
    explicit LwApplication(LwHost& host);
    ~LwApplication();  // an open model is closed, unsaved
    LwApplication(const LwApplication&) = delete;
    LwApplication& operator=(const LwApplication&) = delete;

    // Both close the model that is open. A path without a folder lies in that of the preferences. A file that isn't
    // there is refused before anything closes.
    LwModel newModel();
    LwModel openModel(const std::string& path, const LogOn& logOn = {});
    LwModel model() const;  // empty when none is open
    void closeModel();      // with all changes that weren't saved

  private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace modelaccess
