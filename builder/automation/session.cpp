#include "builder/automation/session.h"

#include <algorithm>
#include <charconv>

#include "builder/automation/classes.h"

namespace loomauto {
namespace {

using automation::Fault;
using automation::Refusal;

constexpr char Root[] = "/Application";
constexpr char New[] = "New", Own[] = "Own";

const char* const Messages[] = {
    "Object is not valid.It was either deleted or not created.",
    "Argument has an incorrect type",
    "This type of object doesn't exist",
    "Index out of range",
    "Wrong arguments",
    "Object not found",
    "Object is of an unexpected type",
    "Wrong argument value",
    "Wrong property value",
    "",
    "This collection is Read Only in this context",
    "No file name is specified for the model.Use SaveAs method",
    "The property can not be changed.",
    "Argument value can not be negative",
    "This method can only be applied to objects of type lwLevel, lwDateLevel, lwCategory, or lwSpecialCategory.",
    "The operation is not allowed for this object",
};

std::optional<std::uint32_t> numberIn(std::string_view text) {
    std::uint32_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || number == 0) return {};
    return number;
}

// "/2/42" is "/2" and "42".
std::pair<std::string, std::string> split(const std::string& path) {
    const std::size_t cut = path.rfind('/');
    return {path.substr(0, cut), path.substr(cut + 1)};
}

// "(Item) : Object not found", with the class before it where that has a name.
std::string textOf(std::string_view type, const std::string& detail, const std::string& message) {
    std::string text(type);
    if (!detail.empty()) text += "(" + detail + ")";
    return text + " : " + message;
}

automation::Error gone() {
    return {static_cast<int>(Problem::Gone), textOf({}, {}, textOf(Problem::Gone))};
}

}  // namespace

const char* textOf(Problem problem) {
    return problem == Problem::Failed ? "" : Messages[static_cast<int>(problem) - static_cast<int>(Problem::Gone)];
}

// ---- The model

Object Session::open(const std::function<void(document::Document&)>& another) {
    close();
    ++models_;
    another(document_);
    return currentModel();
}

void Session::close() {
    drafts_.clear();
    own_.clear();
    entered_.clear();
    paths_.clear();
    document_.close();
}

Answer Session::Host::show(const Message& message) {
    if (told) {
        told->push_back(message.text);
        told->insert(told->end(), message.details.begin(), message.details.end());
    }
    return UnattendedHost::show(message);
}

void Session::build(const std::function<BuildResult()>& run) {
    constexpr std::size_t Most = 20;
    std::vector<std::string> told;
    host_.told = &told;
    host_.forget();
    const auto ends = std::shared_ptr<void>(nullptr, [this](void*) { host_.told = nullptr; });
    if (run().incompleteCubes == 0) {
        if (host_.renamedCube().empty()) return;
        throw std::runtime_error(host_.renamedCube());
    }
    std::string text;
    for (std::size_t i = 0; i < told.size() && i < Most; ++i) text += (i ? "\n" : "") + told[i];
    throw std::runtime_error(text);
}

// ---- Paths

Object Session::root() {
    return {this, &classes::application(), Root};
}
Object Session::currentModel() {
    return object(model());
}

Object Session::object(const LwObject& handle) {
    if (!handle) return {};
    const Class* type = classOf(handle);
    if (!type) return {};
    std::string path = "/" + std::to_string(models_);
    if (handle.kind() != ObjectType::Model) {
        const auto known = paths_.find(handle);
        path = known == paths_.end() ? path + "/" + std::to_string(handle.id()) : known->second;
    }
    return {this, type, std::move(path)};
}

std::optional<LwObject> Session::recordAt(const std::string& path) const {
    const auto [owner, name] = split(path);
    const std::optional<std::uint32_t> number = numberIn(name);
    const bool isModel = owner.empty() && number;
    const bool isInModel = owner.rfind('/') == 0 && numberIn(owner.substr(1)) && (number || name.starts_with(New));
    if (!isModel && !isInModel) return {};

    const std::string current = "/" + std::to_string(models_);
    const auto entered = entered_.find(path);
    LwObject found;
    if (isNew({.path = path})) return found;
    if (path == current)
        found = model();
    else if (entered != entered_.end())
        found = entered->second.exists() ? entered->second : found;
    else if (owner == current && number && model())
        found = model().find(*number);
    if (!found) throw Trouble(Problem::Gone);
    return found;
}

