#include "core/direct_solver/store/panel_files.hpp"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>

#include "core/parallel.hpp"

namespace zeb::direct_solver {
namespace {

/// Negative if there is none to be had.
int open_nameless_file() {
  const char* const folder = std::getenv("TMPDIR");
  char name[PATH_MAX];
  const int length = std::snprintf(name, sizeof name, "%s/zeb-factor-XXXXXX",
                                   folder != nullptr && *folder != '\0' ? folder : P_tmpdir);
  if (length >= PATH_MAX) return -1;
  const int descriptor = mkostemp(name, O_CLOEXEC);
  if (descriptor >= 0) unlink(name);
  return descriptor;
}

/// Calls move(bytes done) until all are; it answers as pread and pwrite do.
template <class Move>
bool move_all(offset size, Move move) {
  for (offset done = 0; done < size;) {
    const ssize_t moved = move(done);
    if (moved > 0) {
      done += moved;
    } else if (moved == 0 || errno != EINTR) {
      return false;
    }
  }
  return true;
}

/// The largest count up to `most` that fits, given that every smaller one does too.
template <class Fits>
int largest_count(int most, Fits fits) {
  int least = 0;
  while (least < most) {
    const int middle = most - (most - least) / 2;
    fits(middle) ? least = middle : most = middle - 1;
  }
  return least;
}

}  // namespace

panel_files::~panel_files() {
  for (const int descriptor : descriptors_) {
    if (descriptor >= 0) close(descriptor);
  }
}

// What the system has cached is only copied, and several threads copy faster than one.
bool panel_files::read(file_extent extent, void* buffer) const {
  constexpr offset least_share = 1 << 20;
  std::atomic<bool> is_complete = true;
  const auto read_share = [&](int index, int sections) {
    const offset first = extent.size * index / sections, end = extent.size * (index + 1) / sections;
    const auto read_rest = [&](offset done) {
      return pread(descriptors_[extent.stream], static_cast<std::byte*>(buffer) + first + done,
                   end - first - done, extent.place + first + done);
    };
    if (!move_all(end - first, read_rest)) is_complete = false;
  };
  const offset sections = std::min<offset>(extent.size / least_share, zeb_serv_get_max_threads());
  sections <= 1 ? read_share(0, 1) : core::run_sections(static_cast<int>(sections), read_share);
  return is_complete;
}

bool panel_files::write(file_extent extent, const void* buffer) {
  int& descriptor = descriptors_[extent.stream];
  if (descriptor < 0) descriptor = open_nameless_file();
  return move_all(extent.size, [&](offset done) {
    return pwrite(descriptor, static_cast<const std::byte*>(buffer) + done, extent.size - done,
                  extent.place + done);
  });
}

void panel_files::announce(file_extent extent) const {
  if (extent.size == 0) return;  // That would stand for the rest of the file.
  posix_fadvise(descriptors_[extent.stream], extent.place, extent.size, POSIX_FADV_WILLNEED);
}

supernode_range leading_run(const factor_layout& layout, int stream, supernode_range range,
                            offset room) {
  const auto run = [&](int count) { return supernode_range{range.first, range.first + count - 1}; };
  return run(largest_count(range.last - range.first + 1, [&](int count) {
    return stream_size(layout, stream, run(count)) <= room;
  }));
}

supernode_range trailing_run(const factor_layout& layout, int stream, supernode_range range,
                             offset room) {
  const auto run = [&](int count) { return supernode_range{range.last - count + 1, range.last}; };
  return run(largest_count(range.last - range.first + 1, [&](int count) {
    return stream_size(layout, stream, run(count)) <= room;
  }));
}

offset budget_per_stream(const solver_state_base& state, offset element_size) {
  const int streams = is_unsymmetric(state.type) ? 2 : 1;
  return std::max(state.settings.memory_bytes / element_size / streams, 2 * state.largest_panel);
}

}  // namespace zeb::direct_solver
