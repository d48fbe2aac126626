/// Everything here but the two first-region bodies works on one product and learns the kind of
/// update from the call record, so the functions named for syrk serve herk, syr2k and her2k too.

#include "blas/rank_update_ksplit.hpp"

#include <utility>

#include "blas/slabs.hpp"
#include "blas/triangle_split.hpp"
#include "zeb_core/blas/triangle_pieces.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::blas {
namespace {

/// Square matrices, one after another, for the parts from 1 on.
template <class T>
struct slab_block {
  T* data;
  std::ptrdiff_t slab_size;
  int slab_ld;
};

/// Hands the block function, one by one, the square and the rectangles of a block of C that the
/// diagonal crosses.
template <class T>
void syrk_diagonal_split(const gemm_call_record& call, const gemm_operand_desc& a,
                         const gemm_operand_desc& b, const gemm_operand_desc& c,
                         int diagonal_offset, const gemm_kernel_info& info) {
  gemm_call_record on_square = call, on_rectangle = call;
  on_rectangle.kind = operation_kind::general;
  // Given a square, the block function adds the mirrored product too, so each of the two products
  // of a rank-2k update brings half of both.
  if (is_rank_2k(call.kind)) on_square.alpha = call.alpha.as<T>() * real_t<T>{0.5};
  for_each_triangle_piece(call.uplo, a, b, c, diagonal_offset, [&](const triangle_piece& piece) {
    info.block(piece.on_diagonal ? on_square : on_rectangle, piece.a, piece.b, piece.c);
  });
}

/// One product on a block of C that the diagonal crosses: whole, or in pieces if the core declines.
template <class T>
void update_panel(const gemm_call_record& call, const gemm_operand_desc& a,
                  const gemm_operand_desc& b, const gemm_operand_desc& c, int diagonal_offset,
                  const gemm_kernel_info& info) {
  if (info.entry(call, a, b, c, diagonal_offset, info) != 0) {
    syrk_diagonal_split<T>(call, a, b, c, diagonal_offset, info);
  }
}

/// Parts of equal length, rounded up as long as that leaves something for the last one.
share depth_of_part(int part, int parts, int k) {
  const int shortest = k / parts;
  const int chunk = shortest + (k - shortest * (parts - 1) > parts);
  const int first = part * chunk;
  return {first, part == parts - 1 ? k - first : chunk};
}

/// One product over this thread's part of k: part 0 into C, every other one into its slab.
template <class T>
void syrk_ksplit_part(const gemm_call_record& call, const gemm_operand_desc& a,
                      const gemm_operand_desc& b, const gemm_operand_desc& c,
                      const slab_block<T>& slabs, const gemm_thread_map& map,
                      const gemm_kernel_info& info) {
  const int n = c.rows;
  const share depth = depth_of_part(map.part, map.parts, a.columns);
  const gemm_operand_desc target =
      map.part == 0
          ? c
          : describe_triangle(triangle_option(call.uplo), n,
                              slabs.data + (map.part - 1) * slabs.slab_size, slabs.slab_ld);
  update_panel<T>(call, a.block(0, depth.first, n, depth.count),
                  b.block(depth.first, 0, depth.count, n), target, 0, info);
}

triangle triangle_of(const gemm_operand_desc& c) {
  return c.flags & operand_lower ? triangle::lower : triangle::upper;
}

/// Adds the slabs of all parts to one part's columns of the triangle.
template <class T>
void add_slabs_to_own_columns(int part, int parts, const slab_block<T>& slabs,
                              const gemm_operand_desc& c) {
  if (parts == 1) return;
  const triangle side = triangle_of(c);
  const share columns = triangle_column_range(part, parts, c.rows, side);
  for (int j = columns.first; j < columns.end(); ++j) {
    const share rows = side == triangle::upper ? share{0, j + 1} : share{j, c.rows - j};
    add_slabs(rows.count, at(slabs.data, slabs.slab_ld, rows.first, j), slabs.slab_size, parts - 1,
              c.at<T>(rows.first, j));
  }
}

/// One product on this member's columns of C, with the full k.
template <class T>
void syrk_column_panel(const gemm_call_record& call, const gemm_operand_desc& a,
                       const gemm_operand_desc& b, const gemm_operand_desc& c,
                       const gemm_thread_map& map, const gemm_kernel_info& info) {
  const int n = a.rows, k = a.columns;
  const share columns = triangle_column_range(map.part, map.parts, n, triangle_of(c));
  const share rows = call.uplo == triangle_code::lower ? share{columns.first, n - columns.first}
                                                       : share{0, columns.end()};
  update_panel<T>(call, a.block(rows.first, 0, rows.count, k),
                  b.block(0, columns.first, k, columns.count),
                  c.block(rows.first, columns.first, rows.count, columns.count),
                  rows.first - columns.first, info);
}

/// Every routine counts the arrivals at its barriers under a word of its own.
template <class T>
int& barrier_lock_word(operation_kind kind) {
  static int words[2][2];
  return words[is_rank_2k(kind)][is_hermitian(kind)];
}

/// One whole product by a group of threads that all run at once, with barriers in place of the two
/// regions. Only the core starts such a group.
template <class T>
void syrk_sync_body(const gemm_call_record& call, const gemm_operand_desc& a,
                    const gemm_operand_desc& b, const gemm_operand_desc& c,
                    const gemm_thread_map& map, const gemm_kernel_info& info) {
  const auto wait_for_group = [&] {
    spin_barrier_wait(*map.sync_barrier, map.part, map.parts, barrier_lock_word<T>(call.kind),
                      barrier_spin_limit);
  };
  const int n = c.rows;
  const std::ptrdiff_t slab_size = elements(n, n);

  scratch<T> owned_by_member_0;
  if (map.part == 0) {
    owned_by_member_0 = scratch<T>(elements(slab_size, map.parts - 1));
    *map.sync_scratch = owned_by_member_0.data();
  }
  wait_for_group();

  const slab_block<T> slabs{static_cast<T*>(*map.sync_scratch), slab_size, n};
  if (zeb_serv_check_ptr_and_warn(slabs.data, rank_update_name<T>(call.kind)) != 0) {
    syrk_column_panel<T>(call, a, b, c, map, info);
  } else {
    gemm_call_record own_call = call;
    if (map.part != 0) own_call.beta = T{0};
    syrk_ksplit_part(own_call, a, b, c, slabs, map, info);
    wait_for_group();
    add_slabs_to_own_columns(map.part, map.parts, slabs, c);
  }

  // Member 0 may neither free the slabs nor fill the slot for another run while they are read.
  wait_for_group();
}

template <class T>
slab_block<T> slabs_of(const syrk_region_args<T>& args) {
  return {args.scratch, args.slab_size, args.slab_ld};
}

/// What one index of the first region has told the core, and the core's answer.
struct ksplit_records {
  gemm_call_record call;
  gemm_operand_desc a, b, c;
  gemm_thread_map map;
  gemm_kernel_info info{};
};

/// Describes alpha op(A) op(B)' to the core. A slab is overwritten, so its beta is 0.
template <class T>
ksplit_records ask_for_kernels(int ithr, int nthr, const syrk_region_args<T>& args, const T* b,
                               int ldb) {
  const char transa = args.trans == 'N' ? 'N' : args.transposed();
  ksplit_records own{.call = describe_call(args.kind, args.uplo, transa, args.transb(), args.alpha,
                                           ithr == 0 ? args.beta : T{0}),
                     .a = describe_operand(transa, args.n, args.k, args.a, args.lda),
                     .b = describe_operand(args.transb(), args.n, args.k, b, ldb),
                     .c = describe_triangle(args.uplo, args.n, args.c, args.ldc),
                     .map = {.part = ithr,
                             .threads = nthr,
                             .parts = nthr,
                             .sync_body = syrk_sync_body<T>,
                             .sync_scratch = &args.sync_scratch,
                             .sync_barrier = &args.sync_barrier}};
  core::map_thread_to_kernel<T>(&own.map, &own.info.blocking);
  core::initialize_kernel_info<T>(&own.call, &own.a, &own.b, &own.c, &own.info.blocking, &own.info);
  return own;
}

}  // namespace

