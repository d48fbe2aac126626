#include "core/direct_solver/store/panel_files.hpp"

#include <fcntl.h>
#include <pthread.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <utility>

#include "core/parallel.hpp"

namespace zeb::direct_solver {
namespace {

/// Another number after each fork, in both processes, since from then on they share their files.
int fork_number() {
  static std::atomic<int> forks = 0;
  const auto count = [] { ++forks; };
  static const bool has_handler = pthread_atfork(nullptr, count, count) == 0;
  // Without one, there may have been a fork before any call.
  return has_handler ? forks.load() : ++forks;
}

/// A program that has closed its standard streams may still print to them.
int clear_of_standard_streams(int descriptor) {
  if (descriptor > STDERR_FILENO) return descriptor;
  const int higher = fcntl(descriptor, F_DUPFD_CLOEXEC, STDERR_FILENO + 1);
  close(descriptor);
  return higher;
}

/// Negative if there is none to be had.
int open_nameless_file() {
  const char* const folder = std::getenv("TMPDIR");
  char name[PATH_MAX];
  const int length = std::snprintf(name, sizeof name, "%s/zeb-factor-XXXXXX",
                                   folder != nullptr && *folder != '\0' ? folder : P_tmpdir);
  if (length >= PATH_MAX) return -1;
  const int descriptor = mkostemp(name, O_CLOEXEC);
  if (descriptor < 0) return -1;
  unlink(name);
  return clear_of_standard_streams(descriptor);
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

/// What an extent has of one stripe.
struct file_piece {
  int file;
  offset place, size;
  offset start;  ///< In the extent.
};

class striped_extent {
 public:
  explicit striped_extent(file_extent extent)
      : extent_(extent), first_stripe_(extent.place / stripe_bytes) {}

  offset pieces() const {
    return extent_.size == 0 ? 0 : (end() - 1) / stripe_bytes - first_stripe_ + 1;
  }

  file_piece piece(offset index) const {
    const offset stripe = first_stripe_ + index;
    const offset first = std::max(stripe * stripe_bytes, extent_.place);
    return {.file = static_cast<int>(stripe % files),
            .place = stripe / files * stripe_bytes + first % stripe_bytes,
            .size = std::min((stripe + 1) * stripe_bytes, end()) - first,
            .start = first - extent_.place};
  }

  /// Whether move(piece) is true for all. What the system caches is only copied, and several
  /// threads copy faster than one. Pieces that lie `turn` apart go to the same thread.
  template <class Move>
  bool move_pieces(int turn, Move move) const {
    std::atomic<bool> is_complete = true;
    const auto wanted =
        std::min<offset>({extent_.size / stripe_bytes, turn, zeb_serv_get_max_threads()});
    core::run_sections(static_cast<int>(wanted), [&](int index, int sections) {
      for (offset k = 0; k < pieces() && is_complete; ++k) {
        if (k % turn % sections == index && !move(piece(k))) is_complete = false;
      }
    });
    return is_complete;
  }

 private:
  static constexpr offset files = panel_files::files_per_stream,
                          stripe_bytes = panel_files::stripe_bytes;

  offset end() const { return extent_.place + extent_.size; }

  file_extent extent_;
  offset first_stripe_;
};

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

panel_files::panel_files() {
  for (auto& of_stream : descriptors_) of_stream.fill(-1);
}

panel_files::~panel_files() { close_all(); }

void panel_files::start_over() {
  const int now = fork_number();
  if (std::exchange(fork_number_, now) != now) close_all();
}

void panel_files::close_all() {
  for (auto& of_stream : descriptors_) {
    for (int& descriptor : of_stream) {
      if (descriptor >= 0) close(std::exchange(descriptor, -1));
    }
  }
}

bool panel_files::read(file_extent extent, void* buffer) const {
  return striped_extent(extent).move_pieces(zeb_serv_get_max_threads(), [&](file_piece piece) {
    std::byte* const target = static_cast<std::byte*>(buffer) + piece.start;
    return move_all(piece.size, [&](offset done) {
      return pread(descriptors_[extent.stream][piece.file], target + done, piece.size - done,
                   piece.place + done);
    });
  });
}

// Each file has one thread, which may have to open it.
bool panel_files::write(file_extent extent, const void* buffer) {
  return striped_extent(extent).move_pieces(files_per_stream, [&](file_piece piece) {
    int& descriptor = descriptors_[extent.stream][piece.file];
    if (descriptor < 0) descriptor = open_nameless_file();
    const std::byte* const source = static_cast<const std::byte*>(buffer) + piece.start;
    return move_all(piece.size, [&](offset done) {
      return pwrite(descriptor, source + done, piece.size - done, piece.place + done);
    });
  });
}

void panel_files::announce(file_extent extent) const {
  const striped_extent striped(extent);
  for (offset k = 0; k < striped.pieces(); ++k) {
    const file_piece piece = striped.piece(k);
    posix_fadvise(descriptors_[extent.stream][piece.file], piece.place, piece.size,
                  POSIX_FADV_WILLNEED);
  }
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
