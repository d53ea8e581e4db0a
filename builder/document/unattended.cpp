#include "builder/document/unattended.h"

namespace document {

Answer UnattendedHost::show(const Message& message) {
    const bool isRefusal = message.standard == Answer::Cancel && message.buttons != Buttons::Ok;
    if (isRefusal || (message.standard == Answer::No && message.buttons == Buttons::YesNo)) declined_ = message.text;
    if (message.number == MessageId::CubeUsesTemporaryName) renamedCube_ = message.text;
    return message.standard;
}

}  // namespace document
