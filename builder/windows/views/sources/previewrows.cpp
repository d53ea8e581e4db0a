#include "builder/windows/views/sources/previewrows.h"

#include <algorithm>
#include <charconv>

#include "builder/language/preferences.h"
#include "builder/modelaccess/sourcerows.h"

namespace windows {
namespace {

// The preference leaves the choice between texts and headings to its lowest bit. Its further bits are crossed on
// purpose: so people have their widths from old settings.
int widthRule(int preference) {
    using desktop::DataGrid;
    const bool longest = preference & 1;
    int rule = preference & DataGrid::Heading ? DataGrid::Texts : DataGrid::Heading;
    if (preference & DataGrid::Texts) rule |= DataGrid::Heading;
    return rule | (longest ? DataGrid::Longest : 0);
}

// As the source writes it. 31.12.2025 is none, whatever its points mean in numbers, and neither is an article 001234.
bool isNumberText(std::string text, const SourceSettings& source) {
    if (text.size() > 1 && text[0] == '0' && text[1] >= '0' && text[1] <= '9') return false;
    const auto decimals = std::min(text.find(source.decimalPoint), text.size());
    for (std::size_t at = text.find(source.thousandsSeparator); at < decimals;
         at = text.find(source.thousandsSeparator, at + 1))
        if ((decimals - at) % 4 != 0) return false;
    std::erase(text, source.thousandsSeparator);
    std::ranges::replace(text, source.decimalPoint, '.');
    double value = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    return error == std::errc() && end == text.data() + text.size();
}

}  // namespace

PreviewRows::PreviewRows(const LwDataSource& source, int sample) {
    SourceRows rows(source);
    columns = rows.columns();
    for (const LwColumn& column : columns) names.push_back(column.name());
    while (count < sample && rows.read(static_cast<std::size_t>(sample - count))) {
        for (std::size_t row = 0; row < rows.count(); ++row)
            for (std::size_t column = 0; column < columns.size(); ++column) texts.emplace_back(rows.text(row, column));
        count += static_cast<int>(rows.count());
    }
    const Edit<LwDataSource> settings(source);
    for (std::size_t column = 0; column < columns.size(); ++column) numbers.push_back(holdsNumbers(column, *settings));
}

// Files don't tell what a column holds.
bool PreviewRows::holdsNumbers(std::size_t column, const SourceSettings& source) const {
    bool any = false;
    for (std::size_t text = column; text < texts.size(); text += columns.size()) {
        if (texts[text].empty()) continue;
        if (!isNumberText(texts[text], source)) return false;
        any = true;
    }
    return any;
}

int previewSize() {
    return language::GetMainPreferences()[MessageId::KeyDsPreviewSampleSize].number();
}

void setPreviewWidths(desktop::DataGrid& grid) {
    grid.setWidthRule(widthRule(language::GetMainPreferences()[MessageId::KeyDsPreviewColumnWidthRule].number()));
}

}  // namespace windows
