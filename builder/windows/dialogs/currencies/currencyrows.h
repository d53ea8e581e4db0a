// The currencies of a table, each above its rates. Rates become rows when their currency is opened: 50 currencies over
// ten years of days have 180,000.
#pragma once

#include <functional>

#include "builder/modelaccess/model.h"
#include "desktop/lists/rowsource.h"

namespace windows {

using namespace modelaccess;

class CurrencyRows : public desktop::RowSource {
  public:
    enum Column { Currency, Rate };
    // `decimal` stands before the decimals of rates.
    CurrencyRows(const LwModel& model, CurrencyTableKind kind, std::string decimal)
        : model_(model), kind_(kind), decimal_(std::move(decimal)) {}

    LwCurrencyRecord currency(desktop::RowId row) const;  // empty for a rate
    LwCurrencyRate rate(desktop::RowId row) const;        // empty for a currency

    std::vector<desktop::RowId> children(desktop::RowId parent) override;
    bool hasChildren(desktop::RowId row) override;
    std::vector<std::string> headings() override { return {"Currency", "Conversion Rate"}; }
    desktop::Look look(desktop::RowId row, int column) override;
    bool canEdit(desktop::RowId row, int column) override;
    bool edit(desktop::RowId row, int column, const std::string& text) override;

    std::function<void()> refused{};  // after the message about a rate that can't be taken

  private:
    LwCurrencyTable table() const { return model_.currencyTable(kind_); }
    bool isShown(const LwCurrencyRecord& currency) const;

    const LwModel model_;
    const CurrencyTableKind kind_;
    const std::string decimal_;
};

}  // namespace windows
