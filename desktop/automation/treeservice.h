// Puts the trees of a program on the session bus while it lives, for scripts that test or drive its windows.
//
//     TreeService trees("Mirvane.Loomwright.HiddenApp", QDBusConnection::sessionBus());
//
// Each tree that is shown gets a number. GetTreeDispatch(number) of the object "/" names the tree's object, which is
// "/trees/" and the number; "/" stands for none.
#pragma once

#include <QDBusConnection>
#include <QDBusObjectPath>
#include <QObject>

namespace desktop {

class TreeService : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "Mirvane.Trees")
  public:
    TreeService(const QString& name, const QDBusConnection& bus);
    ~TreeService() override;

    bool eventFilter(QObject* object, QEvent* event) override;

  public slots:
    QDBusObjectPath GetTreeDispatch(int window) const;

  private:
    QString name_;
    QDBusConnection bus_;
    int last_ = 0;
};

}  // namespace desktop
