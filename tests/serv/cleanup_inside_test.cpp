/*
 * Checks that cleanups run from the last pushed to the first and once each, and that a ninth
 * waiting entry ends the process with code 3.
 */
#include "serv/cleanup.hpp"

#include <gtest/gtest.h>

#include <string>

namespace zeb::serv {
namespace {

std::string letters_seen;

void note(void* letter) { letters_seen += *static_cast<char*>(letter); }

TEST(cleanup_stack, runs_the_last_entry_first_and_each_once) {
  std::string letters = "abc";
  push_cleanup(note, &letters[0]);
  // This entry pushes another while the stack is being run, which must still come before a.
  push_cleanup([](void* letter) { push_cleanup(note, letter); }, &letters[1]);
  push_cleanup(note, &letters[2]);
  run_cleanups();
  run_cleanups();
  EXPECT_EQ(letters_seen, "cba");
}

TEST(cleanup_stack, ends_the_process_at_the_ninth_entry) {
  const auto nothing = [](void*) {};
  for (int entry = 0; entry < 8; ++entry) push_cleanup(nothing, nullptr);
  EXPECT_EXIT(push_cleanup(nothing, nullptr), testing::ExitedWithCode(3), "^$");
  // The exit took place in a child process, so eight entries remain here.
  run_cleanups();
}

}  // namespace
}  // namespace zeb::serv
