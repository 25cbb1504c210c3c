#include "bus/bus_node.h"

#include <algorithm>
#include <map>

namespace tq {

namespace {

std::string nameOf(BusNode::Kind kind, const kt::WroughtComponent& component) {
  const std::string path = component.getHierarchicalName();
  const bool isPartOfADevice =
      kind == BusNode::Kind::Master || kind == BusNode::Kind::Mapper || kind == BusNode::Kind::Slave;
  return path.substr(0, isPartOfADevice ? path.rfind('.') : path.npos);
}

}  // namespace

// ---- The nodes

BusNode::BusNode(Kind kind, kt::WroughtComponent& component)
    : kind_(kind),
      component_(&component),
      name_(nameOf(kind, component)),
      topology_(BusTopology::of(component.getContext())) {
  topology_->nodes_.push_back(this);
}

BusNode::~BusNode() {
  if (!topology_) return;
  for (Link& link : topology_->links_) {
    if (link.source == this) link.source = nullptr;
    if (link.target == this) link.target = nullptr;
  }
  std::erase(topology_->nodes_, this);
}

void BusNode::answerProbe() {
  BusTopology& topology = *topology_;
  if (topology.followedLinks_.empty()) return;
  Link& link = *topology.followedLinks_.back();
  if (std::exchange(topology.expectsAnswer_, false)) {
    link.target = this;
  } else {
    std::string text = "BusDiscovery: Illegal bus fan out detected";
    auto tell = [&text](const char* what, const BusNode* node) {
      if (node && !node->name_.empty()) text += what + node->name_;
    };
    tell(" master=", link.source);
    tell(" slave=", link.target);
    tell(" node=", this);
    topology.post(BusTopology::Message::Warning, text + "\n");
  }
  if (visit_ == Visit::Done) return;
  if (visit_ == Visit::Now) {
    if (!std::exchange(loopReported_, true)) {
      topology.post(BusTopology::Message::Warning, "Bus loop detected near component '" + name_ + "'\n");
    }
    return;
  }
  visit_ = Visit::Now;
  discoverOutputs();
  visit_ = Visit::Done;
}

BusNode::Link* BusNode::discoverDownstream(bool isConnected, bool offersSnoops,
                                           const std::function<void(DataTransferRecord&)>& send) {
  BusTopology& topology = *topology_;
  Link& link = topology.links_.emplace_back(Link{.source = this, .offersSnoops = offersSnoops});
  topology.followedLinks_.push_back(&link);
  const bool expectedBefore = std::exchange(topology.expectsAnswer_, isConnected);
  if (isConnected) {
    AccessExtras extras{.isProbe = true};
    DataTransferRecord record{.beats = 0, .extras = &extras};
    send(record);
  }
  const bool isUnanswered = std::exchange(topology.expectsAnswer_, expectedBefore);
  topology.followedLinks_.pop_back();
  if (isUnanswered) {
    link.target = topology.anonymous_.emplace_back(new BusNode).get();
  }
  BusNode* const target = link.target;
  const bool isKnown = std::ranges::any_of(
      outgoing_, [target](const Link* known) { return known->target && known->target == target; });
  if (target != this && !isKnown) {
    outgoing_.push_back(&link);
    if (target) target->incoming_.push_back(&link);
  }
  return &link;
}

BusNode::Link* BusNode::discoverDownstream(Bus& output) {
  return discoverDownstream(!output.doReadAccess.isUnbound(), !output.kwoSnoopRequest.isUnbound(),
                            [&output](DataTransferRecord& record) {
                              Channel<AccessRead> channel({});
                              DownstreamRequest<AccessRead> probe(channel, 0, record);
                              output.doReadAccess(&probe);
                            });
}

// ---- The graph

std::shared_ptr<BusTopology> BusTopology::of(kt::SimulationContext* context) {
  static std::map<kt::SimulationContext*, std::weak_ptr<BusTopology>> topologies;
  std::weak_ptr<BusTopology>& known = topologies[context];
  std::shared_ptr<BusTopology> topology = known.lock();
  if (!topology) known = topology = std::make_shared<BusTopology>();
  return topology;
}

BusTopology::~BusTopology() = default;

void BusTopology::discover() {
  if (std::exchange(isDiscovered_, true)) return;
  for (size_t i = 0; i < nodes_.size(); ++i) {
    if (!nodes_[i]->isMaster()) continue;
    nodes_[i]->visit_ = BusNode::Visit::Now;
    nodes_[i]->discoverOutputs();
    nodes_[i]->visit_ = BusNode::Visit::Done;
  }
}

std::vector<const BusNode*> BusTopology::nodes() const {
  std::vector<const BusNode*> connected;
  std::ranges::copy_if(nodes_, std::back_inserter(connected), [](const BusNode* node) {
    return !node->outgoing_.empty() || !node->incoming_.empty();
  });
  return connected;
}

void BusTopology::post(Message kind, const std::string& text) {
  if (suppressed_.contains(kind)) {
    if (kind == Message::ExitRequest) {
      post(Message::Warning, "Simulation exit has been requested, but has been denied\n");
    }
    return;
  }
  const auto master = std::ranges::find_if(nodes_, &BusNode::isMaster);
  if (master == nodes_.end()) return;
  kt::WroughtComponent& component = *(*master)->component_;
  if (kind == Message::ExitRequest) return component.quit();
  component.sendMessage(text, kind == Message::Error ? kt::MessageLevel::Error : kt::MessageLevel::Warning);
}

}  // namespace tq
