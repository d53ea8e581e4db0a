#include "installer/services/settings.h"

#include <algorithm>
#include <cerrno>

#include "installer/services/machine.h"
#include "installer/services/textutilities.h"
#include "platform/text/text.h"

namespace installer {
namespace {

using platform::Failure;
using platform::SettingsRoot;
using platform::SettingsTree;

struct Root {
    std::string_view name;
    SettingsRoot root;
};
constexpr Root Roots[] = {{"HKEY_LOCAL_MACHINE", SettingsRoot::Machine},
                          {"HKEY_CLASSES_ROOT", SettingsRoot::Classes},
                          {"HKEY_CURRENT_USER", SettingsRoot::User}};

struct Key {
    SettingsTree tree;
    std::string path;  // "" for the root itself
    bool exists() const { return path.empty() || tree.exists(path); }
};

std::optional<Key> find(std::string_view key) {
    key = platform::trim(key);
    const std::size_t end = std::min(key.find('\\'), key.size());
    const std::string name = toUpper(platform::trim(key.substr(0, end)));
    for (const Root& root : Roots)
        if (root.name == name)
            return Key{SettingsTree(root.root), std::string(key.substr(std::min(end + 1, key.size())))};
    return {};
}

std::string valueName(const std::string& name) {
    const std::string plain(platform::trim(name));
    return toUpper(plain) == "(DEFAULT)" ? "" : plain;
}

}  // namespace

void Settings::log(Entry entry, std::initializer_list<const char*> keys, Values values, Detail detail) const {
    std::string text;
    for (const char* key : keys) text += machine_.texts.text(key);
    machine_.log.write(Unit::Settings, entry, format(text, values), detail);
}

bool Settings::opens(const std::string& key) const {
    if (keyExists(key)) {
        log(Entry::Message, {"IDS_MSG_REG_OPENKEY_SUCCESS"}, {key}, Detail::Yes);
        return true;
    }
    if (platform::trim(key).empty())
        log(Entry::Error, {"IDS_PREFIX_REG_EMPTY_STR", "IDS_ERR_REG_OPENKEY_FAIL"}, {key});
    else
        log(Entry::Error, {"IDS_PREFIX_REG_ERRCODE", "IDS_ERR_REG_OPENKEY_FAIL"}, {ENOENT, key});
    return false;
}

bool Settings::keyExists(const std::string& key) const {
    const std::optional<Key> found = find(key);
    return found && found->exists();
}

Result<void> Settings::createKey(const std::string& key) const {
    if (keyExists(key)) return {};
    const std::optional<Key> found = find(key);
    if (!found) {
        log(Entry::Error, {"IDS_PREFIX_REG_EMPTY_STR", "IDS_ERR_REG_CREATEKEY_FAIL"}, {key});
        return platform::fail(Failure{EINVAL, key});
    }
    SettingsTree tree = found->tree;
    const Result<void> done = tree.create(found->path);
    if (!done)
        log(Entry::Error, {"IDS_PREFIX_REG_ERRCODE", "IDS_ERR_REG_CREATEKEY_FAIL"}, {done.error().number, key});
    else
        log(Entry::Message, {"IDS_MSG_REG_CREATEKEY_SUCCESS"}, {key});
    return done;
}

std::optional<platform::SettingsValue> Settings::anyValue(const std::string& key, const std::string& name) const {
    const std::optional<Key> found = find(key);
    if (!found || !found->exists() || platform::trim(name).empty()) {
        const bool isOpen = found && found->exists();
        log(Entry::Error,
            {isOpen ? "IDS_PREFIX_REG_EMPTY_STR" : "IDS_PREFIX_REG_KEY_NOT_OPEN", "IDS_ERR_REG_GETVAL_FAIL"},
            {name, key});
        return {};
    }
    return found->tree.read(found->path, valueName(name));
}

std::optional<std::string> Settings::value(const std::string& key, const std::string& name) const {
    const std::optional<platform::SettingsValue> value = anyValue(key, name);
    const std::string* const text = value ? std::get_if<std::string>(&*value) : nullptr;
    if (!text) return {};
    log(Entry::Message, {"IDS_MSG_REG_GETSTRVAL_SUCCESS"}, {*text, name, key});
    return *text;
}

std::string Settings::valueIfAny(const std::string& key, const std::string& name) const {
    return keyExists(key) ? value(key, name).value_or("") : "";
}

std::optional<std::uint32_t> Settings::numberValue(const std::string& key, const std::string& name) const {
    const std::optional<platform::SettingsValue> value = anyValue(key, name);
    const std::uint32_t* const number = value ? std::get_if<std::uint32_t>(&*value) : nullptr;
    if (!number) return {};
    log(Entry::Message, {"IDS_MSG_REG_GETLVAL_SUCCESS"}, {*number, name, key});
    return *number;
}

Result<void> Settings::setValue(const std::string& key, const std::string& name,
                                const platform::SettingsValue& value) const {
    const std::optional<Key> found = find(key);
    if (!found || !found->exists()) {
        log(Entry::Error, {"IDS_PREFIX_REG_KEY_NOT_OPEN", "IDS_ERR_REG_SETVAL_FAIL"}, {name, key});
        return platform::fail(Failure{ENOENT, key});
    }
    SettingsTree tree = found->tree;
    const Result<void> done = tree.write(found->path, valueName(name), value);
    if (!done)
        log(Entry::Error, {"IDS_PREFIX_REG_ERRCODE", "IDS_ERR_REG_SETVAL_FAIL"}, {done.error().number, name, key});
    else
        log(Entry::Message, {"IDS_MSG_REG_SETVAL_SUCCESS"}, {name, key});
    return done;
}

Result<void> Settings::deleteValue(const std::string& key, const std::string& name) const {
    const std::optional<Key> found = find(key);
    if (!found || !found->exists()) {
        log(Entry::Error, {"IDS_PREFIX_REG_KEY_NOT_OPEN", "IDS_ERR_REG_DELETEVAL_FAIL"}, {name, key});
        return platform::fail(Failure{ENOENT, key});
    }
    SettingsTree tree = found->tree;
    const Result<void> done = tree.removeValue(found->path, valueName(name));
    if (!done)
        log(Entry::Error, {"IDS_PREFIX_REG_ERRCODE", "IDS_ERR_REG_DELETEVAL_FAIL"}, {done.error().number, name, key});
    else
        log(Entry::Message, {"IDS_MSG_REG_DELETEVAL_SUCCESS"}, {name, key});
    return done;
}

std::vector<std::string> Settings::keys(const std::string& key, bool namesOnly) const {
    if (!opens(key)) return {};
    const Key found = *find(key);
    std::vector<std::string> keys = found.tree.keys(found.path);
    if (!namesOnly)
        for (std::string& name : keys) name.insert(0, std::string(platform::trim(key)) + '\\');
    return keys;
}

std::vector<std::string> Settings::values(const std::string& key) const {
    const std::optional<Key> found = find(key);
    if (found && found->exists()) return found->tree.values(found->path);
    log(Entry::Error, {"IDS_PREFIX_REG_KEY_NOT_OPEN", "IDS_ERR_REG_ENUMVAL_FAIL"}, {key});
    return {};
}

// Whether nothing forbids to delete the key any more.
bool Settings::emptyKey(const std::string& key, bool force, bool recursive) const {
    const std::vector<std::string> below = keys(key, false);
    bool isEmpty = true;
    for (const std::string& child : below)
        if (recursive || force) isEmpty &= deleteKey(child, force && recursive, recursive).has_value();
    if (!force) return values(key).empty() && keys(key).empty();
    for (const std::string& name : values(key))
        isEmpty &= deleteValue(key, name.empty() ? "(Default)" : name).has_value();
    return isEmpty;
}

Result<void> Settings::deleteKey(const std::string& key, bool force, bool recursive) const {
    const std::optional<Key> found = find(key);
    if (!found || found->path.empty()) {
        log(Entry::Error,
            {found ? "IDS_PREFIX_REG_NO_SUBKEY" : "IDS_PREFIX_REG_EMPTY_STR", "IDS_ERR_REG_DELETEKEY_FAIL"}, {key});
        return platform::fail(Failure{EINVAL, key});
    }
    if (!found->exists()) {
        log(Entry::Message, {"IDS_MSG_REG_DELETEKEY_SUCCESS"}, {key});
        return {};
    }
    if (!emptyKey(key, force, recursive)) {
        log(Entry::Error, {"IDS_PREFIX_REG_SUBKEYS_OR_VALUES_EXIST", "IDS_ERR_REG_DELETEKEY_FAIL"}, {key});
        return platform::fail(Failure{ENOTEMPTY, key});
    }
    SettingsTree tree = found->tree;
    const Result<void> done = tree.removeKey(found->path);
    // A key that was there only for those below it went with them.
    if (!done && done.error().number != ENOENT) {
        log(Entry::Error, {"IDS_PREFIX_REG_ERRCODE", "IDS_ERR_REG_DELETEKEY_FAIL"}, {done.error().number, key});
        return done;
    }
    log(Entry::Message, {"IDS_MSG_REG_DELETEKEY_SUCCESS"}, {key});
    return {};
}

std::vector<std::string> Settings::deleteEmptyKeys(std::string key) const {
    std::vector<std::string> deleted;
    for (std::size_t end; (end = key.rfind('\\')) != std::string::npos; key.resize(end)) {
        if (!keyExists(key) || !values(key).empty() || !keys(key).empty() || !deleteKey(key)) break;
        deleted.push_back(key);
    }
    return deleted;
}

Result<void> Settings::grantKey(const std::string& key) const {
    (void)createKey(key);
    log(Entry::Message, {"IDS_ERR_REG_GRANTKEY_FAIL"}, {key});
    return platform::fail(Failure{ENOTSUP, key});
}

}  // namespace installer
