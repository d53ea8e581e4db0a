// Several copies of the program can run. Files that the desktop opens go over the session bus to the one that was
// active last.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include <QObject>
#include <QStringList>

namespace windows {

class RunningCopy : public QObject {
    Q_OBJECT
    Q_CLASSINFO("D-Bus Interface", "MirvaneQuellmark.Application")
  public:
    using Open = std::function<void(const std::string& file)>;

    // This copy takes files from now on, as long as none is active after it. Without a bus nothing happens.
    explicit RunningCopy(Open open, QObject* parent = nullptr);
    void becomeFirst();

    // False: there is no copy that takes them.
    static bool handOver(const std::vector<std::string>& files);

  public slots:
    void open(const QStringList& files);

  private:
    Open open_;
};

}  // namespace windows
