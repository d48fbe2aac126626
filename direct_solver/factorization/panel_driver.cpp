/// The frame of the factorizations on the panel store. They are left-looking: a supernode is
/// assembled, takes the updates that its descendants have entered into its list, is factored and
/// written, and enters itself into the lists of its own targets.

#include <optional>

#include "direct_solver/factorization/dense_steps.hpp"
#include "zeb/direct_solver/panel_factorization.h"
#include "zeb_core/define.hpp"

namespace zeb::direct_solver {
namespace {

// The schedules are not templates, so whatever depends on the element type reaches them through
// this table, one constant for each T. They use it to fetch tables, copy ints and print
// percentages.
template <class T>
constexpr precision_services services_for{get_from_c_structure<T>,
                                          member_for<T, ZEB_KIV_PRECISIONS(pimovxy)>,
                                          factor_kernels<T>::prints_per_cent};

// The forward substitution runs along with the factorization for a single right-hand side only:
// phase_word 23 with fused_switch 0 gives true for nrhs 1 and false for nrhs 2.
bool substitutes_on_the_way(const ooc_control& control, int nrhs) {
  return (control.phase_word == 13 || control.phase_word == 23) && control.fused_switch == 0 &&
         nrhs == 1;
}

/// A transposed Hermitian matrix is its own conjugate; so is the adjoint of a symmetric one.
template <class T>
bool solves_with_conjugate(const panel_frame& frame, const panel_operands<T>& operands) {
  // The mode that counts is 1 for a Hermitian matrix and 2 for a symmetric one. A real T, or a
  // frame with a U, answers false before transpose_mode is read.
  return is_complex<T> && !frame.has_u() && *operands.transpose_mode == (frame.hermitian ? 1 : 2);
}

// Allocates the work space, hands it with the operands to dense_steps, and lets the schedule that
// fits the storage mode call those steps. Failures come back through frame.error, not as a return
// value.
template <class T>
void run_schedule(const panel_frame& frame, const panel_operands<T>& operands) {
  const ooc_control& control = frame.control;
  // Resident storage takes the same schedule as branches; one_panel has its own.
  const bool by_branches = control.storage_mode == storage_mode::resident ||
                           control.storage_mode == storage_mode::branches;
  const bool substitutes = substitutes_on_the_way(control, operands.nrhs);
  const bool conjugates = substitutes && solves_with_conjugate(frame, operands);

  void* const record =
      get_from_c_structure<T>(structure_key::diagonal_record, control.structure_id);
  // The offset in front keeps the product from being formed in int. The block is requested whether
  // or not anything is substituted, and the run ends if it cannot be had.
  const pmalloc_block<T> work(offset{control.row_bound} * operands.nrhs * operands.rhs_work_factor);
  // Stays empty unless a conjugated panel is needed, so that the test below can tell a block that
  // was not asked for from one that could not be had.
  std::optional<pmalloc_block<T>> conjugated_panel;
  if (conjugates && by_branches) {
    conjugated_panel.emplace(operands.slice_count * control.panel_bound * offset{sizeof(T)});
  }
  if (!work || (conjugated_panel && !*conjugated_panel)) {
    frame.error = ZEB_KIV_NO_MEMORY;
    return;
  }

  // The steps get bare pointers into the two blocks. Those are declared earlier and so are
  // released later than the steps. Without substitution the work pointer is null, although the
  // block exists.
  const dense_steps<T> steps(
      frame, operands, static_cast<T*>(record),
      {.work = substitutes ? work.data() : nullptr,
       .conjugates = conjugates,
       .conjugated_panel = conjugated_panel ? conjugated_panel->data() : nullptr});
  if (by_branches) {
    run_subtree_schedule(frame, steps, services_for<T>);
  } else if (control.storage_mode == storage_mode::one_panel) {
    run_one_panel_schedule(frame, steps, services_for<T>);
  }
}

/// What the drivers of L U add to the frame. The sources of U's entries, and their scale indices,
/// lie behind those of L's.
template <class T>
struct u_arguments {
  // This pointer alone tells factor_panels whether there is a U; if it is null, the other fields
  // are not put into the frame's U lists.
  const offset* value_start = nullptr;
  T* values = nullptr;
  const int* assembly_start = nullptr;
  offset* assembly_target = nullptr;
};

// Completes the frame and the operands, which it takes by value for that purpose, clears the
// results, runs the schedule and translates a store failure for the caller.
template <class T>
void factor_panels(panel_frame frame, panel_operands<T> operands, const u_arguments<T>& u,
                   const pivoting_arguments<T>& pivoting, int* assembly_scale) {
  frame.l_lists.scale_index = assembly_scale;
  if (u.value_start != nullptr) {
    // With a u_value_offset of 100, U's first source is entry 100, counted from 0, of the array
    // that begins with L's. The scale indices shift alike, but a null must stay null, because the
    // schedules read scale indices whenever the pointer is set.
    const int behind = frame.control.u_value_offset;
    frame.u_value_start = u.value_start;
    frame.u_lists = {u.assembly_start, u.assembly_target, frame.l_lists.source + behind,
                     assembly_scale != nullptr ? assembly_scale + behind : nullptr};
  }
  operands.u_values = u.values;
  operands.pivoting = pivoting;

  // The loops of the schedules run only while the error is 0, so a value left from an earlier call
  // would end the run before its first supernode.
  frame.error = 0;
  // LL and plain LU hand in no counts at all, and LU_UNSYM only the perturbed pivots, hence the
  // test for null.
  for (int* const count : {pivoting.perturbed, pivoting.positive, pivoting.negative}) {
    if (count != nullptr) *count = 0;
  }
  run_schedule(frame, operands);
  // A store status travels in the error shifted by carried_store_status(0), which keeps it apart
  // from other errors. Here the shift is taken off again, and the control record is told that the
  // disk was the cause.
  if (is_store_failure(frame.error)) {
    frame.control.status = ZEB_KIV_DISK;
    frame.error -= carried_store_status(0);
  }
}

}  // namespace
}  // namespace zeb::direct_solver

