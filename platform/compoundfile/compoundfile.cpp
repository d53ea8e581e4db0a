/*
 * Takes one named stream out of a compound file in memory, with the help of libgsf. The signature
 * is tested first, then the library's warnings are silenced until the function returns, and
 * whatever goes wrong ends as an empty result.
 */
#include "platform/compoundfile/compoundfile.h"

#include <memory>
#include <utility>

#include <gsf/gsf-infile-msole.h>
#include <gsf/gsf-infile.h>
#include <gsf/gsf-input-memory.h>

namespace platform {
namespace {

constexpr std::string_view Signature = "\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1";

struct Release {
    void operator()(void* object) const { g_object_unref(object); }
};
// A unique_ptr doesn't call its deleter for null, so a failed call of the library needs no care.
template <class Object>
using Held = std::unique_ptr<Object, Release>;

// Damaged files are told by our own messages.
class Quiet {
  public:
    ~Quiet() {
        // Removed by number, so that two of these in different threads each take away just their
        // own handlers.
        for (const auto& [domain, handler] : handlers_) g_log_remove_handler(domain, handler);
    }

  private:
    static guint silence(const char* domain) {
        constexpr auto levels = GLogLevelFlags(G_LOG_LEVEL_WARNING | G_LOG_LEVEL_CRITICAL);
        return g_log_set_handler(
            domain, levels, [](const char*, GLogLevelFlags, const char*, void*) {}, nullptr);
    }
    // GLib's handlers belong to the whole process. The second one is for messages without a
    // domain.
    const std::pair<const char*, guint> handlers_[2] = {{"libgsf:msole", silence("libgsf:msole")},
                                                        {nullptr, silence(nullptr)}};
};

}  // namespace

bool isCompoundFile(std::string_view bytes) {
    return bytes.starts_with(Signature);
}

std::optional<std::string> readCompoundStream(std::string_view file, const char* name) {
    if (!isCompoundFile(file)) return std::nullopt;
    const Quiet quiet;
    // FALSE leaves the memory with the caller, so nothing is copied; `file` outlives the objects
    // below.
    const Held<GsfInput> input(
        gsf_input_memory_new(reinterpret_cast<const guint8*>(file.data()), static_cast<gsf_off_t>(file.size()), FALSE));
    const Held<GsfInfile> streams(gsf_infile_msole_new(input.get(), nullptr));
    const Held<GsfInput> stream(streams ? gsf_infile_child_by_name(streams.get(), name) : nullptr);
    if (!stream) return std::nullopt;
    const gsf_off_t size = gsf_input_size(stream.get());
    // A damaged file may promise more than it has.
    if (size < 0 || static_cast<std::size_t>(size) > file.size()) return std::nullopt;
    std::string bytes(static_cast<std::size_t>(size), '\0');
    // An empty stream is whole without reading, as a null from gsf_input_read() means failure.
    const bool whole = size == 0 || gsf_input_read(stream.get(), bytes.size(), reinterpret_cast<guint8*>(bytes.data()));
    return whole ? std::optional(std::move(bytes)) : std::nullopt;
}

}  // namespace platform
