/// The entries through which a committed transform runs. They refuse null data and leave all work
/// to the core.

#include "zeb_core/dft/routines.hpp"

// Macros stamp out one entry for each direction and set of type letters, and each entry is a check
// followed by one call into the core. The data pointers are tested before the handle is followed,
// so a refused call never reads the descriptor. The number of transforms comes from the batch that
// the commit copied into the node, while the last argument passes through unchanged, and the
// core's status is the result.
#define ZEB_EXPORT_OUT_OF_PLACE(direction, letters)                                           \
  int zeb_dft_compute_##direction##_##letters##_out_par(                                      \
      const zeb_dft_descriptor* handle, const void* input, void* output, int last) noexcept { \
    if (input == nullptr || output == nullptr) return ZEB_DFT_BAD_ARGUMENT;                   \
    return zeb_dft_x##letters##direction##_out(*handle, input, output,                        \
                                               (*handle)->batch.transforms, last);            \
  }
// One macro serves both lists, since out of place there is one input and one output whatever the
// types. The entries without _out take one array or two, and so need a macro each.
ZEB_DFT_FOR_ONE_TYPE(ZEB_EXPORT_OUT_OF_PLACE)
ZEB_DFT_FOR_TWO_TYPES(ZEB_EXPORT_OUT_OF_PLACE)

#define ZEB_EXPORT_ONE_ARRAY(direction, letters)                                                  \
  int zeb_dft_compute_##direction##_##letters##_par(const zeb_dft_descriptor* handle, void* data, \
                                                    int last) noexcept {                          \
    if (data == nullptr) return ZEB_DFT_BAD_ARGUMENT;                                             \
    return zeb_dft_x##letters##direction(*handle, data, (*handle)->batch.transforms, last);       \
  }
ZEB_DFT_FOR_ONE_TYPE(ZEB_EXPORT_ONE_ARRAY)

#define ZEB_EXPORT_TWO_ARRAYS(direction, letters)                                                  \
  int zeb_dft_compute_##direction##_##letters##_par(const zeb_dft_descriptor* handle, void* first, \
                                                    void* second, int last) noexcept {             \
    if (first == nullptr) return ZEB_DFT_BAD_ARGUMENT;                                             \
    return zeb_dft_x##letters##direction(*handle, first, second, (*handle)->batch.transforms,      \
                                         last);                                                    \
  }
ZEB_DFT_FOR_TWO_TYPES(ZEB_EXPORT_TWO_ARRAYS)
