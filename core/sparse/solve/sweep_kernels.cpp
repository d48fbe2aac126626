/// The sweep kernels, all of them one routine. For each chunk of a block it sums the external
/// entries of all rows at once, and then finds the unknowns one after the other.

#include "zeb_core/sparse/sweep_kernels.hpp"

#include <algorithm>

#include "core/sparse/solve/slices.hpp"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// The in-chunk entries of a block: by rows if there is a `ptr`, else by chunks if there is a
/// `col`.
template <class T>
struct in_chunk_entries {
  const int* ptr = nullptr;
  const int* col = nullptr;
  const T* val = nullptr;
};

/// The vectors that only some kernels have.
template <class T>
struct optional_vectors {
  const T* inverse = nullptr;  ///< Of the diagonal; without it that is all ones.
  const T* work_hi = nullptr;  ///< Taken off the right-hand side.
  /// Forward, gets the right-hand side less the products of each row; backward, those products.
  T* by_product = nullptr;
};

template <class T>
struct sweep_operands {
  block_shape block;
  slice_run<T> slices;
  const int* ext_width;  ///< Forward only: backward, the slices are wholly external.
  in_chunk_entries<T> in_chunk;
  const T* b;
  const T* x;
  T* own_x;
  optional_vectors<T> optional;
};

/// The rows of one chunk while they are solved; `Rows` is int, or a constant for a full chunk.
template <class T, direction way, class Rows>
class chunk_solver {
 public:
  static constexpr int step = way == direction::forward ? 1 : -1;

  /// `first` counts from the starting row of the block; `sums` are those of the external entries.
  chunk_solver(const sweep_operands<T>& operands, int first, Rows rows, T* sums)
      : operands_(operands), first_(first), rows_(rows), sums_(sums), own_(operands.own_x + first) {
    const auto& [inverse, work_hi, by_product] = operands.optional;
    for (int t = 0; t < rows; ++t) start_[t] = operands.b[first + t] - sums[t];
    if (work_hi != nullptr) {
      for (int t = 0; t < rows; ++t) start_[t] -= work_hi[first + t];
    }
    if (inverse != nullptr) {
      for (int t = 0; t < rows; ++t) start_[t] *= scale_[t] = inverse[first + t];
    } else {
      for (int t = 0; t < rows; ++t) scale_[t] = T{1};
    }
  }

  /// In the chunk layout, from the vectors that go with `offset`.
  void solve_by_offset(int offset, const T* val) {
    if (offset == 1) return solve_chain(val);
    substitute([&](int t, T, auto eliminate) {
      const auto eliminate_cell = [&](T value, int known) {
        if (value != T{0}) eliminate(value, own_[known]);
      };
      if (offset > 0) return eliminate_cell(val[t], t - step * offset);
      if (offset == 0) return;
      for (int known = first_lane(); known != t; known += step) {
        eliminate_cell(val[known * operands_.block.chunk + t], known);
      }
    });
  }

  void solve_unlinked() { std::copy_n(start_, int{rows_}, own_); }

  /// For an offset of 1: each row needs only the one before it, which is still in a register.
  void solve_chain(const T* val) {
    substitute([&](int t, T previous, auto eliminate) {
      if (t != first_lane() && val[t] != T{0}) eliminate(val[t], previous);
    });
  }

  void solve_by_rows() {
    const in_chunk_entries<T> entries = operands_.in_chunk;
    const int first_column = static_cast<int>(own_ - operands_.x);
    const int* const ptr = entries.ptr + first_;
    substitute([&](int t, T previous, auto eliminate) {
      for (int e = ptr[t]; e < ptr[t + 1]; ++e) {
        const int known = entries.col[e] - first_column;
        eliminate(entries.val[e], known == t - step ? previous : own_[known]);
      }
    });
  }

  void store_by_product() const {
    T* const target = operands_.optional.by_product;
    if (target == nullptr) return;
    for (int t = 0; t < rows_; ++t) {
      target[first_ + t] =
          way == direction::forward ? operands_.b[first_ + t] - sums_[t] : sums_[t];
    }
  }

