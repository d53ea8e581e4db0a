// The values of a block of rows, and how functions of single values are applied to all of them.
//
// Beside each value stands a mark: it is good, missing or wrong. What is not good has the value 0 or an empty text.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>
#include <vector>

namespace calc {

inline constexpr std::size_t BlockRows = 1024;
inline constexpr std::size_t LongestText = 4000;

enum class ValueType : std::uint8_t { Number, Text, Date, Truth };
enum class Date : std::int32_t {};  // YYYYMMDD

// Marks are joined by "or", so that a wrong operand makes the result wrong, and a missing one makes it missing.
enum Mark : std::uint8_t { Good = 0, Missing = 1, Wrong = 2 };

template <class T>
inline constexpr ValueType typeOf = std::is_same_v<T, double>             ? ValueType::Number
                                    : std::is_same_v<T, std::string_view> ? ValueType::Text
                                    : std::is_same_v<T, Date>             ? ValueType::Date
                                                                          : ValueType::Truth;

// What a function gives: a value, or the mark that says why there is none.
template <class T>
struct Answer {
    T value{};
    std::uint8_t mark = Good;

    Answer(T value) : value(value) {}
    Answer(Mark mark) : mark(mark) {}
};

// One value for each row. Whoever made them owns the memory.
struct Values {
    void* data = nullptr;
    std::uint8_t* marks = nullptr;

    template <class T>
    T* as() const {
        return static_cast<T*>(data);
    }
};

// What functions know beside their arguments, and where the texts lie that they make.
class Surroundings {
  public:
    Date today{};  // when the source was opened

    // Empty, to build a text in.
    std::string& draft() {
        draft_.clear();
        return draft_;
    }
    // Keeps a text until forget(). One that is too long fails.
    Answer<std::string_view> keep(std::string_view text);
    void forget() { piece_ = used_ = 0; }

  private:
    static constexpr std::size_t PieceSize = 1 << 16;
    std::string draft_;
    std::vector<std::unique_ptr<char[]>> pieces_;
    std::size_t piece_ = 0, used_ = 0;
};

// Computes one result for each row of a block.
using Operation = void (*)(std::span<const Values> arguments, const Values& result, std::size_t rows,
                           Surroundings& around);

namespace detail {

template <class T>
struct Plain {
    using Type = T;
};
template <class T>
struct Plain<Answer<T>> {
    using Type = T;
};

// Applies a function of single values to the rows whose arguments are all good.
template <auto Function, bool NeedsSurroundings, class Result, class... Arguments>
struct ForEachRow {
    using Value = typename Plain<Result>::Type;

    static void run(std::span<const Values> arguments, const Values& result, std::size_t rows, Surroundings& around) {
        run(arguments, result, rows, around, std::index_sequence_for<Arguments...>());
    }

  private:
    template <std::size_t... Index>
    static void run([[maybe_unused]] std::span<const Values> arguments, const Values& result, std::size_t rows,
                    Surroundings& around, std::index_sequence<Index...>) {
        for (std::size_t row = 0; row < rows; ++row) {
            const std::uint8_t mark = (Good | ... | arguments[Index].marks[row]);
            const Answer<Value> answer =
                mark == Good ? Answer<Value>(call(around, arguments[Index].template as<Arguments>()[row]...))
                             : Mark(mark);
            result.as<Value>()[row] = answer.value;
            result.marks[row] = answer.mark;
        }
    }
    static Result call(Surroundings& around, Arguments... arguments) {
        if constexpr (NeedsSurroundings)
            return Function(around, arguments...);
        else
            return Function(arguments...);
    }
};

}  // namespace detail

}  // namespace calc
