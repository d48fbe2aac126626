/// A vector-math kernel module for the tests: the state of each thread, and no kernel.

#include "zeb/threader/vector_math.h"

#pragma GCC visibility push(default)

// Each thread starts with null pointers and zeros, and a setter changes the state of the calling
// thread only.
static _Thread_local zeb_vml_error_callback callback;
static _Thread_local unsigned mode;
static _Thread_local const void* input_vector;
static _Thread_local int status;

zeb_vml_error_callback zeb_vml_kernel_GetErrorCallBack(void) { return callback; }
void zeb_vml_kernel_SetErrorCallBack(zeb_vml_error_callback value) { callback = value; }

unsigned zeb_vml_kernel_GetMode(void) { return mode; }
#ifndef INCOMPLETE
// A build with INCOMPLETE defined lacks this setter and that of the status, but keeps both
// getters.
void zeb_vml_kernel_SetMode(unsigned value) { mode = value; }
#endif

// Lets a test read back the pointer set on its own thread.
const void* input_vector_of_this_thread(void) { return input_vector; }
void zeb_vml_kernel_SetInterfInputVectorPointer(const void* value) { input_vector = value; }

int zeb_vml_kernel_GetErrStatus(void) { return status; }
#ifndef INCOMPLETE
void zeb_vml_kernel_SetErrStatus(int value) { status = value; }
#endif
