/// The tables that find a sparse kernel of the core by its letters.
///
/// A kernel that takes a range has, as a rule, a thunk: a function with its name and `_call`, which
/// takes the operands alone and calls the kernel once over the whole range. A table leads to the
/// thunk where there is one, and else to the kernel itself:
///
///   const auto multiply = csr_kernels<T>().mm[spelled("1nslnc")];
///   multiply(&m, &n, &k, &alpha, val, indx, pntrb, pntre, b, &ldb, c, &ldc, &beta);
///
/// The function may be kept for later calls. The headers of zeb_core/spblas/ tell what each kernel
/// computes and which letters exist; spblas/options.hpp forms the letters from a descriptor.
#pragma once

#include <algorithm>
#include <span>

#include "zeb_core/define.hpp"
#include "zeb_core/spblas/bsr.hpp"
#include "zeb_core/spblas/coo.hpp"
#include "zeb_core/spblas/csr.hpp"
#include "zeb_core/spblas/dia.hpp"

namespace zeb::spblas {

template <class Function>
struct kernel_table {
  struct row {
    kernel_letters letters;
    Function* function;
  };

  /// Null if there is no such kernel.
  Function* operator[](kernel_letters letters) const {
    const auto found = std::ranges::find(rows, letters, &row::letters);
    return found == rows.end() ? nullptr : found->function;
  }

  std::span<const row> rows;
};

template <class T>
struct csr_tables {
  /// Type d, and for mv the transposed triangles, have seq kernels; the rest are thunks. Only mm
  /// has both layouts for each index base, and not with type a or operation s.
  kernel_table<void(ZEB_CSR_MV_OPERANDS(T))> mv;
  kernel_table<void(ZEB_CSR_MM_OPERANDS(T))> mm;
  kernel_table<void(ZEB_CSR_SV_OPERANDS(T))> sv;
  kernel_table<void(ZEB_CSR_SM_OPERANDS(T))> sm;
};

template <class T>
struct coo_tables {
  /// Every type but d, with a range of entries.
  kernel_table<void(ZEB_RANGE, ZEB_COO_VECTOR_OPERANDS(T))> mv_par;
  /// Type d, and the one thunk of this kind: 1ng__f.
  kernel_table<void(ZEB_COO_VECTOR_OPERANDS(T))> mv;
  kernel_table<void(ZEB_COO_VECTOR_OPERANDS(T))> sv;
  /// Thunks that take n as their second argument; the kernel gets it as the end of its range.
  kernel_table<void(const int* m, const int* n, const int* k, const T* alpha, ZEB_COO_ARRAYS(T),
                    const T* b, const int* ldb, T* c, const int* ldc, const T* beta)>
      mm;
  kernel_table<void(const int* m, const int* n, const int* k, const T* alpha, ZEB_COO_ARRAYS(T),
                    T* c, const int* ldc)>
      sm;
};

template <class T>
struct dia_tables {
  kernel_table<void(ZEB_RANGE, ZEB_DIA_MV_OPERANDS(T))> mv_par;
  kernel_table<void(ZEB_DIA_SV_OPERANDS(T))> sv;
  kernel_table<void(ZEB_DIA_DIAGONAL_SV_OPERANDS(T))> diagonal_sv;
  kernel_table<void(ZEB_DIA_DIAGONAL_SM_OPERANDS(T))> diagonal_sm;
  /// Thunks that take n as their second argument; the kernel gets it as the end of its range.
  kernel_table<void(const int* m, const int* n, const int* k, const T* alpha, ZEB_DIA_ARRAYS(T),
                    const T* b, const int* ldb, const T* beta, T* c, const int* ldc)>
      mm;
  kernel_table<void(const int* m, const int* n, ZEB_DIA_ARRAYS(T), T* c, const int* ldc,
                    ZEB_DIA_LAYOUT)>
      sm;
};

template <class T>
struct bsr_tables {
  kernel_table<void(ZEB_BSR_GEMV_OPERANDS(T))> gemv;
  kernel_table<void(ZEB_BSR_MV_OPERANDS(T))> mv;
};

template <class T>
const csr_tables<T>& csr_kernels();
template <class T>
const coo_tables<T>& coo_kernels();
template <class T>
const dia_tables<T>& dia_kernels();
template <class T>
const bsr_tables<T>& bsr_kernels();

#define ZEB_DECLARE_TABLES(p, T, R)   \
  template <>                         \
  const csr_tables<T>& csr_kernels(); \
  template <>                         \
  const coo_tables<T>& coo_kernels(); \
  template <>                         \
  const dia_tables<T>& dia_kernels(); \
  template <>                         \
  const bsr_tables<T>& bsr_kernels();
ZEB_FOR_ALL_TYPES(ZEB_DECLARE_TABLES)
#undef ZEB_DECLARE_TABLES

}  // namespace zeb::spblas
