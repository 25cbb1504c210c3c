// The base of everything on the board: a named node with ports, children, a life cycle and messages.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundations/flushed_stream.h"
#include "framework/node.h"
#include "framework/port.h"
#include "framework/ports.h"

namespace kt {

enum class MessageLevel : int { Fatal = -2, Error = -1, Warning = 0, Info = 1, Debug = 2 };

/// "ERROR: " and the like; empty for an unknown level.
const char* messagePrefix(int level);

class Component : public Node {
 public:
  /// The name of a child is its parent's dotted path, ':' and its own name: "board.sub:uart".
  explicit Component(std::string_view fullName, SimulationContext* context = nullptr);
  /// Destroys the children in the order in which they were added.
  ~Component() override;

  std::string getHierarchicalName() const override { return fullName_; }
  /// The path without the platform's name, as in parameters: "zep_kalu2_board.UART0".
  std::string relativeInstancePath() const;
  SimulationContext* getContext() const { return context_; }

  // Ports. An element of an array is published as "irq[3]".
  void publishPeerPort(const std::string& name, Port& port);
  void publishPeerPort(const std::string& name, uint32_t index, Port& port);
  /// Returns null if there is no such port. "child.port" finds the port of a child.
  Port* lookupPort(std::string_view path) const;
  Port* lookupPort(std::string_view name, uint32_t index) const;
  /// The same, but reports a missing port and returns the null port.
  Port& findPort(std::string_view path) const;
  const std::map<std::string, Port*, std::less<>>& ports() const { return ports_; }
  // These undo publishPeerPort, without destroying the port. They return null or false if there is no such
  // port.
  Port* unpublishPort(std::string_view name);
  bool unpublishPort(const Port& port);
  void unpublishPortArray(const std::string& name, uint32_t count);
  /// Lists the published ports with their protocols, the elements of an array in one line: "irq[5, 3-0]".
  void printPorts(std::ostream& out) const;

  Component& addChild(std::unique_ptr<Component> child);
  /// Removes a child and returns it; null if it isn't one.
  std::unique_ptr<Component> removeControlClient(Component& child);
  const std::vector<std::unique_ptr<Component>>& children() const { return children_; }
  Component* findChild(std::string_view name) const;

  // The life cycle of a component, in this order. Each call first goes to the children, in their order, and
  // then to the component's own hook. A component that needs another order overrides the call itself.
  virtual void configure(const Params& params);
  virtual void init();
  virtual void interconnect();
  virtual void reset(int level);
  virtual void interrupt();
  virtual void disconnect();
  virtual void terminate();

  virtual void step();
  /// Saves or restores a component whose state is part of its parent's, under a name that the parent chooses.
  virtual void serializeState(const char* name, cp::SerializationInterface* state);

  virtual void loadApplicationFile(const std::string& file);
  virtual std::string getProperty(const std::string& name) const;

  /// Registers a debug interface for the component's path, or for "path.subName". An earlier one stays.
  void registerKUMO(const std::string& subName, eslapi::KUInterface* interface);
  /// Removes it and returns it; null if there is none.
  eslapi::KUInterface* unregisterKUMO(const std::string& subName);
  /// Adds the debug interfaces of this component and of all components below it.
  virtual void populateKUMOMap(KUMOMap& map, const std::string& prefix);

  // Messages go to whatever is connected to "$control", or else to the parent. Without either, they are
  // printed, and a fatal one ends the process.
  void sendMessage(const std::string& text, MessageLevel level);
  /// Puts the component's path before the text.
  void printMessage(MessageLevel level, const char* format, ...) __attribute__((format(printf, 3, 4)));
  /// The same as a stream: each flush sends a message.
  std::ostream& stream(MessageLevel level);
  std::ostream& fatal() { return stream(MessageLevel::Fatal); }
  std::ostream& error() { return stream(MessageLevel::Error); }
  std::ostream& warning() { return stream(MessageLevel::Warning); }
  std::ostream& info() { return stream(MessageLevel::Info); }
  std::ostream& debug() { return stream(MessageLevel::Debug); }
  /// Asks the simulation to end.
  void quit();

  /// The port "$control". It is created on first use, since most parents call their children directly.
  KTControlProtocol& control();

 protected:
  virtual void onConfigure(const Params&) {}
  virtual void onInit() {}
  virtual void onInterconnect() {}
  virtual void onReset(int /*level*/) {}
  /// Resets the component without its children, as a reset input does.
  virtual void resetSelf(int level) { onReset(level); }
  virtual void onInterrupt() {}
  virtual void onDisconnect() {}
  virtual void onTerminate() {}

  /// Holds messages back until `init`, since nobody can receive them while the platform is being built. If
  /// there is an error among them, the run ends at the first reset.
  void bufferMessages() { buffering_ = true; }

 private:
  struct Message {
    std::string text;
    MessageLevel level;
  };
  void flushMessages();
  void deliver(const Message& message);

  const std::string fullName_;
  SimulationContext* const context_;
  std::unique_ptr<KTControlProtocol> control_;
  std::map<std::string, Port*, std::less<>> ports_;
  std::map<std::string, eslapi::KUInterface*> debugInterfaces_;
  std::vector<std::unique_ptr<Component>> children_;
  std::vector<Message> heldBack_;
  std::unique_ptr<std::map<MessageLevel, FlushedStream>> streams_;  // created on first use
  bool buffering_ = false;
  bool failedWhileBuilt_ = false;
};

}  // namespace kt
