// The pages of a source's sheet: which file or database it reads and how, and when a build uses it.
#pragma once

#include "builder/windows/sheets/sources/sourceform.h"
#include "builder/windows/shell/objectkind.h"

class QListWidget;

namespace windows {

class SourcePage : public ObjectPage<LwDataSource> {
    void build() override;
    bool leave() override;
    void addType(desktop::Form& form);
    void addPlace(desktop::Form& form);
    void addSignOns(desktop::Form& form);
    void addSynchronize(desktop::Form& form);
    const SourceKind* kind() const { return sourceKind(edit->type); }
    void editSignOn();

    std::unique_ptr<SourceForm> rows_;
    int onServer_ = 0;
    QListWidget* signOns_ = nullptr;
};

class SourceTimingPage : public ObjectPage<LwDataSource> {
    void build() override;
    void addSigns(desktop::Form& form);
    void readTiming();
    void storeTiming();
    void reset();

    bool categories_ = false, cubes_ = false, processes_ = false;
    int pass_ = 0, fast_ = 0;
    std::string thousands_, decimal_;
};

}  // namespace windows
