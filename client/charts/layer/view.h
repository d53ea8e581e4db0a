// How the box in which 3-D bars stand is seen.
//
// Its axes go across the columns, up the values and along the rows into the depth. The first three rows of the matrix
// say where they lead on the screen, whose own axes go to the right, up and away from the user; so they turn, stretch
// and zoom the box. The fourth is the place of the eye, which the box's middle is seen from.
#pragma once

#include <array>
#include <cstdint>

namespace charts {

struct Vector {
    double x = 0, y = 0, z = 0;

    friend Vector operator+(Vector a, Vector b) { return {a.x + b.x, a.y + b.y, a.z + b.z}; }
    friend Vector operator*(Vector a, double by) { return {a.x * by, a.y * by, a.z * by}; }
    double dot(Vector other) const { return x * other.x + y * other.y + z * other.z; }
    bool operator==(const Vector&) const = default;
};

struct View {
    static constexpr int LastPreset = 15;

    std::array<Vector, 4> matrix{};
    std::array<std::array<std::int32_t, 3>, 3> points{};  // kept as they were read
    int panAcross = 0, panUp = 0;                         // in hundredths of the chart

    View();  // preset 1
    static View preset(int number);

    // A view that stretches the box askew, as other programs may store one, can't be shown.
    bool isSound() const;

    enum Step : int {
        TurnAboutX = 0,  // then y and z, and the same back from 3 on
        MoveEye = 12,    // along x, y and z, and back from 15 on
        Left = 24,
        Down = 25,
        Right = 27,
        Up = 28,
        Nearer = 30,
        Farther = 33,
    };
    // An amount of 1 is a degree, or a hundredth of the box. A number that is no step does nothing.
    void step(int step, double amount);

    bool operator==(const View&) const = default;

  private:
    explicit View(const std::array<Vector, 4>& matrix) : matrix(matrix) {}
};

}  // namespace charts
