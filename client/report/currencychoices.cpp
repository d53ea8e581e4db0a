/*
 * Keeps the currency in which each convertible measure is shown, and tells the server whenever one
 * changes. The list is built with everything in the cube's default currency; choosing and reading
 * from a report alter its entries but never add any. Each change goes through one step that asks
 * the server first and notes the currency afterwards.
 */
#include "client/report/currencychoices.h"

#include <algorithm>
#include <map>

#include "client/cube/cube.h"
#include "client/formats/numberformat.h"
#include "platform/text/text.h"

namespace report {

void CurrencyChoices::refresh() {
    choices_.clear();
    const auto& currencies = cube_.currencies();
    const auto usual = std::ranges::find_if(currencies, &cube::Currency::isDefault);
    usual_ = usual == currencies.end() ? cube::Currency() : *usual;
    // Without a default currency the list stays empty: choose then returns false for every
    // measure, and write adds nothing.
    if (!usual_) return;
    for (const cube::Measure& measure : cube_.measures()) {
        if (!measure.canBeConverted()) continue;
        Choice choice{measure, {}};
        try {
            show(choice, usual_);
            choices_.push_back(choice);
        } catch (const cube::CubeError& failure) {
            // Other failures only cost this measure its entry. A cancelled request ends the whole
            // run, and the list keeps the measures gathered so far.
            if (failure.cause == cube::Cause::Cancelled) throw;
        }
    }
}

// The server also wants the decimals of the measure's own format.
void CurrencyChoices::show(Choice& choice, const cube::Currency& currency) {
    const auto format = formats::parseCubeFormat(choice.measure.text(cube::Text::Format));
    // May throw. The currency is noted only afterwards, so the choice then still names the one
    // before. A format that can't be parsed counts as 0 decimals.
    cube_.setDisplayCurrency(choice.measure.id(),
                             {currency.id(), static_cast<std::uint16_t>(format ? format->decimals : 0)});
    choice.currency = currency;
}

// The pointer leads into the list, so it doesn't outlast the next refresh.
const CurrencyChoices::Choice* CurrencyChoices::find(QmdsId measure) const {
    const auto found = std::ranges::find(choices_, measure, [](const Choice& each) { return each.measure.id(); });
    return found == choices_.end() ? nullptr : &*found;
}

cube::Currency CurrencyChoices::currency(std::string_view name) const {
    const auto& all = cube_.currencies();
    const auto found = std::ranges::find_if(
        all, [&](const cube::Currency& each) { return platform::equalIgnoringCase(each.name(), name); });
    return found == all.end() ? cube::Currency() : *found;
}

bool CurrencyChoices::choose(QmdsId measure, std::string_view name) {
    const auto* choice = find(measure);
    const cube::Currency chosen = currency(name);
    if (choice == nullptr || !chosen) return false;
    // find gives a const entry; its distance from the start leads to the same one for changing.
    show(choices_[static_cast<std::size_t>(choice - choices_.data())], chosen);
    return true;
}

void CurrencyChoices::write(pugi::xml_node settings, grid::NamePool& pool) const {
    pugi::xml_node element;
    for (const Choice& choice : choices_) {
        if (choice.currency == usual_) continue;
        // Made with the first measure that differs, so that no empty element is written.
        if (!element) element = settings.append_child("Currency");
        pugi::xml_node info = element.append_child("CurrencyInfo");
        info.append_attribute("Currency") = choice.currency.name().c_str();
        info.append_attribute("RefId") = pool.reference(pool.number(choice.measure.id())).c_str();
    }
}

std::vector<std::string> CurrencyChoices::read(pugi::xml_node settings, const grid::NamePool& pool) {
    std::vector<std::string> missing;
    std::map<QmdsId, cube::Currency> wanted;
    const pugi::xml_node element = settings.child("Currency");
    const std::string_view author =
        settings.root().child("Document").child("QuellmarkReport").attribute("Author").value();
    const bool isForAll = author == "XRV";  // reports of the web edition have one currency
    for (const pugi::xml_node& info : element.children("CurrencyInfo")) {
        const char* name = info.attribute("Currency").value();
        const cube::Currency chosen = currency(name);
        // An empty name isn't reported, but like an unknown one it leads to the usual currency.
        if (!chosen && *name != '\0') missing.emplace_back(name);
        // The first entry counts for all measures, and its reference isn't looked up.
        if (isForAll) {
            for (const Choice& choice : choices_) wanted[choice.measure.id()] = chosen;
            break;
        }
        wanted[pool.id(pool.needed(info))] = chosen;
    }
    // Runs over the list, not over the file, so that measures the file leaves out go back to the
    // usual currency. With A in NOR and B as usual, a file that names only B with NOR resets A and
    // changes B. Entries for measures without a choice have no effect, and an unchanged currency
    // spares a call to the server.
    for (Choice& choice : choices_) {
        const auto found = wanted.find(choice.measure.id());
        const cube::Currency& currency = found == wanted.end() || !found->second ? usual_ : found->second;
        if (!(choice.currency == currency)) show(choice, currency);
    }
    return missing;
}

}  // namespace report
