/*
 * Wipes the passwords, the ticket and the certificate of each sign-on, copies included.
 */
#include "client/cube/cubehost.h"

#include "platform/cipher/cipher.h"

namespace cube {

SignOn::~SignOn() {
    for (std::string* secret : {&password, &directoryPassword, &ticket, &certificate, &cubePassword}) platform::wipe(*secret);
}

}  // namespace cube
