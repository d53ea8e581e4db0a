// A report as delimited text: the headings of the columns, then each row behind its own.
#include <algorithm>
#include <ostream>

#include "client/grid/grid.h"
#include "client/grid/gridstate.h"
#include "client/grid/valuetext.h"
#include "client/support/texts/texts.h"
#include "platform/text/text.h"

namespace grid {

// A number that is present wins over the state. Otherwise the state picks a text, and states
// without a case of their own share the one for a missing value.
std::string valueText(const QmdsValue& value) {
    using support::TextId;
    const qmds::Number number = qmds::unpack(value);
    if (number.present()) return platform::numberText(number.toDouble());
    switch (value.state) {
        case qmds::State::DivisionByZero:
            return std::string(text(TextId::ValueDividedByZero));
        case qmds::State::Overflow:
            return std::string(text(TextId::ValueOverflow));
        case qmds::State::Denied:
            return std::string(text(TextId::ValueDenied));
        case qmds::State::OutsideDomain:
            return std::string(text(TextId::ValueOutsideDomain));
        case qmds::State::Unset:
            return std::string(text(TextId::ValueUnset));
        case qmds::State::Error:
            return std::string(text(TextId::ValueError));
        case qmds::State::Skipped:
            return std::string(text(TextId::ValueSkipped));
        default:
            return std::string(text(TextId::ValueMissing));
    }
}

namespace {

class TextWriter {
  public:
    TextWriter(const GridState& state, const Cells& cells, std::ostream& out, const TextSeparators& separators)
        : rows_(state.axis(AxisId::Rows)),
          columns_(state.axis(AxisId::Columns)),
          cells_(cells),
          formats_(state.formats),
          out_(out),
          separators_(separators),
          rowLevels_(rows_.mostLevels()) {}

    void write() {
        // Spans include their last position, so without columns this one ends at -1 and the loop
        // over the values of a row does nothing.
        const Span all{0, columns_.count() - 1};
        // Level 0 is the innermost, so counting down puts the outermost headings on the first
        // line. Each line begins with an empty field for each level of the row headings, which
        // keeps column headings above their values: with two row levels, the first column heading
        // is the third field.
        for (int level = columns_.mostLevels() - 1; level >= 0; --level) {
            for (int i = 0; i < rowLevels_; ++i) next("");
            for (const std::string& label : headings(columns_, all, level)) next(quoted(label));
            endLine();
        }
        // Rows are read in runs so that only one run's values are held at a time. 2500 rows give 0
        // to 999, 1000 to 1999 and 2000 to 2499.
        constexpr Position run = 1000;
        for (Position first = 0; first < rows_.count(); first += run)
            writeRows({first, std::min(first + run, rows_.count()) - 1}, all);
    }

  private:
    // A heading stands where it begins.
    static std::vector<std::string> headings(const Axis& axis, Span positions, int level) {
        std::vector<std::string> labels = axis.labels(positions, level);
        // Labels of levels above the one that starts here are emptied. This goes by the position
        // on the axis, not in the span, so a heading that began in an earlier run is not repeated
        // at the top of the next.
        for (Position position = positions.first; position <= positions.last; ++position)
            if (axis.starts(position) < level) labels[position - positions.first].clear();
        return labels;
    }

    void writeRows(Span rows, Span columns) {
        std::vector<std::vector<std::string>> headings;
        for (int level = rowLevels_ - 1; level >= 0; --level) headings.push_back(this->headings(rows_, rows, level));
        // Widened before the multiplication, so that many rows times many columns is not worked
        // out in the narrower type.
        std::vector<QmdsValue> values(static_cast<std::size_t>(rows.count()) * columns.count());
        cells_.read(rows, columns, values);
        // One iterator goes through all values, row after row and column by column within each;
        // the loops below have to keep to that order.
        auto value = values.begin();
        for (Position row = rows.first; row <= rows.last; ++row) {
            for (const auto& level : headings) next(quoted(level[row - rows.first]));
            for (Position column = columns.first; column <= columns.last; ++column, ++value)
                next(inOneField(formats_ != nullptr ? formats_->text(row, column, *value) : valueText(*value)));
            endLine();
        }
    }

    // "1,234.50" would be two fields between commas.
    std::string inOneField(std::string value) const {
        return value.find(separators_.column) == std::string::npos ? value : quoted(value);
    }

    // A quote inside the label is doubled: with " as the quote, a"b becomes "a""b". Empty labels
    // stay without quotes, so the fields of headings that began earlier are truly empty.
    std::string quoted(const std::string& label) const {
        if (separators_.quote.empty() || label.empty()) return label;
        std::string text = separators_.quote;
        for (std::size_t i = 0; i < label.size(); ++i) {
            if (label.compare(i, separators_.quote.size(), separators_.quote) == 0) text += separators_.quote;
            text += label[i];
        }
        return text + separators_.quote;
    }

    // The separator goes before a field, not behind it, so no line ends in one. An empty text
    // still counts as a field.
    void next(const std::string& text) {
        if (!isFirst_) out_ << separators_.column;
        isFirst_ = false;
        out_ << text;
    }
    void endLine() {
        out_ << separators_.line;
        isFirst_ = true;
    }

    const Axis &rows_, &columns_;
    const Cells& cells_;
    CellFormats* formats_;
    std::ostream& out_;
    const TextSeparators& separators_;
    // Worked out from rows_, so it must stay declared after it: members are initialised in the
    // order of their declaration.
    int rowLevels_;
    bool isFirst_ = true;
};

}  // namespace

void Grid::writeText(std::ostream& out, const TextSeparators& separators) const {
    TextWriter(state(), cells(), out, separators).write();
}

}  // namespace grid