/// The arguments that all drivers have.
#define ZEB_PANEL_FRAME(kind, is_hermitian)                                                       \
  {.method = zeb::direct_solver::panel_method::kind,                                              \
   .hermitian = is_hermitian,                                                                     \
   .nsuper = *nsuper,                                                                             \
   .factor_len = *factor_len,                                                                     \
   .super_start = super_start,                                                                    \
   .column_super = column_super,                                                                  \
   .index_start = index_start,                                                                    \
   .value_start = value_start,                                                                    \
   .row_index = row_index,                                                                        \
   .node_range = node_range,                                                                      \
   .l_lists = {assembly_start, assembly_target, assembly_source},                                 \
   .row_map = int_work_a,                                                                         \
   .target_start = target_start,                                                                  \
   .target_column = target_column,                                                                \
   .target_trail = target_trail,                                                                  \
   .update_first = update_first,                                                                  \
   .update_next = update_next,                                                                    \
   .update_source = update_source,                                                                \
   .update_trail = update_trail,                                                                  \
   .diagonal_flag = *diagonal_flag,                                                               \
   .msglvl = *msglvl,                                                                             \
   .control = *static_cast<zeb::direct_solver::ooc_control*>(ooc_control),                        \
   .error = *error},                                                                              \
  {                                                                                               \
    .a_values = a_values, .value_scale_index = value_scale_index, .perm = perm,                   \
    .factor_values = factor_values, .pivots = pivots, .slice_count = *slice_count,                \
    .int_work_len = *int_work_len, .int_work = int_work_b, .dbl_work_len = *dbl_work_len,         \
    .dbl_work = dbl_work, .matrix_diagonal = matrix_diagonal, .factor_diagonal = factor_diagonal, \
    .matrix_type = matrix_type, .transpose_mode = transpose_mode, .nrhs = *nrhs,                  \
    .rhs_work_factor = *rhs_work_factor, .rhs = rhs                                               \
  }

/// All arguments of factor_panels, for each family.
#define ZEB_PANEL_U \
  { u_value_start, u_values, u_assembly_start, u_assembly_target }
// A null here switches scaling off for L and U alike, whatever assembly_scale points to.
#define ZEB_PANEL_SCALE_INDICES *scale_flag > 0 ? assembly_scale : nullptr
#define ZEB_PANEL_ARGUMENTS_LL(hermitian) ZEB_PANEL_FRAME(cholesky, hermitian), {}, {}, nullptr
// The pivoting arguments go by position; the null in third place is the column_pivots that
// LU_UNSYM sets by name.
#define ZEB_PANEL_ARGUMENTS_LDL(hermitian)                                                  \
  ZEB_PANEL_FRAME(indefinite, hermitian), {},                                               \
      {*diagonal_pivoting, pivot_threshold, nullptr, perturbed, positive, negative, scale}, \
      ZEB_PANEL_SCALE_INDICES
#define ZEB_PANEL_ARGUMENTS_LU(hermitian) \
  ZEB_PANEL_FRAME(row_pivots, hermitian), ZEB_PANEL_U, {}, nullptr
#define ZEB_PANEL_ARGUMENTS_LU_UNSYM(hermitian)             \
  ZEB_PANEL_FRAME(complete_pivots, hermitian), ZEB_PANEL_U, \
      {.pivot_threshold = pivot_threshold,                  \
       .column_pivots = column_pivots,                      \
       .perturbed = perturbed,                              \
       .scale = scale},                                     \
      ZEB_PANEL_SCALE_INDICES

// The family name is pasted into two macros, one for the signature and one for the arguments, so a
// new family needs both.
#define ZEB_EXPORT_PANEL_DRIVER(family, name, T, R, hermitian) \
  ZEB_DEFINE_LONG(ZEB_KIV_PANEL_##family(name, T, R),          \
                  zeb::direct_solver::factor_panels<T>(ZEB_PANEL_ARGUMENTS_##family(hermitian)))
ZEB_KIV_FOR_PANEL_DRIVERS(ZEB_EXPORT_PANEL_DRIVER)
