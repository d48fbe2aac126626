/// The services of the core behind the verbose line: what it tells of, and how it is written.
#pragma once

#include <cstdarg>
#include <cstdio>

#include "zeb/serv.h"

ZEB_DECLARE(void zeb_serv_get_version(zeb_version* version))

/// In GHz; 0 if the system does not tell.
ZEB_DECLARE(double zeb_serv_get_max_cpu_frequency())

/// The code of the reproducibility setting, when asked with 1. This core has none: 1, "off".
ZEB_DECLARE(int zeb_serv_cbwr_get(int what))

/// 0 while freed blocks are kept for the next request, as this core always does.
ZEB_DECLARE(int zeb_serv_get_fast_mm_status())

/// The file for verbose lines, from ZEB_VERBOSE_FILE at the first call; empty for standard output.
ZEB_DECLARE(const char* zeb_serv_verbose_output_file_mode())

ZEB_DECLARE(std::FILE* zeb_serv_fopen(const char* name, const char* mode))
ZEB_DECLARE(int zeb_serv_fclose(std::FILE* file))

/// Print a format with its `count` values. The second one writes to standard output, both lines
/// (mode 0) and the warnings that belong between them (mode 1).
ZEB_DECLARE(void zeb_serv_file_format_print(std::FILE* file, const char* format, int count, ...))
ZEB_DECLARE(void zeb_serv_format_print(int mode, const char* format, int count, ...))

/// Prints to standard output, like printf.
ZEB_DECLARE(__attribute__((format(printf, 1, 2))) int zeb_serv_printf_s(const char* format, ...))

/// Format into `size` bytes, cut off where they end and always terminated. Return the number of
/// characters stored.
ZEB_DECLARE(int zeb_serv_vsnprintf_s(char* buffer, size_t size, const char* format,
                                     std::va_list values))
ZEB_DECLARE(__attribute__((format(printf, 3, 4))) int zeb_serv_sprintf_s(char* buffer, size_t size,
                                                                         const char* format, ...))
