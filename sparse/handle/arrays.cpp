/*
 * Replaces the arrays of a handle's own record by copies that the record owns. Both public routes
 * meet in own_arrays_unless, which stops early if the record already has the wanted property.
 * Otherwise own_arrays builds the copy completely and only then moves it into the record, so a
 * failed allocation changes nothing.
 */
#include "sparse/handle/arrays.hpp"

#include <algorithm>

#include "common/region.hpp"
#include "sparse/handle/compressed.hpp"
#include "sparse/handle/diagonal.hpp"
#include "zeb/sparse/convert.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse {
namespace {

/// Copies `count` items of `width` elements each.
template <class T>
void copy_in_parallel(const T* from, int count, std::ptrdiff_t width, T* to) {
  // The offsets are computed in ptrdiff_t, since items times width can exceed an int: 300,000,000
  // blocks of 16 elements make 4,800,000,000.
  run_loop(count, 1, [&](int begin, int end) {
    std::copy(from + begin * width, from + end * width, to + begin * width);
  });
}

// Copies the row pointers unchanged, index base included, which is right only if the rows already
// follow each other without gaps.
template <class T>
compressed_arrays<T> plain_copy(const compressed_view<T>& a) {
  auto copy = compressed_arrays<T>::with_room_for(a.rows, a.nnz, a.block_size, a.values != nullptr);
  std::copy_n(a.pattern.starts, copy.pointers.size(), copy.pointers.data());
  copy_in_parallel(a.pattern.indices, a.nnz, 1, copy.indices.data());
  if (a.values != nullptr) copy_in_parallel(a.values, a.nnz, a.block_area(), copy.values.data());
  return copy;
}

template <class T>
void own_arrays(sparse_storage_record& a, sparse_format format) {
  if (a.three_array) {
    plain_copy(view_of<T>(a, format)).move_into(a);
  } else {
    packed_copy(view_of<T>(a, format)).move_into(a);
    // Packing can move entries, so the stored diagonal positions must be found again; a plain copy
    // keeps them.
    refresh_diagonal_positions(a);
  }
}

/// Gives the own record arrays of its own, unless it has the property `suffices`.
int own_arrays_unless(sparse_matrix_handle& a, bool sparse_storage_record::*suffices) {
  if (!is_compressed(a.format)) return status::unsupported;
  return dispatch(a.value_type, [&]<class T>(T) {
    if (!a.own_record) return status::failed;
    // When the property is three_array, only records without it get past this line, so own_arrays
    // then always packs.
    if ((*a.own_record).*suffices) return status::ok;
    return unless_refused(status::no_memory, [&] {
      own_arrays<T>(*a.own_record, a.format);
      return status::ok;
    });
  });
}

template <class T>
int convert_4arrays_entry(sparse_matrix_handle* a) {
  if (a == nullptr) return status::null_argument;
  return a->value_type == value_type_of<T> ? convert_4arrays_format(*a) : status::unsupported;
}

}  // namespace

int convert_4arrays_format(sparse_matrix_handle& a) noexcept {
  return own_arrays_unless(a, &sparse_storage_record::three_array);
}

int copy_storage_arrays(sparse_matrix_handle& a) noexcept {
  return own_arrays_unless(a, &sparse_storage_record::owns_arrays);
}

}  // namespace zeb::sparse

int zeb_sparse_copy_sparse_matrix_i4(sparse_matrix_handle* a) noexcept {
  using namespace zeb::sparse;
  // Null gives `failed` here, unlike the `null_argument` of convert_4arrays_entry.
  return a == nullptr ? status::failed : copy_storage_arrays(*a);
}

#define ZEB_EXPORT_ARRAYS(p, T, R) \
  ZEB_DEFINE(zeb_sparse_##p##_convert_4arrays_format_i4, 1, zeb::sparse::convert_4arrays_entry<T>)
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_ARRAYS)
