// A toolbar that flows into further rows where it is narrow, for panes. Its buttons are its actions.
#pragma once

#include <map>

#include <QWidget>

class QToolButton;

namespace desktop {

class FlowBar : public QWidget {
  public:
    explicit FlowBar(QWidget* parent = nullptr);
    QSize sizeHint() const override;
    bool hasHeightForWidth() const override { return true; }
    int heightForWidth(int width) const override;

  protected:
    void actionEvent(QActionEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void paintEvent(QPaintEvent* event) override;

  private:
    // Puts the buttons where they fit; returns the height. Without `move` it only measures.
    int lay(int width, bool move) const;
    std::map<QAction*, QWidget*> parts_;
};

}  // namespace desktop
