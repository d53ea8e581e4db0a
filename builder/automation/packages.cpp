/*
 * Offers package sources, their queries and the folders inside a package to scripts. Sources,
 * queries and filters stand for objects of the model, so their members work on model handles.
 * Folders and their items exist as states in the session: rootFolder makes the first one, and its
 * lists ask PackageBrowser for the entries below, from which folderObject and itemObject make
 * further states. The class functions at the end tie these functions to the names that scripts
 * use.
 */
#include "builder/automation/packages.h"

#include <algorithm>

#include "builder/automation/items.h"
#include "builder/automation/lists.h"
#include "builder/automation/names.h"
#include "builder/automation/sources.h"
#include "builder/modelaccess/packages.h"

namespace loomauto {
namespace {

// ---- Package sources

Object modelNames(const Object& self) {
    Session& session = sessionOf(self);
    (void)handleOf<LwDataSource>(self);
    // The list keeps this function and may run it again later, so the session, captured by
    // reference, has to outlive the list.
    return namesOf(self, [&session] { return packageModels(session.model()); });
}
Object packageNames(const Object& self, const std::string& model) {
    Session& session = sessionOf(self);
    (void)handleOf<LwDataSource>(self);
    // model is captured by copy because the list can call this function after the argument is
    // gone.
    return namesOf(self, [&session, model] { return packagesOf(session.model(), model); });
}

Object generate(const Object& self) {
    Session& session = sessionOf(self);
    session.update(self);  // it may name another package now
    generateQueries(handleOf<LwDataSource>(self));
    // The path has to match the one that list("FramewellQueries") builds for packageSource, so
    // that both ways lead to the same list.
    return {self.program, &classes::packageQueries(), self.path + "/FramewellQueries"};
}

// Items have no Update of their own.
void updateQuery(const Object& self) {
    sessionOf(self).update(self);
    sessionOf(self).updateBelow(self);
}
void updatePackage(const Object& self) {
    Session& session = sessionOf(self);
    // Goes one level deeper than updateQuery: the source itself, then what lies below each of its
    // queries.
    session.update(self);
    for (const LwDataSource& query : LwDataSource(session.handle(self)).queries().all())
        session.updateBelow(session.object(query));
}

// ---- Folders

struct Folder {
    Object parent;
    LwDataSource package;
    PackageEntry entry;
    PackageItems filter = PackageItems::All;
};
// entry stays as the package gave it, while settings holds what a script changes. Renaming an item
// thus leaves the entry that packageItem returns untouched.
struct Item {
    Object folder;
    PackageEntry entry;
    ColumnSettings settings{};
};

// Accepts the numbers from All to Filters, both included, and throws before the cast for others.
// detail goes into the error to tell which argument was wrong.
PackageItems filterOf(int number, const char* detail) {
    if (number < static_cast<int>(PackageItems::All) || number > static_cast<int>(PackageItems::Filters))
        throw Trouble(Problem::WrongValue, detail);
    return static_cast<PackageItems>(number);
}

// One for each package.
Object rootFolder(const Object& self, int filter) {
    const LwDataSource package = handleOf<LwDataSource>(self);
    // filterOf runs while the Folder is built, so a wrong filter throws before keepAt stores
    // anything.
    const Folder folder{.parent = self,
                        .package = package,
                        .entry = PackageBrowser(package).rootFolder(),
                        .filter = filterOf(filter, "RootFolder")};
    return sessionOf(self).keepAt(self.path + "/RootFolder", classes::folder(), folder);
}

// What lies in a folder: other folders, or items.
class FolderListing : public Listing {
  public:
    using Make = Object (*)(const Object& owner, const Folder& folder, const PackageEntry& entry);
    // make decides whether entries become folders or items. Objects are made in part for the
    // requested range alone, so counting the entries adds no states to the session.
    FolderListing(const Object& owner, std::vector<PackageEntry> entries, Make make)
        : owner_(owner), entries_(std::move(entries)), make_(make) {}
    std::size_t count() const override { return entries_.size(); }
    std::vector<Object> part(std::size_t from, std::size_t count) const override {
        const Folder& folder = *sessionOf(owner_).state<Folder>(owner_);
        std::vector<Object> objects;
        for (; from < entries_.size() && objects.size() < count; ++from)
            objects.push_back(make_(owner_, folder, entries_[from]));
        return objects;
    }
    Object find(const std::string& name) const override {
        // The name has to match exactly, with case, unlike in NameListing; of equal names the
        // first one wins.
        const auto found = std::ranges::find(entries_, name, &PackageEntry::name);
        return found == entries_.end() ? Object() : part(static_cast<std::size_t>(found - entries_.begin()), 1).front();
    }

