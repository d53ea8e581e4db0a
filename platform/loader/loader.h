// Shared libraries bound by name at run time.
#pragma once

#include <string>
#include <string_view>

#include "platform/result.h"

namespace platform {

// "QMDSDV32.DLL" -> "libqmdsdv32.so": lower case, `lib` in front, `.so` for `.dll`. qmdsbw32 and qmdswl32 are qmdspl32.
std::string libraryFileName(std::string_view name);

// One loaded library; the last owner unloads it.
class Library {
  public:
    // Looks in the program directory, beside the calling library, then where the system looks. A name with a "/" is a
    // path and is taken as it is.
    static Result<Library> open(std::string_view name);
    Library() = default;
    Library(Library&&) noexcept;
    Library& operator=(Library&&) noexcept;
    ~Library();

    explicit operator bool() const { return handle_ != nullptr; }

    // The function with this exact name, or null.
    template <class Function>
    Function* symbol(const std::string& name) const {
        return reinterpret_cast<Function*>(address(name));
    }
    void* address(const std::string& name) const;

  private:
    void* handle_ = nullptr;
};

}  // namespace platform