template <class T>
void syrk_ksplit_body(int ithr, int nthr, const syrk_region_args<T>& args) {
  const ksplit_records own = ask_for_kernels(ithr, nthr, args, args.a, args.lda);
  syrk_ksplit_part(own.call, own.a, own.b, own.c, slabs_of(args), own.map, own.info);
}

template <class T>
void syr2k_ksplit_body(int ithr, int nthr, const syr2k_region_args<T>& args) {
  ksplit_records own = ask_for_kernels(ithr, nthr, args, args.b, args.ldb);
  syrk_ksplit_part(own.call, own.a, own.b, own.c, slabs_of(args), own.map, own.info);

  // The second product exchanges the arrays and adds to what the first has left.
  std::swap(own.a.data, own.b.data);
  std::swap(own.a.ld, own.b.ld);
  own.call.alpha = args.second_alpha();
  own.call.beta = T{1};
  syrk_ksplit_part(own.call, own.a, own.b, own.c, slabs_of(args), own.map, own.info);
}

template <class T>
void syrk_ksplit_reduce_body(int ithr, int nthr, const syrk_region_args<T>& args) {
  add_slabs_to_own_columns(ithr, nthr, slabs_of(args),
                           describe_triangle(args.uplo, args.n, args.c, args.ldc));
}

#define ZEB_INSTANTIATE_KSPLIT(p, T, R)                                   \
  template void syrk_ksplit_body(int, int, const syrk_region_args<T>&);   \
  template void syr2k_ksplit_body(int, int, const syr2k_region_args<T>&); \
  template void syrk_ksplit_reduce_body(int, int, const syrk_region_args<T>&);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_KSPLIT)

}  // namespace zeb::blas
