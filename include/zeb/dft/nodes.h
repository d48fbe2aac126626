/// The layer's side of the Fourier transforms, which the entry calls; users want zeb/dft.h. A
/// descriptor is a chain of nodes, one for each dimension. Each function returns the transforms'
/// status.
#pragma once

#include "zeb/types.h"

typedef struct zeb_dft_node* zeb_dft_descriptor;
struct zeb_dft_services;

/// What a commit answers if the head leads a chain already.
enum { ZEB_DFT_CHAIN_EXISTS = 7 };

/// Fills the node's table of threading services, unless it is filled, and returns it.
ZEB_DECLARE(struct zeb_dft_services* zeb_dft_bless_node_omp(zeb_dft_descriptor node))

/// Expand MACRO(p, kind) for the kinds of commit, in single and double precision.
#define ZEB_DFT_FOR_COMMITS_OF(MACRO, p) \
  MACRO(p, c2c_1d) MACRO(p, c2c_md) MACRO(p, r2c_1d) MACRO(p, r2c_md)
#define ZEB_DFT_FOR_COMMITS(MACRO) ZEB_DFT_FOR_COMMITS_OF(MACRO, s) ZEB_DFT_FOR_COMMITS_OF(MACRO, d)

/// zeb_dft_commit_node_?_KIND_omp: builds and fills the chain, and has the core plan it.
#define ZEB_DFT_DECLARE_COMMIT(p, kind) \
  ZEB_DECLARE(int zeb_dft_commit_node_##p##_##kind##_omp(zeb_dft_descriptor head))
ZEB_DFT_FOR_COMMITS(ZEB_DFT_DECLARE_COMMIT)

/// Expand MACRO(direction, letters). One letter is the type on both sides: complex, or real against
/// the packed form. Two letters are the types of input and output: real against the half spectrum.
#define ZEB_DFT_FOR_ONE_TYPE_IN(MACRO, direction) \
  MACRO(direction, s) MACRO(direction, d) MACRO(direction, c) MACRO(direction, z)
#define ZEB_DFT_FOR_ONE_TYPE(MACRO) \
  ZEB_DFT_FOR_ONE_TYPE_IN(MACRO, forward) ZEB_DFT_FOR_ONE_TYPE_IN(MACRO, backward)
#define ZEB_DFT_FOR_TWO_TYPES(MACRO) \
  MACRO(forward, sc) MACRO(forward, dz) MACRO(backward, cs) MACRO(backward, zd)

/// zeb_dft_compute_DIRECTION_LETTERS_par and _out_par: refuse null data and pass the call on to the
/// core, `last` unchanged. In place, the `second` array is null or the first one again.
#define ZEB_DFT_DECLARE_OUT(direction, letters)                      \
  ZEB_DECLARE(int zeb_dft_compute_##direction##_##letters##_out_par( \
      const zeb_dft_descriptor* handle, const void* input, void* output, int last))
#define ZEB_DFT_DECLARE_ONE_ARRAY(direction, letters)                                             \
  ZEB_DECLARE(int zeb_dft_compute_##direction##_##letters##_par(const zeb_dft_descriptor* handle, \
                                                                void* data, int last))
#define ZEB_DFT_DECLARE_TWO_ARRAYS(direction, letters)           \
  ZEB_DECLARE(int zeb_dft_compute_##direction##_##letters##_par( \
      const zeb_dft_descriptor* handle, void* first, void* second, int last))
ZEB_DFT_FOR_ONE_TYPE(ZEB_DFT_DECLARE_OUT)
ZEB_DFT_FOR_ONE_TYPE(ZEB_DFT_DECLARE_ONE_ARRAY)
ZEB_DFT_FOR_TWO_TYPES(ZEB_DFT_DECLARE_OUT)
ZEB_DFT_FOR_TWO_TYPES(ZEB_DFT_DECLARE_TWO_ARRAYS)

/// zeb_dft_?1d_via_2d_f and _b: a long complex transform, forward or backward, by the node's
/// four-step plan. In place, the output is the input.
#define ZEB_DFT_VIA_2D(name, T, R) int name(const T* input, T* output, zeb_dft_descriptor node)
ZEB_DECLARE_COMPLEX(ZEB_DFT_VIA_2D, zeb_dft_, 1d_via_2d_f)
ZEB_DECLARE_COMPLEX(ZEB_DFT_VIA_2D, zeb_dft_, 1d_via_2d_b)
