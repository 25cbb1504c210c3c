// For authors of plug-ins: libraries that watch a simulation or take part in it. One with a parameter, which
// says how the target's program ends:
//
//   struct ExitReport final : kt::GenericPlugin {
//     void attachToSimulation() override {
//       listen("ArchMsg.Error.exit_code", {"EXITCODE"}, [this](int32_t code) { last = code; });
//     }
//     void simulationEnded() override { std::cout << label << last << "\n"; }
//
//     std::string label;
//     int32_t last = 0;
//   };
//
//   extern "C" eslapi::KUInterface* GetKUInterface() {
//     static kt::GenericPluginFactory<ExitReport> factory{
//         "REPORT", {{"label", &ExitReport::label, "exit code ", "What stands before the number"}}};
//     return &factory;
//   }
//
// Build it as a shared library and give it to the program:
//
//   c++ -std=c++20 -O2 -shared -fPIC -Isrc exit_report.cpp -o exit_report.so
//   kalu2 --plugin exit_report.so -C "REPORT.exit_report.label=ended with " program.elf
//
// With debug/sorel/simulation_access.h a plug-in can also call the functions that scripts have, such as
// "simulationTime_get" of instance 0 for the time, and offer them its own, as the example in
// tests/plugins/sorel_counter.cpp does:
//
//   instance.emplace(sorel::findConnection(&components()), "plugin.counter");
//   instance->registerFunction(
//       "counter_add",
//       [this](const sorel::SorelIncomingRequest& request) {
//         return sorel::SorelValue(count += request.getArg<uint64_t>("amount"));
//       },
//       sorel::FunctionInfo{"Adds to the count.", {{"amount", {"NumberU64", "How much."}}}});
#pragma once

#include <exception>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "components/view/component_kumo.h"
#include "plugins/plugin_interfaces.h"
#include "trace/subscription.h"
#include "trace/system_trace.h"

namespace kt {

/// One instance of a plug-in. Any exception that its functions throw is reported with the name of its library
/// and makes the program fail; the simulation goes on. Those that it offers through Sorel answer their
/// callers with an error instead.
class GenericPlugin : public QTR::v1::PluginInstance {
 public:
  /// "TYPE.instance", as in the names of its parameters.
  const char* GetName() final { return name_.c_str(); }

 protected:
  /// The parameters have their values, and the platform's components exist but haven't run.
  virtual void attachToSimulation() = 0;
  /// Nothing happens any more; the components still exist. Doesn't come after a failed attachment.
  virtual void simulationEnded() {}

  /// Shows the plug-in's parameters to debuggers, who may change those with Change::AtRunTime. Registers can
  /// be added until the plug-in is attached.
  KUMOBase debugView;

  /// The traces of all components.
  KTTraceManager& traces() const { return need<KTTraceManager>(simulation_); }
  /// The well-known objects of the simulation, as "kumoSimulation" for its debug views.
  ComponentRegistry& components() const { return need<ComponentRegistry>(simulation_); }

  /// Calls `react` with these fields of each event that a component reports under this name, until the end.
  /// See TraceSubscription.
  template <class React>
  void listen(std::string_view event, TraceSubscription::Fields fields, React react) {
    const auto sources = traces().sourcesByName(event);
    if (sources.empty()) {
      throw std::runtime_error(
          "No component has an event '" + std::string(event) +
          "'. QN_TRACE_BYPASS=1 prints all events, each after the name of its component.");
    }
    for (const auto& [component, source] : sources) listen(*source, fields, react);
  }
  /// The same for one component.
  template <class React>
  void listen(EventSourceBase& source, TraceSubscription::Fields fields, React react) {
    subscriptions_.emplace_back(source, fields, guarded(std::function(std::move(react))));
  }

 private:
  template <class P>
  friend class GenericPluginFactory;

  /// A failure mustn't unwind the component that fired the event: it waits for the end.
  template <class... Values>
  std::function<void(Values...)> guarded(std::function<void(Values...)> react) {
    return [this, react = std::move(react)](Values... values) {
      if (failure_) return;
      try {
        react(values...);
      } catch (...) {
        failure_ = std::current_exception();
      }
    };
  }

