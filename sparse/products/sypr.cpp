/// The staged triple product C := A B A^H or A^H B A of CSR or BSR arrays, with a handle of B.

#include "zeb_core/sparse/products/sypr.hpp"

#include <optional>

#include "common/region.hpp"
#include "sparse/handle/diagonal.hpp"
#include "sparse/products/stages.hpp"
#include "sparse/products/tri_struct.hpp"
#include "zeb/serv.h"
#include "zeb_core/define.hpp"

namespace zeb::sparse::products {
namespace {

// ZEB_SYPR_CALL fills this by position, so the order of the fields is fixed by that macro. The CSR
// entry points leave out the last one.
template <class T>
struct sypr_call {
  int block_size() const { return blocks ? blocks->size : 1; }

  int request;
  /// The rows of A.
  int rows;
  adjoint_pair<T> factors;
  sparse_matrix_descr b_descr;
  sparse_matrix_handle* b;
  result_slots<T> c;
  /// None for CSR.
  std::optional<block_format> blocks = {};
};

/// The slot for the full form of B. Every fill mode but `upper` shares that of `lower`.
owned<sparse_storage_record>& full_form_slot(sparse_matrix_handle& b, sparse_matrix_descr descr) {
  // The slot belongs to the handle of B, so a full form built by one call is found again by later
  // calls with the same kind of fill and diagonal.
  return derived_record(
      b, descr.fill == fill_mode::upper ? fill_mode::upper : fill_mode::lower,
      descr.diag == diag_type::unit ? derived_kind::unit_hermitian : derived_kind::hermitian);
}

/// Sees to it that the slot holds the Hermitian matrix of B's triangle. The descriptor is looked at
/// only if it has to be built.
template <class T>
int ensure_full_form(sparse_matrix_handle& b, sparse_matrix_descr descr) {
  owned<sparse_storage_record>& slot = full_form_slot(b, descr);
  // A form that is already there is taken as it is, without a look at the triangle.
  if (slot) return status::ok;
  auto full = storage_record_create();
  if (const int failure = diag_prepare_positions(*b.own_record, descr)) return failure;
  if (tri_struct<T>(b.own_record.get(), full.get(), descr, true) != 0) return status::failed;
  // The slot is filled only after both steps have succeeded. A failure drops the unfinished record
  // and leaves the slot empty, so the next call tries again.
  slot = std::move(full);
  return status::ok;
}

/// What the parts of both passes share.
template <class T>
struct sparse_sypr_args {
  sparse_sypr_args(const sypr_call<T>& product, sparse_rows<T> full_b)
      : call(product),
        b(full_b),
        b_mark_work(nparts, b_dim() + 1),
        mark_work(nparts, call.factors.work_len() + 1),
        prod_idx_work(nparts, b_dim()) {}

  /// No row of op(A) B has more entries.
  std::size_t b_dim() const { return call.factors.inner_dim; }

  // Both passes refill the marks before they use them, because the fill pass may give a part other
  // rows than the count pass did.
  int* fresh_marks(int part) const { return mark_work.filled(part, -2); }
  int* fresh_b_marks(int part) const { return b_mark_work.filled(part, 0); }

