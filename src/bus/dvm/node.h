// The network of nodes that send, receive and forward maintenance messages. Nodes find one another by a
// search through the bus ports; after that, they call each other directly.
#pragma once

#include <cstdint>
#include <exception>
#include <iosfwd>
#include <string>
#include <vector>

#include "bus/dvm/message.h"
#include "bus/ports.h"

class DVMNode;

namespace DVM {

/// A search through the bus ports. Each node found calls `visit` with its number for the connection.
class DownstreamVisitor {
 public:
  virtual ~DownstreamVisitor() = default;
  virtual void visit(DVMNode& node, uint32_t arc) = 0;
};
class UpstreamVisitor {
 public:
  virtual ~UpstreamVisitor() = default;
  virtual void visit(DVMNode& node, uint32_t arc) = 0;
};

/// Thrown when a search or a message seems to go round in circles.
struct potential_infiniteness_exception : std::exception {
  std::vector<DVMNode*> nodes;  // that it has passed, the innermost first
};

}  // namespace DVM

namespace tq {

/// A neighbour of a node.
struct DVMNodeRecord {
  DVMNode* from;
  DVMNode* node;
  uint32_t arc;   // the neighbour's number for the connection
  uint32_t port;  // of `from`, where the neighbour was found
  bool upstream;

  uint32_t mask() const { return 1u << (port & 31); }
  /// Sends a message from `from` to the neighbour.
  DVM::error_response_t send(DVM::Message& message) const;
};

}  // namespace tq

/// A node forwards the messages that it gets, unless a component overrides this.
class DVMNode {
 public:
  static constexpr uint32_t kOnlyArc = 0xFFFFFFFF;  // of a node with one connection

  explicit DVMNode(std::string name) : name_(std::move(name)) {}
  DVMNode(const DVMNode&) = delete;
  DVMNode& operator=(const DVMNode&) = delete;
  virtual ~DVMNode() = default;

  const std::string& getName() const { return name_; }

  /// Let searches in this direction find the node through this port. The result is for `removeBinding`.
  kt::Delegate answerUpstreamSearches(tq::Bus& port, uint32_t arc = kOnlyArc);
  kt::Delegate answerDownstreamSearches(tq::Bus& port, uint32_t arc = kOnlyArc);
  /// Find the neighbours behind a port, and replace those that were known there.
  void searchUpstream(tq::Bus& port, uint32_t portIndex);
  void searchDownstream(tq::Bus& port, uint32_t portIndex);

  const std::vector<tq::DVMNodeRecord>& upstreamNodes() const { return upstream_.records; }
  const std::vector<tq::DVMNodeRecord>& downstreamNodes() const { return downstream_.records; }

  // Send to all neighbours but `except`, and return the worst answer.
  DVM::error_response_t sendDVMMessageUpstream(DVM::Message& message, const DVMNode* except = nullptr);
  DVM::error_response_t sendDVMMessageDownstream(DVM::Message& message, const DVMNode* except = nullptr);
  DVM::error_response_t sendDVMMessageToAll(DVM::Message& message, const DVMNode* except = nullptr);

  // A neighbour calls these, with the arc under which it found this node.
  virtual DVM::error_response_t handleDVMMessageFromDownstream(DVMNode& sender, uint32_t arc,
                                                               DVM::Message& message);
  virtual DVM::error_response_t handleDVMMessageFromUpstream(DVMNode& sender, uint32_t arc,
                                                             DVM::Message& message);

  void printDVMNode(std::ostream& out, const std::string& indent) const;

 protected:
  /// What the node itself does with a message that it forwards.
  virtual DVM::error_response_t handleDVMMessageLocally(DVMNode& /*sender*/, uint32_t /*arc*/,
                                                        DVM::Message&) {
    return DVM::error_response_t::ok;
  }

 private:
  /// The neighbours in one direction, and the searches and messages that are on their way to them.
  struct Neighbours final : DVM::UpstreamVisitor, DVM::DownstreamVisitor {
    Neighbours(DVMNode& owner, bool upstream) : owner(owner), upstream(upstream) {}
    void visit(DVMNode& node, uint32_t arc) override;

    DVMNode& owner;
    const bool upstream;
    std::vector<tq::DVMNodeRecord> records;
    std::vector<uint32_t> searchedPorts;  // the current one last
    uint32_t messages = 0;
  };
  template <class Search>
  void search(Neighbours& neighbours, Search& search, uint32_t portIndex);
  DVM::error_response_t send(Neighbours& neighbours, DVM::Message& message, const DVMNode* except);

  const std::string name_;
  Neighbours upstream_{*this, true};
  Neighbours downstream_{*this, false};
};
