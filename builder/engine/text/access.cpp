// Who gets at what: sign-ons of databases, and user classes.
#include <algorithm>

#include "builder/engine/model/change.h"
#include "builder/engine/model/signon.h"
#include "builder/engine/model/userclass.h"
#include "builder/engine/text/objects.h"
#include "builder/engine/text/scope.h"

namespace engine {
namespace {

// ---- Sign-ons. Passwords and connections stand in the file as they are enciphered in the model.

constexpr FormKeywords SignOnKeywords{Keyword::Signon, Keyword::SignonMake, Keyword::SignonUpdate, Keyword::SignonAdd};

// Holds a sign-on between its statement and the model. The fields connection and secret are
// enciphered as in the model, while clearConnection and the inherited password take what people
// write in clear.
struct SignOnText : SignOnSettings {
    std::string connection, clearConnection, type, secret, description;
    std::uint8_t databaseType = 255;
    bool manual = false;
    Reference aliasObject;
};

using SignOnRow = Rows<SignOnText>;

// The same rows serve reading and writing, so both keep to one set of keywords. The enciphered
// password goes with sign-ons that don't prompt for one. The last two rows have only a function
// for reading.
const PropertyTable<SignOnText>& signOnProperties() {
    static const PropertyTable<SignOnText> table{
        SignOnRow::text(Keyword::UserId, &SignOnText::userId),
        SignOnRow::longText(Keyword::FullDb, &SignOnText::connection),
        SignOnRow::text(Keyword::DbType, &SignOnText::type),
        SignOnRow::choice(Keyword::DatabaseSubType, &SignOnText::databaseType, MessageId::KeywordsDatabaseKinds),
        SignOnRow::flag(Keyword::PromptForPassword, &SignOnText::promptForPassword),
        when(
            +[](const SignOnText& signOn) { return !signOn.promptForPassword; },
            SignOnRow::longText(Keyword::EncryptedPW, &SignOnText::secret)),
        SignOnRow::reference(Keyword::Alias, &SignOnText::aliasObject),
        SignOnRow::flag(Keyword::Manual, &SignOnText::manual),
        description<SignOnText>(Keyword::SignonInfo),
        // As people write them.
        {Keyword::Database, [](Reader& reader, SignOnText& signOn) { signOn.clearConnection = reader.longText(); }},
        {Keyword::Password, [](Reader& reader, SignOnText& signOn) { signOn.password = ClearText(reader.text()); }},
    };
    return table;
}

// Fills the inherited settings as a whole and then the rest. The enciphered texts are copied just
// as they are stored.
SignOnText load(Ref<SignOn> signOn) {
    SignOnText text;
    static_cast<SignOnSettings&>(text) = signOnSettings(signOn);
    text.connection = signOn->connection.str();
    text.secret = signOn->password.str();
    text.type = DatabaseGetType(signOn);
    text.databaseType = DatabaseDatabaseType(signOn);
    text.manual = DatabaseManual(signOn);
    text.aliasObject = DatabaseAliasId(signOn);
    text.description = descriptionOf(signOn);
    return text;
}

// An empty text leaves the field alone, so a statement that doesn't give it can't erase it. An
// equal text returns early too, and the sign-on isn't marked as changed.
void setEnciphered(Ref<SignOn> signOn, Text SignOn::*field, const std::string& text) {
    if (text.empty() || ((*signOn).*field).view() == text) return;
    setText(edit(signOn).*field, text);
    noteChanged(signOn);
}

// Reads the whole statement into a SignOnText before touching the model. An update starts from the
// present values, so properties that it doesn't mention stay as they are; the other forms start
// from the defaults.
template <StatementForm Form>
void readSignOn(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::SignOn);
    Ref<SignOn> signOn = subject.as<SignOn>();
    SignOnText text;
    if (Form == StatementForm::Update) text = load(signOn);
    if (!subject.head.name.empty()) text.name = subject.head.name;
    signOnProperties().read(reader, text);
    reader.complete();
    // No sign-on found for the subject means that one has to be created.
    const bool isNew = !signOn;
    if (isNew) signOn = reader.made(DatabaseCreate(reader.newId(subject.head)));
    // A reference to another sign-on takes the place of an alias given as text, so the settings
    // must not carry both.
    if (text.aliasObject.id || !text.aliasObject.name.empty()) text.alias = {};
    // This call is the only one here that gets the name, the user id and the other inherited
    // settings.
    reader.check(DatabaseOk(signOn, text));
    if (isNew) DatabaseListLink(signOn);
    // A password in clear goes first. In an update, secret still holds the old one from load,
    // which must not replace it.
    if (text.password.empty()) setEnciphered(signOn, &SignOn::password, text.secret);
    setEnciphered(signOn, &SignOn::connection, text.connection);
    // Comes after the enciphered connection, so a connection in clear wins if there are both.
    if (!text.clearConnection.empty()) DatabaseSetQualifiedDatabaseNameEncrypt(signOn, ClearText(text.clearConnection));
    DatabaseSetType(signOn, text.type);
    DatabaseSetDatabaseType(signOn, text.databaseType);
    DatabaseSetManual(signOn, text.manual);
    setDescription(signOn, text.description);
    // A reference that already has its object, as one from load can, needs no binding. The
    // function holds the sign-on by value and so doesn't depend on the variables here.
    if (!text.aliasObject.object)
        reader.bind(text.aliasObject, Target::SignOn,
                    [signOn](Ref<Object> alias) { return DatabaseSetAliasId(signOn, as<SignOn>(alias)); });
}

// ---- User classes

constexpr FormKeywords ClassKeywords{Keyword::UserClass, Keyword::UserClassMake, Keyword::UserClassUpdate,
                                     Keyword::UserClassAdd};

// The initial values are those that a new class gets for properties its statement leaves out.
struct ClassText {
    std::uint32_t directoryClass = 0;
    std::string directoryDescription, description;
};

const PropertyTable<ClassText>& classProperties() {
    using Row = Rows<ClassText>;
    static const PropertyTable<ClassText> table{
        Row::number(Keyword::Id, &ClassText::directoryClass),
        Row::longText(Keyword::UserClassDescription, &ClassText::directoryDescription),
        ownDescription<ClassText>(),
    };
    return table;
}

// The values must stand in the order of the members of ClassText. The two descriptions are both
// strings, so the compiler wouldn't notice if they were swapped.
ClassText load(Ref<UserClass> user) {
    return {UserDirectoryClass(user), UserGetUserDescription(user), descriptionOf(user)};
}

// Works like readSignOn, with a scope added. The present scope isn't loaded for an update;
// applyScope is given the form instead.
template <StatementForm Form>
void readClass(Reader& reader) {
    const Subject subject = readSubject(reader, Form, Target::UserClass);
    Ref<UserClass> user = subject.as<UserClass>();
    ClassText text;
    if (Form == StatementForm::Update) text = load(user);
    classProperties().read(reader, text);
    ScopeText scope;
    // The scope stands behind the properties, as writeUserClass writes it.
    readScope(reader, scope);
    reader.complete();
    const bool isNew = !user;
    if (isNew) user = reader.made(UserCreate(reader.newId(subject.head)));
    // Done for new and existing classes alike; without a name in the statement the class keeps the
    // one it has.
    if (!subject.head.name.empty()) reader.check(renameUserClass(user, subject.head.name));
    if (isNew) UserListLink(user);
    UserSetUserClass(user, text.directoryClass);
    UserSetUserDescription(user, text.directoryDescription);
    setDescription(user, text.description);
    applyScope(reader, UserScope(user), scope, Form);
}

// The classes below one, in their order. Others that it has keep their places behind them.
void readClassList(Reader& reader) {
    const Ref<UserClass> parent = reader.need<UserClass>(reader.reference(), Target::UserClass);
    const std::vector<Reference> children = reader.references();
    reader.complete();
    std::vector<Ref<UserClass>> order;
    for (const Reference& reference : children) {
        const Ref<UserClass> child = reader.need<UserClass>(reference, Target::UserClass);
        // Tested right before each class is added, so the links made for earlier ones in the list
        // are taken into account.
        if (userIsBelow(parent, child)) reader.refuse();
        UserAddSubUser(parent, child);
        // A class listed twice keeps its first place.
        if (std::ranges::find(order, child) == order.end()) order.push_back(child);
    }
    // If the parent has A, B and C and the list names C and A, the order becomes C, A, B.
    for (Ref<UserClass> child : subClassesOf.of(parent))
        if (std::ranges::find(order, child) == order.end()) order.push_back(child);
    // By now the order names all classes below the parent, both listed and others.
    subClassesOf.arrange(parent, order);
    noteChanged(parent);
}

}  // namespace

