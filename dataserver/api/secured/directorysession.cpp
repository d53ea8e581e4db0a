// The calls about sign-ons that need no open cube.
#include "dataserver/api/secured/directorysession.h"

#include <algorithm>
#include <cstring>

#include "dataserver/api/call.h"
#include "dataserver/api/qmds.h"
#include "platform/cipher/cipher.h"
#include "platform/directory/directoryfile.h"
#include "platform/text/text.h"

namespace qmds::api {

using platform::DirectoryStatus;

platform::SecurityDirectory& directoryOf(Process& process, std::string_view nameSpace) {
    const auto begin = [&] {
        process.directory = std::make_unique<platform::SecurityDirectory>(nameSpace);
        process.directoryNamespace = nameSpace;
    };
    if (!process.directory) begin();
    // The default namespace has a name, too.
    const auto nameOf = [&](std::string_view asked) {
        const bool isDefault =
            asked.empty() || platform::equalIgnoringCase(asked, platform::SecurityDirectory::DefaultNamespace);
        return isDefault ? process.directory->defaultNamespace().value_or("") : std::string(asked);
    };
    if (!platform::equalIgnoringCase(nameOf(nameSpace), nameOf(process.directoryNamespace))) begin();
    return *process.directory;
}

Error errorOf(DirectoryStatus status) {
    constexpr int beforeFirst = 249, lastInOrder = -23;
    const int number = static_cast<int>(status);
    if (number == 0) return Error::None;
    if (number < 0 && number >= lastInOrder) return static_cast<Error>(beforeFirst - number);
    if (number == -28) return Error::DirectoryStatus28;
    return status == DirectoryStatus::NoDefaultNamespace ? Error::DirectoryNoNamespace : Error::DirectoryFailed;
}

CallFailure directoryFailure(Process& process, const char* call, const platform::DirectoryFailure& failure) {
    if (process.trace.on())
        process.trace.note("# " + std::string(call) + " error = " + std::to_string(static_cast<int>(failure.status)));
    CallFailure result(errorOf(failure.status));
    result.text = failure.text;
    return result;
}

}  // namespace qmds::api

using namespace qmds;
using namespace qmds::api;

extern "C" {

QmdsStatus qmdsIsAuthenticated(QmdsClient client, std::uint8_t* answer) {
    return callProcess(
        Operation::IsAuthenticated, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (answer == nullptr) return process.fail(Error::InvalidArgument);
            *answer = process.directory && process.directory->user();
            return StatusOk;
        },
        client);
}

QmdsStatus qmdsAuthenticateLogout(QmdsClient client) {
    return callProcess(
        Operation::AuthenticateLogout, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (process.directory) process.directory->signOff();
            return StatusOk;
        },
        client);
}

// Each name goes behind what the buffer holds already, with a tab before it, as long as there is room.
QmdsStatus qmdsGetHostList(QmdsClient client, char* buffer, std::uint16_t size) {
    return callProcess(
        Operation::GetHostList, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (buffer == nullptr || strnlen(buffer, size) == size) return process.fail(Error::InvalidArgument);
            const auto servers = platform::SecurityDirectory().servers();
            if (!servers) return process.fail(directoryFailure(process, "GetHostList", servers.error()));
            std::size_t length = std::strlen(buffer);
            for (const auto& server : *servers) {
                if (length + 1 + server.name.size() + 1 > size) break;
                buffer[length] = '\t';
                std::memcpy(buffer + length + 1, server.name.c_str(), server.name.size() + 1);
                length += 1 + server.name.size();
            }
            return StatusOk;
        },
        client);
}

QmdsStatus qmdsGetQuellmarkServerList(QmdsClient client, QmdsServerEntry* entries, std::uint32_t capacity,
                                      std::uint32_t* count) {
    return callProcess(
        Operation::GetQuellmarkServerList, QmdsStatus{StatusFailed},
        [&](Process& process) -> QmdsStatus {
            if (count == nullptr || (entries == nullptr && capacity > 0)) return process.fail(Error::InvalidArgument);
            const auto servers = platform::SecurityDirectory().servers();
            if (!servers) return process.fail(directoryFailure(process, "GetQuellmarkServerList", servers.error()));
            *count = static_cast<std::uint32_t>(servers->size());
            for (std::size_t i = 0; i < std::min<std::size_t>(capacity, servers->size()); ++i) {
                const auto& server = (*servers)[i];
                entries[i] = {};
                server.name.copy(entries[i].name, sizeof entries[i].name - 1);
                server.location.copy(entries[i].location, sizeof entries[i].location - 1);
                std::memcpy(entries[i].numbers, server.numbers.data(), sizeof entries[i].numbers);
            }
            return StatusOk;
        },
        client, capacity);
}

// Texts that the directory enciphered. Its cipher has its own key, so the caller's key number says nothing.
QmdsStatus qmdsAuthDecryptText(QmdsClient, std::uint32_t /*key*/, std::uint32_t capacity, const char* enciphered,
                               std::uint32_t* length, char* buffer) {
    Process* process = Process::current();
    if (process == nullptr) return StatusFailed;
    if (enciphered == nullptr || length == nullptr || buffer == nullptr) return process->fail(Error::InvalidArgument);
    auto clear = platform::directoryCipher().decipher(enciphered);
    if (!clear || clear->size() > capacity) return process->fail(Error::DirectoryFailed);
    *length = static_cast<std::uint32_t>(clear->size());
    std::memcpy(buffer, clear->data(), clear->size());
    if (clear->size() < capacity) buffer[clear->size()] = 0;
    platform::wipe(*clear);
    return StatusOk;
}

}  // extern "C"