  // This is a reference, so the call has to outlive these arguments.
  const sypr_call<T>& call;
  sparse_rows<T> b;
  // Members are initialized in the order of their declaration. This one has to stay ahead of the
  // slices, whose constructors take it as their number of parts, just as `call` has to stay ahead
  // of everything that asks b_dim.
  int nparts = zeb_serv_get_max_threads();
  part_slices<int> b_mark_work, mark_work, prod_idx_work;
  /// Only for a pass that forms values.
  part_slices<T> prod_val_work;
};

// Besides the row pointers this yields the cost of each row in `costs`, by which the fill pass is
// divided later.
template <class T>
array<int> count_rows(const sparse_sypr_args<T>& args, row_costs& costs) {
  const adjoint_pair<T>& factors = args.call.factors;
  array<int> rows_ptr = zeroed_pointers(factors.c_dim);
  run_region(args.nparts, [&](int part, int parts) {
    const share rows = even_share(part, parts, factors.c_dim);
    core::sypr_row_struct(args.fresh_marks(part), args.prod_idx_work[part],
                          args.fresh_b_marks(part), rows.first, rows.end(),
                          ZEB_ARRAYS_OF(factors.first), ZEB_ARRAYS_OF(args.b),
                          ZEB_ARRAYS_OF(factors.last), rows_ptr.data(), costs.data());
  });
  lengths_to_pointers(rows_ptr, args.call.c.base);
  return rows_ptr;
}

/// Calls the kernel of a fill pass for the rows of a part.
template <class T>
void fill_part(const sparse_sypr_args<T>& args, pass_kind pass, int part, share rows,
               const staged_result<T>& c) {
  const sypr_call<T>& product = args.call;
  // All fill kernels begin with the work arrays of the part and its row range. They differ in what
  // follows, which the two lambdas below append: the number of rows of A in front for the plain
  // kernels, the block size at the end for the block kernels.
  const auto call = [&](auto kernel, auto... last_arguments) {
    kernel(args.fresh_marks(part), args.prod_idx_work[part], args.prod_val_work[part],
           args.fresh_b_marks(part), rows.first, rows.end(), last_arguments...);
  };
  const auto call_with_numbers = [&](auto kernel) {
    call(kernel, product.rows, ZEB_ARRAYS_OF(product.factors.first), ZEB_ARRAYS_OF(args.b),
         ZEB_ARRAYS_OF(product.factors.last), product.c.base, c.values.data(), c.col_indx.data(),
         c.rows_ptr.data());
  };
  const auto call_with_blocks = [&](auto kernel) {
    call(kernel, ZEB_ARRAYS_OF(product.factors.first), ZEB_ARRAYS_OF(args.b),
         ZEB_ARRAYS_OF(product.factors.last), product.c.base, c.values.data(), c.col_indx.data(),
         c.rows_ptr.data(), product.blocks->size);
  };

  // The pattern does not depend on how blocks are laid out, so CSR and BSR share this kernel.
  if (pass == pass_kind::pattern) {
    call_with_numbers(core::sypr_row_pattern);
  } else if (!product.blocks) {
    // The comparison serves as the index: false picks the first kernel, true the second.
    with_kernel(pass == pass_kind::values, call_with_numbers, core::sypr_row,
                core::sypr_row_values);
  } else if (pass == pass_kind::values) {
    // The kernels must stand in the order of layouts_index. A nonzero layout of A with a zero
    // layout of B gives 2 * 1 + 0 = 2, the third kernel.
    with_kernel(layouts_index(*product.blocks), call_with_blocks, core::sypr_rr_values,
                core::sypr_rc_values, core::sypr_cr_values, core::sypr_cc_values);
  } else {
    with_kernel(layouts_index(*product.blocks), call_with_blocks, core::sypr_rr, core::sypr_rc,
                core::sypr_cr, core::sypr_cc);
  }
}

template <class T>
void run_stages(const sypr_call<T>& call, stage_plan plan, sparse_rows<T> full_b) {
  staged_result<T> c(call.c, plan, call.factors.c_dim);
  sparse_sypr_args<T> args(call, full_b);
  // Without a count pass the costs stay 0 and the split below comes out even.
  row_costs costs(call.factors.c_dim);
  if (plan.counts) c.rows_ptr = count_rows(args, costs);
  if (plan.fills) {
    c.make_room(plan.forms_values(), call.block_size());
    if (plan.forms_values()) {
      // The products of blocks need a whole block for every possible entry of a row of op(A) B. A
      // pass that forms no values does without this memory.
      args.prod_val_work = {args.nparts, args.b_dim() * block_elements(call.block_size())};
    }
    // The split and the region have to use the same number of parts, or some rows would be left
    // out. The costs cannot be used after this.
    const row_split split = std::move(costs).split(args.nparts);
    run_region(args.nparts,
               [&](int part, int) { fill_part(args, plan.fill_pass, part, split[part], c); });
  }
  c.hand_back(call.c);
}

template <class T>
int sypr(const sypr_call<T>& call) {
  const stage_plan plan(call.request, *call.c.col_indx != nullptr);
  if (!plan.counts && *call.c.rows_ptr == nullptr) return status::null_argument;
  return unless_refused(status::no_memory, [&] {
    // The full form is made before run_stages takes the arrays out of the slots, so a failure here
    // leaves the caller's result of an earlier stage untouched.
    if (const int failure = ensure_full_form<T>(*call.b, call.b_descr)) return failure;
    run_stages(call, plan, rows_of<T>(*full_form_slot(*call.b, call.b_descr)));
    return status::ok;
  });
}

}  // namespace
}  // namespace zeb::sparse::products

using namespace zeb::sparse::products;

// The base of C is reduced to 0 or 1, as adjoint_pair does with the base of A.
#define ZEB_SYPR_CALL(T) \
  request, rows, ZEB_ADJOINT_PAIR, b_descr, b, ZEB_RESULT_SLOTS(T, c_base != 0)
#define ZEB_EXPORT_SYPR(p, T, R)                                                \
  ZEB_DEFINE_LONG(ZEB_SPARSE_CSR_SYPR(zeb_sparse_##p##_csr__g_n_sypr_i4, T, R), \
                  sypr<T>({ZEB_SYPR_CALL(T)}))                                  \
  ZEB_DEFINE_LONG(ZEB_SPARSE_BSR_SYPR(zeb_sparse_##p##_bsr__g_n_sypr_i4, T, R), \
                  sypr<T>({ZEB_SYPR_CALL(T), ZEB_BLOCK_FORMAT}))
ZEB_FOR_ALL_TYPES(ZEB_EXPORT_SYPR)
