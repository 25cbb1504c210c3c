// The rows of a component type's tables refer to members of the component's class. They also accept lambdas,
// for example for a member of one of several channels, or if a line of code is needed:
//
//   &Uart::control_       [i](Uart& uart) -> uint32_t& { return uart.channels_[i].control; }
//   &Uart::writeData      [i](Uart& uart, uint32_t value) { uart.channels_[i].write(value); }
#pragma once

#include <functional>
#include <type_traits>
#include <utility>

namespace kt {

template <class Class, class Result_, class... A>
struct MemberInfo {
  using Owner = std::remove_const_t<Class>;
  using Result = Result_;
  using Signature = Result_(A...);
  static constexpr bool isVariable = std::is_lvalue_reference_v<Result_> && sizeof...(A) == 0;
};

template <class C, class T>
requires(!std::is_function_v<T>) MemberInfo<C, T&> infoOf(T C::*);
template <class C, class R, class... A>
MemberInfo<C, R, A...> infoOf(R (C::*)(A...));
template <class C, class R, class... A>
MemberInfo<C, R, A...> infoOf(R (C::*)(A...) const);
template <class F, class C, class R, class... A>
MemberInfo<C, R, A...> infoOfCall(R (F::*)(C&, A...) const);
template <class F>
auto infoOf(F) -> decltype(infoOfCall(&F::operator()));

/// A member of any kind, or a lambda in its place.
template <class M>
concept Member = requires(M member) {
  infoOf(member);
};
template <Member M>
using InfoOf = decltype(infoOf(std::declval<M>()));
/// A data member, or a lambda that returns a reference to a variable.
template <class M>
concept Variable = Member<M> && InfoOf<M>::isVariable;
template <Variable M>
using ValueOf = std::remove_reference_t<typename InfoOf<M>::Result>;

/// The variable or the function's result, for an object whose actual class has the member.
template <Member M, class Object, class... A>
decltype(auto) memberOf(Object& object, const M& member, A&&... arguments) {
  using Owner = typename InfoOf<M>::Owner;
  using Cast = std::conditional_t<std::is_const_v<Object>, const Owner, Owner>;
  return std::invoke(member, static_cast<Cast&>(object), std::forward<A>(arguments)...);
}

}  // namespace kt
