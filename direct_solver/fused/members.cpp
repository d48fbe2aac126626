/// The table of the fused routines, and their exported names.

#include "direct_solver/fused/members.hpp"

#include "direct_solver/fused/factor_and_solve.hpp"
#include "zeb_core/define.hpp"

// Fills a kernel_set by position: range factor kernel, supernode factor kernel, forward, backward.
// The order must follow the members of that struct. Only the first kernel takes range_form; the
// other three share form.
#define ZEB_KERNEL_SET(kind, system, range_form, form, ending)                  \
  {                                                                             \
    ZEB_LAZILY(ZEB_KIV_FUSED_KERNEL(kind, ker, system, range_form, ending)),    \
        ZEB_LAZILY(ZEB_KIV_FUSED_KERNEL(kind, ker_sngl, system, form, ending)), \
        ZEB_LAZILY(ZEB_KIV_FUSED_KERNEL(kind, fwd_ker, system, form, ending)),  \
        ZEB_LAZILY(ZEB_KIV_FUSED_KERNEL(kind, bwd_ker, system, form, ending))   \
  }
// The sequential set uses seq for all four kernels. The parallel set pairs a loop kernel for
// ranges with par kernels for the rest, which is why a kernel set takes two form arguments.
#define ZEB_KERNEL_FORMS(kind, system, ending)          \
  {                                                     \
    ZEB_KERNEL_SET(kind, system, seq, seq, ending),     \
        ZEB_KERNEL_SET(kind, system, loop, par, ending) \
  }
// One table entry. T and twin go unused here, but the parameter list has to match the row lists,
// which also feed the export macro below.
#define ZEB_MEMBER_OF_ROW(kind, system, field, T, type, pivoting, option, its_rule, twin) \
  {.row = {type, pivoting, option},                                                       \
   .rule = row_rule::its_rule,                                                            \
   .one = ZEB_KERNEL_FORMS(kind, system, field),                                          \
   .several = ZEB_KERNEL_FORMS(kind, system, _nrhs##field)},

namespace zeb::direct_solver {

template <>
const fused_member<double>& member_of(fused_row row) {
  // Static storage lets a reference into the table outlive the call.
  static constexpr fused_member<double> table[] = {
    ZEB_KIV_FOR_REAL_FUSED_ROWS(ZEB_MEMBER_OF_ROW)
  };
  return entry_for(table, row);
}

template <>
const fused_member<zeb_complex_double>& member_of(fused_row row) {
  static constexpr fused_member<zeb_complex_double> table[] = {
    ZEB_KIV_FOR_COMPLEX_FUSED_ROWS(ZEB_MEMBER_OF_ROW)
  };
  return entry_for(table, row);
}

}  // namespace zeb::direct_solver

// The variable arguments are the type, pivoting and option of a row, and become the braces of a
// fused_row. The member is therefore looked up on each call, by the same three values that stand
// in the table.
#define ZEB_EXPORT_FUSED(name, T, is_twin, has_nrhs, ...)                                   \
  ZEB_DEFINE_LONG(ZEB_KIV_FUSED(name, T),                                                   \
                  zeb::direct_solver::factor_and_solve<T>(                                  \
                      ZEB_FUSED_ARGUMENTS, zeb::direct_solver::member_of<T>({__VA_ARGS__}), \
                      {is_twin, has_nrhs}))

// The # operator quotes its argument as written, so the name has to be fully expanded before it
// gets here.
#define ZEB_QUOTED(name) #name
#define ZEB_EXPORT_TWIN_OWN(name, sibling, T, has_nrhs, ...) \
  ZEB_EXPORT_FUSED(name, T, true, has_nrhs, __VA_ARGS__)
// Makes the twin a second symbol for the sibling's code, so a call by either name runs with
// is_twin false. An alias needs its target defined in the same translation unit, so the two
// exports cannot be split between files.
#define ZEB_EXPORT_TWIN_SECOND_NAME(name, sibling, T, ...) \
  ZEB_API ZEB_KIV_FUSED(name, T) noexcept __attribute__((alias(ZEB_QUOTED(sibling))));

// The twin column of the row is pasted into a macro name, so it must be OWN or SECOND_NAME.
#define ZEB_EXPORT_FUSED_PAIR(name, twin_name, twin, T, has_nrhs, ...) \
  ZEB_EXPORT_FUSED(name, T, false, has_nrhs, __VA_ARGS__)              \
  ZEB_EXPORT_TWIN_##twin(twin_name, name, T, has_nrhs, __VA_ARGS__)

// One row yields four names: with no infix, _seq, _nrhs and _seq_nrhs. The rule is not needed
// here, as the call finds it in the table entry.
#define ZEB_EXPORT_FUSED_ROW(kind, system, field, T, type, pivoting, option, rule, twin)         \
  ZEB_EXPORT_FUSED_PAIR(ZEB_KIV_FUSED_NAME(kind, system, , field),                               \
                        ZEB_KIV_FUSED_NAME(kind, system, _seq, field), twin, T, false, type,     \
                        pivoting, option)                                                        \
  ZEB_EXPORT_FUSED_PAIR(ZEB_KIV_FUSED_NAME(kind, system, _nrhs, field),                          \
                        ZEB_KIV_FUSED_NAME(kind, system, _seq_nrhs, field), twin, T, true, type, \
                        pivoting, option)
ZEB_KIV_FOR_FUSED_ROWS(ZEB_EXPORT_FUSED_ROW)
