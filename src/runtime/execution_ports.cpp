#include "runtime/execution_ports.h"

#include <iostream>
#include <typeinfo>

#include "runtime/report_handler.h"
#include "runtime/simulation_engine.h"

namespace scx {

using namespace eslapi;

namespace {

constexpr Trace trace("SimulationEngine");

}  // namespace

ExecutionPorts::ExecutionPorts(SimulationEngine& engine, const std::string& name)
    : engine_(engine), component_(name) {
  trace("bindMethods()");
  bindKumoExec();
  bindSimExec();
  component_.publishPeerPort("kumoExec", kumoExec_);
  component_.publishPeerPort("simExec", simExec_);
}

void ExecutionPorts::bindKumoExec() {
  kumoExec_.run.addBinding([this] {
    trace("kumoExecPortRun()");
    engine_.controlTargets().run();
    return KUMO_STATUS_OK;
  });
  kumoExec_.stop.addBinding([this] { return stop(), KUMO_STATUS_OK; });
  kumoExec_.stepCycle.addBinding([](uint64_t) {
    trace("kumoExecPortStepCycle()");
    return KUMO_STATUS_CmdNotSupported;
  });
  kumoExec_.reset.addBinding(this, &ExecutionPorts::reset);
  kumoExec_.getSystemProperty.addBinding([](const std::string& name) {
    trace("kumoExecPortGetSystemProperty('%s')", name.c_str());
    return std::string();
  });
  kumoExec_.getTargetInfo.addBinding(this, &ExecutionPorts::getTargetInfo);
  kumoExec_.getExecMode.addBinding([this] {
    trace("kumoExecPortGetExecMode()");
    return engine_.controller().is_running() ? KUMO_EXECMODE_Run : KUMO_EXECMODE_Stop;
  });
  kumoExec_.lockSimState.addBinding([]() -> void* {
    trace("kumoExecPortLockSimState()");
    return nullptr;
  });
  kumoExec_.releaseSimState.addBinding([](void*) { trace("kumoExecPortReleaseSimState()"); });
  kumoExec_.runRunnable.addBinding(this, &ExecutionPorts::runRunnable);
  kumoExec_.getProxyingOK.addBinding([] {
    trace("kumoExecPortGetProxyingOK()");
    return !kt::TaskQueue::instance().runsAtOnce();
  });
}

void ExecutionPorts::bindSimExec() {
  simExec_.stop.addBinding([this] {
    trace("simExecPortStop()");
    engine_.controlTargets().stop();
  });
  simExec_.stopAndFatalError.addBinding([this](const std::string& message) {
    trace("simExecPortStop()");
    engine_.controlTargets().stop();
    getReportHandler().fatal(engine_.getName().c_str(), "%s", message.c_str());
  });
  simExec_.simShutdown.addBinding(this, &ExecutionPorts::simShutdown);
  simExec_.simMessage.addBinding(this, &ExecutionPorts::simMessage);
  simExec_.simKilled.addBinding(this, &ExecutionPorts::simKilled);
  simExec_.getGlobalInterface.addBinding([this]() -> KUInterface* {
    trace("simExecPortGetGlobalInterface()");
    return engine_.getGlobalInterface();
  });
}

// ---- Calls from debug views

void ExecutionPorts::stop() {
  trace("kumoExecPortStop()");
  engine_.controlTargets().stop();
}

KUMOReturn_t ExecutionPorts::reset(uint32_t level) {
  trace("kumoExecPortReset(level=%u)", level);
  if (level != 0) return KUMO_STATUS_IllegalArgument;
  if (engine_.controller().is_running() || engine_.isEnding()) return KUMO_STATUS_TargetBusy;
  if (engine_.isSingleThreaded()) {
    engine_.resetAgain();
  } else {
    kt::TaskQueue::instance().post([this] { engine_.resetAgain(); }, &engine_);
  }
  return KUMO_STATUS_OK;
}

KUMOReturn_t ExecutionPorts::runRunnable(kt::Runnable& runnable) {
  trace("kumoExecPortRunRunnable(%s)", typeid(runnable).name());
  const bool hasRun = !engine_.isEnding() && kt::TaskQueue::instance().run([&] { runnable.run(); });
  return hasRun ? KUMO_STATUS_OK : KUMO_STATUS_TargetBusy;
}

KUMOReturn_t ExecutionPorts::getTargetInfo(const KUMO* debugView, KUMOTargetInfo_t* info) {
  trace("kumoExecPortGetTargetInfo(kumo=%p, targetInfo=%p)", static_cast<const void*>(debugView),
        static_cast<void*>(info));
  const auto* target = debugView && info ? engine_.targets().find(debugView) : nullptr;
  if (!target) return KUMO_STATUS_IllegalArgument;
  *info = engine_.targets().record(target->info);
  return KUMO_STATUS_OK;
}

// ---- Calls from models

void ExecutionPorts::simShutdown() {
  trace("simExecPortSimShutdown()");
  engine_.targets().shutdownOnRelease = true;
  if (!engine_.targets().notify([](KUMOSimulationCallback& callback) { callback.simShutdown(); }))
    engine_.requestShutdown();
}

void ExecutionPorts::simMessage(const char* text) {
  trace("simExecPortSimMessage()");
  if (engine_.targets().notify([&](KUMOSimulationCallback& callback) { callback.simMessage(text); })) return;
  // The engine's own console also shows what processors print. The text should only appear once.
  engine_.withoutConsole([&] {
    if (!kumoExec_.callbackMessage.isUnbound()) kumoExec_.callbackMessage(text);
  });
  std::cout << std::endl << text << std::endl;
}

void ExecutionPorts::simKilled() {
  trace("simExecPortSimKilled()");
  engine_.targets().notify([](KUMOSimulationCallback& callback) { callback.simKilled(); });
  engine_.targets().removeCallbacks();
  engine_.requestShutdown();
}

// ---- Calls from the engine

void ExecutionPorts::notifyRunning() {
  if (!kumoExec_.callbackModeChangeRun.isUnbound()) kumoExec_.callbackModeChangeRun();
}

void ExecutionPorts::notifyStopped() {
  if (!kumoExec_.callbackModeChangeStop.isUnbound()) kumoExec_.callbackModeChangeStop();
}

void ExecutionPorts::notifyReset() {
  if (!kumoExec_.callbackReset.isUnbound()) kumoExec_.callbackReset(0);
}

}  // namespace scx
