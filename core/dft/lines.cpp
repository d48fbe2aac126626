/// Many lines at once: a group of them is gathered into lanes, transformed there, and scattered.

#include "core/dft/stockham.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::dft {
namespace {

/// Elements that lie far apart are asked for this many steps early, which may be past the end.
constexpr int fetched_ahead = 16;

/// Two bundles are read and written side by side, so many elements of each in turn: on lines of
/// 2048, a fifth less time for a transform in memory. Their three buffers must fit the second
/// cache, and the lines must leave work for every thread.
constexpr int elements_at_once = 16;
constexpr std::size_t most_bytes_of_two = 1 << 20;
constexpr std::int64_t fewest_bundles = 64;

// A group of 8 complex doubles takes 128 bytes and can touch three cache lines of 64 bytes, hence
// its first, middle and last element. A prefetch does not fault, so the address may lie past the
// end.
template <class R, int width>
void fetch(const std::complex<R>* neighbours) {
  __builtin_prefetch(neighbours);
  __builtin_prefetch(neighbours + width / 2);
  __builtin_prefetch(neighbours + width - 1);
}

// Lane l of to[j] becomes element j of line l. A backward transform has its input conjugated here
// and its output in scatter, so that the passes between them only ever go forward.
template <class R, int width>
void gather(int n, lines_at<const std::complex<R>> from, int count, R sign, element<R, width>* to) {
  int j = 0;
  if (count == width && from.line_step == 1) {
    for (; j < n; ++j) {
      fetch<R, width>(&from(0, j + fetched_ahead));
      to[j] = load<width>(&from(0, j), sign);
    }
  } else if (count == width) {
    // Lines that are not neighbours are read in square blocks, each line contributing `width`
    // elements, and the transposition turns lines into lanes.
    for (; j + width <= n; j += width) {
      element<R, width> a[width];
      unrolled<width>([&](int line) { a[line] = load<width>(&from(line, j), sign); });
      transpose(a);
      unrolled<width>([&](int step) { to[j + step] = a[step]; });
    }
  }
  for (; j < n; ++j) {
    // Takes groups with fewer lines than lanes, and the last n % width steps of a full one. The
    // lanes without a line are zero and go through the transform as filler.
    std::complex<R> across[width] = {};
    for (int line = 0; line < count; ++line) across[line] = from(line, j);
    to[j] = load<width>(across, sign);
  }
}

template <class R, int width>
void scatter(int n, const element<R, width>* from, int count, course<R> how,
             lines_at<std::complex<R>> to) {
  // One multiplication both scales and undoes the conjugation made in gather.
  const auto put = [how](element<R, width> x, std::complex<R>* place) {
    store(x, place, how.scale, how.scale * int{how.way});
  };
  int j = 0;
  if (count == width && to.line_step == 1) {
    for (; j < n; ++j) {
      fetch<R, width>(&to(0, j + fetched_ahead));
      put(from[j], &to(0, j));
    }
  } else if (count == width) {
    for (; j + width <= n; j += width) {
      element<R, width> a[width];
      unrolled<width>([&](int step) { a[step] = from[j + step]; });
      transpose(a);
      unrolled<width>([&](int line) { put(a[line], &to(line, j)); });
    }
  }
  for (; j < n; ++j) {
    std::complex<R> across[width];
    put(from[j], across);
    // Only the first `count` lanes are written, so filler never reaches the caller's memory.
    for (int line = 0; line < count; ++line) to(line, j) = across[line];
  }
}

array<zeb_complex_double> powers_of_root(int count, int step, int whole) {
  array<zeb_complex_double> powers(count);
  // Each power is computed on its own, so rounding errors do not build up along the table.
  for (int k = 0; k < count; ++k) powers[k] = root_of_unity(std::int64_t{k} * step, whole);
  return powers;
}

/// No more than there are lines, but at least a register of 16 bytes.
template <class R>
int lanes_for(std::int64_t lines) {
  // The lower bound matches the width test in operator(), where narrower lanes would do nothing.
  // For 3 lines, 8 lanes shrink to 4 and no further, as 2 could not hold them.
  constexpr std::int64_t fewest = 16 / sizeof(R);
  int lanes = widest_lanes<R>();
  while (lanes > fewest && lanes / 2 >= lines) lanes /= 2;
  return lanes;
}

}  // namespace

