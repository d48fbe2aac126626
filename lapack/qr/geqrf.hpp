/// What the QR driver shares with its graph of look-ahead tasks.
///
/// The columns are cut into blocks of nb. Panel i is column block i from the diagonal down. The
/// graph applies the panels before the last one; the driver factors the first and the last.
#pragma once

#include <mutex>

#include "zeb_core/scalar.hpp"
#include "zeb_core/split.hpp"

namespace zeb::lapack {

enum class geqrf_mode {
  whole_matrix,  ///< The triangles of the panels lie side by side and are dropped at the end.
  panel_with_t,  ///< They lie on the diagonal of `work` and are joined into one.
};

/// What every task reads; lives on the driver's stack.
template <class T>
struct geqrf_record {
  int m, n;
  T* a;
  int lda;
  T* tau;
  T* t;
  int ldt;
  T* slot_workspaces;  ///< nthr arrays of ldwork x nb, one for each update that runs.
  int ldwork;
  T* panel_workspace;
  int panel_lwork;
  int nthr, nb;
  std::mutex* slot_search;
  int lwork;
  geqrf_mode mode;
  int* slot_table;  ///< 1 where a slot is taken.

  /// The triangle of the panel that begins in this column.
  T* t_of(int column) const {
    return at(t, ldt, mode == geqrf_mode::panel_with_t ? column : 0, column);
  }
};

/// The shape of the graph: a task for each panel and each column block to its right.
struct geqrf_graph_size {
  int panels, blocks;
};

template <class T>
void geqrf_driver(int m, int n, T* a, int lda, T* tau, T* work, int lwork, int& info,
                  geqrf_mode mode, int ldt);

/// Factors these columns from the diagonal down by one serial call, and adds their triangle to T.
template <class T>
void factor_panel(const geqrf_record<T>& record, share columns, T* work, int lwork);

/// Runs the graph, once panel 0 is factored. `task_table` has room for panels x blocks counters.
template <class T>
void run_lookahead_graph(const geqrf_record<T>& record, geqrf_graph_size size, int* task_table);

}  // namespace zeb::lapack
