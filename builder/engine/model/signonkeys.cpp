// The user and password with which a database is opened: what the user typed in before, what the model has, or what he
// types in now.
#include <vector>

#include "builder/engine/model/fields.h"
#include "builder/engine/session/message.h"
#include "platform/cipher/cipher.h"
#include "platform/result.h"

namespace engine {
namespace {

// One sign-on for one database name. DBPassMakeEntry overwrites the entry that has the name, so a
// name stands here once at most; names must match exactly, case included.
struct Entry {
    std::string name, user;
    ClearText password;
};
std::vector<Entry> entries;

// The pointer goes into the vector: adding or erasing an entry may leave it dangling, so use it
// before either.
Entry* find(std::string_view name) {
    for (Entry& entry : entries)
        if (entry.name == name) return &entry;
    return nullptr;
}

// What the model has. Without a password when the user is to type it in.
bool fromModel(std::string_view name, std::string& user, ClearText& password) {
    // The alias chain is followed first, so user, password and prompt all come from its end. The
    // test for null in the next lines makes an unknown database incomplete.
    const Ref<SignOn> signOn = effectiveSignOn(FindDBByName(name));
    user = DatabaseGetUserId(signOn);
    const bool complete = signOn && !signOn->promptForPassword;
    password = complete ? DatabaseGetPassword(signOn) : ClearText();
    return complete;
}

Outcome askUser(std::string_view name, std::string& user, ClearText& password) {
    // The host works on a plain copy of the password. It must be copied back before the wipe,
    // which clears it whether or not the user cancelled.
    std::string typed(password.view());
    const bool given = callHost(host().askSignOn, 0, name, user, typed) == 0;
    password = std::string_view(typed);
    platform::wipe(typed);
    return given ? MessageId::None : fail(MessageId::LoginCancelled);
}

}  // namespace

Outcome DBPassMakeEntry(std::string_view name, std::string_view user, const ClearText& password) {
    if (name.empty()) return fail(MessageId::DatabaseNameBlank);
    Entry* entry = find(name);
    if (!entry) entry = &entries.emplace_back();
    entry->name = name;
    entry->user = user;
    entry->password = password;
    return MessageId::None;
}
void DBPassDeleteEntry(std::string_view name) {
    std::erase_if(entries, [name](const Entry& entry) { return entry.name == name; });
}
void DBPassErase() {
    entries.clear();
}

Outcome GetRuntimeAccessKeys(std::string_view name, std::string& user, ClearText& password) {
    // A view without data is an error, but an empty name with data is not: "" gets a blank user
    // and password and makes no entry.
    if (!name.data()) return fail(MessageId::DatabaseNameBlank);
    const Entry* known = find(name);
    if (known || name.empty()) {
        user = known ? known->user : std::string();
        password = known ? known->password : ClearText();
        return MessageId::None;
    }
    // When the model is incomplete, its user id is still what the prompt starts with. A cancelled
    // prompt returns here, before an entry is made, so the next call asks again.
    if (!fromModel(name, user, password)) TRY(askUser(name, user, password));
    return DBPassMakeEntry(name, user, password);
}

Outcome AccessKeysCallBack(std::string_view name, std::string& user, ClearText& password, bool retry) {
    // The entry must go first, or the lookup would find it and give the same values again.
    if (retry) DBPassDeleteEntry(name);
    const Outcome refused = GetRuntimeAccessKeys(name, user, password);
    return refused == MessageId::None ? refused : signOnAgain(name, user, password, refused);
}

Outcome signOnAgain(std::string_view name, std::string& user, ClearText& password, Outcome refused) {
    // The result doesn't matter here: this only fills in what the prompt starts with. A user
    // remembered for the name takes precedence over the model's.
    fromModel(name, user, password);
    if (const Entry* refusedOne = find(name)) user = refusedOne->user;
    if (Message_PutMessage({MessageId::DatabaseAccessDenied, std::string(name), user}, {}, Answer::Cancel) ==
        Answer::Cancel)
        return refused;
    TRY(askUser(name, user, password));
    return DBPassMakeEntry(name, user, password);
}

}  // namespace engine
