/// The verbose line of a timed call, and the banner before the first one.

#include "zeb_core/verbose.hpp"

#include <algorithm>
#include <array>
#include <atomic>
#include <span>

#include "zeb/serv.h"
#include "zeb_core/serv.hpp"

namespace zeb::serv {
namespace {

/// A text that drops what does not fit.
class line_buffer {
 public:
  // The attribute counts the hidden object as argument 1, so the format is 2 and the values start
  // at 3.
  __attribute__((format(printf, 2, 3))) void append(const char* format, ...) {
    std::va_list values;
    va_start(values, format);
    // Each append continues at the end of the text so far and is given only the room that is left.
    length_ += zeb_serv_vsnprintf_s(text_ + length_, sizeof text_ - length_, format, values);
    va_end(values);
  }

  const char* text() const { return text_; }

 private:
  char text_[400] = "";
  std::size_t length_ = 0;
};

struct named_code {
  int code;
  const char* name;
};

constexpr named_code reproducibility_names[] = {
    {1, "OFF"},   {2, "AUTO"},        {3, "COMPATIBLE"}, {4, "SSE2"},
    {6, "SSSE3"}, {7, "SSE4_1"},      {8, "SSE4_2"},     {9, "AVX"},
    {10, "AVX2"}, {11, "AVX512_VYN"}, {12, "AVX512"},    {13, "AVX512_VYN_E1"}};
constexpr named_code interface_names[] = {
    {1, "lp64"}, {2, "ilp64"}, {-1, "cdecl"}, {-2, "stdcall"}};
constexpr named_code domains[] = {{1, "BLAS"}, {2, "FFT"}, {3, "VML"}, {4, "VORTANE"}};

/// The name of a code; one that has none is spelt by the format `unknown`.
std::array<char, 31> name_of(int code, std::span<const named_code> names, const char* unknown) {
  std::array<char, 31> text;
  const auto found = std::ranges::find(names, code, &named_code::code);
  if (found != names.end()) {
    zeb_serv_sprintf_s(text.data(), text.size(), "%s", found->name);
  } else {
    // The reproducibility code 5 is not in its table, so the format "?%x" turns it into "?5".
    zeb_serv_sprintf_s(text.data(), text.size(), unknown, code);
  }
  return text;
}

void append_duration(line_buffer& line, double seconds) {
  const double milliseconds = seconds * 1000, microseconds = milliseconds * 1000;
  // The bounds below are strict: 0.0025 gives "2.50ms", exactly 1 second gives "1000.00ms", and
  // half a microsecond gives "500ns". Zero and negative times end here.
  if (seconds <= 0) return line.append("%.2fs", 0.0);
  if (seconds > 1) return line.append("%.2fs", seconds);
  if (milliseconds > 1) return line.append("%.2fms", milliseconds);
  if (microseconds > 1) return line.append("%.2fus", microseconds);
  line.append("%.0fns", microseconds * 1000);
}

line_buffer state_text(double seconds) {
  line_buffer line;
  append_duration(line, seconds);
  line.append(" CNR:%s", name_of(zeb_serv_cbwr_get(1), reproducibility_names, "?%x").data());
  line.append(" Dyn:%d", zeb_serv_get_dynamic());
  // Inverted: a status of 0 is shown as 1, and any other as 0.
  line.append(" FastMM:%d", zeb_serv_get_fast_mm_status() == 0);
  line.append(" TID:%-2d", 0);

  const int threads = zeb_serv_get_max_threads();
  line.append(" NThr:%d", threads);
  for (const named_code& domain : domains) {
    const int domain_threads = zeb_serv_domain_get_max_threads(domain.code);
    // A domain is listed only where it differs from the overall number. The domain query answers
    // 1, so 8 threads give "NThr:8,BLAS:1,FFT:1,VML:1,VORTANE:1", and 1 thread gives just
    // "NThr:1".
    if (domain_threads != threads) line.append(",%s:%d", domain.name, domain_threads);
  }
  return line;
}

line_buffer banner_text(int iface) {
  zeb_version version;
  zeb_serv_getversion(&version);

  line_buffer line;
  line.append("ZEB_VERBOSE Tarnu(R) ZEB %d.%d", version.major, version.minor);
  if (version.update > 0) line.append(" Update %d", version.update);
  line.append(" %s build %s for %s %s", version.status, version.build, version.architecture,
              version.processor);
  line.append(", %s", "Win");
  line.append(" %.2fGHz", zeb_serv_getmaxcpufrequency());
  // An interface of 0 is left out; one without a name, such as 3, shows as "iface3".
  if (iface != 0) line.append(" %s", name_of(iface, interface_names, "iface%x").data());
  line.append(" %s", "tbb_thread");
  return line;
}

/// Appends to the core's output file; prints if there is none or it cannot be opened.
template <class... Texts>
void write(const char* format, Texts... texts) {
  constexpr int line_mode = 0, warning_mode = 1, count = sizeof...(texts);
  // The file is opened and closed again for each write. If it cannot be opened, the warning comes
  // first and the text itself is still printed.
  if (const char* const name = zeb_serv_verbose_output_file_mode(); *name != '\0') {
    if (std::FILE* const file = zeb_serv_fopen(name, "a")) {
      zeb_serv_file_format_print(file, format, count, texts...);
      zeb_serv_fclose(file);
      return;
    }
    zeb_serv_format_print(warning_mode, "ZEB_VERBOSE WARNING: %s\n", 1,
                          "unable to open output file. Print to STDOUT");
  }
  zeb_serv_format_print(line_mode, format, count, texts...);
}

constinit std::atomic<bool> banner_written = false;
// Two locks are enough to keep the banner and the lines apart, since no thread reaches its line
// before the banner is written.
constinit int banner_lock = 0, line_lock = 0;

void write_banner_once(int iface) {
  if (banner_written.load(std::memory_order_acquire)) return;
  // Built before the lock is taken, so the services it asks do not run under it. Threads that race
  // here may each build a banner, and all but one drop theirs.
  const line_buffer banner = banner_text(iface);
  const core::word_lock lock(banner_lock);
  if (banner_written) return;
  write("%s\n", banner.text());
  // Set only after the write. Set earlier, it would let another thread's line overtake the banner.
  banner_written.store(true, std::memory_order_release);
}

void print_verbose_info(int iface, const char* call, double seconds) {
  // The state is gathered before any lock is held; only the writing is serialized.
  const line_buffer state = state_text(seconds);
  write_banner_once(iface);
  const core::word_lock lock(line_lock);
  write("ZEB_VERBOSE %s %s\n", call, state.text());
}

}  // namespace
}  // namespace zeb::serv

void zeb_serv_print_verbose_info(int iface, const char* call, double seconds) noexcept {
  zeb::serv::print_verbose_info(iface, call, seconds);
}
