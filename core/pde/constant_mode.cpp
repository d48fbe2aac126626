/// With its rows weighted, the line is a chain of cells in which nothing is lost: what flows from
/// cell j to the next is conductance(j) (u[j] - u[j + 1]), and is the sum of the sources up to j.

#include "core/pde/constant_mode.hpp"

namespace zeb::pde {
namespace {

class chain {
 public:
  explicit chain(const layout& shape)
      : shape_(shape),
        along_(shape.axes[shape.solved_axis()]),
        is_ring_(along_.pair == pp && !shape.has_poles()) {}

  bool is_ring() const { return is_ring_; }
  int links() const { return along_.n; }
  int cells() const { return is_ring_ ? along_.n : along_.n + 1; }

  double conductance(int j) const {
    if (shape_.has_poles()) return (shape_.sines[j] + shape_.sines[j + 1]) / 2;
    return 1 / along_.intervals[j];
  }

  /// The source of a cell in which f is 1.
  double size(int j) const {
    if (shape_.has_poles()) {
      return shape_.row_scale() *
             (is_end(j) ? conductance(j == 0 ? 0 : j - 1) / 4 : shape_.sines[j]);
    }
    const double before = j > 0 ? along_.intervals[j - 1] : is_ring_ ? along_.intervals.back() : 0;
    return (before + (j < along_.n ? along_.intervals[j] : 0)) / 2;
  }

  /// What the line holds in that cell.
  double right_hand_side_of_one(int j) const {
    if (shape_.has_poles()) return shape_.row_scale() * (is_end(j) ? 1 : shape_.sines[j]);
    return shape_.row_scale() * (is_end(j) ? 0.5 : 1);
  }

  double mean_of(std::span<const double> values) const {
    double sum = 0, total = 0;
    for (int j = 0; j < cells(); ++j) {
      sum += size(j) * values[j];
      total += size(j);
    }
    return sum / total;
  }

 private:
  bool is_end(int j) const { return !is_ring_ && (j == 0 || j == along_.n); }

  const layout& shape_;
  const axis_layout& along_;
  bool is_ring_;
};

}  // namespace

double solve_constant_mode(const layout& shape, std::span<double> line) {
  const chain cells(shape);
  for (int j = 0; j < cells.cells(); ++j) line[j] /= cells.right_hand_side_of_one(j);
  const double excess = cells.mean_of(line);

  double flow = 0, u = 0, resistance = 0;
  for (int j = 0; j < cells.links(); ++j) {
    flow += cells.size(j) * (line[j] - excess);
    line[j] = u;
    u -= flow / cells.conductance(j);
    resistance += 1 / cells.conductance(j);
  }
  line.back() = u;

  if (cells.is_ring()) {
    // A flow around the whole ring closes the gap between its ends.
    double passed = 0;
    for (int j = 1; j < cells.links(); ++j) {
      passed += 1 / cells.conductance(j - 1);
      line[j] -= u * passed / resistance;
    }
    line.back() = line.front();
  }

  const double mean = cells.mean_of(line);
  for (double& value : line) value -= mean;
  // Each forward transform has doubled the constant.
  return std::ldexp(excess, -static_cast<int>(shape.transformed_axes().size()));
}

}  // namespace zeb::pde
