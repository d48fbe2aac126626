/// ?larfb from the left through packed copies of V and T, for the real reflectors that
/// small_reflectors.hpp describes. With their ones and zeros written out, a few columns of C take
/// three plain products while they are in the cache, and no triangle is treated apart.
#pragma once

namespace zeb::core {

/// False, with nothing changed, if packing would not pay.
template <class T>
bool apply_packed_block(bool transposed, int m, int n, int k, const T* v, int ldv, const T* t,
                        int ldt, T* c, int ldc);

}  // namespace zeb::core