 private:
  static constexpr int most_rows = std::is_same_v<Rows, int> ? longest_chunk : usual_chunk;

  int first_lane() const { return way == direction::forward ? 0 : rows_ - 1; }

  /// walk(t, the unknown before, eliminate) calls eliminate(value, unknown) for the in-chunk
  /// entries of row t. The reciprocal is multiplied in beforehand, so that only one multiply-add
  /// lies between two unknowns.
  template <class Walk>
  void substitute(Walk walk) {
    T previous{0};
    for (int done = 0; done < rows_; ++done) {
      const int t = first_lane() + step * done;
      T unknown = start_[t];
      walk(t, previous, [&](T value, T known) {
        unknown -= value * scale_[t] * known;
        sums_[t] += value * known;
      });
      own_[t] = previous = unknown;
    }
  }

  const sweep_operands<T>& operands_;
  int first_;
  Rows rows_;
  T *sums_, *own_;
  T start_[most_rows], scale_[most_rows];
};

/// What is left to do for a chunk once its external entries are summed.
template <class T>
struct open_chunk {
  int first;  ///< Its first row, counted from the starting row of the block.
  int offset;
  const T* vectors;
  T* sums;
};

/// For any rows and offsets. It is compiled once, so that the loops of the usual chunks stay small.
template <class T, direction way>
[[gnu::noinline]] void resolve_any(const sweep_operands<T>& operands, open_chunk<T> chunk,
                                   int rows) {
  chunk_solver<T, way, int> solver(operands, chunk.first, rows, chunk.sums);
  operands.in_chunk.ptr != nullptr ? solver.solve_by_rows()
                                   : solver.solve_by_offset(chunk.offset, chunk.vectors);
  solver.store_by_product();
}

/// For a full chunk of the usual length, in the row layout or with an offset of 0 or 1.
template <class T, direction way>
void resolve_usual(const sweep_operands<T>& operands, open_chunk<T> chunk) {
  chunk_solver<T, way, decltype(usual_chunk)> solver(operands, chunk.first, {}, chunk.sums);
  if (chunk.offset == 1) {
    solver.solve_chain(chunk.vectors);
  } else if (operands.in_chunk.ptr != nullptr) {
    solver.solve_by_rows();
  } else {
    solver.solve_unlinked();
  }
  solver.store_by_product();
}

/// `regular` promises that no chunk is short and that all have the offset 1.
template <class T, direction way, bool regular, class Lanes>
void sweep_chunks(const sweep_operands<T>& operands, Lanes lanes) {
  constexpr bool forward = way == direction::forward;
  const int chunk = lanes.count, chunks = operands.block.chunks;
  const bool has_offsets = operands.in_chunk.ptr == nullptr && operands.in_chunk.col != nullptr;
  const T* vectors = operands.in_chunk.val;

  for (int k = 0; k < chunks; ++k) {
    slice<T> external = operands.slices.nth(k, chunk);
    if (forward) external.width = operands.ext_width[k];
    T sums[Lanes::most];
    multiply_slice<way>(lanes, external, operands.x, sums);

    const int rows = regular ? chunk : operands.block.rows_of(forward ? k : chunks - 1 - k);
    const int offset = regular ? 1 : has_offsets ? operands.in_chunk.col[k] : 0;
    const open_chunk<T> open{(forward ? k : -k) * chunk, offset, vectors, sums};
    if (Lanes::most == usual_chunk && rows == usual_chunk && (offset == 0 || offset == 1)) {
      resolve_usual<T, way>(operands, open);
    } else {
      resolve_any<T, way>(operands, open, rows);
    }
    vectors += offset == several_offsets ? chunk * chunk : offset > 0 ? chunk : 0;
  }
}

template <class T, direction way, bool regular>
[[gnu::noinline]] void sweep_block(const sweep_operands<T>& operands) {
  with_lanes(operands.block.chunk,
             [&](auto lanes) { sweep_chunks<T, way, regular>(operands, lanes); });
}

