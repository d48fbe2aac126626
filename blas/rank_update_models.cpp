/// The models that decide for or against a split along k. Each is a table of linear pieces in n and
/// k, fitted to measurements, and votes for the split with a value of 0.5 or more. The order of a
/// piece's terms matters: rounding decides the points that lie on that border.

#include "blas/rank_update_models.hpp"

#include <initializer_list>

#include "zeb_core/define.hpp"

namespace zeb::blas {
namespace {

struct piece {
  bool applies;
  double value;
};

constexpr bool otherwise = true;

/// The value of the first piece that applies.
double piecewise(std::initializer_list<piece> pieces) {
  for (const piece& candidate : pieces) {
    if (candidate.applies) return candidate.value;
  }
  return 0;
}

double ssyrk_model(double n, double k) noexcept {
  return piecewise({
      {n + k >= 7414, 1},
      {otherwise, 0.4479 - 0.00073 * n + 0.00014 * k},
  });
}

double dsyrk_model(double n, double k) noexcept {
  return piecewise({
      {k >= 4 * n + 772, n <= 346 ? 1.0 : 0.0},
      {k > 1096, 1.11849 - 0.00323 * n + 0.00007 * k},
      {n <= 34, 0.02795 * n + 0.00091 * k - 0.80329},
      {otherwise, 0},
  });
}

double csyrk_model(double n, double k) noexcept {
  return piecewise({
      {k >= 4 * n + 772, n <= 346 ? 1.0 : 0.0},
      {k < 5 * n + 410, 0},
      {otherwise, 0.14172 + 0.00305 * n - 0.00005 * k},
  });
}

double zsyrk_model(double n, double k) noexcept {
  return piecewise({
      {k < 3 * n + 482, 0},
      {n <= 244, 1.5 * n + 2 * k < 1724 ? 0.01962 * n + 0.34116 : 1},
      {k <= 6961, 0},
      {otherwise, -0.00007 * n + 0.00035 * k - 2.72947},
  });
}

double cherk_model(double n, double k) noexcept {
  const bool long_k = k >= 4 * n + 776;
  return piecewise({
      {long_k && 2 * k >= 2.5 * n + 2292, 1.2601 - 0.00223 * n},
      {long_k && n <= 45, 0.6168 + 0.02958 * n - 0.00065 * k},
      {long_k, 0.10896 * n + 0.00368 * k - 11.28921},
      {k < 5 * n + 410, 0},
      {otherwise, 0.00011 * n + 0.00066 * k - 0.23719},
  });
}

double zherk_model(double n, double k) noexcept {
  return piecewise({
      {k < 4 * n + 382, 0},
      {n <= 244, 1},
      {k <= 8475, 0},
      {otherwise, 0.00097 * k + 0.00008 * n - 8.48098},
  });
}

double ssyr2k_model(double n, double k) noexcept {
  return piecewise({
      {0.98189 * n - 0.18944 * k > -75.74316, 0},
      {4 * n + 3 * k >= 3712, 1},
      {n <= 45, 1},
      {n <= 103, 0.01233 * n + 2.80089 - 0.00346 * k},
      {otherwise, 0.22301 * n + 0.00021 - 0.02159 * k},
  });
}

double dsyr2k_model(double n, double k) noexcept {
  return piecewise({
      {k >= 4 * n + 1058, n <= 319 ? 1 : 3.19208 - 0.00777 * n},
      {n + k >= 1572, 0.99217 - 0.00317 * n + 0.00013 * k},
      {n <= 45, 0.01567 * n - 0.66186 + 0.00083 * k},
      {otherwise, 0},
  });
}

double csyr2k_model(double n, double k) noexcept {
  const bool long_k = k >= 4 * n + 1008;
  return piecewise({
      {long_k && k > 1332, 1.2642 - 0.00221 * n},
      {long_k, 2.60787 - 0.01334 * n - 0.00103 * k},
      {n <= 45, 0.00955 * n - 0.53425 + 0.00097 * k},
      {otherwise, 0},
  });
}

double zsyr2k_model(double n, double k) noexcept {
  return piecewise({
      {1.5 * n + k >= 2001, n <= 244 || k > 9209 ? 1.0 : 0.0},
      {5 * n + k < 982, -0.00031 * n + 0.0009 * k - 0.15678},
      {otherwise, -0.00138 * n + 0.00038 * k + 0.2295},
  });
}

/// Both rank-2k updates of a precision share a model.
template <class T>
auto model_for(operation_kind kind) {
  if (is_rank_2k(kind)) return member_for<T, ZEB_ALL(, syr2k_model)>;
  if (is_hermitian(kind)) return member_for<T, ZEB_REAL(, syrk_model), ZEB_COMPLEX(, herk_model)>;
  return member_for<T, ZEB_ALL(, syrk_model)>;
}

}  // namespace

template <class T>
bool ksplit_pays(operation_kind kind, int n, int k) {
  const bool within_the_fit = n >= 16 && n <= 450 && k >= 288;
  return within_the_fit && model_for<T>(kind)(n, k) >= 0.5;
}

#define ZEB_INSTANTIATE_MODELS(p, T, R) template bool ksplit_pays<T>(operation_kind, int, int);
ZEB_FOR_ALL_TYPES(ZEB_INSTANTIATE_MODELS)

}  // namespace zeb::blas
