// The band above the dimension map in which the user chooses what is marked there: the levels of a measure or data
// source, or what a drill-through report leaves out.
#pragma once

#include <functional>

#include <QWidget>

#include "builder/document/document.h"

class QButtonGroup;
class QComboBox;

namespace windows {

using namespace document;

class ScopePanel : public QWidget {
  public:
    enum Mode : int { Measures, Sources, Reports };
    // `show` is called whenever something else is to be marked.
    ScopePanel(Document& document, std::function<void()> show, QWidget* parent);

    // What is chosen. Of a report its measure or cube, and its name.
    Mode mode() const;
    LwObject object() const;
    std::string report() const;
    bool isComplete() const;
    std::string title() const;  // for paper; empty when nothing is chosen

    void choose(const LwObject& measureOrSource);
    void refresh();  // after a change of the model

  private:
    void fillObjects();
    void fillReports();

    Document& document_;
    const std::function<void()> show_;
    QButtonGroup* modes_;
    QComboBox *objects_, *reports_;
};

}  // namespace windows
