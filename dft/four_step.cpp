/// Long complex transforms by the four-step method. The input is a matrix x[j2 + n2 j1]; the first
/// stage transforms along j1 and applies the twiddles, the last one along j2, and the result lies
/// at [k1 + n1 k2]. The plan's mode says where the transposition between the two orders happens.

#include "dft/allocators.hpp"
#include "zeb_core/define.hpp"
#include "zeb_core/dft/routines.hpp"
#include "zeb_core/scratch.hpp"
#include "zeb_core/split.hpp"
#include "zeb_core/trans.hpp"

namespace zeb::dft {
namespace {

template <class T>
using work_memory = scratch<T, allocate_without_arena, deallocate_without_arena>;

/// The plan's cached buffer if no other call has it, else one of its own.
template <class T>
class row_buffer {
 public:
  explicit row_buffer(four_step_plan& plan) : plan_(plan), has_cached_(claim(plan)) {
    if (!has_cached_) own_ = work_memory<T>(elements(plan.n1, plan.ld), 64);
  }

  ~row_buffer() {
    if (!has_cached_) return;
    const core::word_lock lock(plan_.lock_word);
    plan_.busy.store(false, std::memory_order_release);
  }

  row_buffer(const row_buffer&) = delete;
  row_buffer& operator=(const row_buffer&) = delete;

  T* data() const {
    return has_cached_ ? reinterpret_cast<T*>(plan_.cached_buffer.data()) : own_.data();
  }

 private:
  static bool claim(four_step_plan& plan) {
    if (plan.busy.load(std::memory_order_acquire)) return false;
    const core::word_lock lock(plan.lock_word);
    return !plan.busy.exchange(true, std::memory_order_acquire);
  }

  four_step_plan& plan_;
  bool has_cached_;
  work_memory<T> own_;
};

/// Calls body(scratch) with what the stage asks for, which may be nothing.
template <class Body>
int with_scratch_of(const node& stage, Body body) {
  if (stage.scratch_bytes == 0) return body(nullptr);
  const work_memory<std::byte> block(stage.scratch_bytes, 4096);
  return block ? body(block.data()) : ZEB_DFT_NO_MEMORY;
}

template <class T>
struct long_transform {
  using R = real_t<T>;

  const node& head;
  four_step_plan& plan;
  direction way;
  T* output;

  /// Without a destination, in place on transposed data.
  int first_stage(T* source, T* destination) const {
    return with_scratch_of(*plan.first_stage, [&](void* block) {
      return core::dft_first_stage(&head, plan.n1, plan.n2, source, destination,
                                   plan.first_stage->entry<R>(way), plan.n2, block, &plan, 0, way);
    });
  }

  int last_stage_in_core() const {
    const node& stage = *plan.last_stage;
    return with_scratch_of(stage, [&](void* block) {
      return core::dft_last_stage(output, plan.n1, plan.n2, plan.ld, stage.entry<R>(way), plan.n1,
                                  &stage, block, head.scale<R>(way));
    });
  }

  /// The rows go out while they are in the cache, as soon as they fill whole lines of the output.
  int last_stage_by_rows(T* rows, void* block) const {
    constexpr int rows_per_scatter = 128 / sizeof(T);
    const node& stage = *plan.last_stage;
    const R scale = head.scale<R>(way);
    for (int index = 0; index < blocks_for(plan.n1, rows_per_scatter); ++index) {
      const share batch = nth_block(index, rows_per_scatter, plan.n1);
      for (int k = batch.first; k < batch.end(); ++k) {
        T* const row = at(rows, plan.ld, 0, k);
        if (const int status = stage.entry<R>(way)(row, row, &stage, block)) return status;
        if (scale != 1) core::dft_scale(plan.n2, scale, row, 1);
      }
      core::dft_scatter(plan.n2, batch.count, at(rows, plan.ld, 0, batch.first), plan.ld,
                        output + batch.first, plan.n1, 1);
    }
    return ZEB_DFT_SUCCESS;
  }

  int through_rows(T* input) const {
    const row_buffer<T> buffer(plan);
    if (buffer.data() == nullptr) return ZEB_DFT_NO_MEMORY;
    if (const int status = first_stage(input, buffer.data())) return status;
    return with_scratch_of(*plan.last_stage,
                           [&](void* block) { return last_stage_by_rows(buffer.data(), block); });
  }

  int first_stage_into_output(T* input, bool in_place) const {
    if (in_place) {
      core::imatcopy('C', 'T', plan.n2, plan.n1, T{1}, output, plan.n2, plan.n1);
    } else if (plan.mode == four_step_plan::transposed_first) {
      core::omatcopy('C', 'T', plan.n2, plan.n1, T{1}, input, plan.n2, output, plan.n1);
    } else {
      return first_stage(input, output);
    }
    return first_stage(output, nullptr);
  }
};

template <class T, direction way>
int via_2d(const T* input, T* output, node* head) {
  // Only a transform in place writes to it.
  T* const source = const_cast<T*>(input);
  const bool in_place = head->settings.placement == ZEB_DFT_IN_PLACE;
  const long_transform<T> transform{*head, *head->four_step, way, in_place ? source : output};

  if (transform.plan.mode == four_step_plan::by_rows) return transform.through_rows(source);
  if (const int status = transform.first_stage_into_output(source, in_place)) return status;
  return transform.last_stage_in_core();
}

}  // namespace
}  // namespace zeb::dft

#define ZEB_EXPORT_VIA_2D(p, T, R)                                                \
  ZEB_DEFINE(zeb_dft_##p##1d_via_2d_f, 3, zeb::dft::via_2d<T, zeb::dft::forward>) \
  ZEB_DEFINE(zeb_dft_##p##1d_via_2d_b, 3, zeb::dft::via_2d<T, zeb::dft::backward>)
ZEB_FOR_COMPLEX_TYPES(ZEB_EXPORT_VIA_2D)
