/// A whole transform: dimension 0 row by row, the others by groups of neighbouring lines.

#include "core/dft/tables.hpp"
#include "core/dft/work.hpp"
#include "zeb_core/dft/routines.hpp"

namespace zeb::dft {
namespace {

/// Calls body(work) with the scratch that the most demanding node of the chain asks for.
template <class Body>
int with_work(const node& head, Body body) {
  // The nodes run one after another in the same scratch, so the largest need is enough and no sum
  // is taken.
  std::size_t bytes = 0;
  for (const node* own = &head; own != nullptr; own = own->next) {
    bytes = std::max(bytes, own->scratch_bytes);
  }
  return with_work_memory(bytes, body) ? ZEB_DFT_SUCCESS : ZEB_DFT_NO_MEMORY;
}

/// Calls body(input offset, output offset, work) for each row, the sides as seen going forward.
template <class T, class Body>
void for_each_row(const node& head, void* work, Body body) {
  if (head.next == nullptr) return body(0, 0, static_cast<T*>(work));
  // Rows are numbered through all later dimensions at once: lengths 8, 5 and 3 give 120 / 8 = 15
  // rows. This works because set_up leaves no gaps between planes, so the stride of the second
  // dimension leads from each row to the next. The two offsets differ when reals face a half
  // spectrum.
  share_out<T>(head, head.product / head.length, head.length, work, [&](std::int64_t row, T* own) {
    body(row * head.next->input_stride, row * head.next->output_stride, own);
  });
}

/// The dimensions after the first. The second one reads `from`; all write `to`.
template <class T, class R = real_t<T>>
void transform_across_rows(const node& head, const T* from, T* to, direction way, void* work) {
  // After the first pass `from` becomes `to`, since the later dimensions must continue from the
  // results already written. With no second dimension the loop does nothing, and `to` stays
  // untouched.
  for (const node* own = head.next; own != nullptr; own = own->next, from = to) {
    // The stride is the number of lines side by side, and a plane holds all their elements. For
    // complex lengths 8, 5 and 3 and an output length of 120, the second dimension has 8 lines in
    // each of 120 / 40 = 3 planes, and the third has 40 lines in one plane of 120.
    const std::int64_t stride = own->output_stride, plane = stride * own->length;
    transform_lines<R, T>(*own, {from, stride, 1}, {to, stride, 1}, {way, own->scale<R>(way)}, work,
                          0, stride, head.batch.output_length / plane, plane);
  }
}

template <class R, direction way>
int complex_transform(node& head, const void* input, void* output) {
  using T = std::complex<R>;
  const T* const from = static_cast<const T*>(input);
  T* const to = static_cast<T*>(output);
  // A head planned in four steps has no tables of its own, so this test must come before any use
  // of its entry.
  if (head.four_step) {
    return way == forward ? overloads<ZEB_COMPLEX(zeb_dft_, 1d_via_2d_f)>{}(from, to, &head)
                          : overloads<ZEB_COMPLEX(zeb_dft_, 1d_via_2d_b)>{}(from, to, &head);
  }
  return with_work(head, [&](void* work) {
    for_each_row<T>(head, work, [&](std::int64_t row, std::int64_t, T* own) {
      // One offset serves both sides, because set_up gives complex input and output the same
      // strides.
      head.entry<R>(way)(from + row, to + row, &head, own);
    });
    transform_across_rows(head, to, to, way, work);
  });
}

template <class R, class T = std::complex<R>>
int to_half_spectrum(const node& head, const R* from, T* to) {
  // The rows must come first: only they read reals, and the other dimensions then work on the
  // complex half spectra within `to`.
  return with_work(head, [&](void* work) {
    for_each_row<T>(head, work, [&](std::int64_t reals, std::int64_t spectrum, T* own) {
      tables_on<R>(head).real->forward(from + reals, to + spectrum, head.scale<R>(forward), own);
    });
    transform_across_rows(head, to, to, forward, work);
  });
}

template <class R, class T = std::complex<R>>
int from_half_spectrum(const node& head, const T* from, R* to) {
  // The reals have no room for the spectra of their rows, and the input must stay as it is.
  const bool needs_copy = head.next != nullptr && head.settings.placement != ZEB_DFT_IN_PLACE;
  const auto copy = needs_copy ? scratch<T>(head.complex_product) : scratch<T>();
  if (needs_copy && !copy) return ZEB_DFT_NO_MEMORY;
  T* const between = needs_copy ? copy.data() : reinterpret_cast<T*>(to);
  // With a single dimension nothing is transformed across rows and `between` is never filled, so
  // the rows are read straight from the input.
  const T* const rows = head.next != nullptr ? between : from;

  return with_work(head, [&](void* work) {
    // The reverse of the order going forward: the rows come last, since turning them into reals
    // ends the complex form that the other dimensions need.
    transform_across_rows(head, from, between, backward, work);
    for_each_row<T>(head, work, [&](std::int64_t reals, std::int64_t spectrum, T* own) {
      tables_on<R>(head).real->backward(rows + spectrum, to + reals, head.scale<R>(backward), own);
    });
  });
}

// The direction decides which side holds reals and which complex numbers, so the casts differ
// although the signature is the same.
template <class R, direction way>
int half_spectrum_transform(node& head, const void* input, void* output) {
  using T = std::complex<R>;
  if constexpr (way == forward) {
    return to_half_spectrum(head, static_cast<const R*>(input), static_cast<T*>(output));
  } else {
    return from_half_spectrum(head, static_cast<const T*>(input), static_cast<R*>(output));
  }
}

/// The packed form is the half spectrum without the imaginary parts that are always 0.
template <class R, direction way>
int packed_transform(node& head, const void* input, void* output) {
  using T = std::complex<R>;
  const R* const from = static_cast<const R*>(input);
  R* const to = static_cast<R*>(output);
  const real_transform<R>& transform = *tables_on<R>(head).real;
  return with_work(head, [&](void* block) {
    T* const work = static_cast<T*>(block);
    // plan_node adds complex_length elements to the scratch for this spectrum. It lies behind the
    // transform's own work, which must not overlap it.
    T* const spectrum = work + transform.work_length();
    // Seen as reals from its second element on, the spectrum already has the packed order. For
    // length 8 the result is re0, re1, im1, re2, im2, re3, im3, re4, so the copy takes 7 reals;
    // for length 5 it takes 4 and ends with im2.
    R* const after_first = reinterpret_cast<R*>(spectrum + 1);
    if constexpr (way == forward) {
      transform.forward(from, spectrum, head.scale<R>(way), work);
      to[0] = spectrum[0].real();
      std::copy_n(after_first, head.length - 1, to + 1);
    } else {
      // The input is copied out before the transform writes `to`, which lets both be the same
      // array. Assigning a real also sets the imaginary part of element 0 to zero.
      spectrum[0] = from[0];
      std::copy_n(from + 1, head.length - 1, after_first);
      transform.backward(spectrum, to, head.scale<R>(way), work);
    }
  });
}

/// The transforms by the letters of their names.
template <direction way>
struct named {
  static constexpr auto s = packed_transform<float, way>, d = packed_transform<double, way>;
  static constexpr auto c = complex_transform<float, way>, z = complex_transform<double, way>;
  // Both orders of the letters name one function, as the direction alone tells which type is the
  // input.
  static constexpr auto sc = half_spectrum_transform<float, way>, cs = sc;
  static constexpr auto dz = half_spectrum_transform<double, way>, zd = dz;
};

}  // namespace
}  // namespace zeb::dft

