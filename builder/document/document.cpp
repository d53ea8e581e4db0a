#include "builder/document/document.h"

#include <filesystem>

#include "builder/language/preferences.h"
#include "platform/paths/paths.h"

namespace document {
namespace {

bool isFile(const std::string& path) {
    std::error_code none;
    return std::filesystem::is_regular_file(path, none);
}

}  // namespace

// ---- Its life as a file

void Document::startNew() {
    application_.newModel();
    resumed_ = false;
}

std::string Document::locate(const std::string& path) {
    if (isFile(path)) return std::filesystem::absolute(path);
    if (platform::splitPath(path).folder.empty()) {
        const std::string folder = language::GetMainPreferences()[MessageId::KeyModelSaveDirectory].text();
        const std::string there = platform::joinPath(folder, path);
        if (!folder.empty() && isFile(there)) return std::filesystem::absolute(there);
    }
    Message message = messageOf({MessageId::ModelNotOpened});
    message.details = {"There is no file “" + path + "”."};
    throw LwError(std::move(message));
}

void Document::open(const std::string& path) {
    const std::string file = locate(path);
    application_.openModel(file);
    resumed_ = false;
}

void Document::resume(const SuspendedModel& suspended) {
    application_.openSuspended(suspended);
    resumed_ = true;
}

void Document::close() {
    if (isOpen()) application_.closeModel();
    resumed_ = false;
}

std::string Document::title() const {
    const std::string file = isOpen() ? model().path() : std::string();
    if (file.empty()) return language::LoadStringT(MessageId::NewModel);
    const platform::PathParts parts = platform::splitPath(file);
    return parts.name + parts.extension;
}

std::string Document::path() const {
    return isOpen() && !resumed_ ? model().path() : std::string();
}

bool Document::isChanged() const {
    return isOpen() && model().isChanged();
}

void Document::save(const std::string& path) {
    model().save(path);
    resumed_ = false;
}

void Document::undo() {
    model().backOut();
}

// ---- From sources to cubes

void Document::generateCategories() {
    modelaccess::generateCategories(model());
}

BuildResult Document::createCubes() {
    return buildCubes(model());
}

}  // namespace document
