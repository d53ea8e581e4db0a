// The columns that feed an object, by their roles: a tree over the associations of its edit copy.
//
//     auto* list = new AssociationList(ObjectType::Level, edit->associations, {}, this);
//     form.fill(list);
//     connect(list, &AssociationList::changed, this, [this] { ... });
//
// Enter on a role adds an association, on an association it changes that one; Delete removes it. Nothing reaches the
// model.
#pragma once

#include <vector>

#include <QWidget>

#include "builder/windows/sheets/shared/associations.h"
#include "desktop/lists/tree.h"

class QPushButton;

namespace windows {

struct AssociationScope {
    bool onlyOne = false;      // no second association
    bool onlyOrderBy = false;  // of a level; else its columns to order by are left out
};

class AssociationList : public QWidget, private desktop::RowSource {
    Q_OBJECT
  public:
    // `owner` is the kind of the object, which may not be in the model yet.
    AssociationList(ObjectType owner, std::vector<Association>& associations, AssociationScope scope, QWidget* parent);

    // Shows and makes only those of this drill path. On the level's first one also those that name none.
    void setContext(const LwDrillDown& drillDown, bool isFirst);
    bool empty() const;            // of what it shows
    AssociationRole role() const;  // that the selected row belongs to
    void refresh();

  signals:
    void changed();  // by the user
    void selected();

  private:
    using RowId = desktop::RowId;
    std::vector<RowId> children(RowId parent) override;
    bool hasChildren(RowId row) override;
    desktop::Look look(RowId row, int column) override;
    std::vector<std::string> headings() override { return {"Role", "Data Source Type"}; }

    Association* associationOf(RowId row) const;  // null for a role
    AssociationRole roleOf(RowId row) const;
    bool shows(const Association& association) const;
    std::vector<Association> others(AssociationRole role, const Association* but) const;
    std::vector<LwColumn> columnsFor(AssociationRole role) const;

    void add();
    void modify();
    void remove();
    void showMenu(const QPoint& where);
    bool choose(Association& association, const Association* before);
    void setButtons();
    void end(RowId selected);

    ObjectType owner_;
    std::vector<Association>& associations_;
    AssociationScope scope_;
    LwDrillDown context_;
    bool isFirst_ = false;
    desktop::Tree* tree_;
    QPushButton *add_, *modify_, *remove_;
};

}  // namespace windows
