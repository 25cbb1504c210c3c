#include "bus/interconnect/mapper_messages.h"

#include <algorithm>
#include <cstdlib>
#include <iomanip>
#include <iostream>

namespace tq {

namespace {

using Texts = std::span<const std::string_view>;

constexpr std::string_view kHandling[] = {"forward", "terminate", "handle"};
constexpr std::string_view kMapChanges[] = {"forward", "use_remapdecisiongroup"};

std::string_view nameOf(Texts modes, uint32_t mode) { return mode == 0 ? "error" : modes[mode - 1]; }

}  // namespace

MapperMessages::Modes MapperMessages::readModes(kt::Component& mapper, const kt::Params& params) {
  if (params.size() == 0) return {Forward, Forward, Forward, Forward};
  std::string faults;
  auto read = [&](const char* name, Texts modes) -> uint32_t {
    std::string text;
    if (!params[name].getText(text)) return Forward;
    const auto mode = std::ranges::find(modes, text);
    if (mode != modes.end()) return mode - modes.begin() + 1;
    faults += "Parameter '" + std::string(name) + "' is an unknown value '" + text + "'\n";
    return Unknown;
  };
  Modes modes;
  modes.fromUpstream = read("handling_of_dvm_messages_from_upstream", kHandling);
  modes.fromDownstream = read("handling_of_dvm_messages_from_downstream", kHandling);
  if (!faults.empty()) {
    faults +=
        "Allowed values are:-\n"
        "    'terminate' -- terminate all DVM messages in the specified direction\n"
        "    'handle'    -- call the handleUpstreamDVMMessage/handleDownstreamDVMMessage behaviours\n"
        "                   on the TQBusMapper control port.\n"
        "    'forward'   -- forward all DVM messages in the specified direction across the TQBusMapper\n";
  }
  modes.snoops = read("handling_of_upstream_snoop_requests", kHandling);
  if (modes.snoops == Unknown) {
    faults +=
        "Allowed values are:-\n"
        "    'terminate' -- terminate all snoop requests\n"
        "    'forward'   -- forward all snoop requests\n";
  }
  modes.mapChanges = read("handling_of_upstream_busmapchanged", kMapChanges);
  if (modes.mapChanges == Unknown) {
    faults +=
        "Allowed values are:-\n"
        "    'forward'                  -- forward all busmapchanged events upstream\n"
        "    'use_remapdecisiongroup'   -- breaks the recursion in propagating busmapchanged events upstream in rare\n"
        "                                  topologies with loops and uses a remapdecisiongroup to safely propagate the\n"
        "                                  event upstream.\n";
  }
  if (!faults.empty()) mapper.sendMessage(faults, kt::MessageLevel::Fatal);
  return modes;
}

MapperMessages::MapperMessages(kt::Component& mapper, const kt::Params& params, TQBusMapperControl& control,
                               std::span<Bus> inputs, std::span<Bus> outputs)
    : DVMNode(mapper.getHierarchicalName()),
      control_(control),
      inputs_(inputs),
      outputs_(outputs),
      modes_(readModes(mapper, params)) {
  serveController();
  Bus& input = inputs.front();
  if (modes_.fromUpstream == Handle) answerDownstreamSearches(input, 0);
  for (uint32_t index = 0; index < outputs.size(); ++index) {
    Bus& output = outputs[index];
    if (modes_.fromUpstream == Forward) {
      input.discoverDownstreamChildDVMNodes.bind(output.discoverDownstreamChildDVMNodes);
    }
    if (modes_.fromDownstream == Forward) {
      input.discoverUpstreamParentDVMNodes.bind(output.discoverUpstreamParentDVMNodes);
    } else if (modes_.fromDownstream == Handle) {
      answerUpstreamSearches(output, index);
    }
    if (modes_.snoops == Forward) {
      input.kwoSnoopRequest.bind(output.kwoSnoopRequest);
      input.debugKWOSnoopRequest.bind(output.debugKWOSnoopRequest);
    } else if (modes_.snoops == Handle) {
      output.kwoSnoopRequest.addBinding(
          [&](KWO::SnoopRequest* request) { control_.handleSnoopRequest(request, false); });
      output.debugKWOSnoopRequest.addBinding(
          [&](KWO::SnoopRequest* request) { control_.handleSnoopRequest(request, true); });
    }
  }
}

void MapperMessages::serveController() {
  control_.getDVMNodesCanSendTo.addBinding([this](auto& upstream, auto& downstream) {
    if (!hasSearched_) return false;
    upstream = upstreamNodes();
    downstream = downstreamNodes();
    return true;
  });
  control_.sendDVMMessage.addBinding(
      [](const DVMNodeRecord& to, DVM::Message* message) { return to.send(*message); });
  control_.getMyArcIdentifier.addBinding([this]() -> void* { return static_cast<DVMNode*>(this); });
  control_.printDVMNodes.addBinding(this, &MapperMessages::print);
  control_.injectSnoopRequest.addBinding(
      [this](KWO::SnoopRequest* request, bool debug) { inject(0, request, debug); });
  control_.injectSnoopRequestOnUpstreamPort.addBinding(this, &MapperMessages::inject);
}

void MapperMessages::inject(uint32_t input, KWO::SnoopRequest* request, bool debug) {
  if (input >= inputs_.size()) return;
  auto& snoop = debug ? inputs_[input].debugKWOSnoopRequest : inputs_[input].kwoSnoopRequest;
  if (!snoop.isUnbound()) snoop(request);  // otherwise, no master there has a cache
}

DVM::error_response_t MapperMessages::handleDVMMessageFromDownstream(DVMNode& sender, uint32_t arc,
                                                                     DVM::Message& message) {
  return control_.handleUpstreamDVMMessageFromDownstream(arc, &sender, &message);
}

DVM::error_response_t MapperMessages::handleDVMMessageFromUpstream(DVMNode& sender, uint32_t arc,
                                                                   DVM::Message& message) {
  return control_.handleDownstreamDVMMessageFromUpstream(arc, &sender, &message);
}

void MapperMessages::discoverNeighbours() {
  hasSearched_ = true;
  for (uint32_t index = 0; index < inputs_.size(); ++index) searchUpstream(inputs_[index], index);
  for (uint32_t index = 0; index < outputs_.size(); ++index) searchDownstream(outputs_[index], index);
  expectHandlers();
}

void MapperMessages::expectHandlers() {
  std::string faults;
  auto expect = [&](uint32_t mode, kt::ConnectorBase& handler, const std::string& from) {
    if (mode != Handle || !handler.isUnbound()) return;
    faults += "The parameter handling_of_dvm_messages_from_" + from +
              " is set to pass\n"
              "DVM messages from " +
              from +
              " to the control port's method named:-\n"
              "      " +
              std::string(handler.getName()) +
              "\n"
              "however, the method is not bound!\n";
  };
  expect(modes_.fromDownstream, control_.handleUpstreamDVMMessageFromDownstream, "downstream");
  expect(modes_.fromUpstream, control_.handleDownstreamDVMMessageFromUpstream, "upstream");
  if (faults.empty()) return;
  std::cerr << getName() << ": *** ERROR detected on what is bound to the control port.\n"
            << faults << "\nOnly option is to exit (ungracefully)!" << std::endl;
  std::exit(1);
}

void MapperMessages::print(std::ostream& out, const std::string& prefix) {
  out << getName() << ": dvm_from_upstream:" << nameOf(kHandling, modes_.fromUpstream)
      << " dvm_from_downstream:" << nameOf(kHandling, modes_.fromDownstream)
      << " upstream_snoop_handling:" << nameOf(kHandling, modes_.snoops)
      << " upstream_busmapchanged_handling:" << nameOf(kMapChanges, modes_.mapChanges);
  if (!control_.handleUpstreamDVMMessageFromDownstream.isUnbound()) {
    out << " handleUpstreamDVMMessage:implemented";
  }
  if (!control_.handleDownstreamDVMMessageFromUpstream.isUnbound()) {
    out << " handleDownstreamDVMMessage:implemented";
  }
  auto list = [&](const char* title, const std::vector<DVMNodeRecord>& records) {
    out << "\n" << prefix << title;
    if (!hasSearched_) out << prefix << "    uninitialised\n";
    for (const DVMNodeRecord& record : records) {
      out << prefix << "    port:" << std::setw(3) << record.port << " id:" << record.arc
          << " arc:" << std::setw(12) << static_cast<const void*>(record.node)
          << " name:" << record.node->getName() << "\n";
    }
  };
  list("Upstream nodes:-\n", upstreamNodes());
  list("Downstream nodes:-\n", downstreamNodes());
}

}  // namespace tq
