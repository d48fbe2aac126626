/*
 * Checks the banner and the lines that verbose mode prints, on standard output or in a file. The
 * program defines four service functions itself, so reproducibility, memory status, version and
 * frequency come from variables and constants here and the text is predictable. The banner appears
 * once per process: tests that compare whole output run in a fresh process, and the others only
 * look for a part of it.
 */
#include "zeb_core/verbose.hpp"

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "tests/support/application.hpp"
#include "tests/support/fresh_process.hpp"
#include "zeb/serv.hpp"

namespace {

// Shared by all tests in this process, so a test that changes them here must restore them, as the
// line tests expect their defaults.
int reproducibility = 1, fast_mm_status = 0;
zeb_version version{7, 1, 0, "first", "second", "third", "fourth"};

}  // namespace

int zeb_serv_cbwr_get(int) noexcept { return reproducibility; }
int zeb_serv_get_fast_mm_status() noexcept { return fast_mm_status; }
void zeb_serv_get_version(zeb_version* record) noexcept { *record = version; }
double zeb_serv_get_max_cpu_frequency() noexcept { return 2.5; }

namespace zeb::test {
namespace {

// Stops short of the interface name, which the banner puts before the thread layer. An update of 0
// is not mentioned.
const std::string banner_start =
    "ZEB_VERBOSE Tarnu(R) ZEB 7.1 first build second for fourth third, Win 2.50GHz";
const std::string banner = banner_start + " tbb_thread\n";
const std::string line = "ZEB_VERBOSE F() 2.00s CNR:OFF Dyn:1 FastMM:1 TID:0  NThr:1\n";

std::string printed(double seconds = 2, int iface = 0, int threads = 1) {
  // The override lasts for this one call and decides the NThr that the line shows.
  const thread_override count(threads);
  testing::internal::CaptureStdout();
  zeb_serv_print_verbose_info(iface, "F()", seconds);
  return testing::internal::GetCapturedStdout();
}

TEST(verbose_line, spells_the_duration_in_its_unit) {
  // Seconds are used only above 1, so exactly 1 reads 1000.00ms. Nanoseconds have no decimals, and
  // zero or a negative duration reads 0.00s.
  const std::pair<double, std::string> cases[] = {
      {2.5, "2.50s"},  {1, "1000.00ms"}, {0.0042, "4.20ms"}, {2.5e-6, "2.50us"},
      {5e-7, "500ns"}, {0, "0.00s"},     {-1, "0.00s"}};
  for (const auto& [seconds, text] : cases) {
    // The text on both sides is part of the pattern, so extra digits or another unit cannot slip
    // through.
    EXPECT_PRED_FORMAT2(testing::IsSubstring, "F() " + text + " CNR:", printed(seconds));
  }
}

TEST(verbose_line, tells_the_state) {
  // A code without a name is printed in hexadecimal after a question mark: 20 becomes ?14.
  const std::pair<int, std::string> cases[] = {
      {3, "COMPATIBLE"}, {13, "AVX512_VYN_E1"}, {5, "?5"}, {20, "?14"}};
  fast_mm_status = 2;
  for (const auto& [code, name] : cases) {
    reproducibility = code;
    EXPECT_PRED_FORMAT2(
        testing::IsSubstring,
        " CNR:" + name + " Dyn:1 FastMM:0 TID:0  NThr:4,BLAS:1,FFT:1,VML:1,VORTANE:1\n",
        printed(2, 0, 4));
  }
  // Puts back what the tests after this one rely on.
  reproducibility = 1;
  fast_mm_status = 0;
}

TEST(verbose_banner, comes_once_and_names_the_interface) {
  // An unnamed interface is also spelled in hexadecimal: 26 becomes iface1a.
  const std::pair<int, std::string> cases[] = {
      {0, ""}, {1, " lp64"}, {-2, " stdcall"}, {26, " iface1a"}};
  for (const auto& interface : cases) {
    in_fresh_process([&] {
      const auto& [iface, name] = interface;
      EXPECT_EQ(printed(2, iface), banner_start + name + " tbb_thread\n" + line);
      EXPECT_EQ(printed(2, iface), line);
    });
  }
}

TEST(verbose_banner, names_an_update_and_is_cut_at_399_characters) {
  in_fresh_process([] {
    // The text before the status takes 38 characters, so 361 of the 1000 remain. The line break
    // comes on top of the 399.
    const std::string endless(1000, 'x');
    version.update = 3;
    version.status = endless.c_str();
    EXPECT_EQ(printed(),
              ("ZEB_VERBOSE Tarnu(R) ZEB 7.1 Update 3 " + endless).substr(0, 399) + '\n' + line);
  });
}

TEST(verbose_file, gains_one_banner_and_the_lines_of_all_threads) {
  in_fresh_process([] {
    const std::string path = testing::TempDir() + "zeb_verbose_" + std::to_string(getpid());
    // The temporary stream closes at the end of the statement, so the text is on disk before the
    // library appends to it.
    std::ofstream(path) << "earlier\n";
    setenv("ZEB_VERBOSE_FILE", path.c_str(), 1);
    on_threads(8, [](int) {
      // The override belongs to a thread, so each one needs its own to print NThr:1.
      const thread_override serial(1);
      zeb_serv_print_verbose_info(0, "F()", 2);
    });
    EXPECT_EQ(printed(), "");

    std::string expected = "earlier\n" + banner;
    // Eight lines come from the threads and one from printed(). They are all alike, so their order
    // does not matter.
    for (int call = 0; call < 9; ++call) expected += line;
    EXPECT_EQ((std::stringstream() << std::ifstream(path).rdbuf()).str(), expected);
    std::filesystem::remove(path);
  });
}

TEST(verbose_file, that_cannot_be_opened_gives_way_to_standard_output) {
  in_fresh_process([] {
    const std::string warning =
        "ZEB_VERBOSE WARNING: unable to open output file. Print to STDOUT\n";
    // /dev/null is no directory, so opening a file below it fails for every user.
    setenv("ZEB_VERBOSE_FILE", "/dev/null/file", 1);
    // The first call warns twice, before the banner and before the line, because each tries the
    // file again.
    EXPECT_EQ(printed(), warning + banner + warning + line);
    EXPECT_EQ(printed(), warning + line);
  });
}

}  // namespace
}  // namespace zeb::test
