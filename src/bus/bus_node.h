// The wiring of a bus as a graph: who sends to whom. It is drawn at the first reset, when every master sends
// a probe down its bus, and it tells of two faults: a bus that leads back to itself, and a port that leads to
// several targets at once.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "bus/channel.h"
#include "bus/ports.h"
#include "components/component_type.h"

namespace tq {

class BusTopology;

/// The base of every component that bus traffic passes. `serveBus` answers the probes for it.
class BusNode {
 public:
  enum class Kind : uint32_t { Unknown = 0, Master = 1, Decoder = 3, Mapper = 4, Slave = 5, Bridge = 7 };
  struct Link {
    BusNode* source = nullptr;
    BusNode* target = nullptr;  // null when nobody is connected
    bool offersSnoops = false;
    Range range = Range::all();
    uint64_t remap = 0;  // where the range begins for the target
  };

  BusNode(Kind kind, kt::WroughtComponent& component);
  BusNode(const BusNode&) = delete;
  BusNode& operator=(const BusNode&) = delete;
  virtual ~BusNode();

  Kind getKind() const { return kind_; }
  bool isMaster() const { return kind_ == Kind::Master; }
  /// The component's path. What sits inside a device has the device's.
  const std::string& nodeName() const { return name_; }
  std::string shortNodeName() const { return name_.substr(name_.rfind('.') + 1); }
  const std::vector<const Link*>& outgoing() const { return outgoing_; }
  const std::vector<const Link*>& incoming() const { return incoming_; }
  /// What there is to know beside the neighbours; it may have several lines.
  virtual std::string details() const { return {}; }
  BusTopology& topology() const { return *topology_; }

  /// A probe has arrived.
  void answerProbe();

 protected:
  /// Follows each output with `discoverDownstream`.
  virtual void discoverOutputs() {}
  Link* discoverDownstream(Bus& output);
  /// For outputs that aren't bus ports: `send` brings the record of the probe to them.
  Link* discoverDownstream(bool isConnected, bool offersSnoops,
                           const std::function<void(DataTransferRecord&)>& send);

 private:
  friend class BusTopology;
  BusNode() : kind_(Kind::Unknown), component_(nullptr) {}  // for a target that takes no part
  enum class Visit : uint8_t { NotYet, Now, Done };

  const Kind kind_;
  kt::WroughtComponent* const component_;
  const std::string name_;
  std::shared_ptr<BusTopology> topology_;
  std::vector<const Link*> outgoing_, incoming_;
  Visit visit_ = Visit::NotYet;
  bool loopReported_ = false;
};

/// The graph of one platform.
class BusTopology {
 public:
  enum class Message : uint32_t { ExitRequest = 3, Error = 4, Warning = 5 };

  /// The platform that the context belongs to.
  static std::shared_ptr<BusTopology> of(kt::SimulationContext* context);
  ~BusTopology();

  /// Sends the probes, once.
  void discover();
  /// Those with neighbours, in the order in which they were made.
  std::vector<const BusNode*> nodes() const;

  /// The bus has something to say; a master's component says it.
  void post(Message kind, const std::string& text = {});
  /// Such messages are left out. Without exit requests, a warning tells of each.
  void suppressKind(Message kind) { suppressed_.insert(kind); }

 private:
  friend class BusNode;
  std::vector<BusNode*> nodes_;
  std::vector<std::unique_ptr<BusNode>> anonymous_;
  std::deque<BusNode::Link> links_;
  std::vector<BusNode::Link*> underWay_;  // whose probe is waiting for an answer, the latest last
  bool expectsAnswer_ = false;
  bool isDiscovered_ = false;
  std::set<Message> suppressed_;
};

}  // namespace tq
