// Prints a small crosstab: revenue by product line and quarter.
#include <array>
#include <cstdio>

int main() {
    constexpr std::array lines = {"Tents", "Lamps", "Boots"};
    constexpr double revenue[3][4] = {{120, 310, 420, 90}, {45, 40, 38, 61}, {210, 190, 150, 260}};
    std::printf("%-8s%8s%8s%8s%8s%8s\n", "", "Q1", "Q2", "Q3", "Q4", "Year");
    for (std::size_t line = 0; line < lines.size(); ++line) {
        double year = 0;
        std::printf("%-8s", lines[line]);
        for (double quarter : revenue[line]) {
            std::printf("%8.0f", quarter);
            year += quarter;
        }
        std::printf("%8.0f\n", year);
    }
}
