/// One product and one solve over any access of core/spblas/access.hpp. M is the matrix that a
/// form makes of the stored entries.
#pragma once

#include "core/shares.hpp"
#include "core/spblas/access.hpp"
#include "core/spblas/dense.hpp"
#include "core/spblas/pivot.hpp"

namespace zeb::core::spblas {

/// The dense side of alpha M B, which goes into C.
template <class T>
struct product {
  T alpha;
  view<const T> b;
  view<T> c;
  share columns;
};

template <class T>
product<T> vector_product(T alpha, const T* x, T* y) {
  return {alpha, as_column(x), as_column(y), one_column};
}

namespace detail {

/// Stands in for the form of a plain general matrix, whose loop needs no test.
struct every_entry {
  static constexpr bool takes(int) { return true; }
  static constexpr auto value(auto stored) { return stored; }
};

/// Calls body(form), or body(every_entry) where that means the same.
template <class Body>
void with_simplest(matrix_form form, Body body) {
  form.type == 'g' && !form.conjugates ? body(every_entry{}) : body(form);
}

/// Every run sums up its own row of C.
template <class Form, class Access, class T, class Input, class Output>
[[gnu::flatten]] void gather(Form form, Access a, share runs, T alpha, Input b, T beta, Output c) {
  for (int run = runs.first; run < runs.end(); ++run) {
    const int i = a.row_of(run);
    typename Output::row sum{};
    a.walk(run, [&](int j, T stored) {
      if (form.takes(j - i)) sum += form.value(stored) * b[j];
    });
    sum = alpha * sum;
    if (beta != T{0}) sum += beta == T{1} ? c[i] : beta * c[i];
    c.set(i, sum);
  }
}

/// Every run spreads its row of B over the rows of C that its columns name.
template <class Form, class Access, class T, class Input, class Output>
[[gnu::flatten]] void scatter(Form form, Access a, share runs, T alpha, Input b, Output c) {
  for (int run = runs.first; run < runs.end(); ++run) {
    const int i = a.row_of(run);
    const auto spread = alpha * b[i];
    a.walk(run, [&](int j, T stored) {
      if (form.takes(j - i)) c.add(j, form.value(stored) * spread);
    });
  }
}

/// Both at once, for an entry that stands on either side of the diagonal. It spreads only into the
/// rows of C that are `wanted`.
template <class Access, class T, class Input, class Output, class Wanted>
[[gnu::flatten]] void mirror(matrix_form form, Access a, share runs, T alpha, Input b, Output c,
                             Wanted wanted) {
  for (int run = runs.first; run < runs.end(); ++run) {
    const int i = a.row_of(run);
    const auto spread = alpha * b[i];
    typename Output::row sum{};
    a.walk(run, [&](int j, T stored) {
      if (!form.takes(j - i)) return;
      sum += (j == i ? form.diagonal_value(stored) : form.value(stored)) * b[j];
      if (j != i && wanted(j)) c.add(j, form.mirror_value(stored) * spread);
    });
    c.add(i, alpha * sum);
  }
}

/// Calls body(part, panel of B, panel of C). A part of the runs is short enough to stay in the
/// cache from one panel to the next.
template <class T, class Body>
void in_tiles(share runs, const product<T>& operands, Body body) {
  constexpr int runs_in_cache = 1024;
  for_each_block_of(runs, runs_in_cache, [&](share part) {
    const auto tile = [&](auto b, auto c) { body(part, b, c); };
    in_panels(operands.columns, tile, operands.b, operands.c);
  });
}

/// Finishes one unknown after the other from those that its row names. A diagonal matrix counts as
/// an upper one.
template <class T, bool lower, class Access, class Panel>
[[gnu::flatten]] void substitute_by_rows(matrix_form form, Access a, share rows, Panel c) {
  for (int step = 0; step < rows.count; ++step) {
    const int i = lower ? rows.first + step : rows.end() - 1 - step;
    auto rest = c[i];
    T pivot{0};
    const int last_unknown = form.takes(1) ? i : INT_MAX;
    a.walk(i, [&](int j, T stored) {
      if (lower ? j < i : j > last_unknown) [[likely]] {
        rest -= form.value(stored) * c[j];
      } else if (j == i) {
        pivot += stored;
      }
    });
    if (form.unit) {
      c.set(i, rest);
    } else {
      pivot = form.value(pivot);
      c.set(i, form.type == 'd' ? rest / pivot : divided_by_pivot(rest, pivot));
    }
  }
}

/// A stored row is a column of M: takes each finished unknown out of those still open.
template <class T, class Access, class Panel>
[[gnu::flatten]] void substitute_by_columns(matrix_form form, Access a, share rows, Panel c) {
  for (int step = 0; step < rows.count; ++step) {
    const int i = form.lower() ? rows.end() - 1 - step : rows.first + step;
    if (!form.unit) {
      T pivot{0};
      a.walk(i, [&](int j, T stored) {
        if (j == i) pivot += stored;
      });
      c.set(i, divided_by_pivot(c[i], form.value(pivot)));
    }
    const auto unknown = c[i];
    a.walk(i, [&](int j, T stored) {
      if (j != i && form.takes(j - i)) c.add(j, -form.value(stored) * unknown);
    });
  }
}

}  // namespace detail

/// C := alpha M B + beta C for the rows of these runs, where M has its entries as stored. A unit
/// diagonal is left out.
template <class Access, class T>
void multiply_rows(matrix_form form, const Access& a, share runs, const product<T>& operands,
                   T beta) {
  detail::in_tiles(runs, operands, [&](share part, auto b, auto c) {
    detail::with_simplest(form, [&](auto simplest) {
      detail::gather(simplest, a, part, operands.alpha, b, beta, c);
    });
  });
}

/// C += alpha M B for what the entries of these runs give to M. A unit diagonal is left out.
template <class Access, class T>
void add_product(matrix_form form, const Access& a, share runs, const product<T>& operands) {
  if (form.takes_nothing()) return;
  if (form.where == placement::as_stored) return multiply_rows(form, a, runs, operands, T{1});
  detail::in_tiles(runs, operands, [&](share part, auto b, auto c) {
    if (form.where == placement::transposed) {
      detail::with_simplest(
          form, [&](auto simplest) { detail::scatter(simplest, a, part, operands.alpha, b, c); });
    } else {
      detail::mirror(form, a, part, operands.alpha, b, c, [](int) { return true; });
    }
  });
}

/// C += alpha B for these rows, if M has a unit diagonal.
template <class T>
void add_unit_diagonal(matrix_form form, share rows, product<T> operands) {
  if (!form.unit) return;
  for_each_element(operands.c, rows, operands.columns,
                   [=](int i, int j) { operands.c(i, j) += operands.alpha * operands.b(i, j); });
}

/// C := inv(M) C for a triangular or diagonal M. A zero pivot is divided by.
template <class Access, class T>
void solve(matrix_form form, const Access& a, share rows, view<T> c, share columns) {
  const auto substitute = [&](auto unknowns) {
    if (form.where == placement::transposed) {
      detail::substitute_by_columns<T>(form, a, rows, unknowns);
    } else if (form.lower()) {
      detail::substitute_by_rows<T, true>(form, a, rows, unknowns);
    } else {
      detail::substitute_by_rows<T, false>(form, a, rows, unknowns);
    }
  };
  in_panels(columns, substitute, c);
}

}  // namespace zeb::core::spblas
