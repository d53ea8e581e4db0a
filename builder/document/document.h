// The one open model, with all that can be done to it as a whole. Batch runs and windows call the same functions.
//
//     Document document(host);
//     document.open("shop.mdl");
//     document.createCubes();
//     document.save();
//
// Each function either does what it says or throws an LwError with the reason. Objects of the model are changed through
// model() by whoever edits them.
#pragma once

#include "builder/modelaccess/application.h"
#include "builder/modelaccess/runs.h"

namespace document {

using namespace modelaccess;

class Document {
  public:
    // The host must live longer.
    explicit Document(LwHost& host) : application_(host) {}

    LwApplication& application() { return application_; }
    LwModel model() const { return application_.model(); }  // empty when none is open
    bool isOpen() const { return bool(model()); }

    // ---- Its life as a file. What opens a model closes the one before, unsaved.

    void startNew();
    // Where a file is that was named without a folder: here, or in the folder of the preferences. Throws when there is
    // none, so that nothing closes for it.
    static std::string locate(const std::string& path);
    void open(const std::string& path);
    // Goes on with a model whose program died, as it was at its last checkpoint.
    void resume(const SuspendedModel& suspended);
    void close();

    // What stands over windows and in questions: the file's name, or "New Model".
    std::string title() const;
    // Where save() puts it; empty for a new model, and for one that was resumed until its user has said where.
    std::string path() const;
    bool isChanged() const;
    void save(const std::string& path = {});

    void undo();  // back to the last checkpoint

    // ---- From sources to cubes

    void generateCategories();
    BuildResult createCubes();  // some may be incomplete

  private:
    LwApplication application_;
    bool resumed_ = false;
};

}  // namespace document
