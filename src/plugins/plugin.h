// For authors of plug-ins: libraries that watch a simulation or take part in it. This one reports how the
// target's program ends, and has a parameter:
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
//         "REPORT", {{"label", &ExitReport::label, "exit code ", "The text before the number"}}};
//     return &factory;
//   }
//
// Build it as a shared library and give it to the program:
//
//   c++ -std=c++20 -O2 -shared -fPIC -Isrc exit_report.cpp -o exit_report.so
//   kalu2 --plugin exit_report.so -C "REPORT.exit_report.label=ended with " program.elf
//
// With debug/sorel/simulation_access.h and debug/sorel/services/events.h, a plug-in can also call the
// functions that scripts have. This one returns the time of an event to its listener, in picoseconds:
//
//   instance.emplace(sorel::findConnection(&components()), "plugin.counter");
//   instance->call<sorel::SimulationTimeObject>(0, "simulationTime_get").ticks
//
// A plug-in can also offer functions to scripts, as the example in tests/plugins/sorel_counter.cpp does:
//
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

/// One instance of a plug-in. If it throws before the simulation starts, the run ends there. If it throws
/// later, the simulation continues, but the plug-in gets no more events. In both cases, the simulator reports
/// the exception with the name of the library, and exits with an error. Functions that are offered through
/// Sorel return the error to their callers instead.
class GenericPlugin : public QTR::v1::PluginInstance {
 public:
  /// Returns "TYPE.instance", as in the names of its parameters.
  const char* GetName() final { return name_.c_str(); }

 protected:
  /// Called when the parameters have their values, and the platform's components exist but haven't run yet.
  virtual void attachToSimulation() = 0;
  /// Called after the simulation, while the components still exist, unless attachToSimulation() has failed.
  virtual void simulationEnded() {}

  /// Shows the plug-in's parameters to debuggers, which may change those with Change::AtRunTime. Registers
  /// can be added until the plug-in is attached.
  KUMOBase debugView = makePluginView();

  /// The traces of all components.
  KTTraceManager& traces() const { return need<KTTraceManager>(simulation_); }
  /// The well-known objects of the simulation, such as "kumoSimulation" for its debug views.
  ComponentRegistry& components() const { return need<ComponentRegistry>(simulation_); }

  /// From now on, calls `react` for each event of this name, from any component, with the values of these
  /// fields. See TraceSubscription.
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
  /// The same for the event of one component. `traces().sourcesByName(event)` has those of all components.
  template <class React>
  void listen(EventSourceBase& source, TraceSubscription::Fields fields, React react) {
    subscriptions_.emplace_back(source, fields, guarded(std::function(std::move(react))));
  }

 private:
  template <class P>
  friend class GenericPluginFactory;

  /// An exception mustn't reach the component that fired the event, so it is kept until the end.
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
    // A plug-in that handles the last phase itself is never attached.
    if (isAttached_ || IsPhaseSupported(QTR::PluginPhase::RegisterInstances)) simulationEnded();
  }

  std::string name_;
  eslapi::KUInterface* simulation_ = nullptr;
  bool isAttached_ = false;
  std::vector<TraceSubscription> subscriptions_;
  std::exception_ptr failure_;
};

/// Describes the parameters of plug-ins of the class `P`, in rows as for a component type, and sets their
/// members.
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
    return static_cast<GenericPlugin*>(plugin.release());  // it may offer other interfaces, too
  }
};

}  // namespace kt