  template <class T>
  static T& need(eslapi::KUInterface* simulation) {
    if (T* found = eslapi::obtain<T>(simulation)) return *found;
    throw std::runtime_error(std::string("Required simulation interface is not available: ") + T::name);
  }

  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) final {
    if (auto* self = eslapi::answerAs<QTR::v1::PluginInstance>(this, name, minRevision, actualRevision))
      return self;
    return debugView.ObtainInterface(name, minRevision, actualRevision);
  }
  eslapi::KUMOReturn_t RegisterSimulation(eslapi::KUInterface* simulation) final {
    simulation_ = simulation;
    attachToSimulation();
    isAttached_ = true;
    return eslapi::KUMO_STATUS_OK;
  }
  void Release() final {
    const std::unique_ptr<GenericPlugin> self(this);
    subscriptions_.clear();
    if (failure_) std::rethrow_exception(failure_);
    // One that takes the last phase itself isn't attached.
    if (isAttached_ || IsPhaseSupported(QTR::PluginPhase::RegisterInstances)) simulationEnded();
  }

  std::string name_;
  eslapi::KUInterface* simulation_ = nullptr;
  bool isAttached_ = false;
  std::vector<TraceSubscription> subscriptions_;
  std::exception_ptr failure_;
};

/// Describes plug-ins of the class `P` and sets their members from parameters, with the rows of a component
/// type.
template <class P>
class PluginFactoryOf : public QTR::v1::PluginFactory {
 public:
  PluginFactoryOf(std::string type, std::vector<ParameterOf<P>> parameters)
      : parameters_(std::move(parameters)), type_(std::move(type)) {}

  const char* GetType() final { return type_.c_str(); }
  eslapi::KUInterface* ObtainInterface(const char* name, uint32_t minRevision,
                                       uint32_t* actualRevision) final {
    return eslapi::answerAs<QTR::v1::PluginFactory>(this, name, minRevision, actualRevision);
  }
  uint32_t GetNumberOfParameters() final { return parameters_.size(); }
  eslapi::KUMOReturn_t GetParameterInfos(eslapi::KUMOParameterInfo_t* infos) final {
    if (!infos) return eslapi::KUMO_STATUS_IllegalArgument;
    for (uint32_t i = 0; i < parameters_.size(); ++i) {
      infos[i] = parameters_[i].record();
      infos[i].id = i;
    }
    return eslapi::KUMO_STATUS_OK;
  }
  void Release() final {}

 protected:
  void setParameters(P& plugin, uint32_t count, const eslapi::KUMOParameterValue_t* values) const {
    for (const auto& parameter : parameters_) parameter.set(plugin, parameter.defaultValue);
    for (const auto& [id, type, number, text] : std::span(values, count)) {
      ParameterValue value(text.str());
      value.number = number;
      if (id < parameters_.size()) parameters_[id].set(plugin, value);
    }
  }

  const std::vector<ParameterOf<P>> parameters_;

 private:
  const std::string type_;
};

template <class P>
class GenericPluginFactory final : public PluginFactoryOf<P> {
 public:
  using PluginFactoryOf<P>::PluginFactoryOf;

 private:
  eslapi::KUInterface* Instantiate(const char* instanceName, uint32_t count,
                                   const eslapi::KUMOParameterValue_t* values) override {
    auto plugin = std::make_unique<P>();
    plugin->name_ = instanceName;
    this->setParameters(*plugin, count, values);
    for (const auto& parameter : this->parameters_) {
      DebugParameter shown = debugParameter(parameter, *plugin, parameter);
      if (parameter.change == Change::AtStart) shown.access.write = nullptr;
      plugin->debugView.AddParameter(std::move(shown));
    }
    return static_cast<GenericPlugin*>(plugin.release());  // which may offer other interfaces, too
  }
};

}  // namespace kt
