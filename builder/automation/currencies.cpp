// Currency tables, currencies and their rates.
#include "builder/automation/items.h"
#include "builder/automation/lists.h"

namespace loomauto {
namespace {

// Works in two steps: the model supplies the new table, and the session makes of it an object of
// the class that scripts see, under the given owner.
Object addTable(const Object& owner) {
    return sessionOf(owner).add(classes::currencyTable(), sessionOf(owner).model().newCurrencyTable(), owner);
}
// No rates are set up here; that waits for the first Update of the currency, in updateCurrency.
Object addCurrency(const Object& owner) {
    return sessionOf(owner).add(classes::currency(), sessionOf(owner).model().newCurrency(), owner);
}

// A new currency gets the rates of its table.
void updateCurrency(const Object& self) {
    Session& session = sessionOf(self);
    // Asked before the update, because afterwards the session may no longer count the currency as
    // new and the rates would not be reset.
    const bool isNew = session.isNew(self);
    session.update(self);
    // Comes after the update because it works on the handle of the settled currency. If the update
    // throws, no rates are touched. A currency that was not new keeps the rates it has.
    if (isNew) LwCurrencyRecord(session.handle(self)).resetRates();
}

}  // namespace

const Class& classes::currencyTables() {
    static const Class made{"lwCurrencyTables",
                            52,
                            {
                                collection(membersOf<ObjectType::CurrencyTable>),
                                removes(membersOf<ObjectType::CurrencyTable>),
                                adds(addTable),
                            }};
    return made;
}

const Class& classes::currencyTable() {
    static const Class made{"lwCurrencyTable",
                            22,
                            {item(), deletes(), associates<LwCurrencyTable>()},
                            {
                                fields<LwCurrencyTable>({"Name", "CurrencyTableType"}),
                                list("Associations", associations),
                            }};
    return made;
}

// Scripts know this class as lwCurrencyRecords and its members as lwCurrencyRecord, so search for
// the quoted names when you trace a script.
const Class& classes::currencies() {
    static const Class made{"lwCurrencyRecords",
                            53,
                            {
                                collection(membersOf<ObjectType::Currency>),
                                removes(membersOf<ObjectType::Currency>),
                                adds(addCurrency),
                            }};
    return made;
}

// Update is bound to updateCurrency rather than straight to the session, so that the first update
// of a new currency also resets its rates.
const Class& classes::currency() {
    static const Class made{
        "lwCurrencyRecord",
        23,
        {item(), deletes()},
        {
            fields<LwCurrencyRecord>({"Label", "CountryCode", "CurrencyCountryLabel", "CurrencySymbol", "EMUEntryDate",
                                      "CurrencyDecimals", "CurrencyFormatOverride", "CurrencyIsEMU"}),
            fixed("CurrencyIsEuro", &LwCurrencyRecord::isEuro),  // it follows from its table
            field<LwCurrencyRecord>("DateLevel", {.detail = "SetDateLevel"}),
            list("CurrencyRates", currencyRates),
            calls("Update", updateCurrency),
        }};
    return made;
}

// Rates can be listed and removed but not added by scripts, unlike tables and currencies: there is
// no add row here.
const Class& classes::currencyRates() {
    static const Class made{
        "lwCurrencyRates",
        54,
        {collection(membersOf<ObjectType::CurrencyRate>), removes(membersOf<ObjectType::CurrencyRate>)}};
    return made;
}

// Category is wrapped in readOnly, apart from the other fields, so a script can see which category
// a rate belongs to but cannot move the rate to another.
const Class& classes::currencyRate() {
    static const Class made{
        "lwCurrencyRate",
        24,
        {item(), deletes()},
        {
            fields<LwCurrencyRate>({"Rate", "PopulateByDataSource", "CurrencyRecord", "CurrencyTable"}),
            readOnly(fields<LwCurrencyRate>({"Category"})),
        }};
    return made;
}

}  // namespace loomauto
