/// Overloads by element type over C functions that carry a precision letter.
///
///   inline constexpr overloads<ZEB_ALL(zeb_blas_x, scal)> scal;
///   scal(n, T{2}, x, 1);
///
/// The element type picks the member. Where a function reads an argument through a `const V*`, the
/// caller gives either an address or a value of exactly the type V.
#pragma once

#include <cstddef>
#include <type_traits>

/// The names of a family's members, as a list.
#define ZEB_REAL(prefix, name) prefix##s##name, prefix##d##name
#define ZEB_COMPLEX(prefix, name) prefix##c##name, prefix##z##name
#define ZEB_ALL(prefix, name) ZEB_REAL(prefix, name), ZEB_COMPLEX(prefix, name)

/// The same for an orthogonal and unitary family: (zeb_lapack_, mqr) gives ?ormqr and ?unmqr.
#define ZEB_UNITARY(prefix, name) \
  prefix##sor##name, prefix##dor##name, prefix##cun##name, prefix##zun##name

namespace zeb {
namespace detail {

template <class A, class B>
using if_same = std::enable_if_t<std::is_same_v<A, B>, bool>;

/// What a `const V*` parameter is given; a value lives until the call has returned.
template <class V>
class input {
 public:
  template <class U, if_same<U, V> = true>
  input(const U& value) : address_(&value) {}

  template <class U, if_same<std::remove_const_t<U>, V> = true>
  input(U* address) : address_(address) {}

  template <class U, if_same<U, std::nullptr_t> = true>
  input(U) : address_(nullptr) {}

  operator const V*() const { return address_; }

 private:
  const V* address_;
};

template <class Parameter>
struct argument {
  using type = Parameter;
};

template <class V>
struct argument<const V*> {
  using type = std::conditional_t<std::is_void_v<V>, const V*, input<V>>;
};

template <auto function>
struct overload;

template <class Result, class... Parameters, Result (*function)(Parameters...) noexcept>
struct overload<function> {
  Result operator()(typename argument<Parameters>::type... arguments) const noexcept {
    return function(arguments...);
  }
};

}  // namespace detail

template <auto... functions>
struct overloads : detail::overload<functions>... {
  using detail::overload<functions>::operator()...;
};

}  // namespace zeb
