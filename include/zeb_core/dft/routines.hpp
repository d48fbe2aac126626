/// The core's Fourier routines, as the layer calls them. Each returns the transforms' status.
#pragma once

#include "zeb/overloads.hpp"
#include "zeb_core/dft/node.hpp"

/// A new node for `count` dimensions, with its threading services.
ZEB_DECLARE(int zeb_dft_create_node(zeb::dft::node** created, int precision, int domain, int count,
                                    const zeb::dft::dimension* dimensions, int allocator_choice))

/// zeb_dft_commit_descriptor_core_?_KIND: makes the tables of every node of a filled chain.
#define ZEB_DFT_DECLARE_CORE_COMMIT(p, kind) \
  ZEB_DECLARE(int zeb_dft_commit_descriptor_core_##p##_##kind(zeb::dft::node* head))
ZEB_DFT_FOR_COMMITS(ZEB_DFT_DECLARE_CORE_COMMIT)

/// zeb_dft_xLETTERSDIRECTION and _out: the whole transform. May go parallel.
#define ZEB_DFT_DECLARE_CORE_OUT(direction, letters)                                           \
  ZEB_DECLARE(int zeb_dft_x##letters##direction##_out(zeb::dft::node* head, const void* input, \
                                                      void* output, int transforms, int last))
#define ZEB_DFT_DECLARE_CORE_ONE_ARRAY(direction, letters)                                        \
  ZEB_DECLARE(int zeb_dft_x##letters##direction(zeb::dft::node* head, void* data, int transforms, \
                                                int last))
#define ZEB_DFT_DECLARE_CORE_TWO_ARRAYS(direction, letters)                                      \
  ZEB_DECLARE(int zeb_dft_x##letters##direction(zeb::dft::node* head, void* first, void* second, \
                                                int transforms, int last))
ZEB_DFT_FOR_ONE_TYPE(ZEB_DFT_DECLARE_CORE_OUT)
ZEB_DFT_FOR_ONE_TYPE(ZEB_DFT_DECLARE_CORE_ONE_ARRAY)
ZEB_DFT_FOR_TWO_TYPES(ZEB_DFT_DECLARE_CORE_OUT)
ZEB_DFT_FOR_TWO_TYPES(ZEB_DFT_DECLARE_CORE_TWO_ARRAYS)

/// Non-zero if a complex transform of length n should take the four steps; then also its n1, which
/// divides n, and its mode.
ZEB_DECLARE(int zeb_dft_four_step_choice(int n, int element_bytes, int in_place, int* n1,
                                         int* mode))

/// zeb_dft_x?_4step_1_2: the `lines` transforms of length n1, from line `first_line` on, and their
/// twiddles. With a destination the source is x[j2 + n2 j1]; without one it is x[j1 + n1 j2] and is
/// overwritten. The result lies at [k1 ld + j2] in mode 0, else at [k1 + n1 j2]. May go parallel.
#define ZEB_DFT_FIRST_STAGE(name, T, R)                                           \
  int name(const zeb::dft::node* head, int n1, int n2, T* source, T* destination, \
           zeb::dft::compute_entry entry, int lines, void* scratch,               \
           const zeb::dft::four_step_plan* plan, int first_line, zeb::dft::direction direction)
ZEB_DECLARE_COMPLEX(ZEB_DFT_FIRST_STAGE, zeb_dft_x, _4step_1_2)

/// zeb_dft_x?_4step_3: the `lines` scaled transforms of length n2 and stride n1, in place, in the
/// direction of the stage node's `entry`. May go parallel.
#define ZEB_DFT_LAST_STAGE(name, T, R)                                                \
  int name(T* data, int n1, int n2, int ld, zeb::dft::compute_entry entry, int lines, \
           const zeb::dft::node* stage, void* scratch, R scale)
ZEB_DECLARE_COMPLEX(ZEB_DFT_LAST_STAGE, zeb_dft_x, _4step_3)

/// x := factor x.
#define ZEB_DFT_SCALE(name, T, R) void name(const int* n, const R* factor, T* x, const int* incx)
ZEB_DECLARE(ZEB_DFT_SCALE(zeb_dft_dft_csscal, zeb_complex_float, float))
ZEB_DECLARE(ZEB_DFT_SCALE(zeb_dft_dft_zdscal, zeb_complex_double, double))

/// Element j of each of m rows, which lie ld apart, goes to [j stride + row distance].
#define ZEB_DFT_SCATTER(name, T) \
  void name(int n, int m, const T* rows, int ld, T* destination, int stride, int distance)
ZEB_DECLARE(ZEB_DFT_SCATTER(zeb_dft_scatter_c_c, zeb_complex_float))
ZEB_DECLARE(ZEB_DFT_SCATTER(zeb_dft_scatter_z_z, zeb_complex_double))

namespace zeb::core {

inline constexpr overloads<ZEB_COMPLEX(zeb_dft_x, _4step_1_2)> dft_first_stage;
inline constexpr overloads<ZEB_COMPLEX(zeb_dft_x, _4step_3)> dft_last_stage;
inline constexpr overloads<zeb_dft_dft_csscal, zeb_dft_dft_zdscal> dft_scale;
inline constexpr overloads<zeb_dft_scatter_c_c, zeb_dft_scatter_z_z> dft_scatter;

}  // namespace zeb::core
