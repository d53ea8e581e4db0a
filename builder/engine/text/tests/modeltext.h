// The statements that make the open model.
#pragma once

#include <cstdio>
#include <cstdlib>
#include <string>

#include "builder/engine/text/textmodel.h"
#include "builder/engine/text/writer.h"

namespace engine {

// Collects what MdlWriteVerbModel writes in a memory stream, which must be closed before its
// buffer and size are read, and freed afterwards; ids sets the writer's withIds.
inline std::string modelText(bool ids) {
    char* text = nullptr;
    std::size_t size = 0;
    std::FILE* file = open_memstream(&text, &size);
    Writer writer(file);
    writer.withIds = ids;
    MdlWriteVerbModel(writer);
    writer.finish();
    std::fclose(file);
    const std::string result(text, size);
    std::free(text);
    return result;
}

}  // namespace engine
