// In which currency a measure's cells are shown.
#include <algorithm>
#include <optional>

#include "dataserver/local/build/measureplan.h"
#include "dataserver/local/operation.h"
#include "dataserver/util/value.h"
#include "platform/stream/stream.h"

// Must stand before the include, which only sees macros defined by then.
#define QMDS_DRIVER_PREFIX qmdsmv
#include "dataserver/api/driverexports.h"

namespace local {
namespace {

using platform::StreamStatus;
using platform::StreamTag;
using qmds::RollupKind;

// One measure's wish. Currency 0 takes the display currency away again.
struct Setting {
    QmdsId measure = 0;
    QmdsId currency = 0;
    std::uint16_t option = 0;
};

// Totals of such measures can't be made from converted parts, or are no amounts.
bool isConvertible(std::uint16_t rollup) {
    switch (static_cast<RollupKind>(rollup)) {
        case RollupKind::None:
        case RollupKind::Any:
        case RollupKind::All:
        case RollupKind::SampleVariance:
        case RollupKind::SampleDeviation:
        case RollupKind::PopulationVariance:
        case RollupKind::PopulationDeviation:
            return false;
        // Also takes in numbers that RollupKind has no name for.
        default:
            return true;
    }
}

// The checks come before the first write, so a setting that one of them refuses leaves the measure
// as it was.
Result<> apply(CubeConnection& cube, const Setting& setting) {
    MeasureEntry* const measure = cube.measures.find(setting.measure);
    if (!measure) return fail(Error::NameNotFound, Location::Measure, setting.measure);
    if (!measure->visible && !cube.isUpdatable()) return fail(Error::NotVisible, Location::Object, measure->id);
    // Currency 0 needs no lookup. The cube's default currency is allowed for every rollup, as only
    // other currencies ask isConvertible().
    if (setting.currency != 0) {
        TRY(cube.currencies.primary(setting.currency));
        if (setting.currency != cube.main.defaultCurrency && !isConvertible(measure->rollup))
            return fail(Error::NotConvertible, Location::Object, measure->id);
    }
    if (measure->flags & NotMoney) return fail(Error::MeasureNotMoney, Location::Object, measure->id);
    measure->displayCurrency = setting.currency;
    measure->currencyOption = setting.option;
    return setting.currency == 0 ? Result<>() : cube.exchangeRates.derive(setting.currency);
}

// Messages that hold several settings, and the answers to them.
constexpr std::uint8_t SettingsGrammar = 19, AnswerGrammar = 20;
constexpr std::uint32_t MessageVersion = 1;
// 11, 12 and 201 are read from the settings; 81 and 82 are written to the answer.
enum Token : unsigned { MeasureAndCurrency = 11, CurrencyOption = 12, Done = 81, LeftOver = 82, End = 201 };

tl::unexpected<DriverFailure> damaged() {
    return fail(Error::StreamDamaged, Location::Object);
}

// `pending` is the setting that was read and not applied yet.
Result<> applyAll(CubeConnection& cube, platform::StreamReader& settings, std::optional<Setting>& pending) {
    // A setting's option follows it in the message, so the setting waits until the next one or End
    // shows that it is complete. With (5, 2), option 3, (6, 2), End, measure 5 is applied with
    // option 3 when measure 6 is met, and measure 6 with option 0 at End.
    for (;;) {
        const unsigned token = settings.getToken();
        if (token == CurrencyOption) {
            std::uint32_t option;
            if (settings.getUnsigned(option) != StreamStatus::Ok) return damaged();
            // An option before the first setting is read and dropped.
            if (pending) pending->option = static_cast<std::uint16_t>(option);
            continue;
        }
        if (token != MeasureAndCurrency && token != End) return damaged();
        // On failure this returns before the reset below, so the caller still finds the refused
        // setting in `pending`.
        if (pending) TRY(apply(cube, *pending));
        pending.reset();
        if (token == End) return {};
        Setting next;
        if (settings.getUnsigned(next.measure) != StreamStatus::Ok ||
            settings.getUnsigned(next.currency) != StreamStatus::Ok)
            return damaged();
        // Set only once both numbers were read, so half a setting is never reported as left over.
        pending = next;
    }
}

}  // namespace
}  // namespace local

using namespace local;

extern "C" {

QmdsStatus qmdsmvSetDisplayCurrency(void* driver, QmdsConnection connection, QmdsId measure, QmdsId currency) {
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        // The option is the currency's number of decimals, or 0 if it carries CurrencyOverride. A
        // failed lookup is passed over here, since apply() repeats it for any currency but 0 and
        // returns the error.
        Setting setting{measure, currency, 0};
        if (auto entry = cube.currencies.primary(currency); entry && !((*entry)->flags & qmds::CurrencyOverride))
            setting.option = (*entry)->decimals;
        return apply(cube, setting);
    });
}

QmdsStatus qmdsmvSetDisplayCurrencyEx(void* driver, QmdsConnection connection, const std::uint8_t* options,
                                      std::uint8_t** answer) {
    // Set first, so that the caller has a defined pointer even when the message is refused before
    // an answer is made.
    if (answer) *answer = nullptr;
    return operation(driver, connection, Location::Currency, [&](CubeConnection& cube) -> Result<> {
        if (!options) return damaged();
        auto settings = platform::StreamReader::fromPointer(options);
        if (settings.checkHeader(SettingsGrammar, MessageVersion) != StreamStatus::Ok) return damaged();
        std::optional<Setting> pending;
        // Kept instead of returned at once, because the answer must also be written when a setting
        // fails. Settings applied before that one stay in force.
        auto applied = applyAll(cube, settings, pending);
        if (answer) {
            platform::StreamWriter message(AnswerGrammar, MessageVersion);
            if (pending) {
                message.putToken(LeftOver);
                message.putUnsigned(pending->measure);
            }
            // Follows in each answer, with or without a measure left over; failure itself is told
            // by the status.
            message.putToken(Done);
            message.putUnsigned(1);
            message.close();
            *answer = message.release();
        }
        return applied;
    });
}

}  // extern "C"
