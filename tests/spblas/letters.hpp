/// How each format reads its option letters, told a second time and apart from the drivers.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "tests/spblas/formats.hpp"

namespace zeb::test {

/// The format and the options of a call: a word of transa and the four letters of a descriptor.
class options {
 public:
  options(format f, const std::string& word)
      : format_(f), transa_(word[0]), word_(word), descriptor_(word.begin() + 1, word.end()) {
    // A driver that read a letter too many would pass the end of the array.
    if (f == format::dia || f == format::sky) descriptor_ = {word[1], word[2], word[3]};
    for (char& letter : word_) letter = upper_case(letter);
  }

  format storage() const { return format_; }
  char transa() const { return transa_; }
  const char* descriptor() const { return descriptor_.data(); }
  char type() const { return word_[1]; }
  bool known_type() const { return std::string("GSHTAD").find(type()) != std::string::npos; }
  bool zero_based() const { return word_[4] == 'C' && descriptor_.size() == 4; }

  meaning in_product() const {
    meaning m = by_the_rule();
    if (format_ == format::sky) {
      m.conjugates = false;
      m.unit = word_[3] == 'U' || type() == 'G' || !known_type();
      m.type = type() == 'H' ? 'S' : type() == 'G' || !known_type() ? 'D' : type();
    }
    if (format_ == format::bsr) {
      m.lower = word_[2] != 'U' || !known_type();
      m.unit = word_[3] == 'U' && known_type();
      m.type = !known_type() ? 'S' : type() == 'D' && !m.unit ? 'B' : type();
      m.conjugates = word_[0] == 'C' && (m.type == 'G' || m.type == 'S' || m.type == 'H');
      if (m.type == 'H' && word_[0] == 'X') m.transposes = false;
    }
    return m;
  }

  meaning in_solve() const {
    meaning m = by_the_rule();
    if (format_ == format::bsr || format_ == format::sky) {
      m.conjugates = false;
      m.type = type() != 'D' ? 'T' : format_ == format::bsr && !m.unit ? 'B' : 'D';
    } else if (type() != 'T') {
      m.type = 'D';
    }
    return m;
  }

 private:
  meaning by_the_rule() const {
    return {.type = type(),
            .lower = word_[2] == 'L',
            .unit = word_[3] != 'N',
            .transposes = word_[0] != 'N',
            .conjugates = word_[0] != 'N' && word_[0] != 'T',
            .block_size = lb};
  }

  format format_;
  char transa_;
  std::string word_;
  std::vector<char> descriptor_;
};

/// Every letter in every place, X standing for a stray one; then the proper ones in lower case.
inline std::vector<std::string> every_word() {
  auto words = words_of({"NTCX", "GSHTADX", "LUX", "NUX", "FCX"});
  const auto lower_case = words_of({"ntc", "gshtad", "lu", "nu", "fc"});
  words.insert(words.end(), lower_case.begin(), lower_case.end());
  return words;
}

/// Calls body(options) for every format and each of the words, until a test fails.
template <class Body>
void in_every_format(const std::vector<std::string>& words, Body body) {
  for (const format f : all_formats) {
    for (const std::string& word : words) {
      SCOPED_TRACE(name_of(f) + (' ' + word));
      body(options(f, word));
      if (testing::Test::HasFailure()) return;
    }
  }
}

inline constexpr format formats_with_short_forms[] = {format::csr, format::coo, format::dia,
                                                      format::bsr};

}  // namespace zeb::test
