// The wiring of a bus as a graph of components. It is built at the first reset, when every master sends a
// probe down its bus. The probes also find two faults: a bus that leads back to itself, and a port that leads
// to several targets at once.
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

/// The base of every component that handles bus traffic. `serveBus` answers the probes for it.
class BusNode {
 public:
  enum class Kind : uint32_t { Unknown = 0, Master = 1, Decoder = 3, Mapper = 4, Slave = 5, Bridge = 7 };
  struct Link {
    BusNode* source = nullptr;
    BusNode* target = nullptr;  // null if nothing is connected
    bool offersSnoops = false;
    Range range = Range::all();
    uint64_t remap = 0;  // the target's address for the start of the range
  };

  BusNode(Kind kind, kt::WroughtComponent& component);
  BusNode(const BusNode&) = delete;
  BusNode& operator=(const BusNode&) = delete;
  virtual ~BusNode();

  Kind getKind() const { return kind_; }
  bool isMaster() const { return kind_ == Kind::Master; }
  /// The path of the component or, for masters, mappers and slaves, of the device that contains it.
  const std::string& nodeName() const { return name_; }
  std::string shortNodeName() const { return name_.substr(name_.rfind('.') + 1); }
  const std::vector<const Link*>& outgoing() const { return outgoing_; }
  const std::vector<const Link*>& incoming() const { return incoming_; }
  /// A description of the node, without its neighbours. It may have several lines.
  virtual std::string details() const { return {}; }
  BusTopology& topology() const { return *topology_; }

  /// Call this when a probe arrives.
  void answerProbe();

 protected:
  /// Must call `discoverDownstream` for each output.
  virtual void discoverOutputs() {}
  Link* discoverDownstream(Bus& output);
  /// For an output that isn't a bus port: `send` passes the probe's record to it.
  Link* discoverDownstream(bool isConnected, bool offersSnoops,
                           const std::function<void(DataTransferRecord&)>& send);

 private:
  friend class BusTopology;
  BusNode() : kind_(Kind::Unknown), component_(nullptr) {}  // for targets that don't answer probes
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

  /// The graph of the platform that the context belongs to.
  static std::shared_ptr<BusTopology> of(kt::SimulationContext* context);
  ~BusTopology();

  /// Sends the probes. Only the first call has an effect.
  void discover();
  /// The nodes that have neighbours, in the order of their creation.
  std::vector<const BusNode*> nodes() const;

  /// Prints a message in the name of a master, or ends the simulation.
  void post(Message kind, const std::string& text = {});
  /// Suppresses messages of this kind. A suppressed exit request prints a warning instead.
  void suppressKind(Message kind) { suppressed_.insert(kind); }

 private:
  friend class BusNode;
  std::vector<BusNode*> nodes_;
  std::vector<std::unique_ptr<BusNode>> anonymous_;
  std::deque<BusNode::Link> links_;
  std::vector<BusNode::Link*> followedLinks_;  // those that a probe is following now, the latest last
  bool expectsAnswer_ = false;
  bool isDiscovered_ = false;
  std::set<Message> suppressed_;
};

}  // namespace tq
