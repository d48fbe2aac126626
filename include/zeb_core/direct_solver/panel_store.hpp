/// The core's panel store, as the factorizations and solves that move their panels through it see
/// it.
///
/// `store` is the `ooc_state` of the control record. Supernodes and positions count from 1.
/// `starts` is the start array that goes with the selector: `index_start` (ints) for the row lists,
/// else `value_start` or `u_value_start`. A service leaves `status` alone on success, and fails
/// with a negative code. Those that read or write panels may go parallel.
#pragma once

#include "zeb_core/direct_solver/names.hpp"

namespace zeb::direct_solver {
struct attachment;
}

/// Copies the last `count` of the `length` entries of each of the first `columns` columns of a
/// supernode's array to `destination`, with leading dimension `count`. For a panel of values the
/// destination has room for all of it.
ZEB_DECLARE(void zeb_kiv_vortane_read_kpanel_ooc(zeb::direct_solver::attachment* store,
                                                 const int* selector, const int* supernode,
                                                 const int* count, const int* length,
                                                 const int* columns, void* destination, int* aux,
                                                 int* status))

/// Stores a finished L or U panel of `count` values. One that lies in a branch may be written
/// together with later panels of its node.
ZEB_DECLARE(void zeb_kiv_vortane_write_jpanel_ooc(zeb::direct_solver::attachment* store,
                                                  const int* selector, const int* supernode,
                                                  const zeb_kiv_offset* count, const void* source,
                                                  int* aux, int* status))

/// Reads the arrays of the supernodes `first` to `last`, for which one of the two look_set services
/// has made room at `destination`.
ZEB_DECLARE(void zeb_kiv_vortane_read_npanels_ooc(
    zeb::direct_solver::attachment* store, const int* selector, const int* nsuper, const int* first,
    const int* last, const void* starts, const int* super_start, void* destination,
    const int* order, int* aux, int* status))

/// Makes room for the arrays of a branch: `count` nodes, listed from the bottom up. A node that the
/// branch before had too keeps its place and its values.
ZEB_DECLARE(void zeb_kiv_ooc_set_branch(zeb::direct_solver::attachment* store, const int* selector,
                                        const int* count, const int* nodes, const int* node_range,
                                        const int* super_start, const zeb_kiv_offset* starts,
                                        int* aux, int* status))

/// Plans a window beside the branch. With `count` -1 it only stores there how many of the
/// supernodes `first` to `last` would fit. Otherwise it makes room for them at `position`, and
/// leaves in `count` and `last` what it holds. Returns 0 if the plan holds.
ZEB_DECLARE(int zeb_kiv_ooc_look_set_pnls(zeb::direct_solver::attachment* store,
                                          const int* selector, const int* first,
                                          const int* super_start, const void* starts, int* last,
                                          const int* direction, zeb_kiv_offset* position, int* aux,
                                          int* count, const int* order, int* status, int one))

/// Returns 0 unless a supernode's array is resident. Then `position`, which comes in the numbering
/// of the whole factor, has become that in the buffer, and `ld` the leading dimension there.
ZEB_DECLARE(int zeb_kiv_ooc_look_kpanel(zeb::direct_solver::attachment* store, const int* selector,
                                        const int* supernode, const int* count,
                                        zeb_kiv_offset* position, int* ld, int* aux, int* status))

/// Prepares one kind of array for a solve: its whole buffer becomes one window.
ZEB_DECLARE(void zeb_kiv_ooc_ini_struc(zeb::direct_solver::attachment* store, const int* selector,
                                       const int* nsuper, const int* zero, int* status))

/// Stores in `position` where a supernode's array lies in its window, and returns 0 if it is not
/// there yet. The caller then reads `count` supernodes to `read_position`: from this one on for
/// `direction` 'F', and up to this one for 'B'.
ZEB_DECLARE(int zeb_kiv_ooc_look_set_fb(zeb::direct_solver::attachment* store, const int* selector,
                                        const int* supernode, const int* super_start,
                                        const void* starts, const int* nsuper, const int* direction,
                                        zeb_kiv_offset* read_position, zeb_kiv_offset* position,
                                        int* count, const int* order, int* status, int one))

/// The array that a `structure_key` names, or null.
ZEB_DECLARE(void* zeb_kiv_get_from_c_structure(const int* key, void* const* structure_id))
ZEB_DECLARE(void* zeb_kiv_sp_get_from_c_structure(const int* key, void* const* structure_id))

/// A block, or null; zeb_kiv_pfree clears the variable that held it.
ZEB_DECLARE(void* zeb_kiv_pmalloc(const zeb_kiv_offset* bytes))
ZEB_DECLARE(void zeb_kiv_pfree(void** block))

/// y := x.
ZEB_DECLARE(void zeb_kiv_pimovxy(const int* count, const int* x, int* y))
ZEB_DECLARE(void zeb_kiv_sp_pimovxy(const int* count, const int* x, int* y))

/// Reads the clock, in seconds.
ZEB_DECLARE(void zeb_kiv_timer_vortane(double* seconds))

namespace zeb::direct_solver {

/// The arrays of a supernode. The solves use the first three.
namespace panel_selector {
enum : int {
  rows = 1,
  l_panel,
  u_panel,
  assembly_target,
  u_assembly_target,
  assembly_source,
  u_assembly_source,
  assembly_scale,
  u_assembly_scale,
  target_column,
  target_trail
};
}  // namespace panel_selector

namespace storage_mode {
enum : int {
  resident = 0,   ///< The buffer holds the whole factor, and there is no file.
  one_panel = 2,  ///< Some node of the tree does not fit the buffer.
  branches = 3
};
}  // namespace storage_mode

namespace structure_key {
enum : int {
  stage_levels = 50,  ///< The first level of each stage, and one more.
  branch_nodes,       ///< For each leaf, the node of each level above it.
  final_visit,        ///< In the same shape: 1 where the leaf is the node's last.
  window_node,        ///< For each node the first leaf below it; 0 for a leaf.
  window_depth,       ///< For each node its level.
  /// The pivots of L U, those of L D L' (two entries a column under Bunch-Kaufman), or the squares
  /// of Cholesky's diagonal.
  diagonal_record = 58
};
}  // namespace structure_key

/// A store's status s travels through a driver as s - 1000.
constexpr int carried_store_status(int status) { return status - 1000; }

/// Whether such a word ends as ZEB_KIV_DISK in the control record's `status`.
constexpr bool is_store_failure(int carried) { return carried < -984; }

/// For factors with elements of type T.
template <class T>
void* get_from_c_structure(int key, void* structure_id) {
  return member_for<T, ZEB_KIV_PRECISIONS(get_from_c_structure)>(&key, &structure_id);
}

/// Owns a block from zeb_kiv_pmalloc, which is not cleared; it may have been refused.
template <class Element>
class pmalloc_block {
 public:
  pmalloc_block() = default;
  explicit pmalloc_block(offset bytes) : block_(zeb_kiv_pmalloc(&bytes)) {}

  pmalloc_block(const pmalloc_block&) = delete;
  pmalloc_block& operator=(const pmalloc_block&) = delete;

  ~pmalloc_block() {
    if (block_ != nullptr) zeb_kiv_pfree(&block_);
  }

  explicit operator bool() const { return block_ != nullptr; }
  Element* data() const { return static_cast<Element*>(block_); }
  Element& operator[](offset index) const { return data()[index]; }

 private:
  void* block_ = nullptr;
};

}  // namespace zeb::direct_solver
