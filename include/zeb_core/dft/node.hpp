/// The records of a Fourier transform that layer and core share.
#pragma once

#include <atomic>
#include <cstdint>
#include <type_traits>

#include "zeb/dft.h"
#include "zeb_core/array.hpp"

/// What a transform may ask of the threading layer. The arguments before a work function say how
/// many threads it could use; those that it gets before its own say which of them it is.
struct zeb_dft_services {
  using work_2 = int (*)(int ithr, int nthr, void*, void*, void*, void*);
  using work_3 = int (*)(int index, int slot, int nslots, void* arg);
  using work_5 = int (*)(int ithr, int nthr, int inner_ithr, int inner_nthr, int slot, void* arg);

  /// Null until the table is filled.
  int (*in_parallel)();
  void (*set_dynamic)(int);
  int (*get_dynamic)();
  int (*cores_per_package)();
  int (*packages)();
  /// The core's own; the layer leaves it alone.
  void (*reserved)();
  int (*run_2[2])(int, work_2, void*, void*, void*, void*);
  int (*run_3[2])(int, work_3, void*);
  int (*run_5)(int, int, work_5, void*);
  void (*set_nested)(int);
  int (*get_nested)();
};

namespace zeb::dft {

using node = zeb_dft_node;

enum precision : int { single_precision, double_precision };

/// Also the sign by which the core's stages are told it.
enum direction : int { forward = 1, backward = -1 };

/// The strides are those of a forward transform, each in the elements of its side.
struct dimension {
  int length;
  std::int64_t input_stride = 0, output_stride = 0;
};

/// The number of transforms in a call, and the elements of input and output of each.
struct batch {
  int transforms = 1;
  std::int64_t input_length = 0, output_length = 0;
};

struct settings {
  int placement = ZEB_DFT_IN_PLACE;
  int real_form = ZEB_DFT_HALF_SPECTRUM;
};

/// Transforms one line of the node's length; `scratch` has the node's `scratch_bytes`.
using compute_entry = int (*)(const void* source, void* destination, const node*, void* scratch);

/// What a node has for each direction in each precision.
template <class Value>
struct by_direction {
  Value forward, backward;

  const Value& operator[](direction way) const { return way == dft::forward ? forward : backward; }
};

/// The core's tables for one node, which only it can read.
struct tables {
  virtual ~tables() = default;
};

/// A transform of length n1 n2 as n2 transforms of length n1, twiddles, and n1 of length n2.
struct four_step_plan {
  enum mode_type : int {
    /// The first stage fills a work buffer, whose rows the layer transforms and scatters.
    by_rows = 0,
    /// The first stage transposes on its way into the output; in place, like `transposed_first`.
    direct = 1,
    /// The data are transposed into the output, and both stages work there.
    transposed_first = -1,
  };

  int n1 = 0, n2 = 0;
  /// The distance between the rows of a work buffer.
  int ld = 0;
  owned<node> first_stage, last_stage;
  mode_type mode = by_rows;

  /// Room for n1 ld elements, lent to one call at a time.
  array<std::byte> cached_buffer;
  int lock_word = 0;
  std::atomic<bool> busy = false;
};

}  // namespace zeb::dft

/// One dimension of a transform. The first node, the head, also describes the whole.
struct zeb_dft_node {
  static constexpr unsigned char needs_commit = 16;

  template <class R>
  R scale(zeb::dft::direction way) const {
    return std::is_same_v<R, float> ? single_scale[way] : static_cast<R>(double_scale[way]);
  }

  template <class R>
  zeb::dft::compute_entry entry(zeb::dft::direction way) const {
    return (std::is_same_v<R, float> ? single_entry : double_entry)[way];
  }

  // What is asked for; a commit reads it on the head.
  zeb::dft::precision precision;
  int domain;
  int allocator_choice = 0;
  unsigned char flags = needs_commit;
  zeb::array<zeb::dft::dimension> dimensions = {};
  zeb::dft::batch asked_batch = {};
  zeb::dft::by_direction<double> asked_scale = {1, 1};
  zeb::dft::settings settings = {};
  /// Derives the strides and the batch from the settings.
  void (*set_up)(zeb_dft_node*) = nullptr;
  zeb_dft_services services = {};

  // What the layer's commit writes into every node.
  zeb_dft_node *previous = nullptr, *next = nullptr;
  int rank = 0, index = 0;
  int length = 0;
  /// Halved in dimension 0, whatever the domain.
  int complex_length = 0;
  std::int64_t input_stride = 0, output_stride = 0;
  /// Of the lengths up to this node; on the head, of all.
  std::int64_t product = 0, complex_product = 0;
  int largest_length = 0, highest_bit = 0;
  bool is_no_power_of_two = false;
  zeb::dft::batch batch = {};
  /// All 1, except on one node of the chain.
  zeb::dft::by_direction<double> double_scale = {1, 1};
  zeb::dft::by_direction<float> single_scale = {1, 1};
  /// The layer's own threads, planned and allowed: 1 on a committed head.
  int layer_threads = 0, layer_thread_limit = 0;

  // What the core's commit adds; the layer's clears the first.
  bool is_planned = false;
  zeb::owned<zeb::dft::tables> tables = {};
  zeb::dft::by_direction<zeb::dft::compute_entry> single_entry = {}, double_entry = {};
  std::size_t scratch_bytes = 0;
  zeb::owned<zeb::dft::four_step_plan> four_step = {};
};
