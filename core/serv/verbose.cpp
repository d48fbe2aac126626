/*
 * Reports the library's version, processor and clock rate, and wraps the C library's files and
 * formatted printing in functions that do not throw. Facts about the machine come from CPU
 * detection and from the first match in a system file. Bounded formatting ends in
 * zeb_serv_vsnprintf_s, which also cuts the output file's name to its buffer. The other printing
 * functions pass their arguments straight to the C library.
 */
#include "zeb_core/verbose.hpp"

#include <algorithm>
#include <array>
#include <climits>
#include <cstdlib>

#include "zeb_core/serv.hpp"
#include "zeb_core/simd.hpp"

namespace {

/// The number in the first line of a file that matches a `scanf` pattern, or 0.
double number_in(const char* path, const char* pattern) {
  std::FILE* const file = std::fopen(path, "re");
  if (file == nullptr) return 0;
  double number = 0;
  char line[256];
  while (std::fgets(line, sizeof line, file) != nullptr) {
    // A blank in the pattern matches any run of blanks or tabs, so a line padded with tabs before
    // its colon still fits.
    if (std::sscanf(line, pattern, &number) == 1) break;
  }
  std::fclose(file);
  return number;
}

const char* instruction_set() {
  switch (zeb_serv_cpu_detect()) {
    case zeb::core::avx512:
      return "AVX-512 processors";
    case zeb::core::avx2:
      return "AVX2 processors";
    default:
      return "SSE2 processors";
  }
}

}  // namespace

void zeb_serv_get_version(zeb_version* version) noexcept {
  *version = {.major = ZEB_VERSION_MAJOR,
              .minor = ZEB_VERSION_MINOR,
              .update = ZEB_VERSION_PATCH,
              .status = "Development",
              .build = ZEB_BUILD_TYPE,
              .processor = instruction_set(),
              .architecture = "x86-64"};
}

// In gigahertz: the first file counts in kilohertz, so 3500000 gives 3.5, and the second in
// megahertz, so 2400 gives 2.4. The result is 0 if neither yields a number.
double zeb_serv_get_max_cpu_frequency() noexcept {
  const double kilohertz =
      number_in("/sys/devices/system/cpu/cpu0/cpufreq/cpuinfo_max_freq", "%lf");
  // A virtual machine knows only its nominal frequency.
  return kilohertz > 0 ? kilohertz / 1e6 : number_in("/proc/cpuinfo", "cpu MHz : %lf") / 1e3;
}

int zeb_serv_cbwr_get(int) noexcept { return 1; }

int zeb_serv_get_fast_mm_status() noexcept { return 0; }

const char* zeb_serv_verbose_output_file_mode() noexcept {
  // Filled once, even if several threads call at the same time, so later changes to the
  // environment go unseen and the returned pointer stays valid.
  static const auto name = [] {
    std::array<char, PATH_MAX + 1> copy{};
    // A privileged program must not let its invoker choose a file to write to.
    if (const char* const value = secure_getenv("ZEB_VERBOSE_FILE")) {
      zeb_serv_sprintf_s(copy.data(), copy.size(), "%s", value);
    }
    return copy;
  }();
  return name.data();
}

std::FILE* zeb_serv_fopen(const char* name, const char* mode) noexcept {
  return std::fopen(name, mode);
}

int zeb_serv_fclose(std::FILE* file) noexcept { return std::fclose(file); }

void zeb_serv_file_format_print(std::FILE* file, const char* format, int count, ...) noexcept {
  std::va_list values;
  va_start(values, count);
  std::vfprintf(file, format, values);
  va_end(values);
}

void zeb_serv_format_print(int, const char* format, int count, ...) noexcept {
  std::va_list values;
  va_start(values, count);
  std::vprintf(format, values);
  va_end(values);
  std::fflush(stdout);
}

int zeb_serv_vsnprintf_s(char* buffer, size_t size, const char* format,
                         std::va_list values) noexcept {
  if (size == 0) return 0;
  const int wanted = std::vsnprintf(buffer, size, format, values);
  // vsnprintf returns the length of the whole text, or a negative number on failure. With a size
  // of 8 and 12 characters wanted, 7 are stored and returned; a failure leaves an empty string.
  const size_t stored = std::min<size_t>(std::max(wanted, 0), size - 1);
  buffer[stored] = '\0';
  return static_cast<int>(stored);
}

int zeb_serv_sprintf_s(char* buffer, size_t size, const char* format, ...) noexcept {
  std::va_list values;
  va_start(values, format);
  const int stored = zeb_serv_vsnprintf_s(buffer, size, format, values);
  va_end(values);
  return stored;
}

int zeb_serv_printf_s(const char* format, ...) noexcept {
  std::va_list values;
  va_start(values, format);
  const int printed = std::vprintf(format, values);
  va_end(values);
  return printed;
}
