/*
 * Decides who may sign on and which cubes, databases, sign-ons and objects this user gets, from a
 * copy of the security directory in content_. A sign-on by password, certificate or ticket first
 * signs off, then refreshes the copy, tests what it was given, and ends in admit(), which sets
 * user_. Lookups go through space(), which picks the namespace, or ownSpace(), which needs a user
 * as well. Passwords of cubes and sign-ons stay enciphered in the copy and are opened in the
 * entries that are handed out.
 */
#include "platform/directory/directory.h"

#include <algorithm>
#include <charconv>
#include <chrono>

#include <nlohmann/json.hpp>

#include "platform/directory/directoryfile.h"
#include "platform/text/text.h"

namespace platform {

namespace {

constexpr auto TicketLife = std::chrono::hours(12);

// Tickets have a key setting of their own and no default, so the first ticket makes a random key.
// Other processes with the same settings can open the ticket.
TextCipher ticketCipher() {
    return TextCipher("tickets");
}

// The system clock, not a steady one, as a ticket may be read by another process than the one that
// wrote it.
std::int64_t secondsNow() {
    return std::chrono::duration_cast<std::chrono::seconds>(std::chrono::system_clock::now().time_since_epoch())
        .count();
}

DirectoryFailure failure(DirectoryStatus status, std::string text) {
    return {status, std::move(text)};
}

// One text for an unknown user and for a wrong password, so that the answer doesn't tell which
// names exist.
DirectoryFailure refused() {
    return failure(DirectoryStatus::SignOnRefused,
                   "The security directory refused the sign-on. Check the user name and the password.");
}

DirectoryFailure ticketRefused() {
    return failure(DirectoryStatus::TicketRefused, "The ticket is no longer valid. Sign on again.");
}

DirectoryFailure notFound(const std::string& what) {
    return failure(DirectoryStatus::NotFound, "The security directory has no " + what + ".");
}

DirectoryFailure notPermitted(const std::string& what) {
    return failure(DirectoryStatus::NotPermitted, "The security directory doesn't permit this user the " + what + ".");
}

std::string inQuotes(std::string_view name) {
    return '"' + std::string(name) + '"';
}

// The pointer leads into the vector itself, so it must not outlive the copy of the directory that
// holds it. Null when there is no such id.
template <class Entry>
const Entry* find(const std::vector<Entry>& entries, std::uint32_t id) {
    const auto found = std::ranges::find(entries, id, &Entry::id);
    return found == entries.end() ? nullptr : &*found;
}

// Names match in any case of their letters, and the first match wins.
template <class Entry>
const Entry* find(const std::vector<Entry>& entries, std::string_view name) {
    const auto found =
        std::ranges::find_if(entries, [&](const auto& entry) { return equalIgnoringCase(entry.name, name); });
    return found == entries.end() ? nullptr : &*found;
}

bool contains(const std::vector<std::uint32_t>& ids, std::uint32_t id) {
    return std::ranges::find(ids, id) != ids.end();
}

// Whether a class or one above it is listed.
bool isBelow(const DirectoryNamespace& space, std::uint32_t id, const std::vector<std::uint32_t>& classes) {
    // Goes up from the class itself. With class 2 below class 1, a list {1} holds for both, a list
    // {2} for class 2 alone. The walk ends at a parent that isn't found, such as the 0 of the
    // root, so the parents must not form a circle.
    for (const auto* entry = find(space.classes, id); entry; entry = find(space.classes, entry->parent))
        if (contains(classes, entry->id)) return true;
    return false;
}

// A 16-bit check sum (FNV-1a, folded).
class CheckSum {
  public:
    void add(std::string_view text) {
        // The cast keeps bytes above 0x7F from being extended by their sign, which would change
        // the upper bits as well.
        for (const char byte : text) sum_ = (sum_ ^ static_cast<unsigned char>(byte)) * 16777619U;
        // No byte has the value 0x100, so "ab" and "c" are other input than "a" and "bc".
        sum_ = (sum_ ^ 0x100U) * 16777619U;  // ends the text
    }
    // As decimal digits, so the sum doesn't depend on the byte order of the machine.
    void add(std::uint32_t number) { add(std::to_string(number)); }
    // The shift binds first, so the upper half is folded into the lower: 0x12345678 gives 0x1234 ^
    // 0x5678 = 0x444C.
    std::uint32_t value() const { return (sum_ ^ sum_ >> 16) & 0xFFFF; }

