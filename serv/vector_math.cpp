/// The vector-math threaders: a kernel on chunks of its arrays, each under the caller's state.

#include "zeb/threader/vector_math.h"

#include <atomic>
#include <type_traits>

#include "common/region.hpp"
#include "platform/library.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/serv.hpp"

namespace zeb::serv {
namespace {

// A vector of 99 elements runs directly on the calling thread; one of 100 goes through
// run_chunks().
constexpr int shortest_threaded_vector = 100;
// Divided by the cost of one element, this gives the elements in a grain: a cost of 50 gives 200.
constexpr float cost_of_a_grain = 10000.0f;

/// What the kernel module keeps for each thread, and lets us read.
struct thread_state {
  zeb_vml_error_callback callback;
  unsigned mode;
  int status;
};

struct kernel_services {
  zeb_vml_GetErrorCallBack get_callback;
  zeb_vml_SetErrorCallBack set_callback;
  zeb_vml_GetMode get_mode;
  zeb_vml_SetMode set_mode;
  zeb_vml_SetInterfInputVectorPointer set_input_vector;
  zeb_vml_GetErrStatus get_status;
  zeb_vml_SetErrStatus set_status;

  // Serves both ways: it gives a worker the caller's state, and later puts the worker's own back.
  // The input vector comes separately because no service reads it, so it cannot be saved.
  void install(const thread_state& state, const void* input_vector) const {
    set_callback(state.callback);
    set_mode(state.mode);
    set_input_vector(input_vector);
    set_status(state.status);
  }
};

template <class... Texts>
[[noreturn]] void give_up(int message, Texts... texts) {
  constexpr int error_mode = 1, exit_code = 2;
  zeb_serv_print(error_mode, message, int{sizeof...(texts)}, texts...);
  zeb_serv_exit(exit_code);
}

template <class Service>
void bind(Service& service, void* kernel_module, const char* name, const char* short_name) {
  // A missing function ends the process, so code that goes on from here can call the service
  // without a null check. The short name appears only in the message.
  service = reinterpret_cast<Service>(platform::find_function(kernel_module, name));
  if (service == nullptr) give_up(core::message::vector_math_service_missing, short_name);
}

/// The services of the first module that was bound. Threads that find none each bind for
/// themselves, and one of them publishes.
kernel_services bound_services(void* kernel_module) {
  static constinit kernel_services shared{};
  // One flag would not do: `claimed` picks the single writer of `shared`, and `published` tells
  // readers that the copy is complete.
  static constinit std::atomic<bool> claimed = false, published = false;
  if (published.load(std::memory_order_acquire)) return shared;

  kernel_services own;
  zeb_vml_serv_LoadFunctions(kernel_module, &own.get_callback, &own.set_callback, &own.get_mode,
                             &own.set_mode, &own.set_input_vector, &own.get_status,
                             &own.set_status);
  // A thread that loses the claim does not wait for the winner, since its own table is already
  // usable.
  if (!claimed.exchange(true)) {
    shared = own;
    published.store(true, std::memory_order_release);
  }
  return own;
}

/// Between 1 and n, whatever the cost.
int grain_for(int n, float cost) {
  const double grain = cost_of_a_grain / cost;
  // Compared as doubles before the cast, so a tiny cost cannot overflow int. For n = 1000, a cost
  // of 5 gives 2000 and is cut to 1000, while a cost of 20000 gives 0.5 and is raised to 1.
  if (grain >= n) return n;
  return grain >= 1 ? static_cast<int>(grain) : 1;
}

/// Calls chunk(begin, end) on chunks of [0, n), and carries the state there and the status back.
template <class Chunk>
void run_chunks(int n, float cost, void* kernel_module, const void* first_vector,
                const Chunk& chunk) {
  const kernel_services services = bound_services(kernel_module);
  // The status starts at 0 for each chunk, so that an error left from earlier work on the calling
  // thread is not taken for one of this call.
  const thread_state callers{services.get_callback(), services.get_mode(), 0};
  std::atomic<int> status = 0;

  run_loop(n, grain_for(n, cost), [&](int begin, int end) {
    // The worker may be in the middle of the application's own vector math.
    const thread_state workers{services.get_callback(), services.get_mode(), services.get_status()};
    // Each chunk gets the start of the whole first array as its input vector, not the start of its
    // own part.
    services.install(callers, first_vector);
    chunk(begin, end);
    // A chunk without an error stores nothing and so cannot wipe out another's. If several fail,
    // the last store wins.
    if (const int error = services.get_status()) status.store(error, std::memory_order_relaxed);
    services.install(workers, nullptr);
  });

  services.set_input_vector(nullptr);
  // A chunk that ran on the calling thread has put the old status back, so the result is set after
  // the loop. It is 0 if no chunk reported an error.
  services.set_status(status.load(std::memory_order_relaxed));
}

/// An array from element `begin` on; a scalar as it is.
template <class Argument>
Argument from(int begin, Argument argument) {
  if constexpr (std::is_pointer_v<Argument>) {
    return argument + begin;
  } else {
    return argument;
  }
}

template <class Kernel>
struct threader;

// Takes the kernel's type apart: the length, the first input, then any mix of further arrays and
// scalars. One template thus serves all the exported shapes.
template <class T, class... Others>
struct threader<void (*)(int, const T*, Others...)> {
  static void run(void (*kernel)(int, const T*, Others...), int n, const T* a, Others... others,
                  float cost, void* kernel_module) {
    // The short path binds no services and leaves the thread's state to the kernel.
    if (n < shortest_threaded_vector) return kernel(n, a, others...);
    // For the chunk [200, 400) the kernel gets the length 200 and each array moved on by 200
    // elements.
    run_chunks(n, cost, kernel_module, a,
               [&](int begin, int end) { kernel(end - begin, a + begin, from(begin, others)...); });
  }
};

/// The threader for the kernel that an exported function takes.
template <auto& exported>
constexpr auto threader_behind =
    threader<detail::parameter_t<std::remove_reference_t<decltype(exported)>, 0>>::run;

}  // namespace
}  // namespace zeb::serv

