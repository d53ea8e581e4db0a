// What introspection tells of a class.
#pragma once

#include <QString>

#include "automation/class.h"

namespace automation {

const char* signatureOf(Type type);  // as the bus writes types
QString describe(const Class& type, const QString& interface);

}  // namespace automation
