// The currencies into which amounts can be converted, with their rates.
#pragma once

#include "builder/modelaccess/model.h"

class QWidget;

namespace windows {

using namespace modelaccess;

class BuilderWindow;

void showCurrencies(BuilderWindow& window);
// One currency; an empty one makes a new one. Returns it, or an empty one when the user has cancelled.
LwCurrencyRecord editCurrency(const LwModel& model, const LwCurrencyRecord& currency, QWidget& parent);

}  // namespace windows
