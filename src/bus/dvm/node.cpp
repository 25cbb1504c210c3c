#include "bus/dvm/node.h"

#include <algorithm>
#include <iomanip>
#include <iostream>

namespace {

using DVM::error_response_t;

constexpr size_t kDeepestSearch = 10;
constexpr uint32_t kDeepestMessage = 128;

void report(const DVM::potential_infiniteness_exception& loop) {
  std::cerr << "Potential infinite loop involving nodes:-\n";
  for (const DVMNode* node : loop.nodes) std::cerr << "    " << node << " : " << node->getName() << "\n";
}

}  // namespace

error_response_t tq::DVMNodeRecord::send(DVM::Message& message) const {
  return upstream ? node->handleDVMMessageFromDownstream(*from, arc, message)
                  : node->handleDVMMessageFromUpstream(*from, arc, message);
}

kt::Delegate DVMNode::answerUpstreamSearches(tq::Bus& port, uint32_t arc) {
  return port.discoverUpstreamParentDVMNodes.addBinding(
      [this, arc](DVM::UpstreamVisitor* visitor) { visitor->visit(*this, arc); });
}

kt::Delegate DVMNode::answerDownstreamSearches(tq::Bus& port, uint32_t arc) {
  return port.discoverDownstreamChildDVMNodes.addBinding(
      [this, arc](DVM::DownstreamVisitor* visitor) { visitor->visit(*this, arc); });
}

void DVMNode::searchUpstream(tq::Bus& port, uint32_t portIndex) {
  search(upstream_, port.discoverUpstreamParentDVMNodes, portIndex);
}

void DVMNode::searchDownstream(tq::Bus& port, uint32_t portIndex) {
  search(downstream_, port.discoverDownstreamChildDVMNodes, portIndex);
}

template <class Search>
void DVMNode::search(Neighbours& neighbours, Search& search, uint32_t portIndex) {
  auto& ports = neighbours.searchedPorts;
  if (ports.empty()) std::erase_if(neighbours.records, [&](auto& known) { return known.port == portIndex; });
  if (search.isUnbound()) return;
  ports.push_back(portIndex);
  try {
    if (ports.size() > kDeepestSearch) throw DVM::potential_infiniteness_exception();
    search(&neighbours);
    ports.pop_back();
  } catch (DVM::potential_infiniteness_exception& loop) {
    loop.nodes.push_back(this);
    ports.pop_back();
    if (!ports.empty()) throw;
    report(loop);
  } catch (...) {
    ports.pop_back();
    throw;
  }
}

void DVMNode::Neighbours::visit(DVMNode& node, uint32_t arc) {
  const uint32_t port = searchedPorts.back();
  const bool isKnown = std::ranges::any_of(records, [&](const tq::DVMNodeRecord& known) {
    return known.node == &node && known.arc == arc && known.port == port;
  });
  if (!isKnown) records.push_back({&owner, &node, arc, port, upstream});
}

error_response_t DVMNode::sendDVMMessageUpstream(DVM::Message& message, const DVMNode* except) {
  return send(upstream_, message, except);
}

error_response_t DVMNode::sendDVMMessageDownstream(DVM::Message& message, const DVMNode* except) {
  return send(downstream_, message, except);
}

error_response_t DVMNode::sendDVMMessageToAll(DVM::Message& message, const DVMNode* except) {
  const error_response_t above = sendDVMMessageUpstream(message, except);
  return std::max(above, sendDVMMessageDownstream(message, except));
}

error_response_t DVMNode::send(Neighbours& neighbours, DVM::Message& message, const DVMNode* except) {
  auto result = error_response_t::ok;
  ++neighbours.messages;
  try {
    if (neighbours.messages == kDeepestMessage) throw DVM::potential_infiniteness_exception();
    const auto records = neighbours.records;  // a receiver may search again
    for (auto record = records.begin(); record != records.end(); ++record) {
      const bool wasAlreadySent = std::any_of(records.begin(), record, [&](const tq::DVMNodeRecord& earlier) {
        return earlier.node == record->node && earlier.arc == record->arc;  // through another port
      });
      if (record->node != except && !wasAlreadySent) result = std::max(result, record->send(message));
    }
    --neighbours.messages;
  } catch (DVM::potential_infiniteness_exception& loop) {
    loop.nodes.push_back(this);
    if (--neighbours.messages > 0) throw;
    report(loop);
  } catch (...) {
    --neighbours.messages;
    throw;
  }
  return result;
}

error_response_t DVMNode::handleDVMMessageFromDownstream(DVMNode& sender, uint32_t arc,
                                                         DVM::Message& message) {
  const error_response_t own = handleDVMMessageLocally(sender, arc, message);
  return std::max(own, sendDVMMessageUpstream(message));
}

error_response_t DVMNode::handleDVMMessageFromUpstream(DVMNode& sender, uint32_t arc, DVM::Message& message) {
  const error_response_t own = handleDVMMessageLocally(sender, arc, message);
  return std::max(own, sendDVMMessageToAll(message, &sender));
}

void DVMNode::printDVMNode(std::ostream& out, const std::string& indent) const {
  auto list = [&](const char* title, const std::vector<tq::DVMNodeRecord>& records) {
    out << indent << title;
    for (const tq::DVMNodeRecord& record : records) {
      out << std::setw(40) << record.node->getName() << " : 0x" << std::hex << record.mask() << std::dec
          << " : id:" << record.arc << "\n";
    }
  };
  out << indent << "DVMNode : " << name_ << "\n";
  list("    Upstream-nodes:-\n", upstreamNodes());
  list("    Downstream-nodes:-\n", downstreamNodes());
}