std::span<const Statement> accessStatements() {
    using enum StatementForm;
    // Static, because the span returned refers to it. Only the plain form of each statement names
    // a section.
    static constexpr Statement Statements[] = {
        {SignOnKeywords.plain, readSignOn<Plain>, Section::SignOns},
        {SignOnKeywords.make, readSignOn<Make>},
        {SignOnKeywords.update, readSignOn<Update>},
        {SignOnKeywords.add, readSignOn<Add>},
        {ClassKeywords.plain, readClass<Plain>, Section::UserClasses},
        {ClassKeywords.make, readClass<Make>},
        {ClassKeywords.update, readClass<Update>},
        {ClassKeywords.add, readClass<Add>},
        {Keyword::UserClassList, readClassList, Section::UserClasses},
        {Keyword::UserClassListUpdate, readClassList},
    };
    return Statements;
}

void writeSignOn(Writer& writer, StatementForm form, Ref<SignOn> signOn) {
    // Has the same defaults that readSignOn starts from for a new sign-on.
    static const SignOnText Fresh;
    writer.word(SignOnKeywords.of(form));
    writer.head(signOn->id, signOn->name.view());
    signOnProperties().write(writer, form, load(signOn), Fresh);
    writer.endStatement();
}

void writeUserClass(Writer& writer, StatementForm form, Ref<UserClass> user) {
    static const ClassText Fresh;
    writer.word(ClassKeywords.of(form));
    writer.head(user->id, user->name.view());
    classProperties().write(writer, form, load(user), Fresh);
    // Has to follow the properties, because readClass expects the scope there.
    writeScope(writer, UserScope(user));
    writer.endStatement();
}

void writeUserClassList(Writer& writer, StatementForm form, Ref<UserClass> user) {
    // A class with none below it gets no statement at all, not an empty list.
    if (subClassesOf.empty(user)) return;
    // Every form but Plain uses the update keyword; readClassList reads both alike.
    writer.word(form == StatementForm::Plain ? Keyword::UserClassList : Keyword::UserClassListUpdate);
    writer.reference(user);
    writer.word(Keyword::StartList);
    // Written in the order of the list, which readClassList restores.
    for (Ref<UserClass> child : subClassesOf.of(user)) writer.reference(child);
    writer.word(Keyword::EndList);
    writer.endStatement();
}

}  // namespace engine
