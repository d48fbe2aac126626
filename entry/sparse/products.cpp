/// The staged products on handles. One body checks the arguments, hands the arrays to a driver of
/// the layer and wraps what that returns in a new handle.

#include <utility>

#include "zeb/sparse.hpp"
#include "zeb_core/sparse/products/operands.hpp"

namespace zeb::sparse::products {
namespace {

// One staged call, as all steps below see it. The entry points fill it by position, so the order
// of the fields matters.
struct product_call {
  bool continues() const { return request == stage::finish || request == stage::finish_pattern; }

  bool forms_values() const {
    // syrk has no finish for the pattern alone; call_driver turns that into a full finish, which
    // writes values.
    if (kind == product_kind::syrk) return request != stage::count;
    return request == stage::full || request == stage::finish;
  }

  /// Whether the columns and values of an earlier C are of use to the driver.
  bool reuses_entries() const { return request == stage::finish && kind != product_kind::syrk; }

  product_kind kind;
  int request;
  int operation;
  sparse_matrix_handle* a;
  /// A itself for syrk.
  sparse_matrix_handle* b;
  // Stays at its default for spmm and syrk, so that product_of finds the same fill at both of
  // their stages.
  sparse_matrix_descr descr_b = {};
};

/// The rows and the columns of op(A).
int outer_size(const product_call& call) {
  return call.operation == op::plain ? call.a->rows : call.a->cols;
}

int inner_size(const product_call& call) {
  return call.operation == op::plain ? call.a->cols : call.a->rows;
}

// spmm gives the outer size by the columns of B; the symmetric products are square. For a 3 x 5 A
// they are 3 x 3 if plain and 5 x 5 if transposed.
matrix_shape shape_of_result(const product_call& call) {
  const int rows = outer_size(call), cols = call.kind == product_kind::spmm ? call.b->cols : rows;
  return result_shape(call.a->format, rows, cols, *call.a->own_record, *call.b->own_record);
}

// What a finish must have in common with the call that counted. New values in A or B do not
// matter, a different number of entries does. Transposed and conjugate transposed are one case,
// since their patterns are the same.
counted_product product_of(const product_call& call) {
  return {.kind = call.kind,
          .plain = call.operation == op::plain,
          .fill = call.descr_b.fill,
          .nnz_a = call.a->own_record->nnz,
          .nnz_b = call.b->own_record->nnz};
}

int check_operands(const product_call& call) {
  const sparse_matrix_handle &a = *call.a, &b = *call.b;
  const bool is_sypr = call.kind == product_kind::sypr;
  // Relies on the stages being consecutive numbers from full to finish_pattern.
  if (call.request < stage::full || call.request > stage::finish_pattern) return status::invalid;
  if (!is_operation(call.operation)) return status::invalid;
  if (is_sypr) {
    // Whatever its type, B is defined by a triangle.
    const sparse_matrix_descr descr = call.descr_b;
    if (descr.type == matrix_type::general) return status::unsupported;
    if (!is_descriptor(descr) || descr.fill < fill_mode::lower || descr.fill > fill_mode::full) {
      return status::invalid;
    }
    if (descr.fill == fill_mode::full) return status::unsupported;
  }
  if (!are_combinable(a, b)) return status::unsupported;
  // The checks below, shape_of_result and product_of all dereference both records, so none of them
  // may come earlier.
  if (!a.own_record || !b.own_record) return status::failed;
  if (a.own_record->block_size != b.own_record->block_size) return status::unsupported;
  // A matrix without values will do while only a pattern is formed, except that sypr asks for
  // those of B at every stage.
  if (call.forms_values() && !has_values(a)) return status::unsupported;
  if ((call.forms_values() || is_sypr) && !has_values(b)) return status::unsupported;
  // syrk is exempt, because b is A itself and not the second factor: a plain 3 x 5 A has inner
  // size 5 but 3 rows.
  if (call.kind != product_kind::syrk && inner_size(call) != b.rows) return status::invalid;
  return is_sypr && b.rows != b.cols ? status::invalid : status::ok;
}

int check_earlier_result(const product_call& call, const sparse_matrix_handle& c) {
  const matrix_shape shape = shape_of_result(call);
  // form_product destroys the old C before the driver reads A and B, so C must be neither.
  if (&c == call.a || &c == call.b) return status::invalid;
  if (!are_combinable(c, *call.a)) return status::unsupported;
  if (c.rows != shape.rows || c.cols != shape.cols || c.indexing != shape.index_base) {
    return status::invalid;
  }
  // After a mere count there is no record, see move_into, and so no block size to compare.
  if (c.own_record && c.own_record->block_size != shape.block_size) return status::unsupported;
  return c.counted_by == product_of(call) ? status::ok : status::invalid;
}

/// The three slots that a driver reads and writes. They own whatever is in them.
template <class T>
struct result_arrays {
  result_arrays() = default;
  result_arrays(const result_arrays&) = delete;
  result_arrays& operator=(const result_arrays&) = delete;

