/// What tells a column of its own from the rounding that is left of a dependent one.
#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <limits>
#include <type_traits>

namespace zeb::sparse::qr {

/// What rounding leaves of a dependent column, beside its norm and the root of the steps. Measured:
/// up to 2 roundings, and 4 for a million rows. Single precision cannot afford more: constraints
/// with weights of 1e5 would die.
template <class T>
constexpr double rounding_in_a_step =
    (std::is_same_v<T, float> ? 2 : 20) * std::numeric_limits<T>::epsilon();

/// A column that others make up only by larger factors lives: without it x would need them, and
/// rounding would spoil the fit. Measured on balances of states that drift to one end.
template <class T>
constexpr double largest_factor = std::is_same_v<T, float> ? 2e4 : 2e9;

/// Where others make up a column by large factors, as in a free network, these multiply their
/// rounding too. Random errors that go through the same steps show by how much.
///
/// A reflector leaves errors in the rows below its own, as large as what it moves between them and
/// its own row: none where the pivot stands there alone, however large it is. Each later column
/// takes over those of the pivot, by the factor that eliminates it.
template <class T>
class noise {
 public:
  /// Joins what two subtrees of fronts have done to a column.
  void add(const noise& other) {
    for (int i = 0; i < samples; ++i) errors_[i] += other.errors_[i];
    moved_ = std::max(moved_, other.moved_);
  }

  /// Takes the step of a pivot that leaves this element in its row.
  void follow(const noise& pivot, T element) {
    for (int i = 0; i < samples; ++i) errors_[i] -= pivot.errors_[i] * element;
    moved_ = std::max(moved_, pivot.moved_ * std::abs(element));
  }

  T largest() const {
    T result = 0;
    for (const T error : errors_) result = std::max(result, std::abs(error));
    return result;
  }

  /// What later columns follow, once the reflector has made the diagonal of this head.
  noise as_pivot(int position, T head, T diagonal) const {
    noise pivot;
    pivot.moved_ = std::sqrt(std::max(1 - std::abs(head / diagonal), T{0}));
    const T moved = std::max(moved_, pivot.moved_ * std::abs(diagonal));
    // Measured: this finds all dependent columns in double precision, and most in single; twice as
    // much there would cost columns that the solution needs.
    const T error = static_cast<T>(2 * rounding_in_a_step<T>) * moved;
    const std::uint64_t bits = random_bits(position);
    for (int i = 0; i < samples; ++i) {
      const T number = static_cast<std::int16_t>(bits >> 16 * i) * T{0x1p-15};
      // At most all of a pivot is error; else a long chain of factors would leave the number range.
      pivot.errors_[i] = std::clamp((errors_[i] + number * error) / diagonal, T{-1}, T{1});
    }
    return pivot;
  }

 private:
  /// A single one would often be small by chance.
  static constexpr int samples = 4;

  /// The same for a position on any thread.
  static std::uint64_t random_bits(std::uint64_t position) {
    std::uint64_t bits = (position + 1) * 0x9e3779b97f4a7c15;
    bits = (bits ^ (bits >> 32)) * 0xd6e8feb86659fd93;
    return bits ^ (bits >> 32);
  }

  // Not initialised, so that a large array costs nothing; noise<T>{} is zero.
  T errors_[samples];  ///< Of a pivot, beside its diagonal.
  /// The most that a reflector has moved in the column; of a pivot, the share that its own moves.
  T moved_;
};

}  // namespace zeb::sparse::qr