  private:
    Object owner_;
    std::vector<PackageEntry> entries_;
    Make make_;
};

Object folderObject(const Object& owner, const Folder& folder, const PackageEntry& entry) {
    // The child gets a copy of the filter. A later change of the parent's FolderFilter doesn't
    // reach folders already handed out.
    return sessionOf(owner).keep(classes::folder(), Folder{owner, folder.package, entry, folder.filter});
}
Object itemObject(const Object& owner, const Folder&, const PackageEntry& entry) {
    // Only the name is filled in; the other settings keep their defaults until a script sets them.
    return sessionOf(owner).keep(classes::packageItem(), Item{owner, entry, {.name = entry.name}});
}

std::unique_ptr<Listing> openFolders(const Object& list) {
    const Object owner = sessionOf(list).owner(list);
    // Reads the folder's state on opening, so a new FolderFilter takes effect with the next
    // listing.
    const Folder& folder = *sessionOf(list).state<Folder>(owner);
    return std::make_unique<FolderListing>(owner, PackageBrowser(folder.package).folders(folder.entry, folder.filter),
                                           folderObject);
}
// Queries have theirs in the model.
std::unique_ptr<Listing> openAttributes(const Object& list) {
    const Object owner = sessionOf(list).owner(list);
    // The Columns of a query and the Attributes of a folder share the class lwAttributes, so the
    // owner's class decides where the entries come from.
    if (owner.type != &classes::folder()) return membersOf<ObjectType::Attribute>(list);
    const Folder& folder = *sessionOf(list).state<Folder>(owner);
    return std::make_unique<FolderListing>(owner, PackageBrowser(folder.package).items(folder.entry, folder.filter),
                                           itemObject);
}

// Makes a property that reads and writes one member of the item's settings in the session. The
// setter writes nothing to the model or the package.
template <class T>
Members itemSetting(const std::string& name, T ColumnSettings::*part) {
    return property(
        name, [part](Item* item) { return item->settings.*part; },
        [part](Item* item, T value) { item->settings.*part = value; });
}

// ---- Filters

bool isValidFilter(const Object& self) {
    try {
        // verify tells of an invalid filter by throwing LwError; other exceptions pass through
        // instead of counting as false.
        sessionOf(self).settings<LwFilter>(self).verify();
        return true;
    } catch (const LwError&) {
        return false;
    }
}

Object addFilter(const Object& owner, std::optional<int> type) {
    // The type may be left out, as the list takes one kind; a given one must be the number of the
    // filter class.
    if (type && *type != classes::filter().number()) throw Trouble(Problem::WrongValue, "Type");
    return sessionOf(owner).add(classes::filter(), handleOf<LwDataSource>(owner).newFilter(), owner);
}

}  // namespace

std::optional<PackageEntry> packageItem(const Object& object) {
    // Compares the address of the class: attribute and packageItem carry the same name and number,
    // lwAttribute and 31, so these can't tell them apart. It works because each class function
    // returns its one static object.
    if (object.type != &classes::packageItem()) return {};
    return sessionOf(object).state<Item>(object)->entry;
}

const Class& classes::packageSource() {
    static const Class made{"lwBIFramewellSource",
                            26,
                            {sourceRows({SourceType::Package})},
                            {
                                fields<LwDataSource>({"MultiProcess", "FramewellPackage", "FramewellModel"}),
                                reads("IsAnyColumnMismatched", [](const LwDataSource&) { return false; }),
                                reads("ModelNames", modelNames),
                                calls("Packages", packageNames),
                                list("FramewellQueries", packageQueries),
                                calls("GenerateQueries", generate),
                                calls("ImportFramewellSecurity", importSecurity),
                                calls("RootFolder", rootFolder, {.failure = "GetRootFolder"}),
                                calls("Update", updatePackage),
                            }};
    return made;
}

const Class& classes::packageQueries() {
    static const Class made{"lwFramewellQueries", 59, {collection(membersOf<ObjectType::PackageQuery>)}};
    return made;
}

const Class& classes::packageQuery() {
    static const Class made{
        "lwBIFramewellQuery",
        27,
        {sourceRows({SourceType::DataSource})},
        {
            readOnly(fields<LwDataSource>({"Name"})),
            fields<LwDataSource>({"MultiProcess", "LocalPath", "ServerPath", "ColumnsLoaded", "IsolationLevel",
                                  "PreAggregate", "DecimalPoint", "ThousandPoint"}),
            fixed("CanPreAggregate", &LwDataSource::canPreAggregate),  // its database says so
            list("Columns", attributes),
            list("Filters", filters),
            calls("Update", updateQuery),
        }};
    return made;
}

const Class& classes::filters() {
    static const Class made{"lwFilters",
                            66,
                            {
                                collectionByType(membersOf<ObjectType::Filter>),
                                removes(membersOf<ObjectType::Filter>),
                                addsByType(addFilter),
                            }};
    return made;
}

const Class& classes::filter() {
    static const Class made{"lwFilter",
                            36,
                            {item(), deletes()},
                            {
                                fields<LwFilter>({"Name", "ExpressionText"}),
                                reads("IsExpressionValid", isValidFilter),
                            }};
    return made;
}

const Class& classes::attributes() {
    static const Class made{"lwAttributes", 64, {collection(openAttributes)}};
    return made;
}

// Its settings enter the model with the query's.
const Class& classes::attribute() {
    static const Class made{
        "lwAttribute", 31, {item()}, {fields<LwColumn>({"Name", "Description", "StorageType", "Origin", "DataClass"})}};
    return made;
}

const Class& classes::folders() {
    static const Class made{"lwFolders", 60, {collection(openFolders)}};
    return made;
}

// A wrong FolderFilter throws inside filterOf before the assignment, so the folder keeps its old
// filter.
const Class& classes::folder() {
    static const Class made{
        "lwFolder",
        29,
        {basics(), releases()},
        {
            reads("Parent", [](Folder* folder) { return folder->parent; }),
            property(
                "Name", [](Folder* folder) { return folder->entry.name; },
                [](Folder* folder, const std::string& name) { folder->entry.name = name; }),
            property(
                "FolderFilter", [](Folder* folder) { return folder->filter; },
                [](Folder* folder, int filter) { folder->filter = filterOf(filter, "FolderFilter"); }),
            list("Folders", folders),
            list("Attributes", attributes),
        }};
    return made;
}

// Looks like attribute to a script, with the same name, number and five settings, but its members
// work on the Item state instead of a column of the model.
const Class& classes::packageItem() {
    static const Class made{"lwAttribute",
                            31,
                            {basics(), releases()},
                            {
                                reads("Parent", [](Item* item) { return item->folder; }),
                                itemSetting("Name", &ColumnSettings::name),
                                itemSetting("Description", &ColumnSettings::description),
                                itemSetting("StorageType", &ColumnSettings::storage),
                                itemSetting("Origin", &ColumnSettings::origin),
                                itemSetting("DataClass", &ColumnSettings::dataClass),
                            }};
    return made;
}

}  // namespace loomauto
