#include "builder/engine/session/message.h"

#include <cerrno>

#include "builder/engine/session/batchlog.h"

namespace engine {

Answer Message_PutMessage(const Message& message, Ref<Object> about, Answer standard) {
    if (host().putMessage) return host().putMessage(message, about, standard);
    const bool forUser = session().interactive && session().userDetailLevel >= message.level;
    if (message.level == 0 || forUser || GetBatchLogDetailLevel() >= message.level)
        BatchLogFile_LogMessage(message.text, message.level, about, standard);
    return standard;
}

bool userAgrees(const Message& question, Ref<Object> about, Answer standard) {
    const Answer answer = Message_PutMessage(question, about, standard);
    return answer == Answer::Yes || answer == Answer::Ok;
}

std::string Message_errno_Text(int error) {
    constexpr struct {
        int error;
        MessageId text;
    } Texts[] = {
        {EPERM, MessageId::ErrnoOperationNotPermitted},
        {ENOENT, MessageId::ErrnoNoSuchFileOrDirectory},
        {EINTR, MessageId::ErrnoInterruptedFunctionCall},
        {ENXIO, MessageId::ErrnoNoSuchDeviceOrAddress},
        {EBADF, MessageId::ErrnoBadFileDescriptor},
        {ECHILD, MessageId::ErrnoNoChildProcesses},
        {EAGAIN, MessageId::ErrnoResourceTemporarilyUnavailable},
        {ENOMEM, MessageId::ErrnoNotEnoughMemory},
        {EACCES, MessageId::ErrnoPermissionDenied},
        {EFAULT, MessageId::ErrnoBadAddress},
        {EBUSY, MessageId::ErrnoDeviceOrResourceBusy},
        {EEXIST, MessageId::ErrnoFileExists},
        {ENODEV, MessageId::ErrnoNoSuchDevice},
        {ENOTDIR, MessageId::ErrnoNotADirectory},
        {EISDIR, MessageId::ErrnoIsADirectory},
        {EINVAL, MessageId::ErrnoInvalidArgument},
        {ENFILE, MessageId::ErrnoTooManyFilesOpenInSystem},
        {EMFILE, MessageId::ErrnoTooManyOpenFiles},
        {EFBIG, MessageId::ErrnoFileTooLarge},
        {ENOSPC, MessageId::ErrnoNoSpaceLeftOnDevice},
        {ESPIPE, MessageId::ErrnoInvalidSeek},
        {EROFS, MessageId::ErrnoReadOnlyFileSystem},
        {EPIPE, MessageId::ErrnoBrokenPipe},
        {EDEADLK, MessageId::ErrnoDeadlock},
        {ENAMETOOLONG, MessageId::ErrnoNameTooLong},
        {ENOLCK, MessageId::ErrnoNoLocks},
    };
    for (const auto& row : Texts)
        if (row.error == error) return language::LoadStringT(row.text);
    return language::LoadStringT(MessageId::ErrnoUnknown) + " " + std::to_string(error);
}

Outcome ProgramError(int code) {
    Message_PutMessage({MessageId::InternalError, code});
    return Outcome(MessageId::InternalError, code);
}

}  // namespace engine