bool Session::isNew(const Object& object) const {
    const auto draft = drafts_.find(object.path);
    return draft != drafts_.end() && draft->second.type;
}

Object Session::owner(const Object& object) {
    const auto draft = drafts_.find(object.path);
    return draft != drafts_.end() && draft->second.type ? draft->second.owner : find(split(object.path).first);
}

Object Session::above(const Object& object) {
    return {.path = split(object.path).first};
}

// The class of a list follows from its owner's, or once that is gone from its name.
const Class* Session::classAt(const std::string& path) {
    const auto [owner, name] = split(path);
    const auto below = [&](const Class& type) -> const Class* {
        const bool isMember = numberIn(name) || name.starts_with('_');  // as names that aren't numbers are written
        const automation::Member* member = type.find(isMember ? "Item" : name);
        return member && member->below ? &member->below() : nullptr;
    };
    try {
        return below(*find(owner).type);
    } catch (const automation::Error&) {
        for (const ClassOf type : allClasses())
            if (const Class* found = below(type())) return found;
        return nullptr;
    }
}

Object Session::find(const std::string& path) {
    if (path == Root) return root();
    const auto own = own_.find(path);
    const auto draft = drafts_.find(path);
    const auto [owner, name] = split(path);
    const Class* type = nullptr;
    if (own != own_.end()) {
        type = own->second.type;
    } else if (draft != drafts_.end() && draft->second.type) {
        type = draft->second.type;
    } else if (owner.empty()) {  // a closed model still is one
        if (numberIn(name).value_or(models_ + 1) <= models_) type = &classes::model();
    } else if (name.starts_with(Own)) {
        throw gone();
    } else {
        try {
            const auto handle = recordAt(path);
            type = handle ? classOf(*handle) : classAt(path);
        } catch (const Trouble&) {
            throw gone();
        }
    }
    if (!type) throw Refusal(Fault::UnknownObject, "There is no object “" + path + "”");
    return {this, type, path};
}

std::string Session::newPath(bool forModel) {
    return "/" + std::to_string(models_) + "/" + (forModel ? New : Own) + std::to_string(++made_);
}

// ---- Drafts

void Session::update(const Object& object) {
    const auto draft = drafts_.find(object.path);
    if (draft == drafts_.end()) {
        (void)record(object);  // it must be there
        return;
    }
    const LwObject entered = draft->second.draft->update();
    if (draft->second.type) {
        entered_[object.path] = entered;
        paths_[entered] = object.path;
    }
    drafts_.erase(draft);
}

void Session::updateBelow(const Object& owner) {
    const LwObject above = handle(owner);
    const auto isBelow = [&](const std::string& path) {
        try {
            const LwObject object = recordAt(path).value_or(LwObject());
            return object && object.parent() == above;
        } catch (const Trouble&) {
            return false;  // deleted since
        }
    };
    std::vector<Object> members;
    for (const auto& [path, kept] : drafts_)
        if (!kept.type && path != owner.path && isBelow(path)) members.push_back({.path = path});
    for (const Object& member : members) update(member);
}

void Session::forget(const Object& object) {
    drafts_.erase(object.path);
}

// ---- Failures

automation::Error Session::failure(const Object& object, const std::string& detail, const std::exception& reason) {
    const std::string_view type = shownName(*object.type);
    if (const auto* trouble = dynamic_cast<const Trouble*>(&reason))
        return {static_cast<int>(trouble->problem), textOf(type, trouble->detail, textOf(trouble->problem))};
    if (dynamic_cast<const automation::WrongObject*>(&reason))
        return {static_cast<int>(Problem::UnexpectedObject), textOf(type, detail, textOf(Problem::UnexpectedObject))};
    std::string text = reason.what();
    if (const auto* error = dynamic_cast<const LwError*>(&reason)) {
        for (const std::string& line : error->details) text += "\n" + line;
        if (error->isCancelled() && !host_.declined().empty()) text = host_.declined();
        host_.forget();
    }
    const bool ofApplication = object.type == &classes::application();
    return {static_cast<int>(Problem::Failed), ofApplication ? text : textOf(type, detail, text)};
}

}  // namespace loomauto
