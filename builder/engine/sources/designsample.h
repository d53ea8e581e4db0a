// How columns of a source belong together, as a sample of its rows shows it: a column whose values follow from those of
// another one lies above it in a hierarchy. Knows texts only, no model.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace engine {

class DesignSample {
  public:
    DesignSample(std::size_t columns, std::size_t mostRows) : values_(columns), mostRows_(mostRows) {}

    bool isFull() const { return rows_ >= mostRows_; }
    std::size_t rows() const { return rows_; }
    void add(std::span<const std::string> row);  // a text for each column

    std::size_t distinct(std::size_t column) const;
    // How often a value of `child` goes with more than one value of `parent`, in percent of what could be.
    unsigned deviation(std::size_t child, std::size_t parent) const;

  private:
    std::vector<std::vector<std::uint32_t>> values_;  // by column and row; equal texts have equal numbers
    std::unordered_map<std::string, std::uint32_t> numbers_;
    std::size_t mostRows_, rows_ = 0;
};

struct DesignColumn {
    std::size_t index = 0;  // in the sample
    std::uint32_t offset = 0;
    std::size_t width = 0;  // of its longest text
};
struct DesignLevel {
    std::size_t column = 0;
    std::optional<std::size_t> description;  // the column that names its values
};
struct DesignDimension {
    std::size_t name = 0;             // the column that gives it its name
    std::vector<DesignLevel> levels;  // from the top
};
// Columns of one hierarchy make a dimension, the others one each. First the hierarchies, then the single ones, both in
// the order of the columns. `threshold`: the deviation up to which two columns are one hierarchy.
std::vector<DesignDimension> designDimensions(const DesignSample& sample, std::span<const DesignColumn> columns,
                                              unsigned threshold);

}  // namespace engine
