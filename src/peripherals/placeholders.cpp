#include "peripherals/placeholders.h"

#include <algorithm>
#include <stdexcept>

#include "bus/bus_slave.h"
#include "bus/device/register_bank.h"
#include "framework/protocols.h"
#include "peripherals/protocols.h"

namespace placeholder {

namespace {

using kt::ClockSignal;
using kt::ComponentType;
using kt::ownPort;
using kt::Signal;
using Bus = tq::Bus;

class Silent final : public kt::WroughtComponent {
 public:
  using WroughtComponent::WroughtComponent;
  tq::RegisterBank device{*this, {.readSizes = ~0u, .writeSizes = ~0u, .mustBeAligned = false}};
};

/// Every bus port gets a slave of its own; all of them lead to the one silent device.
ComponentType describe(const char* name, std::vector<std::string> busPorts, std::vector<kt::PortRow> ports) {
  ComponentType type{.name = name, .ports = std::move(ports), .make = kt::make<Silent>};
  for (const std::string& port : busPorts) {
    const std::string slave = busPorts.size() == 1 ? "busslave" : "busslave_" + port;
    type.ports.push_back(ownPort<tq::Bus>(port));
    type.children.push_back({slave, tq::BusSlave::type(), {{"size", 0x1000}}});
    type.wires.push_back({port, slave + ".tqbus_s"});
    type.wires.push_back({slave + ".device", &Silent::device});
  }
  return type;
}

}  // namespace

const std::vector<ComponentType>& all() {
  using Dma = QD903_DMAC_DmaPortProtocol;
  static const std::vector<ComponentType> types{
      describe("KALU2_Audio", {"tqbus"}, {}),
      describe("KALU2_TouchScreen", {"tqbus"},
               {ownPort<kt::ValueState>("TouchX"), ownPort<kt::ValueState>("TouchY"),
                ownPort<kt::ValueState>("TouchPenDown")}),
      describe("QS417_SSP_KALU2", {"tqbus"},
               {ownPort<Signal>("intr"), ownPort<kt::Value>("txd"), ownPort<kt::Value>("rxd"),
                ownPort<ClockSignal>("clkin"), ownPort<ClockSignal>("clk"), ownPort<ClockSignal>("clkout"),
                ownPort<Dma>("rx_dma_port"), ownPort<Dma>("tx_dma_port")}),
      describe(
          "KALU2_LCD", {},
          {ownPort<Dma>("lcd_dma"), ownPort<kt::Value>("rxData"), ownPort<Signal>("LCD_CS"),
           ownPort<Signal>("LCD_RESET"), ownPort<kt::Value>("txData"), ownPort<kt::ValueState_64>("LCD")}),
  };
  return types;
}

const ComponentType& type(std::string_view name) {
  const auto found = std::ranges::find(all(), name, &ComponentType::name);
  if (found == all().end()) throw std::runtime_error("there is no placeholder \"" + std::string(name) + "\"");
  return *found;
}

}  // namespace placeholder
