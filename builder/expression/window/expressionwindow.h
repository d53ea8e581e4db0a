// The window in which one expression is written: what can stand at the caret, the text, and what its words mean.
//
// All that the user does to the model meanwhile is taken back unless OK takes the text.
#pragma once

#include "builder/expression/window/components.h"
#include "builder/expression/window/editexpression.h"
#include "builder/expression/window/expressionedit.h"
#include "builder/expression/window/windowlayout.h"
#include "builder/modelaccess/dimension.h"
#include "builder/modelaccess/savepoint.h"
#include "desktop/dialogs/dialog.h"

class QSplitter;
class QTextEdit;

namespace desktop {
class Tree;
}
namespace diagram {
class DiagramPane;
}

namespace expressions {

class ExpressionWindow : public desktop::Dialog {
    Q_OBJECT
  public:
    struct Subject {
        std::string text{};
        modelaccess::LwModel model{};          // that can change while it is written
        modelaccess::LwDimension dimension{};  // whose categories it names; empty for measures and columns
        bool isPlain = false;                  // there is no language to help with
    };
    ExpressionWindow(ExpressionLanguage& language, Subject subject, const std::string& title,
                     const ExpressionOptions& options = {}, QWidget* parent = nullptr);
    ~ExpressionWindow() override;

    const std::string& result() const { return result_; }

    void reject() override;
    void done(int result) override;
    QSize sizeHint() const override;

  protected:
    bool agreed() override;
    void showEvent(QShowEvent* event) override;
    bool eventFilter(QObject* object, QEvent* event) override;

  private:
    QWidget* componentArea();
    QWidget* tipArea();
    QWidget* diagramArea();
    QWidget* expressionArea(QWidget& components, QWidget* diagram, QWidget& tips);
    void arrange();
    // A part of the window below its label, with buttons; null sets them apart.
    QWidget* area(const char* label, QWidget& content, const std::vector<QAction*>& actions);
    QAction* action(const char* icon, const std::string& tip, std::function<void()> run);
    QAction* toggle(const char* icon, const std::string& tip, QWidget& shown, bool isOpen);
    std::vector<Offer> offers();
    void follow();
    void showTip(const std::string& tip);
    void insertSelected();
    void settle();
    void modelChanged();
    bool treeKey(const QKeyEvent& key);
    void clearText();

    const ExpressionOptions options_;
    ExpressionLanguage& language_;
    const Subject subject_;
    std::optional<modelaccess::Savepoint> savepoint_;
    std::string result_;
    WindowLayout layout_;

    Components components_;
    desktop::Tree* tree_ = nullptr;
    QAction* insert_ = nullptr;
    QAction *componentsShown_ = nullptr, *diagramShown_ = nullptr, *tipsShown_ = nullptr;
    QSplitter *across_ = nullptr, *down_ = nullptr;
    ExpressionEdit* edit_;
    QTextEdit* tip_ = nullptr;
    diagram::DiagramPane* diagram_ = nullptr;  // of categories and definitions
    bool shown_ = false;
    bool settles_ = false;       // is about to
    bool modelChanged_ = false;  // by what was written
};

}  // namespace expressions