  // Also runs when the driver fails or something throws, and then frees what the slots hold.
  // Arrays passed on to a handle have left null behind, so they are not freed twice.
  ~result_arrays() {
    zeb_serv_free(values);
    zeb_serv_free(col_indx);
    zeb_serv_free(rows_ptr);
  }

  /// Destroys the handle, so that no copy or analysis of its old values survives.
  void take_from(owned<sparse_matrix_handle> c, bool with_entries) {
    sparse_storage_record* record = c->own_record.get();
    // Exchanged for null, so that the handle, which dies at the end of this function, does not
    // take the pointers along. After a count they are in counted_rows instead.
    rows_ptr = record ? std::exchange(record->rows_start, nullptr) : c->counted_rows.release();
    if (record == nullptr || !with_entries) return;
    col_indx = std::exchange(record->col_indx, nullptr);
    values = std::exchange(record->values, nullptr).template as<T>();
  }

  void move_into(sparse_matrix_handle& c, bool only_counted) {
    // Widened before the addition, since rows may be the largest int.
    auto pointers = array<int>::adopting(std::exchange(rows_ptr, nullptr), c.rows + std::size_t{1});
    if (only_counted) {
      c.counted_rows = std::move(pointers);
      // The missing record marks C as counted only; take_from and check_earlier_result go by it.
      c.own_record.reset();
      return;
    }
    // Read before the call below moves the pointers away. The base cancels out: 1, 3, 7 gives 6
    // entries, which with 2 x 2 blocks are 24 values.
    const std::size_t nnz = pointers.back() - pointers[0];
    c.own_record->adopt(
        std::move(pointers), array<int>::adopting(std::exchange(col_indx, nullptr), nnz),
        array<T>::adopting(std::exchange(values, nullptr), nnz * c.own_record->block_area()));
  }