template <class R>
lines_transform<R>::lines_transform(int n, std::int64_t lines, int whole)
    : n_(n), lanes_(lanes_for<R>(lines)) {
  if (stockham_plan<R>::serves(n)) {
    plan_ = stockham_plan<R>(n);
    // Two bundles and the spare buffer count. Lines of 2048 complex doubles on 8 lanes need at
    // least 3 * 256 KiB, which can fit, while 4096 would need 1.5 MiB and stay with one bundle.
    const bool fit = 3 * bundle_length() * sizeof(T) <= most_bytes_of_two;
    if (fit && lines >= fewest_bundles * lanes_) bundles_ = 2;
  } else {
    line_ = make_owned<line_transform<R>>(n);
  }
  if (whole == 0) return;
  // Two short tables replace one of `whole` entries. For 65536 the low 8 bits select one of 256
  // fine powers and the rest one of 257 coarse ones. The extra coarse entry is needed when `whole`
  // is not a multiple of the fine size.
  fine_bits_ = std::bit_width(static_cast<unsigned>(whole)) / 2;
  fine_ = powers_of_root(1 << fine_bits_, 1, whole);
  coarse_ = powers_of_root((whole >> fine_bits_) + 1, 1 << fine_bits_, whole);
  lane_twiddles_ = lane_twiddles<R>(n, lanes_, whole);
}

template <class R>
std::size_t lines_transform<R>::work_length() const {
  if (line_) return second_buffer_after(n_) + line_->work_length();
  // The additional bundle is the spare buffer that the passes alternate with.
  return (bundles_ + 1) * bundle_length();
}

template <class R>
std::size_t lines_transform<R>::bundle_length() const {
  return second_buffer_after(elements(n_, lanes_));
}

template <class R>
auto lines_transform<R>::twiddle(std::int64_t exponent) const -> T {
  // With 8 fine bits, exponent 1000 is coarse_[3] times fine_[232], as 768 + 232 = 1000. The mask
  // needs a fine table whose size is a power of two, and the exponent must be below `whole`. The
  // product is rounded to T only at the end.
  return T(coarse_[exponent >> fine_bits_] * fine_[exponent & (fine_.size() - 1)]);
}

template <class R>
void lines_transform<R>::one_by_one(lines_at<const T> from, lines_at<T> to, int first, int count,
                                    course<R> how, T* work) const {
  for (int line = 0; line < count; ++line) {
    for (int j = 0; j < n_; ++j) work[j] = from(line, j);
    (*line_)(work, work, how, work + second_buffer_after(n_));
    for (int k = 0; fine_ && k < n_; ++k) {
      const T root = twiddle(std::int64_t{first + line} * k);
      // Here the line transform has already undone any conjugation, so going backward the root
      // itself must be conjugated. The lanes in operator() need no such case, because their values
      // stay conjugated until scatter.
      work[k] *= how.way == forward ? root : std::conj(root);
    }
    for (int k = 0; k < n_; ++k) to(line, k) = work[k];
  }
}

template <class R>
void lines_transform<R>::operator()(lines_at<const T> from, lines_at<T> to, int first, int count,
                                    course<R> how, T* work) const {
  if (line_) return one_by_one(from, to, first, count, how, work);

  with_lanes<R>(lanes_, [&]<int width>(std::integral_constant<int, width>) {
    if constexpr (width * sizeof(R) >= 16) {
      using lanes = element<R, width>;
      // `count` may be at most bundles_ * width. With one bundle the second pointer equals
      // `spare`, and no piece then refers to it.
      T *bundles[] = {work, work + bundle_length()}, *spare = work + bundles_ * bundle_length();
      const auto for_each_piece = [&](auto body) {
        // The bundles take turns every 16 elements: for a length of 40 the pieces are 16, 16 and
        // 8, each done for every bundle before the next begins.
        for (int j = 0; j < n_; j += elements_at_once) {
          for (int line = 0; line < count; line += width) {
            body(line, j, std::min(elements_at_once, n_ - j), std::min(width, count - line),
                 reinterpret_cast<lanes*>(bundles[line / width]) + j);
          }
        }
      };
      for_each_piece([&](int line, int j, int length, int lines, lanes* piece) {
        gather(length, from.from(line, j), lines, static_cast<R>(how.way), piece);
      });
      const auto* const across = reinterpret_cast<const lanes*>(lane_twiddles_.data());
      for (int line = 0; line < count; line += width) {
        T*& bundle = bundles[line / width];
        T* const result = run_passes(plan_, 0, width, bundle, spare);
        // The passes may end in either buffer. Swapping through the reference makes bundles[]
        // point to the result, where scatter will look, and frees the old buffer as spare for the
        // next bundle.
        if (result == spare) std::swap(bundle, spare);
        // The table covers the offset of each lane within the group, and the scalar covers the
        // group's first line, so lane l is multiplied by the power (first + line + l) * k.
        for (int k = 0; across != nullptr && k < n_; ++k) {
          reinterpret_cast<lanes*>(result)[k] *=
              across[k] * twiddle(std::int64_t{first + line} * k);
        }
      }
      for_each_piece([&](int line, int j, int length, int lines, const lanes* piece) {
        scatter(length, piece, lines, how, to.from(line, j));
      });
    }
  });
}

// The member templates are defined in this source file, so both element types must be instantiated
// here for other files to link.
template class lines_transform<float>;
template class lines_transform<double>;

}  // namespace zeb::dft
