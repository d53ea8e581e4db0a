/*
 * Moves a column or an association to the record of its present name, starting from the record it
 * was bound to before. A record is made for the first member that needs it and dropped with its
 * last one. An empty name, which `gone` stands for too, leaves the member on no record.
 */
#include "builder/engine/model/columnname.h"

namespace engine {
namespace {

Ref<ColumnName> recordOf(Tag name) {
    if (!name) return {};
    if (const Ref<ColumnName> known = columnNames.find({0, name.number})) return known;
    const Ref<ColumnName> record = make<ColumnName>();
    setTag(edit(record).name, name);
    columnNames.add(record);
    return record;
}

// Both kinds of members know the record that they hang on.
template <class Member>
void bind(const List<ColumnName, Member>& list, Ref<Member> member, Tag name) {
    const Ref<ColumnName> before = member->boundTo;
    if (before ? before->name == name : !name) return;
    const Ref<ColumnName> now = recordOf(name);
    if (before) {
        list.remove(before, member);
        // Both lists must be empty: associations may still hang on a name whose last column has
        // left.
        if (!before->columns && !before->associations) {
            columnNames.remove(before);
            drop(before);
        }
    }
    edit(member).boundTo = now;
    if (now) list.addLast(now, member);
}

}  // namespace

void bindColumn(Ref<Column> column, bool gone) {
    const Tag name = column->kind == SourceKind::Package ? column->referenceName : column->name;
    bind(columnsNamed, column, gone ? Tag{} : name);
}
void bindAssociation(Ref<Association> association, bool gone) {
    bind(associationsNaming, association, gone ? Tag{} : association->reference);
}

}  // namespace engine
