/// The files of a factor on disk: images of the arrays that would hold its values in memory.
#pragma once

#include <array>

#include "zeb_core/direct_solver/records.hpp"
#include "zeb_core/direct_solver/streams.hpp"

namespace zeb::direct_solver {

/// Some bytes of a stream.
struct file_extent {
  int stream;
  offset place, size;
};

/// The system lets one thread at a time write to a file, so a stream is dealt to several files,
/// stripe by stripe. A file is made in TMPDIR when it is first written, and unlinked at once:
/// nothing stays behind, however the process ends. Reads may run side by side.
class panel_files : public attachment {
 public:
  static constexpr int files_per_stream = 4;
  static constexpr offset stripe_bytes = 1 << 20;

  panel_files();
  panel_files(const panel_files&) = delete;
  panel_files& operator=(const panel_files&) = delete;
  ~panel_files() override;

  /// For each new factorization. Files that a fork has shared are left to the other process.
  void start_over();

  /// Both are false unless every byte has been moved. A long transfer may go parallel.
  [[nodiscard]] bool read(file_extent extent, void* buffer) const;
  [[nodiscard]] bool write(file_extent extent, const void* buffer);

  /// Tells the system what will be read next.
  void announce(file_extent extent) const;

 private:
  void close_all();

  std::array<std::array<int, files_per_stream>, 2> descriptors_;
  int fork_number_ = 0;  ///< As it was when the files were this process's own.
};

inline file_extent file_extent_of(const factor_layout& layout, int stream, supernode_range range,
                                  offset element_size) {
  return {stream, stream_start(layout, stream, range.first) * element_size,
          stream_size(layout, stream, range) * element_size};
}

/// The longest run at the front of a range, or at its back, that has at most `room` values.
supernode_range leading_run(const factor_layout& layout, int stream, supernode_range range,
                            offset room);
supernode_range trailing_run(const factor_layout& layout, int stream, supernode_range range,
                             offset room);

/// The values that the budget allows each stream in memory: at least two of the largest panel.
offset budget_per_stream(const solver_state_base& state, offset element_size);

}  // namespace zeb::direct_solver
