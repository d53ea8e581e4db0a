// The window of one currency.
#include <algorithm>

#include <QAbstractButton>
#include <QComboBox>
#include <QLineEdit>

#include "builder/modelaccess/savepoint.h"
#include "builder/windows/dialogs/currencies/currencies.h"
#include "builder/windows/dialogs/currencies/currencyrules.h"
#include "builder/windows/sheets/shared/texts.h"
#include "builder/windows/shell/messages.h"
#include "desktop/dialogs/dateedit.h"
#include "desktop/dialogs/dialog.h"
#include "desktop/text.h"
#include "platform/text/text.h"

namespace windows {
namespace {

using desktop::Form;

// Dates as numbers in the form YYYYMMDD, which sort like the dates themselves: 19990101 is the
// first of January 1999. The first is also what the entry date starts with when none is stored.
constexpr std::uint32_t UnionBegins = 19990101, LatestEntry = 20380101;
constexpr char EuroSign[] = "€";

struct CountryEntry {
    std::string name, code, symbol;
    unsigned decimals = 2;
};
// The platform's countries, with the euro added at the end under a name of its own. It names no
// decimals and so gets the 2 from CountryEntry.
std::vector<CountryEntry> countryEntries() {
    std::vector<CountryEntry> all;
    for (const platform::Country& country : platform::countries())
        all.push_back({country.name, country.code, country.symbol, country.digits});
    all.push_back({textOf(MessageId::EuroCountry), textOf(MessageId::EuroCode), EuroSign});
    return all;
}

// Works on edit_, a copy of the currency's settings, so the model stays untouched until agreed().
// before_ holds the settings as they were, for finding out which rates a change makes void. It is
// filled from edit_ and must therefore be declared after it. A new currency is one whose edit_ has
// no object yet.
class CurrencyDialog : public desktop::Dialog {
  public:
    CurrencyDialog(const LwModel& model, const LwCurrencyRecord& currency, QWidget* parent)
        : Dialog(textOf(MessageId::CurrencyRecordCaption) + (currency ? currency.name() : textOf(MessageId::NewEntry)),
                 parent),
          model_(model),
          facts_(factsOf(model, currency)),
          edit_(currency ? Edit<LwCurrencyRecord>(currency) : model.newCurrency()),
          before_(*edit_),
          countries_(countryEntries()),
          levels_(dateLevels(model)) {
        constexpr std::size_t Longest = 256;
        constexpr int MostDecimals = 9;
        Form form(body());
        bind(form.edit("Currency &label:"), edit_->label).atMost(Longest).usable([this] {
            return !facts_.isFedWith(AssociationRole::Label);
        });
        buildCountry(form);
        buildLevels(form);
        form.group("Format");
        // Without the override, symbol and decimals are those of the country, so taking the tick
        // away brings them back.
        bind(form.check("&Override the country code"), edit_->formatOverride).changed([this] {
            if (!edit_->formatOverride) takeFormat();
        });
        const auto overridden = [this] { return edit_->formatOverride; };
        bind(form.edit("Currency &symbol:"), edit_->symbol).atMost(Longest).usable(overridden);
        bind(form.number("D&ecimals:"), edit_->decimals).between(0, MostDecimals).usable(overridden);
        buildUnion(form);
        addOkCancel();
    }
    // Empty for a new currency until agreed() has stored it.
    const LwCurrencyRecord& currency() const { return edit_.object(); }

  protected:
    bool agreed() override;

  private:
    void buildCountry(Form& form);
    void buildLevels(Form& form);
    void buildUnion(Form& form);
    void takeFormat();
    const CountryEntry* country() const;

