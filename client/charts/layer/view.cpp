#include "client/charts/layer/view.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace charts {

namespace {

constexpr double EyeDistance = 4, LeastEyeDistance = 1.5;  // in widths of the box
constexpr double Turned = 22, Above = 26;                  // in degrees

double radians(double degrees) {
    return degrees * std::numbers::pi / 180;
}

// About an axis of the screen.
void turn(std::array<Vector, 4>& matrix, int axis, double degrees) {
    const double sine = std::sin(radians(degrees)), cosine = std::cos(radians(degrees));
    const auto rotate = [&](double& a, double& b) {
        const double before = a;
        a = before * cosine - b * sine;
        b = before * sine + b * cosine;
    };
    for (int row = 0; row < 3; ++row) {
        Vector& each = matrix[static_cast<std::size_t>(row)];
        if (axis == 0) rotate(each.y, each.z);
        if (axis == 1) rotate(each.z, each.x);
        if (axis == 2) rotate(each.x, each.y);
    }
}

struct Proportions {
    int preset;
    Vector box;
};
// The others are as deep as they are wide, and half as high.
constexpr Proportions proportions[] = {{2, {1, 1, 1}}, {4, {0.6, 1, 0.6}}, {10, {1, 0.4, 0.5}}, {14, {1, 0.3, 1}}};

double& part(Vector& vector, int axis) {
    return axis == 0 ? vector.x : axis == 1 ? vector.y : vector.z;
}

}  // namespace

View::View() : View(preset(1)) {}

View View::preset(int number) {
    if (number < 1 || number > LastPreset) number = 1;
    const auto* own = std::ranges::find(proportions, number, &Proportions::preset);
    const bool isOwn = own != std::end(proportions);
    const auto ownBefore = std::ranges::count_if(proportions, [&](const auto& each) { return each.preset < number; });
    constexpr double further = 360.0 / (LastPreset - std::size(proportions));
    const double turned = Turned + (isOwn ? 0 : static_cast<double>(number - 1 - ownBefore) * further);
    const Vector box = isOwn ? own->box : Vector{1, 0.5, 1};
    View view(std::array{Vector{box.x, 0, 0}, Vector{0, box.y, 0}, Vector{0, 0, box.z}, Vector{0, 0, -EyeDistance}});
    turn(view.matrix, 1, turned);
    turn(view.matrix, 0, -Above);
    return view;
}

bool View::isSound() const {
    constexpr double Askew = 0.01, Least = 1e-3, Most = 1e3;
    for (int i = 0; i < 3; ++i) {
        const Vector &one = matrix[static_cast<std::size_t>(i)], &next = matrix[static_cast<std::size_t>((i + 1) % 3)];
        const double length = std::sqrt(one.dot(one)), other = std::sqrt(next.dot(next));
        if (!(length > Least && length < Most) || !(std::abs(one.dot(next)) <= Askew * length * other)) return false;
    }
    // The eye stands before the box.
    const Vector& eye = matrix[3];
    return std::abs(eye.x) < Most && std::abs(eye.y) < Most && eye.z <= -LeastEyeDistance && eye.z > -Most;
}

void View::step(int step, double amount) {
    if (step >= 0 && step < 6) return turn(matrix, step % 3, step < 3 ? amount : -amount);
    if (step >= MoveEye && step < MoveEye + 6) {
        const int axis = (step - MoveEye) % 3;
        part(matrix[3], axis) += (step < MoveEye + 3 ? amount : -amount) / 100;
        if (matrix[3].z > -LeastEyeDistance) matrix[3].z = -LeastEyeDistance;
        return;
    }
    const int hundredths = static_cast<int>(std::lround(amount));
    if (step == Left) panAcross -= hundredths;
    if (step == Right) panAcross += hundredths;
    if (step == Up) panUp += hundredths;
    if (step == Down) panUp -= hundredths;
    if (step != Nearer && step != Farther) return;
    const double zoom = std::pow(1.01, step == Nearer ? amount : -amount);
    for (int row = 0; row < 3; ++row)
        matrix[static_cast<std::size_t>(row)] = matrix[static_cast<std::size_t>(row)] * zoom;
}

}  // namespace charts