/// A forward kernel may get an `in_ptr` in either layout. But only the chunk layout has masks,
/// which shows at the first chunk that has in-chunk entries.
template <class T>
in_chunk_entries<T> in_either_layout(block_shape block, const int* ptr, const int* ext_width,
                                     ZEB_IN_CHUNK(T)) {
  if (in_ptr == nullptr) return {nullptr, in_col, in_val};
  for (int k = 0; k < block.chunks; ++k) {
    if (ptr[k + 1] - ptr[k] == ext_width[k]) continue;
    const int* const first = masks + k * block.chunk;
    const bool by_chunk =
        std::any_of(first, first + block.rows_of(k), [](int mask) { return mask != 0; });
    return {by_chunk ? nullptr : in_ptr, in_col, in_val};
  }
  return {};
}

}  // namespace
}  // namespace zeb::sparse

using namespace zeb::sparse;

#define ZEB_EXPORT_FORWARD(SIGNATURE, name, T, regular, ...)                                       \
  ZEB_DEFINE_LONG(                                                                                 \
      SIGNATURE(name, T, ),                                                                        \
      sweep_block<T, direction::forward, regular>(                                                 \
          {{chunk, chunks, rest},                                                                  \
           {col, val, ptr},                                                                        \
           ext_width,                                                                              \
           in_either_layout({chunk, chunks, rest}, ptr, ext_width, masks, in_ptr, in_col, in_val), \
           b,                                                                                      \
           x,                                                                                      \
           own_x,                                                                                  \
           {__VA_ARGS__}}))
#define ZEB_EXPORT_BACKWARD(SIGNATURE, name, T, regular, ...)                             \
  ZEB_DEFINE_LONG(SIGNATURE(name, T, ),                                                   \
                  sweep_block<T, direction::backward, regular>({{chunk, chunks, rest},    \
                                                                {col, val, ptr},          \
                                                                nullptr,                  \
                                                                {in_ptr, in_col, in_val}, \
                                                                b,                        \
                                                                x,                        \
                                                                own_x,                    \
                                                                {__VA_ARGS__}}))

// clang-format off
#define ZEB_EXPORT_TWINS(prefix, suffix, T, regular)                                         \
  ZEB_EXPORT_FORWARD(ZEB_SV_FWD_KER, prefix##fwd_ker_n##suffix, T, regular,                  \
                     .inverse = inverse)                                                     \
  ZEB_EXPORT_FORWARD(ZEB_SV_FWD_KER0, prefix##fwd_ker0##suffix, T, regular,                  \
                     .inverse = inverse, .by_product = work)                                 \
  ZEB_EXPORT_FORWARD(ZEB_SV_FWD_KER1, prefix##fwd_ker1##suffix, T, regular,                  \
                     .inverse = inverse, .work_hi = work_hi, .by_product = work)             \
  ZEB_EXPORT_BACKWARD(ZEB_SV_BWD_KER0, prefix##bwd_ker0##suffix, T, regular,                 \
                      .inverse = inverse)                                                    \
  ZEB_EXPORT_BACKWARD(ZEB_SV_BWD_KER1, prefix##bwd_ker1##suffix, T, regular,                 \
                      .inverse = inverse, .by_product = y)
#define ZEB_EXPORT_SWEEPS(p, T, R)                                                           \
  ZEB_EXPORT_TWINS(zeb_sparse_##p##_sv_, _i4, T, false)                                      \
  ZEB_EXPORT_TWINS(zeb_sparse_##p##_sv_, _high_opt_i4, T, true)                              \
  ZEB_EXPORT_FORWARD(ZEB_SV_FWD_KER, zeb_sparse_##p##_sv_fwd_ker_u_i4, T, false)             \
  ZEB_EXPORT_BACKWARD(ZEB_SV_BWD_KER0, zeb_sparse_##p##_sv_bwd_ker0_u_i4, T, false)
// clang-format on
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SWEEPS)
