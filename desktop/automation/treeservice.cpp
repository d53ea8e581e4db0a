/*
 * Watches every event of the application for trees that are shown, and gives each new one the next
 * number and an object on the bus. Scripts then turn that number into a path with GetTreeDispatch.
 */
#include "desktop/automation/treeservice.h"

#include <QApplication>
#include <QEvent>

#include "desktop/automation/treeobject.h"
#include "desktop/lists/tree.h"

namespace desktop {
namespace {

QString pathOf(int tree) {
    return QStringLiteral("/trees/%1").arg(tree);
}

}  // namespace

TreeService::TreeService(const QString& name, const QDBusConnection& bus) : name_(name), bus_(bus) {
    // The object comes before the name, so a script that sees the name appear finds "/" there.
    bus_.registerObject(QStringLiteral("/"), this, QDBusConnection::ExportAllSlots);
    bus_.registerService(name_);
    qApp->installEventFilter(this);
}

TreeService::~TreeService() {
    bus_.unregisterService(name_);
}

// An object leaves the bus with its tree.
bool TreeService::eventFilter(QObject* object, QEvent* event) {
    if (event->type() != QEvent::Show) return false;
    auto* tree = qobject_cast<Tree*>(object);
    // A tree that is hidden and shown again still has its object, and so keeps its number.
    if (tree && !tree->findChild<TreeObject*>(QString(), Qt::FindDirectChildrenOnly))
        bus_.registerObject(pathOf(++last_), new TreeObject(*tree),
                            QDBusConnection::ExportAllSlots | QDBusConnection::ExportAllProperties);
    return false;
}

QDBusObjectPath TreeService::GetTreeDispatch(int window) const {
    return QDBusObjectPath(bus_.objectRegisteredAt(pathOf(window)) ? pathOf(window) : QStringLiteral("/"));
}

}  // namespace desktop
