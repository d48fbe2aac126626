/// The two orders in which a factorization on the panel store visits its supernodes, with all their
/// traffic. They know nothing of the element type: the arithmetic is behind `supernode_work`.
#pragma once

#include "zeb_core/direct_solver/panel_store.hpp"
#include "zeb_core/direct_solver/records.hpp"

namespace zeb::direct_solver {

enum class panel_method { cholesky, indefinite, row_pivots, complete_pivots };

/// One supernode's assembly lists for one of its panels, read into buffers.
struct assembly_buffers {
  const int* start = nullptr;  ///< For every column.
  offset* target = nullptr;
  int *source = nullptr, *scale_index = nullptr;  ///< The second is null without scaling.
};

/// A driver's arguments, as far as they are not values.
struct panel_frame {
  panel_method method;
  bool hermitian;
  int nsuper;
  offset factor_len;

  const int *super_start, *column_super, *index_start;
  const offset* value_start;
  const offset* u_value_start = nullptr;
  int* row_index;
  const int* node_range;

  assembly_buffers l_lists, u_lists = {};
  int* row_map;

  /// A finished supernode enters its first column and its trail into the list of each target.
  const int* target_start;
  int *target_column, *target_trail;
  const int* update_first;
  int *update_next, *update_source, *update_trail;

  int diagonal_flag, msglvl;
  ooc_control& control;
  int& error;

  bool has_u() const { return u_value_start != nullptr; }

  supernode_shape shape_of(int supernode) const {
    const factor_layout layout{
        .super_start = super_start, .value_start = value_start, .u_value_start = u_value_start};
    return layout.shape_of(supernode);
  }
};

/// A supernode, and where its arrays begin in their buffers; from 1.
struct placed_supernode : supernode_shape {
  int number;
  offset row_position = 1, l_position = 1, u_position = 1;
};

/// The last rows of a descendant; the positions are those of the first of them.
struct placed_tail : placed_supernode {
  int trail;
  int ldl = trail, ldu = trail;
};

/// What is done with a supernode whose arrays are in their buffers. A failure goes to `error`.
class supernode_work {
 public:
  /// The address of a position in the buffer of a selector.
  virtual void* values_at(int selector, offset position) const = 0;

  /// Before the first supernode.
  virtual void clear_work() const = 0;

  /// Both need the assembly lists. The first clears the panels and does the second too.
  virtual void assemble(const placed_supernode& s) const = 0;
  virtual void keep_matrix_entries(const placed_supernode& s) const = 0;

  virtual void update(const placed_supernode& s, const placed_tail& source) const = 0;

  /// The dense step and the diagonal outputs. False if the supernode is to be abandoned.
  virtual bool factor(const placed_supernode& s) const = 0;

  /// Does nothing unless the forward substitution is done on the way.
  virtual void substitute_forward(const placed_supernode& s) const = 0;

 protected:
  ~supernode_work() = default;
};

/// The services of the core that have a name for each precision.
struct precision_services {
  void* (*structure_array)(int key, void* structure_id);
  void (*copy_ints)(const int* count, const int* x, int* y);
  void (*prints_per_cent)(const int* mode, const int* percent);
};

/// One supernode after another; every update reads its descendant's tail.
void run_one_panel_schedule(const panel_frame& frame, const supernode_work& work,
                            const precision_services& services);

/// Branch by branch over the tree, each resident while its descendants pass by in windows.
void run_subtree_schedule(const panel_frame& frame, const supernode_work& work,
                          const precision_services& services);

}  // namespace zeb::direct_solver
