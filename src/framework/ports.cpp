#include "framework/ports.h"

namespace kt {

Signal::Signal() : Signal("ZURN::kt.Signal") {}
Signal::Signal(std::string_view protocolId) : Port(protocolId) {
  setValue.addDefaultBinding([](State) {});
}
Signal::~Signal() = default;

StateSignal::StateSignal() : Signal("ZURN::kt.StateSignal") {}
StateSignal::~StateSignal() = default;

template <class T>
ValuePort<T>::ValuePort() {
  setValue.addDefaultBinding([](T) {});
}
template <class T>
ValuePort<T>::~ValuePort() = default;
template struct ValuePort<uint32_t>;
template struct ValuePort<uint64_t>;

ClockSignal::ClockSignal() {
  getClock.addDefaultBinding([]() -> v1_scheduler::FrequencySource* { return nullptr; });
  setClock.addDefaultBinding([](v1_scheduler::FrequencySource*) {});
}
ClockSignal::~ClockSignal() = default;

PChannel::PChannel() {
  prequest.addDefaultBinding([](uint32_t) { return presp_t::Deny; });
  pactive.addDefaultBinding([](uint32_t) {});
}
PChannel::~PChannel() = default;

AddressMapControl::AddressMapControl() : Port("ZURN::Builtin.AddressablePortProtocol") {}
AddressMapControl::~AddressMapControl() = default;

KTControlProtocol::KTControlProtocol() : Port("ZURN::Builtin.ControlProtocol") {}
KTControlProtocol::~KTControlProtocol() = default;

}  // namespace kt
