/// What the core keeps on a committed node, and how it spreads lines over the threads.
#pragma once

#include <atomic>
#include <optional>

#include "core/dft/transforms.hpp"
#include "core/parallel.hpp"
#include "zeb_core/scratch.hpp"

namespace zeb::dft {

/// A node has the transforms that its place asks for.
template <class R>
struct tables_of : tables {
  std::optional<line_transform<R>> line;
  std::optional<real_transform<R>> real;
  std::optional<lines_transform<R>> lines;
};

template <class R>
const tables_of<R>& tables_on(const node& owner) {
  return static_cast<const tables_of<R>&>(*owner.tables);
}

/// Calls body(item, work) for `items` pieces of `item_length` elements each, in parallel if they
/// are worth it. `work` has the stage's `scratch_bytes`: the caller's, or a thread's own; a thread
/// that is refused leaves the items to the others.
template <class T, class Body>
void share_out(const node& stage, std::int64_t items, std::int64_t item_length, void* work,
               Body body) {
  constexpr std::int64_t elements_per_claim = 8192;
  const std::int64_t claim = elements_per_claim / item_length + 1;
  const std::int64_t threads = std::min<std::int64_t>(zeb_serv_get_max_threads(), items / claim);

  std::atomic<std::int64_t> next = 0;
  const auto take_items = [&](void* own_work) {
    for (std::int64_t first; (first = next.fetch_add(claim)) < items;) {
      for (auto item = first; item < std::min(first + claim, items); ++item) {
        body(item, static_cast<T*>(own_work));
      }
    }
  };
  core::run_sections(static_cast<int>(threads), [&](int section, int) {
    if (section == 0) return take_items(work);
    if (const scratch<std::byte> own(stage.scratch_bytes); own) take_items(own.data());
  });
}

/// Transforms `count` lines from line `first` on, in each of `planes` planes that lie `distance`
/// apart.
template <class R, class T = std::complex<R>>
void transform_lines(const node& stage, lines_at<const T> from, lines_at<T> to, course<R> how,
                     void* work, std::int64_t first, std::int64_t count, std::int64_t planes = 1,
                     std::int64_t distance = 0) {
  const lines_transform<R>& transform = *tables_on<R>(stage).lines;
  const int size = transform.group_size();
  const std::int64_t groups = (count + size - 1) / size;
  share_out<T>(stage, planes * groups, elements(size, stage.length), work, [&](auto item, T* own) {
    const std::int64_t done = item % groups * size, line = first + done;
    lines_at<const T> source = from.from(line);
    lines_at<T> target = to.from(line);
    source.data += item / groups * distance;
    target.data += item / groups * distance;
    transform(source, target, static_cast<int>(line), std::min<std::int64_t>(size, count - done),
              how, own);
  });
}

}  // namespace zeb::dft
