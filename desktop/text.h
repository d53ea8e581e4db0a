// Texts are UTF-8 in the suite and QString in widgets. They are converted here.
#pragma once

#include <string>
#include <string_view>

#include <QString>

namespace desktop {

inline QString qt(std::string_view text) {
    return QString::fromUtf8(text.data(), static_cast<qsizetype>(text.size()));
}

inline std::string utf8(const QString& text) {
    return text.toStdString();
}

}  // namespace desktop