    const LwModel model_;
    const CurrencyFacts facts_;
    Edit<LwCurrencyRecord> edit_;
    const CurrencySettings before_;
    const std::vector<CountryEntry> countries_;
    const std::vector<LwLevel> levels_;
    int country_ = -1, level_ = 0;
    std::uint32_t entry_ = UnionBegins;
};

void CurrencyDialog::buildCountry(Form& form) {
    std::vector<desktop::Option> entries;
    for (const CountryEntry& each : countries_) {
        // The place in countries_ is also the value of the option. No match leaves country_ at -1,
        // and the rule below then asks for a choice; if a code occurs twice, the later entry wins.
        if (platform::equalIgnoringCase(each.code, edit_->countryCode)) country_ = static_cast<int>(entries.size());
        entries.push_back({each.name + "  ( " + each.code + " )", static_cast<std::int64_t>(entries.size())});
    }
    bind(form.list("Co&untry code:", entries), country_)
        .usable([this] {
            // A code that comes from the data source is locked, except for a new currency.
            const bool isNew = !edit_.object();  // it can't do without a country
            return !facts_.isEuro && (isNew || !facts_.isFedWith(AssociationRole::CountryCode));
        })
        .rule([this] { return country_ < 0 ? std::string("A currency needs a country.") : std::string(); })
        .changed([this] {
            edit_->countryCode = country()->code;
            // Another country brings its own format, so an earlier override ends here.
            edit_->formatOverride = false;
            takeFormat();
        });
}

const CountryEntry* CurrencyDialog::country() const {
    return country_ < 0 ? nullptr : &countries_[static_cast<std::size_t>(country_)];
}

void CurrencyDialog::takeFormat() {
    // With no country chosen, symbol and decimals stay as they are.
    if (!country()) return;
    edit_->symbol = country()->symbol;
    edit_->decimals = country()->decimals;
}

// Each rate holds for one category of this level.
void CurrencyDialog::buildLevels(Form& form) {
    std::vector<desktop::Option> names;
    for (const LwLevel& level : levels_) names.push_back({level.name(), static_cast<std::int64_t>(names.size())});
    // With triangulation, the base currency has rates to the euro.
    const bool hasRates = facts_.isBase ? facts_.triangulated : !facts_.isEuro;
    // Fills in the first level in the edit itself, so it is stored with OK even if nobody touches
    // the list.
    if (hasRates && !edit_->dateLevel && !levels_.empty()) edit_->dateLevel = levels_[0];
    const auto place = std::ranges::find(levels_, edit_->dateLevel);
    // The value -1 means that nothing is chosen: the currency has no level, or one that isn't
    // among those offered.
    level_ = place == levels_.end() ? -1 : static_cast<int>(place - levels_.begin());
    bind(form.list("&Date level:", names), level_).usable([hasRates] { return hasRates; }).changed([this] {
        edit_->dateLevel = levels_[static_cast<std::size_t>(level_)];
    });
}

void CurrencyDialog::buildUnion(Form& form) {
    const LwCurrencyTable base = model_.currencyTable(CurrencyTableKind::Base);
    const LwCurrencyRecord standard = base ? base.defaultCurrency() : LwCurrencyRecord();
    const bool isBaseEuro = standard && platform::equalIgnoringCase(Edit<LwCurrencyRecord>(standard)->countryCode,
                                                                    textOf(MessageId::EuroCode));
    // With triangulation every currency but the euro can be marked as a member. Without it this
    // makes sense only if the euro is the base, and then for the others.
    const bool usable = facts_.triangulated ? !facts_.isEuro : !facts_.isBase && isBaseEuro;
    bind(form.check("&Member of the Economic and Monetary Union (EMU)"), edit_->inMonetaryUnion).usable([usable] {
        return usable;
    });
    // Anything but eight characters counts as no date, and entry_ stays at UnionBegins. "20010101"
    // becomes the number 20010101.
    if (edit_->unionEntryDate.size() == 8) entry_ = static_cast<std::uint32_t>(std::stoul(edit_->unionEntryDate));
    auto* date = new desktop::DateEdit(&body());
    date->showAsNumber();
    date->setLimits(UnionBegins, LatestEntry);
    form.add("E&ntry date in the EMU (YYYYMMDD):", date);
    // The euro needs no tick for its date; the others can enter one only while they are marked as
    // members.
    bind(date, entry_).usable([=, this] { return facts_.isEuro || (usable && edit_->inMonetaryUnion); });
}

// Fills in what can be derived, checks, asks, and only then writes. Returning false keeps the
// window open with everything as typed.
bool CurrencyDialog::agreed() {
    if (edit_->label.empty() && country()) edit_->label = country()->name;
    if (facts_.isEuro) edit_->inMonetaryUnion = true;
    // The date lives in entry_ while the window is open and gets into the edit only here. For a
    // currency outside the union the stored text is left alone.
    if (edit_->inMonetaryUnion) edit_->unionEntryDate = std::to_string(entry_);
    const bool isNew = !edit_.object();
    // Checked before the questions, so that nobody agrees to losing rates for settings that can't
    // be stored.
    edit_.verify();
    // A new currency has no earlier rates that could be lost, so there is nothing to ask.
    const Reset reset = isNew ? Reset::None : resetFor(before_, *edit_, facts_);
    const modelaccess::Message question =
        reset == Reset::All     ? messageOf({MessageId::ResetAllRates}, Answer::Yes)
        : reset == Reset::Union ? messageOf({MessageId::ReplaceUnionRates, textOf(MessageId::EuroCode)}, Answer::Yes)
                                : messageOf({MessageId::ResetCurrencyRates}, Answer::Yes);
    if (reset != Reset::None && ask(question) != Answer::Yes) {
        ask(messageOf({MessageId::Cancelled}));
        return false;
    }
    const ChangeGuard toldOnce;
    Savepoint whole(model_);
    // Stores from a copy. If a later step throws, edit_ is still without an object for a new
    // currency, and the next OK treats it as new again.
    Edit<LwCurrencyRecord> stored = edit_;
    const LwCurrencyRecord currency = stored.update();
    if (isNew || reset == Reset::Own) currency.resetRates();
    // The flag limits the reset to the union: false for Reset::All, true for Reset::Union.
    // Reset::Own was dealt with above, for this currency alone.
    if (reset == Reset::All || reset == Reset::Union) model_.resetCurrencyRates(reset == Reset::Union);
    whole.keep();
    // Only now does edit_ have the stored object, which currency() hands to editCurrency().
    edit_ = std::move(stored);
    return true;
}

}  // namespace

LwCurrencyRecord editCurrency(const LwModel& model, const LwCurrencyRecord& currency, QWidget& parent) {
    CurrencyDialog dialog(model, currency, &parent);
    // The record is copied into the result before the dialog, and edit_ with it, goes away.
    return dialog.run() ? dialog.currency() : LwCurrencyRecord();
}

}  // namespace windows
