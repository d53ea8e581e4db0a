// Why a report can't be opened or saved.
#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

#include "client/cube/cubeerror.h"
#include "client/support/texts/texts.h"
#include "platform/result.h"

namespace report {

// What programs that drive the client are told, by the number of its text.
enum class AutomationError : std::uint16_t {
    Internal = 3018,
    FileNotFound = 3025,
    BadPath = 3036,
    AccessDenied = 3072,
    CubeFailed = 3073,
    DriveFull = 3074,
    Damaged = 3075,
    OtherCube = 3076,
    EmptyCube = 3077,
};

// Its text is finished: it tells the user what happened, to what, and what to do.
class ReportError : public std::runtime_error {
  public:
    ReportError(support::TextId id, const std::string& text, AutomationError automation = AutomationError::Internal)
        : std::runtime_error(text), id(id), automation(automation) {}

    static ReportError notOpened(const std::string& path, const std::string& reason,
                                 AutomationError automation = AutomationError::Damaged);
    static ReportError notOpened(const std::string& path, const platform::Failure& failure);
    static ReportError notOpened(const cube::CubeError& failure);
    static ReportError notSaved(const std::string& path, const platform::Failure& failure);
    static ReportError cancelled();

    // The user gave up, or knows already: nothing more to show.
    bool isCancelled() const { return id == support::TextId{}; }

    support::TextId id;
    AutomationError automation;
    std::optional<cube::CubeError> cause = {};  // when it was the cube's
};

}  // namespace report
