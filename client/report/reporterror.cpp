/*
 * Turns failures of the file system and of the cube into ReportErrors with a finished text and a
 * number for automation. File failures are looked up in one table by their errno, for opening as
 * well as for saving, while cube failures are sorted by their cause and travel along inside the
 * error. A number that the table lacks still gives an error, with the failure's own text in it.
 */
#include "client/report/reporterror.h"

#include <algorithm>
#include <cerrno>
#include <iterator>

namespace report {

namespace {

using support::TextId;

struct Cause {
    int number;  // errno
    TextId saving;
    AutomationError automation;
};
// Opening takes only the automation column from here, since its text comes from the failure.
// Saving takes both.
constexpr Cause causes[] = {
    {EACCES, TextId::AccessDenied, AutomationError::AccessDenied},
    {EPERM, TextId::AccessDenied, AutomationError::AccessDenied},
    {EBUSY, TextId::AccessDenied, AutomationError::AccessDenied},
    {ETXTBSY, TextId::AccessDenied, AutomationError::AccessDenied},
    {EROFS, TextId::FolderReadOnly, AutomationError::AccessDenied},
    {ENOSPC, TextId::DriveFull, AutomationError::DriveFull},
    {EDQUOT, TextId::DriveFull, AutomationError::DriveFull},
    {EFBIG, TextId::DriveFull, AutomationError::DriveFull},
    {ENOENT, TextId::PathNotValid, AutomationError::BadPath},
    {ENOTDIR, TextId::PathNotValid, AutomationError::BadPath},
    {EISDIR, TextId::PathNotValid, AutomationError::BadPath},
    {ENAMETOOLONG, TextId::PathNotValid, AutomationError::BadPath},
};

// Null for a number that isn't in the table, so callers need an answer of their own for it.
const Cause* causeOf(const platform::Failure& failure) {
    const auto* cause = std::ranges::find(causes, failure.number, &Cause::number);
    return cause == std::end(causes) ? nullptr : cause;
}

}  // namespace

ReportError ReportError::notOpened(const std::string& path, const std::string& reason, AutomationError automation) {
    return {TextId::ReportNotOpened, support::text(TextId::ReportNotOpened, {path, reason}), automation};
}

ReportError ReportError::notOpened(const std::string& path, const platform::Failure& failure) {
    // Must come before the table, where ENOENT stands for a bad path. A missing file thus gives
    // 3025 on opening, but 3036 on saving, where the name is that of a file still to be written.
    if (failure.number == ENOENT)
        return {TextId::FileNotFound, path + std::string(support::text(TextId::FileNotFound)),
                AutomationError::FileNotFound};
    const Cause* cause = causeOf(failure);
    return notOpened(path, failure.text, cause == nullptr ? AutomationError::Internal : cause->automation);
}

ReportError ReportError::notOpened(const cube::CubeError& failure) {
    // Keeps the cube's error in the ReportError, so that callers can still ask for its exact
    // cause.
    const auto because = [&](ReportError error) {
        error.cause = failure;
        return error;
    };
    const auto told = [&](TextId id, AutomationError automation) {
        return because({id, support::text(id, {failure.what()}), automation});
    };
    switch (failure.cause) {
        case cube::Cause::Cancelled:
            // Keeps the empty id of cancelled(), so isCancelled() holds although a cause is
            // attached.
            return because(cancelled());
        case cube::Cause::Incompatible:
            return told(TextId::OtherCube, AutomationError::OtherCube);
        case cube::Cause::NoMeasures:
            return told(TextId::MeasuresMissing, AutomationError::CubeFailed);
        case cube::Cause::Empty:
            return told(TextId::CubeIsEmpty, AutomationError::EmptyCube);
        default:
            // The cube's words are the whole text here, without the frame that told() puts around
            // them.
            return because({TextId::ReportNotOpened, failure.what(), AutomationError::CubeFailed});
    }
}

ReportError ReportError::notSaved(const std::string& path, const platform::Failure& failure) {
    const Cause* cause = causeOf(failure);
    if (cause != nullptr) return {cause->saving, support::text(cause->saving, {path}), cause->automation};
    return {TextId::ReportNotSaved, support::text(TextId::ReportNotSaved, {path, failure.text})};
}

ReportError ReportError::cancelled() {
    // The empty id is what isCancelled() tests. An error with a real id would be shown to the
    // user.
    return {TextId{}, "Cancelled", AutomationError::Internal};
}

}  // namespace report
