/// The threaders of the vector-math domain: an element-wise kernel over n elements, in parallel.
///
///   threader(kernel, n, arguments..., cost, kernel_module)
///
/// calls kernel(length, arguments...) on chunks, with every array advanced to the chunk's start.
/// Fewer than 100 elements take one plain call. `cost` is the relative cost of an element: a chunk
/// of 10000 / cost elements is not cut further.
///
/// `kernel_module` is the `dlopen` handle of the library that holds the kernels and keeps their
/// mode, error callback and error status for each thread; the first handle that is needed stays in
/// use. Each chunk runs under the caller's mode and callback. Afterwards the caller's status is
/// that of a chunk that failed, or 0.
#pragma once

#include "zeb/types.h"

/// The signatures, by their numbers of inputs and outputs.
#define ZEB_VML_1I_1O(name, In, Out)                                                            \
  void name(void (*kernel)(int n, const In* a, Out* r), int n, const In* a, Out* r, float cost, \
            void* kernel_module)
#define ZEB_VML_1I_2O(name, T)                                                                \
  void name(void (*kernel)(int n, const T* a, T* r1, T* r2), int n, const T* a, T* r1, T* r2, \
            float cost, void* kernel_module)
#define ZEB_VML_2I_1O(name, T, Second)                                                            \
  void name(void (*kernel)(int n, const T* a, Second b, T* r), int n, const T* a, Second b, T* r, \
            float cost, void* kernel_module)
#define ZEB_VML_6I_1O(name, T)                                                                  \
  void name(void (*kernel)(int n, const T* a, const T* b, T s1, T s2, T s3, T s4, T* r), int n, \
            const T* a, const T* b, T s1, T s2, T s3, T s4, T* r, float cost, void* kernel_module)

ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_s_1i_1o, float, float))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_d_1i_1o, double, double))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_c_1i_1o, zeb_complex_float, zeb_complex_float))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_z_1i_1o, zeb_complex_double, zeb_complex_double))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_c_1i_s_1o, zeb_complex_float, float))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_z_1i_d_1o, zeb_complex_double, double))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_s_1i_c_1o, float, zeb_complex_float))
ZEB_DECLARE(ZEB_VML_1I_1O(zeb_vml_serv_threader_d_1i_z_1o, double, zeb_complex_double))

ZEB_DECLARE(ZEB_VML_1I_2O(zeb_vml_serv_threader_s_1i_2o, float))
ZEB_DECLARE(ZEB_VML_1I_2O(zeb_vml_serv_threader_d_1i_2o, double))
ZEB_DECLARE(ZEB_VML_1I_2O(zeb_vml_serv_threader_c_1i_2o, zeb_complex_float))
ZEB_DECLARE(ZEB_VML_1I_2O(zeb_vml_serv_threader_z_1i_2o, zeb_complex_double))

ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_s_2i_1o, float, const float*))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_d_2i_1o, double, const double*))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_c_2i_1o, zeb_complex_float,
                          const zeb_complex_float*))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_z_2i_1o, zeb_complex_double,
                          const zeb_complex_double*))

/// The second input is a scalar.
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_s_cs_2i_s_1o, float, float))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_d_cd_2i_d_1o, double, double))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_c_cc_2i_c_1o, zeb_complex_float, zeb_complex_float))
ZEB_DECLARE(ZEB_VML_2I_1O(zeb_vml_serv_threader_z_cz_2i_z_1o, zeb_complex_double,
                          zeb_complex_double))

ZEB_DECLARE(ZEB_VML_6I_1O(zeb_vml_serv_threader_s_6i_1o, float))
ZEB_DECLARE(ZEB_VML_6I_1O(zeb_vml_serv_threader_d_6i_1o, double))

/// The services that a kernel module exports, as zeb_vml_kernel_GetErrorCallBack and so on.
typedef int (*zeb_vml_error_callback)(void* context);
typedef zeb_vml_error_callback (*zeb_vml_GetErrorCallBack)(void);
typedef void (*zeb_vml_SetErrorCallBack)(zeb_vml_error_callback callback);
typedef unsigned (*zeb_vml_GetMode)(void);
typedef void (*zeb_vml_SetMode)(unsigned mode);
typedef void (*zeb_vml_SetInterfInputVectorPointer)(const void* first_vector);
typedef int (*zeb_vml_GetErrStatus)(void);
typedef void (*zeb_vml_SetErrStatus)(int status);

/// Binds the services of a module. A null module or a missing service is reported and ends the
/// process with code 2.
ZEB_DECLARE(void zeb_vml_serv_LoadFunctions(
    void* kernel_module, zeb_vml_GetErrorCallBack* get_callback,
    zeb_vml_SetErrorCallBack* set_callback, zeb_vml_GetMode* get_mode, zeb_vml_SetMode* set_mode,
    zeb_vml_SetInterfInputVectorPointer* set_input_vector, zeb_vml_GetErrStatus* get_status,
    zeb_vml_SetErrStatus* set_status))

/// The shortest vector that a threader takes: stores 1 and returns 1.
ZEB_DECLARE(int zeb_vml_serv_GetMinN(int* n))
