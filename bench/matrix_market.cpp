/*
 * Reads the Matrix Market files in the folder that MATRICES names and hands each matrix to a
 * callback. The entries are gathered in one ordered map for each row, with the other triangle
 * filled in where the file stores only one, and then flattened to compressed rows. Values are held
 * as complex throughout; a caller with a real matrix asks for its real part.
 */
#include "bench/matrix_market.hpp"

#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>
#include <set>
#include <sstream>

namespace zeb::bench {
namespace {

using value = zeb_complex_double;

test::csr_matrix<value> compressed(const std::vector<std::map<int, value>>& rows, int columns) {
  test::csr_matrix<value> result{static_cast<int>(rows.size()), columns};
  for (const auto& row : rows) {
    // The map yields ascending columns without duplicates. A row without entries is still ended,
    // which keeps the row count right.
    for (const auto& [column, entry] : row) result.append(column, entry);
    result.end_row();
  }
  return result;
}

/// Nothing unless the file holds a sound matrix in coordinate form.
std::optional<market_matrix> read(const std::filesystem::path& path) {
  std::ifstream file(path);
  std::string banner, object, format, field, symmetry, line;
  // Skipping the white space puts the next getline at the start of a line.
  file >> banner >> object >> format >> field >> symmetry >> std::ws;
  while (std::getline(file, line) && (line.empty() || line[0] == '%')) continue;
  int rows = 0, columns = 0, entries = 0;
  std::istringstream(line) >> rows >> columns >> entries;
  const bool is_mirrored = symmetry != "general";
  // Also catches a file that did not open, whose format is empty, and a missing size line, which
  // leaves the sizes at zero.
  if (format != "coordinate" || rows < 1 || columns < 1) return std::nullopt;
  if (is_mirrored && rows != columns) return std::nullopt;

  market_matrix result{
      path.stem(), field == "complex", symmetry == "symmetric", symmetry == "hermitian", {}};
  std::vector<std::map<int, value>> by_row(rows);
  for (int entry = 0; entry < entries; ++entry) {
    int i = 0, j = 0;
    // A pattern file lists positions only, so each of its entries counts as 1.
    double re = 1, im = 0;
    file >> i >> j;
    if (field != "pattern") file >> re;
    if (result.is_complex) file >> im;
    if (!file || i < 1 || i > rows || j < 1 || j > columns) return std::nullopt;
    const value x(re, im);
    // Adding sums repeated entries: 3 and 4 at one position give 7.
    by_row[i - 1][j - 1] += x;
    // The diagonal is its own mirror image and would be doubled. Off it, 2+5i at (3, 1) puts 2+5i
    // at (1, 3) if symmetric, 2-5i if Hermitian and -2-5i if skew-symmetric.
    if (is_mirrored && i != j) {
      by_row[j - 1][i - 1] += result.is_symmetric ? x : result.is_hermitian ? std::conj(x) : -x;
    }
  }
  result.whole = compressed(by_row, columns);
  return result;
}

}  // namespace

test::csr_matrix<double> market_matrix::real_part() const {
  test::csr_matrix<double> result{whole.rows, whole.columns, whole.base, whole.ia, whole.ja};
  for (const value x : whole.a) result.a.push_back(x.real());
  return result;
}

void for_each_market_matrix(const std::function<void(const market_matrix&)>& body) {
  const char* const folder = std::getenv("MATRICES");
  if (folder == nullptr || *folder == '\0') return;

  // With an error code a folder that cannot be opened yields no entries instead of an exception,
  // and ends in the message below.
  std::error_code failure;
  // Sorts the paths, since a directory lists its files in no fixed order.
  std::set<std::filesystem::path> paths;
  for (const auto& entry : std::filesystem::directory_iterator(folder, failure)) {
    if (entry.path().extension() == ".mtx") paths.insert(entry.path());
  }
  if (paths.empty()) std::printf("  there is no .mtx file in %s\n", folder);
  for (const auto& path : paths) {
    if (const auto read_matrix = read(path)) {
      body(*read_matrix);
    } else {
      std::printf("  %s is not a matrix in coordinate form\n", path.filename().c_str());
    }
  }
}

}  // namespace zeb::bench
