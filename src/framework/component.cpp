#include "framework/component.h"

#include <algorithm>
#include <cstdarg>
#include <cstdlib>
#include <iomanip>
#include <iostream>

#include "foundations/numbers.h"
#include "foundations/text.h"
#include "foundations/value_lists.h"

namespace kt {

namespace {

std::string_view lastName(std::string_view fullName) { return fullName.substr(fullName.rfind(':') + 1); }

std::string dotted(std::string_view fullName) {
  std::string path(fullName);
  if (size_t colon = path.rfind(':'); colon != path.npos) path[colon] = '.';
  return path;
}

std::string elementName(std::string_view name, uint32_t index) {
  return std::string(name) + "[" + std::to_string(index) + "]";
}

}  // namespace

const char* messagePrefix(int level) {
  constexpr const char* prefixes[] = {"FATAL ERROR: ", "ERROR: ", "WARNING: ", "INFO: ", "DEBUG: "};
  return level >= -2 && level <= 2 ? prefixes[level + 2] : "";
}

Component::Component(std::string_view fullName, SimulationContext* context)
    : Node(std::string(lastName(fullName))), fullName_(dotted(fullName)), context_(context) {}

KTControlProtocol& Component::control() {
  if (control_) return *control_;
  control_ = std::make_unique<KTControlProtocol>();
  KTControlProtocol& control = *control_;
  control.configure.addBinding([this](const Params& params) { configure(params); });
  control.init.addBinding([this] { init(); });
  control.interconnect.addBinding([this] { interconnect(); });
  control.reset.addBinding([this](int level) { reset(level); });
  control.interrupt.addBinding([this] { interrupt(); });
  control.disconnect.addBinding([this] { disconnect(); });
  control.terminate.addBinding([this] { terminate(); });
  control.loadApplicationFile.addBinding([this](const std::string& file) { loadApplicationFile(file); });
  control.getProperty.addBinding([this](const std::string& name) { return getProperty(name); });
  control.populateKUMOMap.addBinding(
      [this](KUMOMap& map, const std::string& prefix) { populateKUMOMap(map, prefix); });
  control.step.addBinding([this] { step(); });
  control.serializeState.addBinding(
      [this](const char* name, cp::SerializationInterface* state) { serializeState(name, state); });
  // Components may implement these, but most don't.
  control.bypass.addDefaultBinding([](const std::string&) { return std::string(); });
  control.callSimEngine.addDefaultBinding([](const std::string&) { return std::string(); });
  control.setSimulationEngine.addDefaultBinding([](scx::SimulationEngine*) {});
  for (auto* command : {&control.run, &control.stop}) command->addDefaultBinding([] {});
  control.idle.addDefaultBinding([] {});
  publishPeerPort("$control", control);
  // A component that is idle tells all others that listen, and the engine.
  if (auto* parent = dynamic_cast<Component*>(getParent())) parent->control().idle.bind(control.idle);
  return control;
}

Component::~Component() {
  for (auto& child : children_) child.reset();
}

std::string Component::relativeInstancePath() const { return fullName_.substr(fullName_.find('.') + 1); }

void Component::publishPeerPort(const std::string& name, Port& port) {
  if (!ports_.try_emplace(name, &port).second) {
    std::cout << "publishPeerPort(" << name << ", " << port.getHierarchicalName() << " @" << &port
              << ") : a port with that name already exists!" << std::endl;
  }
  port.setName(name);
  port.setParent(this);
}

void Component::publishPeerPort(const std::string& name, uint32_t index, Port& port) {
  publishPeerPort(elementName(name, index), port);
}

Port* Component::lookupPort(std::string_view path) const {
  const size_t dot = path.find('.');
  const Component* child = dot == path.npos ? nullptr : findChild(path.substr(0, dot));
  if (child) return child->lookupPort(path.substr(dot + 1));
  if (auto found = ports_.find(path); found != ports_.end()) return found->second;
  return path == "$control" ? &const_cast<Component*>(this)->control() : nullptr;
}

Port* Component::lookupPort(std::string_view name, uint32_t index) const {
  return lookupPort(elementName(name, index));
}

Port& Component::findPort(std::string_view path) const {
  if (Port* port = lookupPort(path)) return *port;
  lookupPort("$control");  // creates it, so that it is listed
  std::cout << "findPort() failed for '" << path << "' in " << getHierarchicalName() << " (" << getTypeName()
            << ")" << std::endl
            << "Published ports are:" << std::endl;
  for (const auto& [name, port] : ports_)
    std::cout << "\t" << name << "\t" << port->getTypeName() << std::endl;
  return Port::null();
}

Port* Component::unpublishPort(std::string_view name) {
  const auto found = ports_.find(name);
  return found == ports_.end() ? nullptr : ports_.extract(found).mapped();
}

bool Component::unpublishPort(const Port& port) {
  const auto found = std::ranges::find(ports_, &port, [](const auto& entry) { return entry.second; });
  if (found == ports_.end()) return false;
  ports_.erase(found);
  return true;
}

void Component::unpublishPortArray(const std::string& name, uint32_t count) {
  for (uint32_t index = 0; index < count; ++index) unpublishPort(elementName(name, index));
}

void Component::printPorts(std::ostream& out) const {
  // Elements with the same array name and protocol share a line. A port without an index has its own.
  struct Line {
    std::string name;
    std::string_view protocol;
    std::vector<bool> indices;
  };
  std::vector<Line> lines;
  for (const auto& [name, port] : ports_) {
    const std::string_view protocol = port->getProtocolId();
    const size_t open = name.find('[');
    const auto index = open != name.npos && name.back() == ']'
                           ? parseNumber(std::string_view(name).substr(open + 1, name.size() - open - 2))
                           : std::nullopt;
    if (!index || *index >= 4096) {
      lines.push_back({name, protocol, {}});
      continue;
    }
    const std::string array = name.substr(0, open);
    if (lines.empty() || lines.back().name != array || lines.back().protocol != protocol) {
      lines.push_back({array, protocol, {}});
    }
    auto& indices = lines.back().indices;
    indices.resize(std::max<size_t>(indices.size(), *index + 1));
    indices[*index] = true;
  }
  out << "Ports:-\n";
  for (const auto& [name, protocol, indices] : lines) {
    const std::string shown = indices.empty() ? name : name + "[" + bitRanges(indices) + "]";
    out << "    " << std::setw(40) << shown << " : " << protocol << "\n";
  }
}

Component& Component::addChild(std::unique_ptr<Component> child) {
  child->setParent(this);
  if (child->control_) control().idle.bind(child->control_->idle);
  return *children_.emplace_back(std::move(child));
}

std::unique_ptr<Component> Component::removeControlClient(Component& child) {
  const auto found = std::ranges::find(children_, &child, [](const auto& entry) { return entry.get(); });
  if (found == children_.end()) return nullptr;
  if (control_ && child.control_) control_->idle.unbind(child.control_->idle);
  std::unique_ptr<Component> taken = std::move(*found);
  children_.erase(found);
  taken->setParent(nullptr);
  return taken;
}

Component* Component::findChild(std::string_view name) const {
  auto found =
      std::ranges::find_if(children_, [name](const auto& child) { return child->getName() == name; });
  return found == children_.end() ? nullptr : found->get();
}

void Component::configure(const Params& params) {
  failedWhileBuilt_ = std::ranges::find(heldBack_, MessageLevel::Error, &Message::level) != heldBack_.end();
  for (auto& child : children_) child->configure(params.getChildParams(child->getName()));
  onConfigure(params);
}

void Component::init() {
  for (auto& child : children_) child->init();
  onInit();
  flushMessages();
}

void Component::interconnect() {
  for (auto& child : children_) child->interconnect();
  onInterconnect();
}

void Component::reset(int level) {
  if (failedWhileBuilt_) sendMessage("Shutting down due to prior errors.", MessageLevel::Fatal);
  for (auto& child : children_) child->reset(level);
  resetSelf(level);
}

void Component::interrupt() {
  for (auto& child : children_) child->interrupt();
  onInterrupt();
}

void Component::disconnect() {
  for (auto& child : children_) child->disconnect();
  onDisconnect();
}

void Component::terminate() {
  for (auto& child : children_) child->terminate();
  onTerminate();
}

void Component::step() {
  for (auto& child : children_) child->step();
}

void Component::serializeState(const char*, cp::SerializationInterface*) {
  sendMessage(
      relativeInstancePath() + " : component needs serialization, but it hasn't been implemented yet!\n",
      MessageLevel::Error);
}

void Component::loadApplicationFile(const std::string& file) {
  for (auto& child : children_) child->loadApplicationFile(file);
}

std::string Component::getProperty(const std::string&) const { return {}; }

void Component::registerKUMO(const std::string& subName, eslapi::KUInterface* interface) {
  debugInterfaces_.try_emplace(childName(getName(), subName), interface);
}

eslapi::KUInterface* Component::unregisterKUMO(const std::string& subName) {
  const auto entry = debugInterfaces_.extract(childName(getName(), subName));
  return entry ? entry.mapped() : nullptr;
}

void Component::populateKUMOMap(KUMOMap& map, const std::string& prefix) {
  for (const auto& [name, interface] : debugInterfaces_) map.try_emplace(prefix + name, interface);
  const std::string below = getName().empty() ? prefix : prefix + getName() + ".";
  for (auto& child : children_) child->populateKUMOMap(map, below);
}

void Component::sendMessage(const std::string& text, MessageLevel level) {
  if (buffering_ && level != MessageLevel::Fatal) {
    heldBack_.push_back({text, level});
    return;
  }
  flushMessages();
  deliver({text, level});
}

void Component::flushMessages() {
  buffering_ = false;
  for (const Message& message : std::exchange(heldBack_, {})) deliver(message);
}

void Component::deliver(const Message& message) {
  if (control_ && !control_->message.isUnbound()) {
    control_->message(message.text, static_cast<int>(message.level));
  } else if (auto* parent = dynamic_cast<Component*>(getParent())) {
    parent->sendMessage(message.text, message.level);
  } else {
    const bool endsLine = message.text.ends_with('\n');
    std::cout << messagePrefix(static_cast<int>(message.level)) << message.text << (endsLine ? "" : "\n")
              << std::flush;
    if (message.level == MessageLevel::Fatal) std::abort();
  }
}

void Component::printMessage(MessageLevel level, const char* format, ...) {
  va_list arguments;
  va_start(arguments, format);
  std::string text = formatText(format, arguments);
  va_end(arguments);
  sendMessage(relativeInstancePath() + ": " + text, level);
}

std::ostream& Component::stream(MessageLevel level) {
  if (!streams_) streams_ = std::make_unique<std::map<MessageLevel, FlushedStream>>();
  const auto deliver = [this, level](const std::string& text) {
    if (!text.empty()) printMessage(level, "%s", text.c_str());
  };
  return streams_->try_emplace(level, deliver).first->second;
}

void Component::quit() {
  if (control_ && !control_->quit.isUnbound()) {
    control_->quit();
  } else if (auto* parent = dynamic_cast<Component*>(getParent())) {
    parent->quit();
  }
}

}  // namespace kt