// `count` is the number of parameters of run(): those of the kernel, plus the kernel itself, the
// cost and the module. A kernel with a length, one input and one output has 3, which makes 6.
#define ZEB_EXPORT_THREADER(shape, count)          \
  ZEB_DEFINE(zeb_vml_serv_threader_##shape, count, \
             zeb::serv::threader_behind<zeb_vml_serv_threader_##shape>)

ZEB_EXPORT_THREADER(s_1i_1o, 6)
ZEB_EXPORT_THREADER(d_1i_1o, 6)
ZEB_EXPORT_THREADER(c_1i_1o, 6)
ZEB_EXPORT_THREADER(z_1i_1o, 6)
ZEB_EXPORT_THREADER(c_1i_s_1o, 6)
ZEB_EXPORT_THREADER(z_1i_d_1o, 6)
ZEB_EXPORT_THREADER(s_1i_c_1o, 6)
ZEB_EXPORT_THREADER(d_1i_z_1o, 6)
ZEB_EXPORT_THREADER(s_1i_2o, 7)
ZEB_EXPORT_THREADER(d_1i_2o, 7)
ZEB_EXPORT_THREADER(c_1i_2o, 7)
ZEB_EXPORT_THREADER(z_1i_2o, 7)
ZEB_EXPORT_THREADER(s_2i_1o, 7)
ZEB_EXPORT_THREADER(d_2i_1o, 7)
ZEB_EXPORT_THREADER(c_2i_1o, 7)
ZEB_EXPORT_THREADER(z_2i_1o, 7)
ZEB_EXPORT_THREADER(s_cs_2i_s_1o, 7)
ZEB_EXPORT_THREADER(d_cd_2i_d_1o, 7)
ZEB_EXPORT_THREADER(c_cc_2i_c_1o, 7)
ZEB_EXPORT_THREADER(z_cz_2i_z_1o, 7)
ZEB_EXPORT_THREADER(s_6i_1o, 11)
ZEB_EXPORT_THREADER(d_6i_1o, 11)

void zeb_vml_serv_LoadFunctions(void* kernel_module, zeb_vml_GetErrorCallBack* get_callback,
                                zeb_vml_SetErrorCallBack* set_callback, zeb_vml_GetMode* get_mode,
                                zeb_vml_SetMode* set_mode,
                                zeb_vml_SetInterfInputVectorPointer* set_input_vector,
                                zeb_vml_GetErrStatus* get_status,
                                zeb_vml_SetErrStatus* set_status) noexcept {
  using zeb::serv::bind;
  // Checked before the first lookup, so that a missing module gets its own message instead of that
  // of a missing service.
  if (kernel_module == nullptr) zeb::serv::give_up(zeb::core::message::vector_math_module_missing);
  bind(*get_callback, kernel_module, "zeb_vml_kernel_GetErrorCallBack", "_vmlGetErrorCallBack");
  bind(*set_callback, kernel_module, "zeb_vml_kernel_SetErrorCallBack", "_vmlSetErrorCallBack");
  bind(*get_mode, kernel_module, "zeb_vml_kernel_GetMode", "_vmlGetMode");
  bind(*set_mode, kernel_module, "zeb_vml_kernel_SetMode", "_vmlSetMode");
  bind(*set_input_vector, kernel_module, "zeb_vml_kernel_SetInterfInputVectorPointer",
       "_vmlSetInterfInputVectorPointer");
  bind(*get_status, kernel_module, "zeb_vml_kernel_GetErrStatus", "_vmlGetErrStatus");
  bind(*set_status, kernel_module, "zeb_vml_kernel_SetErrStatus", "_vmlSetErrStatus");
}

// The threaders do not ask this; they go by shortest_threaded_vector.
int zeb_vml_serv_GetMinN(int* n) noexcept {
  *n = 1;
  return 1;
}