#define ZEB_TRANSFORM(direction, letters) zeb::dft::named<zeb::dft::direction>::letters

#define ZEB_EXPORT_OUT_OF_PLACE(direction, letters)                                              \
  int zeb_dft_x##letters##direction##_out(zeb::dft::node* head, const void* input, void* output, \
                                          int, int) noexcept {                                   \
    return ZEB_TRANSFORM(direction, letters)(*head, input, output);                              \
  }
ZEB_DFT_FOR_ONE_TYPE(ZEB_EXPORT_OUT_OF_PLACE)
ZEB_DFT_FOR_TWO_TYPES(ZEB_EXPORT_OUT_OF_PLACE)

#define ZEB_EXPORT_ONE_ARRAY(direction, letters)                                           \
  int zeb_dft_x##letters##direction(zeb::dft::node* head, void* data, int, int) noexcept { \
    return ZEB_TRANSFORM(direction, letters)(*head, data, data);                           \
  }
ZEB_DFT_FOR_ONE_TYPE(ZEB_EXPORT_ONE_ARRAY)

#define ZEB_EXPORT_TWO_ARRAYS(direction, letters)                                         \
  int zeb_dft_x##letters##direction(zeb::dft::node* head, void* first, void* second, int, \
                                    int) noexcept {                                       \
    if (second != nullptr && second != first) return ZEB_DFT_BAD_ARGUMENT;                \
    return ZEB_TRANSFORM(direction, letters)(*head, first, first);                        \
  }
ZEB_DFT_FOR_TWO_TYPES(ZEB_EXPORT_TWO_ARRAYS)
