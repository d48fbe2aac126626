/*
 * Updates one triangle of a dense matrix with the product of a sparse matrix and its adjoint. For
 * M = A, the rows of C are divided into a band per thread, and a kernel does each band, beta
 * included, with cursors of its own. For M = A^H, one thread leaves everything to a single kernel.
 * Several threads first scale the triangle by beta and then add the products row by row of A,
 * atomically, since different rows can meet in one element of C. The scaling has to be over before
 * the first product is added.
 */
#include "sparse/products/syrkd.hpp"

#include <atomic>

#include "common/region.hpp"
#include "sparse/products/stages.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"
#include "zeb_core/sparse/products/syrkd.hpp"

namespace zeb::sparse::products {
namespace {

/// Calls that one of four kernels which fits alpha and the layout: call(kernel) for an alpha of 1,
/// else call(kernel, alpha).
template <class T, class Call>
void with_variant(const syrkd_args<T>& args, Call call, auto c_ker, auto f_ker, auto alf_c_ker,
                  auto alf_f_ker) {
  // The comparison is exact. The callers take alpha as a pack, which is empty for the kernels that
  // do not multiply by it.
  if (args.alpha == T{1}) {
    args.column_major ? call(f_ker) : call(c_ker);
  } else {
    args.column_major ? call(alf_f_ker, args.alpha) : call(alf_c_ker, args.alpha);
  }
}

/// Multiplies the part of a row or column, whichever lies together, in the upper triangle by beta.
template <class T>
void syrkd_scale_line(const syrkd_args<T>& args, int line) {
  const share upper = args.column_major ? share{0, line + 1} : share{line, args.cols - line};
  scale_elements(args.beta, at(args.c, args.ldc, upper.first, line), upper.count);
}

/// The two parts of a complex number are updated one by one.
template <class T>
void add_atomically(T& sum, T term) {
  if constexpr (is_complex<T>) {
    // The standard lets a complex number be accessed as an array of its real and imaginary parts.
    auto& parts = reinterpret_cast<real_t<T>(&)[2]>(sum);
    add_atomically(parts[0], term.real());
    add_atomically(parts[1], term.imag());
  } else {
    // Relaxed order is enough, as no other data is published through the sum. The order of the
    // additions can differ between runs, and with it the rounding.
    std::atomic_ref(sum).fetch_add(term, std::memory_order_relaxed);
  }
}

/// Each of some rows of A adds the products of all ordered pairs of its entries. Other rows, on
/// other threads, may have entries in the same columns.
template <bool column_major, class T, class Alpha>
void syrkd_accumulate(const syrkd_args<T>& args, share rows, Alpha alpha) {
  const sparse_rows<T> a = args.a;
  for (int i = rows.first; i < rows.end(); ++i) {
    const share row = entries_of(a, i);
    // A row with 3 in column 0 and 5 in column 2 adds, for an alpha of 1, 9 to C(0,0), 15 to
    // C(0,2) and to C(2,0), and 25 to C(2,2). Thus both triangles receive the product.
    for (int p = row.first; p < row.end(); ++p) {
      const int j = a.column(p);
      const T x = conjugate(a.values[p]);
      for (int q = row.first; q < row.end(); ++q) {
        const int k = a.column(q);
        const T y = a.values[q];
        add_atomically(column_major ? *at(args.c, args.ldc, j, k) : *at(args.c, args.ldc, k, j),
                       is_complex<T> ? alpha * (x * y) : alpha * x * y);
      }
    }
  }
}

template <bool column_major, class T, class Alpha>
void accumulate_in_chunks(const syrkd_args<T>& args, int chunks, Alpha alpha) {
  // Chunks are equal in rows, not in entries, so their work can differ widely.
  run_each(chunks, [&](int chunk) {
    syrkd_accumulate<column_major>(args, even_share(chunk, chunks, args.rows), alpha);
  });
}

}  // namespace

template <class T>
int syrkd_n_driver(const syrkd_args<T>& args, const sparse_rows<T>& at) noexcept {
  return unless_refused(status::no_memory, [&] {
    const int nthr = zeb_serv_get_max_threads();
    // These are obtained before a kernel touches C, which is why a refusal leaves C as it was.
    const part_slices<int> col_seen(nthr, args.cols), col_start(nthr, args.cols);
    run_each(nthr, [&](int band) {
      const share rows = even_share(band, nthr, args.rows);
      int* const cursors = col_start.filled(band, 0);
      // Both slices are cleared for the band first, and 0 is the value that means unseen.
      find_cursors(args.a, at, rows, 0, col_seen.filled(band, 0), cursors);
      const auto call = [&](auto kernel, auto... alpha) {
        kernel(rows.first, rows.end(), args.rows, ZEB_ARRAYS_OF(args.a), ZEB_ARRAYS_OF(at), cursors,
               alpha..., args.beta, args.c, args.ldc);
      };
      with_variant(args, call, core::syrkd_n_c, core::syrkd_n_f, core::syrkd_n_alf_c,
                   core::syrkd_n_alf_f);
    });
    return status::ok;
  });
}

template <class T>
int syrkd_t_driver(const syrkd_args<T>& args) noexcept {
  const int nthr = zeb_serv_get_max_threads();
  // A lone thread needs no atomic additions. The kernel applies beta itself, so this branch must
  // return before the scaling below.
  if (nthr == 1) {
    const auto call = [&](auto kernel, auto... alpha) {
      kernel(0, args.rows, args.cols, ZEB_ARRAYS_OF(args.a), alpha..., args.beta, args.c, args.ldc);
    };
    with_variant(args, call, core::syrkd_t_c, core::syrkd_t_f, core::syrkd_t_alf_c,
                 core::syrkd_t_alf_f);
    return status::ok;
  }

  // Here C has as many rows and columns as A has columns. Each line is scaled by one call alone,
  // so beta is applied once.
  run_each(args.cols, [&](int line) { syrkd_scale_line(args, line); });
  const auto accumulate = [&](auto alpha) {
    args.column_major ? accumulate_in_chunks<true>(args, 2 * nthr, alpha)
                      : accumulate_in_chunks<false>(args, 2 * nthr, alpha);
  };
  // An alpha of 1 is passed as a type of its own, which gives the accumulation a separate
  // instantiation.
  args.alpha == T{1} ? accumulate(one{}) : accumulate(args.alpha);
  return status::ok;
}

// The templates are defined in this source only, so other sources can link to them just for the
// types listed here.
#define ZEB_INSTANTIATE_SYRKD(p, T, R)                                               \
  template int syrkd_n_driver(const syrkd_args<T>&, const sparse_rows<T>&) noexcept; \
  template int syrkd_t_driver(const syrkd_args<T>&) noexcept;
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_SYRKD)

}  // namespace zeb::sparse::products
