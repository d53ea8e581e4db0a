#include "dataserver/api/secured/cubepassword.h"

#include <algorithm>

#include "dataserver/api/process.h"
#include "dataserver/util/hex.h"
#include "dataserver/util/value.h"
#include "platform/cipher/cipher.h"

namespace qmds::api {

// The driver keeps the hash as hexadecimal digits, filled up with zero bytes. What can't be read or understood lets
// nobody in, but for drivers that only read: other servers' cubes have no password of this kind.
Error checkCubePassword(Connection& connection, const char* password) {
    constexpr QmdsId cubeItself = 1;
    const auto kind = static_cast<std::uint16_t>(TextKind::Password);
    char digits[513] = "";
    const auto status = connection.ask(&QmdsDriverOps::GetText, cubeItself, kind, digits, std::uint16_t{512});
    if (status == StatusFailed && connection.driver->writesCubes) return Error::DriverFailed;
    connection.error = Error::None;
    if (status != StatusOk || *digits == 0) return Error::None;
    const auto bytes = fromHex(digits);
    const std::string hash = bytes ? std::string(bytes->begin(), std::find(bytes->begin(), bytes->end(), 0)) : "";
    return password != nullptr && platform::verifyPassword(password, hash) ? Error::None : Error::CubePasswordWrong;
}

}  // namespace qmds::api
