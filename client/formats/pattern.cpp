/*
 * Keeps the dots of the patterns in a table that is made at compile time, and finds them by a
 * style's number. Each entry has one version for screens and one for paper, both filled up to
 * eight rows from shorter lists. Callers get a reference into the table, which lasts as long as
 * the program.
 */
#include "client/formats/pattern.h"

namespace formats {

namespace {

// Rows repeat until there are eight.
constexpr PatternDots repeat(std::initializer_list<std::uint8_t> rows) {
    PatternDots dots{};
    // {0x88, 0x22} gives 0x88 in rows 0, 2, 4 and 6 and 0x22 in the others. Lists of 1, 2, 4 or 8
    // rows continue without a break from one tile to the next.
    for (std::size_t row = 0; row < dots.size(); ++row) dots[row] = rows.begin()[row % rows.size()];
    return dots;
}

struct Look {
    PatternDots screen, paper;
};

// The place in the table is the style less 1, so an entry put in between would change the look of
// all styles behind it. A new one belongs at the end, together with a higher Last.
constexpr Look patterns[Pattern::Last] = {
    {repeat({0xFF}), repeat({0xFF})},                                                      // full
    {repeat({0xDD, 0xFF, 0x77, 0xFF}), repeat({0x55, 0xFF})},                              // dots from dense to sparse
    {repeat({0xAA, 0x55}), repeat({0xAA, 0x55})},                                          //
    {repeat({0x88, 0x22}), repeat({0xAA, 0x00})},                                          //
    {repeat({0x88, 0x00, 0x22, 0x00}), repeat({0x88, 0x00, 0x22, 0x00})},                  //
    {repeat({0x80, 0x00, 0x08, 0x00}), repeat({0x88, 0x00, 0x00, 0x00})},                  //
    {repeat({0xFF, 0x00, 0x00, 0x00}), repeat({0xFF, 0x00})},                              // lines across
    {repeat({0x88}), repeat({0xAA})},                                                      // lines down
    {repeat({0x88, 0x44, 0x22, 0x11}), repeat({0x88, 0x44, 0x22, 0x11})},                  // falling lines
    {repeat({0x11, 0x22, 0x44, 0x88}), repeat({0x11, 0x22, 0x44, 0x88})},                  // rising lines
    {repeat({0xFF, 0x88, 0x88, 0x88}), repeat({0xFF, 0xAA})},                              // squares
    {repeat({0x99, 0x66, 0x66, 0x99}), repeat({0x99, 0x66, 0x66, 0x99})},                  // diamonds
    {repeat({0xFF, 0xFF, 0x00, 0x00}), repeat({0xFF, 0xFF, 0x00, 0x00})},                  // the same lines, thick
    {repeat({0xCC}), repeat({0xCC})},                                                      //
    {repeat({0xCC, 0x66, 0x33, 0x99}), repeat({0xCC, 0x66, 0x33, 0x99})},                  //
    {repeat({0x33, 0x66, 0xCC, 0x99}), repeat({0x33, 0x66, 0xCC, 0x99})},                  //
    {repeat({0xFF, 0, 0, 0, 0, 0, 0, 0}), repeat({0xFF, 0x00, 0x00, 0x00})},               // lines far apart
    {repeat({0xFF, 0x80, 0x80, 0x80, 0xFF, 8, 8, 8}), repeat({0xFF, 0x88, 0xFF, 0x22})},   // bricks
    {repeat({0xF0, 0xF0, 0xF0, 0xF0, 15, 15, 15, 15}), repeat({0xCC, 0xCC, 0x33, 0x33})},  // a chess-board
};

}  // namespace

const PatternDots& dotsOf(int style, bool onPaper) {
    // Style 1 is at place 0 and 19 at place 18. None also gets the full pattern, so whoever draws
    // asks isVisible first.
    const Look& look = patterns[style > Pattern::None && style <= Pattern::Last ? style - 1 : 0];
    return onPaper ? look.paper : look.screen;
}

}  // namespace formats