  private:
    std::uint32_t sum_ = 2166136261U;
};

DirectorySignOn inTheClear(DirectorySignOn signOn) {
    auto password = directoryCipher().decipher(signOn.password);
    // A password that can't be deciphered turns on the prompt, so databaseSignOn() asks instead of
    // handing out an empty one. A sign-on stored without a password isn't such a case, though
    // decipher() fails for it, too.
    signOn.prompt |= !signOn.password.empty() && !password;
    signOn.password = password ? std::move(*password) : std::string();
    return signOn;
}

DirectoryCube inTheClear(DirectoryCube cube) {
    // Both a missing and an unreadable password end up empty, which cubePassword() takes as a
    // reason to ask.
    cube.password = directoryCipher().decipher(cube.password).value_or("");
    return cube;
}

// The two overloads above win over this template for their types. A new kind of entry with a
// secret needs an overload as well, or it is handed out enciphered.
template <class Entry>
Entry inTheClear(Entry entry) {
    return entry;  // holds no secret
}

}  // namespace

SecurityDirectory::SecurityDirectory(std::string_view nameSpace)
    : nameSpace_(equalIgnoringCase(nameSpace, DefaultNamespace) ? std::string_view() : nameSpace) {
    (void)refresh();  // each call tells what is wrong
}

DirectoryResult<void> SecurityDirectory::refresh() {
    // A failure replaces the old copy, too, so nothing is answered from outdated content. Pointers
    // from space() end here.
    content_ = readDirectory().map([](auto&& content) {
        return std::make_shared<const DirectoryContent>(std::forward<decltype(content)>(content));
    });
    const auto now = space();
    // While the directory can't be read the user stays: lookups fail anyway, and the next refresh
    // can decide.
    if (user_ && now) {
        const auto* user = find((*now)->users, user_->id);
        // The id alone isn't enough, as it may belong to somebody else by now. Whoever signed on
        // with one class loses the sign-on with that class; class 0 stands for no choice and isn't
        // looked up.
        if (!user || user->name != user_->name || (user_->userClass && !contains(user->classes, user_->userClass)))
            user_.reset();
    }
    return check();
}

DirectoryResult<void> SecurityDirectory::check() const {
    return space().map([](auto*) {});
}

DirectoryResult<const DirectoryNamespace*> SecurityDirectory::space() const {
    if (!content_) return fail(content_.error());
    // An empty name is resolved at each call, so a new default takes effect with the next refresh.
    std::string name = nameSpace_;
    if (name.empty()) {
        name = TRY(defaultNamespace());
    }
    // The result points into content_ and is good until the next refresh().
    const auto* found = find((*content_)->namespaces, name);
    if (!found) {
        return fail(failure(DirectoryStatus::UnknownNamespace,
                            "The security directory has no namespace " + inQuotes(name) + "."));
    }
    return found;
}

// The namespace, for what only a signed-on user may see.
DirectoryResult<const DirectoryNamespace*> SecurityDirectory::ownSpace() const {
    auto found = space();
    // An unreadable directory or unknown namespace is reported before the missing sign-on.
    if (found && !user_) return fail(failure(DirectoryStatus::NotSignedOn, "Sign on to the security directory first."));
    return found;
}

DirectoryResult<std::vector<std::string>> SecurityDirectory::namespaces() const {
    return content_.map([](const auto& content) {
        std::vector<std::string> names;
        for (const auto& space : content->namespaces) names.push_back(space.name);
        return names;
    });
}

DirectoryResult<std::string> SecurityDirectory::defaultNamespace() const {
    if (!content_) return fail(content_.error());
    const auto& content = **content_;
    // Whether this namespace exists isn't tested here; space() looks it up. Without a default a
    // single namespace serves as one, while two are a failure.
    if (!content.defaultNamespace.empty()) return content.defaultNamespace;
    if (content.namespaces.size() == 1) return content.namespaces.front().name;
    return fail(failure(DirectoryStatus::NoDefaultNamespace, "The security directory has no default namespace."));
}

DirectoryResult<std::vector<DirectoryServer>> SecurityDirectory::servers() const {
    return content_.map([](const auto& content) { return content->servers; });
}

// Works before any sign-on and counts whatever the namespace has, permitted or not. Names may
// occur more than once.
DirectoryResult<std::size_t> SecurityDirectory::cubeCount(std::string_view name) const {
    return space().map([&](const auto* space) {
        return static_cast<std::size_t>(
            std::ranges::count_if(space->cubes, [&](const auto& cube) { return equalIgnoringCase(cube.name, name); }));
    });
}

// The last step of every sign-on. Class 0: all of the user's.
DirectoryResult<SignedOnUser> SecurityDirectory::admit(const DirectoryUser& user, std::uint32_t userClass) {
    const auto found = TRY(space());
    const auto* chosen = userClass ? find(found->classes, userClass) : nullptr;
    // The class must be listed for the user directly; a class above or below it doesn't count
    // here. With class 0 this test is skipped and the name of the class stays empty.
    if (userClass && (!chosen || !contains(user.classes, userClass))) return fail(notPermitted("user class"));
    user_ = SignedOnUser{user.id, user.name, found->name, userClass, chosen ? chosen->name : ""};
    return *user_;
}

DirectoryResult<SignedOnUser> SecurityDirectory::signOn(std::string_view name, std::string_view password,
                                                        std::string_view userClass) {
    // First of all, so that a failed attempt leaves nobody signed on.
    signOff();
    TRY(refresh());
    // Can be dereferenced, because refresh() ends with check(), which fails whenever space() does.
    const auto& space = **this->space();
    const auto* user = find(space.users, name);
    if (!user || !verifyPassword(password, user->password)) return fail(refused());
    // Told only after the password has proved right, so strangers don't learn about it.
    if (user->mustChangePassword) {
        return fail(
            failure(DirectoryStatus::MustChangePassword, "This user must change the password before signing on."));
    }
    const auto* chosen = userClass.empty() ? nullptr : find(space.classes, userClass);
    // An unknown class has to fail here: passed on as 0 it would mean all classes of the user.
    if (!userClass.empty() && !chosen) return fail(notPermitted("user class " + inQuotes(userClass)));
    return admit(*user, chosen ? chosen->id : 0);
}

DirectoryResult<SignedOnUser> SecurityDirectory::signOnWithCertificate(std::string_view certificate,
                                                                       std::uint32_t userClass) {
    signOff();
    TRY(refresh());
    std::uint32_t id = 0;
    // The certificate starts with the user's id in digits, and reading stops at the first other
    // character: "17-abc" gives 17. The id just finds the user; the proof is the whole text,
    // checked against the stored hash.
    std::from_chars(certificate.data(), certificate.data() + certificate.size(), id);
    const auto* user = find((*space())->users, id);
    if (!user || !verifyPassword(certificate, user->certificate)) return fail(refused());
    return admit(*user, userClass);
}

DirectoryResult<SignedOnUser> SecurityDirectory::signOnWithTicket(std::string_view ticket) {
    signOff();
    TRY(refresh());
    const auto clear = ticketCipher().decipher(ticket);
    // Parsing without exceptions gives a discarded value for bad text, and an undecipherable
    // ticket gives null. Neither is an object, so one test below catches both.
    const auto fields = clear ? nlohmann::json::parse(*clear, nullptr, false) : nlohmann::json();
    // A ticket is good up to and including its last second, and just for the namespace that it was
    // written for.
    if (!fields.is_object() || fields.value("until", std::int64_t{0}) < secondsNow() ||
        fields.value("namespace", "") != (*space())->name)
        return fail(ticketRefused());
    const auto* user = find((*space())->users, fields.value("user", 0U));
    // As in refresh(), the name guards against an id that was given to another user.
    if (!user || user->name != fields.value("name", "")) return fail(ticketRefused());
    // The class comes from the ticket, but admit() tests it against the user's present classes.
    return admit(*user, fields.value("class", 0U));
}

DirectoryResult<std::string> SecurityDirectory::ticket() const {
    // Makes sure that user_ has a value, as the fields below read it unchecked.
    TRY(ownSpace());
    const nlohmann::json fields = {{"namespace", user_->nameSpace},
                                   {"user", user_->id},
                                   {"name", user_->name},
                                   {"class", user_->userClass},
                                   {"until", secondsNow() + std::chrono::seconds(TicketLife).count()}};
    auto ticket = ticketCipher().encipher(fields.dump());
    return ticket ? DirectoryResult<std::string>(std::move(*ticket))
                  : fail(failure(DirectoryStatus::Unreadable, ticket.error().text));
}

DirectoryResult<SignedOnUser> SecurityDirectory::signOn(const SignOnPrompt& prompt) {
    const auto found = TRY(space());
    // Whoever is signed on already isn't asked again.
    if (user_) return *user_;
    // The last use of `found`: signOn() below refreshes the directory and so replaces what it
    // points into.
    SignOnQuestion question{.what = found->name, .user = {}};
    // What the caller gets when there is no prompt to ask.
    auto result = DirectoryResult<SignedOnUser>(fail(refused()));
    for (; prompt && question.attempt <= SignOnAttempts; ++question.attempt) {
        auto answer = prompt(question);
        if (!answer) return fail(failure(DirectoryStatus::Cancelled, "The sign-on was cancelled."));
        result = signOn(answer->user, answer->password, answer->userClass);
        wipe(answer->password);
        // Another try can't help a user who must change the password. Other failures lead to the
        // next question until the attempts are used up.
        if (result || result.error().status == DirectoryStatus::MustChangePassword) return result;
        // The next question can offer the name that was just typed.
        question.user = answer->user;
    }
    return result;
}

DirectoryResult<DirectoryClass> SecurityDirectory::rootClass() const {
    return space().and_then([](const auto* space) -> DirectoryResult<DirectoryClass> {
        // The root is the first class whose parent is 0.
        const auto root = std::ranges::find(space->classes, 0U, &DirectoryClass::parent);
        return root != space->classes.end()
                   ? DirectoryResult<DirectoryClass>(*root)
                   : fail(failure(DirectoryStatus::UnknownClass, "The security directory has no user classes."));
    });
}

// Tells callers whether the classes changed: ids and parents make the upper 16 bits, names and
// descriptions the lower ones. Sums of 0x12AB and 0x0F01 give 0x12AB0F01, and a renamed class
// touches just the lower half. Equal numbers don't prove equal classes, as the sums are short. The
// order of the classes counts, too.
DirectoryResult<std::uint32_t> SecurityDirectory::generation() const {
    return space().map([](const auto* space) {
        CheckSum tree, texts;
        for (const auto& entry : space->classes) {
            tree.add(entry.id);
            tree.add(entry.parent);
            texts.add(entry.name);
            texts.add(entry.description);
        }
        return tree.value() << 16 | texts.value();
    });
}

namespace {

// The key is an id or a name; its type picks the matching find().
template <class Key>
DirectoryResult<DirectoryClass> classOf(const DirectoryNamespace& space, Key key) {
    const auto* found = find(space.classes, key);
    return found ? DirectoryResult<DirectoryClass>(*found)
                 : fail(failure(DirectoryStatus::UnknownClass, "The security directory doesn't know the user class."));
}

}  // namespace

DirectoryResult<DirectoryClass> SecurityDirectory::userClass(std::uint32_t id) const {
    return space().and_then([&](const auto* space) { return classOf(*space, id); });
}

DirectoryResult<DirectoryClass> SecurityDirectory::userClass(std::string_view name) const {
    return space().and_then([&](const auto* space) { return classOf(*space, name); });
}

DirectoryResult<std::vector<DirectoryClass>> SecurityDirectory::childClasses(std::uint32_t id) const {
    return space().map([&](const auto* space) {
        std::vector<DirectoryClass> children;
        // Id 0 has no children here, or the root, whose parent is 0, would be listed as one.
        std::ranges::copy_if(space->classes, std::back_inserter(children),
                             [&](const auto& entry) { return id != 0 && entry.parent == id; });
        return children;
    });
}

DirectoryResult<std::vector<DirectoryClass>> SecurityDirectory::ancestry(std::uint32_t id) const {
    return space().and_then([&](const auto* space) -> DirectoryResult<std::vector<DirectoryClass>> {
        std::vector<DirectoryClass> chain;
        // Collected from the class upwards and then reversed: with 5 below 2 below 1, the chain 5,
        // 2, 1 is returned as 1, 2, 5.
        for (const auto* entry = find(space->classes, id); entry; entry = find(space->classes, entry->parent))
            chain.push_back(*entry);
        // Empty only when the id itself is unknown, so classOf() surely fails and lends its error.
        if (chain.empty()) return fail(classOf(*space, id).error());
        std::ranges::reverse(chain);
        return chain;
    });
}

DirectoryResult<std::vector<DirectoryClass>> SecurityDirectory::userClasses() const {
    return ownSpace().map([&](const auto* space) {
        std::vector<DirectoryClass> own;
        const auto* user = find(space->users, user_->id);
        // Ids without a class in the namespace are left out. A user with classes 3 and 7 gets both
        // after a sign-on with class 0, but just 7 after one with class 7.
        for (const auto id : user ? user->classes : std::vector<std::uint32_t>()) {
            const auto* entry = find(space->classes, id);
            if (entry && (user_->userClass == 0 || user_->userClass == id)) own.push_back(*entry);
        }
        return own;
    });
}

namespace {

// Whether an entry is given to the user, or to one of these classes or one above it.
template <class Entry>
bool isGiven(const DirectoryNamespace& space, const Entry& entry, const SignedOnUser& user,
             const std::vector<DirectoryClass>& classes) {
    // Decided when compiled: kinds of entries without a list of users skip this test. A user
    // listed by id gets the entry whichever class was chosen.
    if constexpr (requires { entry.users; }) {
        if (contains(entry.users, user.id)) return true;
    }
    // Rights pass downwards: what is given to a class reaches the classes below it, not those
    // above.
    return std::ranges::any_of(classes, [&](const auto& own) { return isBelow(space, own.id, entry.classes); });
}

}  // namespace

template <class Entry>
DirectoryResult<std::vector<Entry>> SecurityDirectory::allowed(std::vector<Entry> DirectoryNamespace::*entries) const {
    return ownSpace().map([&](const auto* space) {
        // Can't fail here, since userClasses() depends on the same ownSpace() that has just
        // succeeded.
        const auto classes = *userClasses();
        std::vector<Entry> own;
        for (const auto& entry : space->*entries)
            if (isGiven(*space, entry, *user_, classes)) own.push_back(inTheClear(entry));
        return own;
    });
}

// Looks for the entry first and for the right second, so callers can tell NotFound from
// NotPermitted. The password is opened after both tests.
template <class Entry, class Key>
DirectoryResult<Entry> SecurityDirectory::allowed(std::vector<Entry> DirectoryNamespace::*entries, const char* kind,
                                                  Key key) const {
    return ownSpace().and_then([&](const auto* space) -> DirectoryResult<Entry> {
        const auto* entry = find(space->*entries, key);
        if (!entry) return fail(notFound(kind));
        if (!isGiven(*space, *entry, *user_, *userClasses())) return fail(notPermitted(kind));
        return inTheClear(*entry);
    });
}

DirectoryResult<std::vector<DirectoryCube>> SecurityDirectory::cubes() const {
    return allowed(&DirectoryNamespace::cubes);
}

DirectoryResult<DirectoryCube> SecurityDirectory::cube(std::uint32_t id) const {
    return allowed(&DirectoryNamespace::cubes, "cube", id);
}

DirectoryResult<DirectoryCube> SecurityDirectory::cube(std::string_view name) const {
    return allowed(&DirectoryNamespace::cubes, "cube", name);
}

DirectoryResult<std::vector<DirectoryDatabase>> SecurityDirectory::databases() const {
    return allowed(&DirectoryNamespace::databases);
}

DirectoryResult<DirectoryDatabase> SecurityDirectory::database(std::uint32_t id) const {
    return allowed(&DirectoryNamespace::databases, "database", id);
}

DirectoryResult<DirectoryDatabase> SecurityDirectory::database(std::string_view name) const {
    return allowed(&DirectoryNamespace::databases, "database", name);
}

DirectoryResult<std::vector<DirectorySignOn>> SecurityDirectory::signOns() const {
    return allowed(&DirectoryNamespace::signOns);
}

DirectoryResult<std::vector<DirectoryObject>> SecurityDirectory::metadataObjects() const {
    return allowed(&DirectoryNamespace::objects);
}

DirectoryResult<DirectorySignOn> SecurityDirectory::signOnFor(std::uint32_t id) const {
    const auto target = TRY(database(id));
    // Dereferenced below without a test, as database() has already needed the same signed-on user.
    auto own = signOns();
    // A sign-on for this very database comes first; one with database 0 stands in for databases of
    // the kind Basic. With sign-ons for 0 and 4, database 4 uses its own, a Basic database 5 uses
    // that of 0, and a 5 of another kind has none.
    auto found = std::ranges::find(*own, id, &DirectorySignOn::database);
    if (found == own->end() && target.signOnKind == SignOnKind::Basic)
        found = std::ranges::find(*own, 0U, &DirectorySignOn::database);
    if (found == own->end()) {
        return fail(failure(
            DirectoryStatus::NoSignOn,
            "The security directory has no sign-on of this user for the database " + inQuotes(target.name) + "."));
    }
    return std::move(*found);
}

namespace {

DirectoryResult<SignOnAnswer> ask(std::string_view what, const SignOnPrompt& prompt, unsigned attempt) {
    // With nobody to ask, the sign-on counts as refused, not as cancelled.
    if (!prompt) return fail(refused());
    auto answer = prompt({.what = std::string(what), .user = {}, .attempt = attempt});
    return answer ? DirectoryResult<SignOnAnswer>(std::move(*answer))
                  : fail(failure(DirectoryStatus::Cancelled, "The sign-on was cancelled."));
}

}  // namespace

DirectoryResult<SignOnAnswer> SecurityDirectory::databaseSignOn(std::string_view name, const SignOnPrompt& prompt,
                                                                unsigned attempt) const {
    // An unreadable directory is an error of its own. A missing user, database or right isn't: it
    // just leads to the question.
    if (!content_) return fail(content_.error());
    // Stored values serve the first attempt alone. A further one means that they didn't work, so
    // the user is asked.
    if (const auto known = database(name); known && attempt == 1) {
        if (auto signOn = signOnFor(known->id); signOn && !signOn->prompt)
            return SignOnAnswer{std::move(signOn->userId), std::move(signOn->password), {}};
    }
    return ask(name, prompt, attempt);
}

DirectoryResult<std::string> SecurityDirectory::cubePassword(std::string_view name, const SignOnPrompt& prompt,
                                                             unsigned attempt) const {
    if (!content_) return fail(content_.error());
    // The same order as in databaseSignOn(), with an empty password counting as none stored.
    if (auto known = cube(name); known && attempt == 1 && !known->password.empty()) return std::move(known->password);
    return ask(name, prompt, attempt).map([](auto&& answer) { return std::move(answer.password); });
}

}  // namespace platform
