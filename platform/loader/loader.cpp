/*
 * Turns a library name into a file name, finds the file and binds it with dlopen. Library::open
 * makes the list of places and loads from the first; the Library it returns holds the handle and
 * closes it at the end, and address looks functions up in it.
 */
#include "platform/loader/loader.h"

#include <algorithm>
#include <utility>
#include <vector>

#include <dlfcn.h>
#include <sys/stat.h>

#include "platform/paths/paths.h"

namespace platform {

namespace {

// The folder of the library (or program) that this code was linked into.
std::string callingFolder() {
    // dladdr tells which loaded file holds an address, here that of this function itself.
    Dl_info info = {};
    if (::dladdr(reinterpret_cast<void*>(&callingFolder), &info) == 0 || !info.dli_fname) return {};
    return splitPath(info.dli_fname).folder;
}

bool exists(const std::string& path) {
    struct stat info = {};
    return ::stat(path.c_str(), &info) == 0;
}

}  // namespace

std::string libraryFileName(std::string_view name) {
    PathParts parts = splitPath(name);
    std::string base = parts.name, extension = parts.extension;
    auto lower = [](std::string& text) {
        // Only A to Z change, whatever the locale.
        std::transform(text.begin(), text.end(), text.begin(),
                       [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
    };
    lower(base);
    lower(extension);
    // Compared after lowering and before `lib` is put in front, so any case matches.
    if (base == "qmdsbw32" || base == "qmdswl32") base = "qmdspl32";
    if (!base.starts_with("lib")) base.insert(0, "lib");
    // Other endings stay: "libsqlite3.so.0" has the extension ".0".
    if (extension == ".dll" || extension.empty()) extension = ".so";
    return base + extension;
}

Result<Library> Library::open(std::string_view name) {
    std::vector<std::string> candidates;
    if (name.find('/') != name.npos) {
        candidates = {std::string(name)};
    } else {
        std::string file = libraryFileName(name);
        for (const std::string& folder : {programDirectory(), callingFolder()})
            if (std::string path = joinPath(folder, file); !folder.empty() && exists(path)) candidates.push_back(path);
        candidates.push_back(file);  // the system's search
    }
    // The first that is there decides: a damaged library must not hide behind another of the same name.
    Library library;
    // RTLD_NOW makes a missing symbol fail here and not at some later call.
    library.handle_ = ::dlopen(candidates.front().c_str(), RTLD_NOW | RTLD_LOCAL);
    if (library.handle_) return library;
    const char* reason = ::dlerror();
    return fail(Failure{0, "Can't load " + std::string(name) + ": " + (reason ? reason : "unknown reason")});
}

Library::Library(Library&& other) noexcept : handle_(std::exchange(other.handle_, nullptr)) {}

// The handle held before goes to the other object, whose destructor closes it.
Library& Library::operator=(Library&& other) noexcept {
    std::swap(handle_, other.handle_);
    return *this;
}

Library::~Library() {
    if (handle_) ::dlclose(handle_);
}

void* Library::address(const std::string& name) const {
    return handle_ ? ::dlsym(handle_, name.c_str()) : nullptr;
}

}  // namespace platform
