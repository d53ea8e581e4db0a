/*
 * Gives back each message's own standard answer and keeps the text of refusals, so that a caller
 * can tell afterwards why a run ended.
 */
#include "builder/document/unattended.h"

namespace document {

Answer UnattendedHost::show(const Message& message) {
    // A message with only an Ok button has nothing to refuse, even when it stands on Cancel.
    const bool isRefusal = message.standard == Answer::Cancel && message.buttons != Buttons::Ok;
    if (isRefusal || (message.standard == Answer::No && message.buttons == Buttons::YesNo)) declined_ = message.text;
    if (message.number == MessageId::CubeUsesTemporaryName) renamedCube_ = message.text;
    return message.standard;
}

bool UnattendedHost::askSignOn(SignOn& signOn) {
    // Goes through show with Cancel as standard, so this text becomes the declined one.
    show({.text = "Nobody is there to sign on to the database '" + signOn.database +
                  "'. Its sign-on must have user and password, and not ask for them.",
          .buttons = Buttons::OkCancel,
          .standard = Answer::Cancel});
    return false;
}

}  // namespace document
