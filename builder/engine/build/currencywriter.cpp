// The currencies of a cube, with their rates for the periods that it has.
#include <algorithm>
#include <cstring>

#include "builder/engine/build/metadatawriter.h"
#include "builder/engine/dimension/category.h"
#include "builder/engine/model/application.h"
#include "builder/engine/model/currency.h"
#include "builder/engine/session/progress.h"
#include "builder/engine/session/session.h"

namespace engine {
namespace {

using qmds::ObjectKind;
using qmds::TextKind;

// A period without a rate of its own has that of the nearest one above it, or the currency's general one.
Ref<ConversionRate> rateFor(Ref<Currency> currency, Ref<Category> period) {
    // A rate of 0 or less counts as missing and the climb goes on: if a month has none and its
    // quarter has 0, a year with 1.2 gives 1.2.
    for (; period; period = CategoryParent(period))
        if (const Ref<ConversionRate> rate = CurrencyGetConversionRatebyDate(currency, period); rate && rate->rate > 0)
            return rate;
    // This can still be missing or not above 0, so writeCurrency checks the result again.
    return CurrencyGetConversionRatebyDate(currency, {});
}

// How the data server tells rates to the euro from those to the base currency.
double signedRate(Ref<ConversionRate> rate) {
    // The sign alone carries the kind, so 1.95 to the euro goes out as -1.95. That works because
    // writeCurrency lets only rates above 0 through.
    return ApplicationGetCurrencyTableType(ConversionRateGetTableType(rate)) == CurrencyTableKind::Euro ? -rate->rate
                                                                                                        : rate->rate;
}

}  // namespace

bool MetadataWriter::writeCurrencies() {
    const Ref<CurrencyTable> base = ApplicationFindCurrencyTableByType(CurrencyTableKind::Base);
    // A new cube gets its currencies in any case, an existing one only when the parts ask for
    // them.
    if (!base || (!parts_.currencies && !file_.isNew())) return true;
    // Removing comes before the test for measures that convert, so a cube whose measures no longer
    // do keeps no old currencies.
    if (!file_.removeCurrencies()) return false;
    const bool converts = std::ranges::any_of(
        plan_.measures(), [](const CubePlan::MeasurePlan& plan) { return MeasureIsCurrency(plan.measure); });
    if (!converts) return true;
    PGrssStepName(MessageId::UpdatingCurrencyData);
    const Ref<Currency> standard = CurrencyTblGetDefaultCurrency(base);
    for (const Ref<Currency> currency : modelCurrencies.of(session().application)) {
        if (!writeCurrency(currency)) return false;
        // Set only after the record of this currency has been written.
        if (currency == standard && !file_.setDefaultCurrency(currency->id)) return false;
    }
    return true;
}

// False means either a currency without a country code, with the reason in error_, or a refusal by
// the file.
bool MetadataWriter::writeCurrency(Ref<Currency> currency) {
    QmdsCurrency record{};
    std::string code, label, symbol;
    CurrencyGetCountryCode(currency, code);
    CurrencyGetLabel(currency, label);
    CurrencyGetSymbol(currency, symbol);
    if (code.empty()) {
        error_ = MessageId::CurrencyWithoutCountryCode;
        return false;
    }
    // The record starts zeroed and its last byte is left alone, so a long text is cut but still
    // ends in a zero. The whole label follows through putText.
    code.copy(record.code, sizeof record.code - 1);
    label.copy(record.name, sizeof record.name - 1);
    record.id = currency->id;
    record.decimals = static_cast<std::uint16_t>(CurrencyGetDecimal(currency));
    if (CurrencyGetFormatOverride(currency)) record.flags |= qmds::CurrencyOverride;
    if (CurrencyIsEuroBase(currency)) record.flags |= qmds::CurrencyIsEuro;
    if (CurrencyGetIsEMU(currency)) record.flags |= qmds::CurrencyEuroTriangulated;
    if (!file_.put(record) || !file_.putText(ObjectKind::Currency, record.id, TextKind::Label, label) ||
        !file_.putText(ObjectKind::Currency, record.id, TextKind::Tag, symbol))
        return false;
    // A group of cubes gets the currencies without rates.
    if (as<CubeGroup>(plan_.cube())) return true;
    // What a euro is worth stands with the base currency.
    const Ref<Currency> rated =
        CurrencyIsEuroBase(currency)
            ? CurrencyTblGetDefaultCurrency(ApplicationFindCurrencyTableByType(CurrencyTableKind::Base))
            : currency;
    // A period for which no rate above 0 is found gets no record.
    for (const Ref<Category> period : periods_)
        if (const Ref<ConversionRate> rate = rateFor(rated, period); rate && rate->rate > 0)
            if (!file_.put(QmdsExchangeRate{period->id, record.id, signedRate(rate)})) return false;
    return true;
}

}  // namespace engine
