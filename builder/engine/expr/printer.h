// Writes an expression anew, token by token, in the form that the settings ask for.
#pragma once

#include "builder/engine/expr/walk.h"

namespace engine {

class ExpressionPrinter {
  public:
    explicit ExpressionPrinter(const WalkSettings& settings) : settings_(settings) {}

    bool isForCubes() const { return settings_.mode == PrintMode::Cube; }

    // `insideWord`: it is the name of a set or level, behind "catset" or "level".
    void print(const PlainToken& token, bool insideWord);
    void put(std::string_view part);  // and a blank behind it
    // Puts "isnull ( )" around what stands from `begin` on, as cubes read it.
    void wrapInIsnull(std::size_t begin);

    std::string text;

  private:
    const WalkSettings& settings_;
};

}  // namespace engine
