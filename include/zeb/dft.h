/// Discrete Fourier transforms of any length and dimension, complex and real.
///
///   zeb_dft_descriptor dft;
///   zeb_dft_create_descriptor_d_1d(&dft, ZEB_DFT_COMPLEX, n);
///   zeb_dft_commit_descriptor(dft);
///   zeb_dft_compute_forward(dft, x);
///   zeb_dft_free_descriptor(&dft);
///
/// Forward is X(k) = sum of x(j) exp(-2 pi i j k / n) along every dimension, backward the same with
/// the other sign. Unless a setter says otherwise, a transform is in place and unscaled, so that
/// forward and then backward multiplies by the number of elements. No length costs more than about
/// n log n, but those with a prime factor above 31 take several times as long as others. Large
/// transforms run in parallel, except a real one in one dimension and a complex one whose length
/// has no two large factors.
///
/// The data lie contiguously, dimension 0 running fastest: a C array x[m][n] has the lengths
/// {n, m}. A real transform of length n along dimension 0 has n / 2 + 1 complex results there; the
/// others follow by symmetry. In place, each row of reals is padded to hold them: 2 (n / 2 + 1)
/// reals. A transform out of place never changes its input, which must not overlap the output.
///
/// A call makes one transform. For a batch, call in a loop, which may be a parallel one: any number
/// of threads may compute with one committed descriptor at once. For a parallel loop over complex
/// lines of 1 to 8 MB, commit under zeb_serv_set_num_threads_local(1): a plan for many threads
/// takes up to three times as long there.
#pragma once

#include "zeb/dft/nodes.h"
#include "zeb/types.h"

/// What every function returns.
enum {
  ZEB_DFT_SUCCESS = 0,
  ZEB_DFT_NO_MEMORY = 1,
  /// A compute without a commit since the last setter, or with the other placement.
  ZEB_DFT_WRONG_STATE = 2,
  /// A null address, an output that is the input, a length below 1, a size that overflows, or a
  /// code outside its set.
  ZEB_DFT_BAD_ARGUMENT = 3
};

/// The domain: what a forward transform starts from.
enum { ZEB_DFT_COMPLEX = 32, ZEB_DFT_REAL = 33 };

/// The placement.
enum { ZEB_DFT_IN_PLACE = 43, ZEB_DFT_OUT_OF_PLACE = 44 };

/// The form of a real transform's spectrum: n / 2 + 1 complex numbers; or, in one dimension only,
/// n reals: X(0), then the real and the imaginary part of X(1), X(2) ..., as far as they fit.
enum { ZEB_DFT_HALF_SPECTRUM = 0, ZEB_DFT_PACKED = 1 };

/// zeb_dft_create_descriptor_?_1d and _md, with s for single and d for double precision: a new
/// descriptor for one length, or for `count` of them. After a failure it is null.
#define ZEB_DFT_CREATE_1D(name, T, R) int name(zeb_dft_descriptor* handle, int domain, int n)
#define ZEB_DFT_CREATE_MD(name, T, R) \
  int name(zeb_dft_descriptor* handle, int domain, int count, const int* lengths)
ZEB_DECLARE_REAL(ZEB_DFT_CREATE_1D, zeb_dft_create_descriptor_, _1d)
ZEB_DECLARE_REAL(ZEB_DFT_CREATE_MD, zeb_dft_create_descriptor_, _md)

/// Each of these asks for a new commit.
ZEB_DECLARE(int zeb_dft_set_placement(zeb_dft_descriptor handle, int placement))
ZEB_DECLARE(int zeb_dft_set_forward_scale(zeb_dft_descriptor handle, double scale))
ZEB_DECLARE(int zeb_dft_set_backward_scale(zeb_dft_descriptor handle, double scale))
ZEB_DECLARE(int zeb_dft_set_real_form(zeb_dft_descriptor handle, int form))

/// Plans the transform for the thread count of the caller. After a failure the descriptor can be
/// committed again, or freed.
ZEB_DECLARE(int zeb_dft_commit_descriptor(zeb_dft_descriptor handle))

/// The `_out` pair is for ZEB_DFT_OUT_OF_PLACE, the other for ZEB_DFT_IN_PLACE. After
/// ZEB_DFT_NO_MEMORY the output is undefined.
ZEB_DECLARE(int zeb_dft_compute_forward(zeb_dft_descriptor handle, void* data))
ZEB_DECLARE(int zeb_dft_compute_backward(zeb_dft_descriptor handle, void* data))
ZEB_DECLARE(int zeb_dft_compute_forward_out(zeb_dft_descriptor handle, const void* input,
                                            void* output))
ZEB_DECLARE(int zeb_dft_compute_backward_out(zeb_dft_descriptor handle, const void* input,
                                             void* output))

/// Frees the descriptor, if there is one, and leaves null.
ZEB_DECLARE(int zeb_dft_free_descriptor(zeb_dft_descriptor* handle))