  T* values = nullptr;
  int* col_indx = nullptr;
  int* rows_ptr = nullptr;
};

/// The call of a driver. It waits for the last few arguments, which only the BSR driver takes.
template <class Csr, class Bsr, class... Arguments>
auto by_format(sparse_format format, Csr csr, Bsr bsr, Arguments... arguments) {
  // The arguments are copied, but the result slots among them are addresses, so the driver still
  // writes to the caller's result_arrays.
  return [=](auto... block_arguments) {
    return format == sparse_format::bsr ? bsr(arguments..., block_arguments...) : csr(arguments...);
  };
}

template <class T>
int call_driver(const product_call& call, const matrix_shape& shape, result_arrays<T>& c) {
  const sparse_storage_record &left = *call.a->own_record, &right = *call.b->own_record;
  const sparse_rows<T> a = rows_of<T>(left), b = rows_of<T>(right);
  const int a_layout = layout_flag(left.block_layout), b_layout = layout_flag(right.block_layout);

  if (call.kind == product_kind::spmm) {
    return by_format(shape.format, layer::sparse_csr_spmm, layer::sparse_bsr_spmm, shape.rows,
                     shape.cols, ZEB_ARRAYS_OF(a), ZEB_ARRAYS_OF(b), shape.index_base, &c.values,
                     &c.col_indx, &c.rows_ptr, call.request)(a_layout, b_layout, shape.block_size);
  }

  // Both symmetric products need the adjoint beside A. It is kept in the handle of A, and must be
  // there before transposed_record is read.
  if (const int result = zeb_sparse_transposeMatrix_i4(call.a, adjoint_operation<T>)) return result;
  const sparse_rows<T> at = rows_of<T>(*call.a->transposed_record, adjoint_operation<T>);
  if (call.kind == product_kind::sypr) {
    return by_format(shape.format, layer::sparse_csr_sypr, layer::sparse_bsr_sypr, call.request,
                     call.operation, left.rows, left.cols, ZEB_ARRAYS_OF(a), ZEB_ARRAYS_OF(at),
                     call.descr_b, call.b, shape.index_base, &c.values, &c.col_indx,
                     &c.rows_ptr)(a_layout, b_layout, shape.block_size);
  }
  // finish_pattern becomes finish here, in step with forms_values, which has already made
  // check_operands insist on values.
  return by_format(shape.format, layer::sparse_csr_syrk, layer::sparse_bsr_syrk,
                   call.continues() ? stage::finish : call.request, call.operation, left.rows,
                   left.cols, ZEB_ARRAYS_OF(a), ZEB_ARRAYS_OF(at), shape.index_base, &c.values,
                   &c.col_indx, &c.rows_ptr)(a_layout, shape.block_size);
}

template <class T>
int form_product(const product_call& call, sparse_matrix_handle*& c) {
  result_arrays<T> arrays;
  if (call.continues()) {
    // The caller's handle is null from here until the new one is released, so a finish that fails
    // later leaves no C, and the old arrays are freed.
    arrays.take_from(owned<sparse_matrix_handle>(std::exchange(c, nullptr)), call.reuses_entries());
  }
  const matrix_shape shape = shape_of_result(call);
  auto result = handle_create(value_type_of<T>, shape);
  if (const int failure = call_driver(call, shape, arrays)) return failure;
  arrays.move_into(*result, call.request == stage::count);
  // Recorded at every stage, so that even a full product can be finished again with new values.
  result->counted_by = product_of(call);
  c = result.release();
  return status::ok;
}

int staged_product(const product_call& call, sparse_matrix_handle** c) {
  if (c == nullptr) return status::null_argument;
  // At the other stages *c is output only: a handle in it is overwritten, not destroyed.
  if (!call.continues()) *c = nullptr;
  if (call.a == nullptr || call.b == nullptr) return status::null_argument;
  if (call.continues() && *c == nullptr) return status::null_argument;
  if (const int failure = check_operands(call)) return failure;
  // Comes after check_operands, as it reads the records of A and B. A finish refused by either
  // check leaves *c as it was.
  if (const int failure = call.continues() ? check_earlier_result(call, **c) : status::ok) {
    return failure;
  }
  return unless_refused(status::no_memory, [&] {
    return dispatch(call.a->value_type, [&]<class T>(T) { return form_product<T>(call, *c); });
  });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;
using zeb::sparse::product_kind;

int zeb_sparse_spmm_i4(sparse_matrix_handle* a, sparse_matrix_handle* b, int request,
                       sparse_matrix_handle** c) noexcept {
  return staged_product({product_kind::spmm, request, ZEB_SPARSE_PLAIN, a, b}, c);
}

int zeb_sparse_sypr_i4(int operation, sparse_matrix_handle* a, sparse_matrix_handle* b,
                       sparse_matrix_descr descr_b, int request,
                       sparse_matrix_handle** c) noexcept {
  return staged_product({product_kind::sypr, request, operation, a, b, descr_b}, c);
}

int zeb_sparse_syrk_i4(int operation, sparse_matrix_handle* a, int request,
                       sparse_matrix_handle** c) noexcept {
  // A passes for B too, so that the same checks and shapes serve all three products.
  return staged_product({product_kind::syrk, request, operation, a, a}, c);
}
