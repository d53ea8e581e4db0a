// Sign-ons of databases: their fields, and how they are made.
#include "builder/engine/model/application.h"
#include "builder/engine/model/directory.h"
#include "builder/modelaccess/editing.h"
#include "builder/modelaccess/model.h"

namespace modelaccess {

struct StoredSignOn : engine::SignOnSettings {
    ClearText connection{};
    std::string typeName{}, description{};
    std::uint8_t type = 255;
    bool useDirectory = false, manual = true;
};

template <>
struct EditedKind<LwSignOn> {
    using Record = engine::SignOn;
    using Stored = StoredSignOn;
    static const std::vector<Field<SignOnSettings, Record, Stored>> fields;
    static Stored stored(engine::Ref<Record> signOn);
    static Outcome store(engine::Ref<Record> signOn, const Stored& settings);
    static constexpr Touches touches = Touches::Others;
};

namespace {

using engine::Ref;
using Kind = EditedKind<LwSignOn>;
using Stored = Kind::Stored;
using S = SignOnSettings;
using Maker = FieldMaker<S, engine::SignOn, Stored>;

// What the security directory gives for a database of this name replaces what the model has. Without an entry there
// the sign-on is one that was made by hand.
void askDirectory(Stored& settings) {
    engine::DirectorySignOnInfo info;
    const bool known = settings.useDirectory && engine::GetWDDatabaseInfoByName(settings.name, info) == MessageId::None;
    if (!known) return;
    settings.userId = info.userId;
    settings.password = info.password;
    settings.promptForPassword = info.prompt;
    settings.description = info.description;
    settings.manual = false;
}

}  // namespace

Stored Kind::stored(Ref<engine::SignOn> signOn) {
    Stored stored;
    static_cast<engine::SignOnSettings&>(stored) = engine::signOnSettings(signOn);
    stored.connection = engine::DatabaseGetQualifiedDatabaseNameDecrypt(signOn);
    stored.typeName = engine::DatabaseGetType(signOn);
    stored.description = engine::UniqueDescription(signOn->id);
    stored.type = signOn->databaseType;
    stored.useDirectory = signOn->useAuthenticator;
    stored.manual = signOn->manual;
    askDirectory(stored);
    return stored;
}

Outcome Kind::store(Ref<engine::SignOn> signOn, const Stored& given) {
    Stored settings = given;
    std::uint32_t database = 0;
    if (engine::ApplicationUseAuthenticator())
        settings.useDirectory = engine::FindWDDatabaseByName(settings.name, database);
    askDirectory(settings);
    TRY(engine::DatabaseOk(signOn, settings));
    engine::DBPassDeleteEntry(signOn->name.str());  // the next connection uses the new ones
    engine::DatabaseSetUseAuthenticator(signOn, settings.useDirectory);
    engine::DatabaseSetWdDatabaseId(signOn, 0);  // found anew each time
    engine::DatabaseSetType(signOn, settings.typeName);
    engine::DatabaseSetDatabaseType(signOn, settings.type);
    engine::DatabaseSetQualifiedDatabaseNameEncrypt(signOn, settings.connection);
    engine::DatabaseSetManual(signOn, settings.manual);
    engine::UniqueSetDescription(signOn->id, settings.description);
    return MessageId::None;
}

const std::vector<Maker::Row> Kind::fields{
    Maker::field("Name", &S::name, &Stored::name),
    Maker::field("Description", &S::description, &Stored::description),
    Maker::field("UserID", &S::userId, &Stored::userId),
    Maker::secret("Password", &S::password, &Stored::password),
    Maker::secret("", &S::connection, &Stored::connection),
    Maker::field("PromptForPassword", &S::promptForPassword, &Stored::promptForPassword),
    Maker::field("DatabaseType", &S::databaseType, &Stored::type),
    Maker::field("", &S::databaseTypeName, &Stored::typeName),
    Maker::field("", &S::useDirectory, &Stored::useDirectory),
    Maker::field("ManualDatabase", &S::manual, &Stored::manual),
    Maker::field("Alias", &S::alias, &Stored::alias),
};

template class Edit<LwSignOn>;

Edit<LwSignOn> LwModel::newSignOn() const {
    Record::of(*this);
    return EditState::begin<LwSignOn>([]() -> Ref<engine::Object> {
        const Ref<engine::SignOn> signOn = engine::DatabaseCreate();
        if (signOn) engine::DatabaseListLink(signOn);
        return signOn;
    });
}

bool LwSignOn::isInDirectory() const {
    std::uint32_t database = 0;
    return engine::FindWDDatabaseByName(name(), database);
}

}  // namespace modelaccess
