// Accesses that a memory protection controller holds back. They need threads of simulated time.
#include "bus/masters/transaction_generator.h"
#include "peripherals/memory/ram_device.h"
#include "peripherals/protection/memory_protection_controller.h"
#include "runtime/simulation_fixture.h"

namespace {

struct GatingTest : scx::Simulation, kt::SimulationContext {
  GatingTest() {
    registerAs<kt::ComponentRegistry>(interfaces, &components);
    components.registerComponent("scheduler", scheduler);
  }
  eslapi::KUInterfaceRegistry* getGlobalInterface() override { return &interfaces; }

  eslapi::KUInterfaceRegistry interfaces{"test"};
  kt::SimpleComponentRegistry components{&interfaces};
};

/// A bus master whose work runs on its own thread.
struct Master : kt::v1_scheduler::SchedulerRunnable {
  Master(GatingTest& test, kt::Port& port, std::function<void(tq::TransactionGenerator&)> work)
      : master(tq::BusMaster::type().instantiate("master", &test)),
        bus(static_cast<tq::BusMaster&>(*master)),
        work(std::move(work)),
        thread(test.scheduler->createThread("master", *this)) {
    master->lookupPort("tqbus_m")->connectTo(port);
    bus.setPrivileged(true);
    thread->start();
  }
  void threadProc() override { work(bus); }

  std::unique_ptr<kt::WroughtComponent> master;
  tq::TransactionGenerator bus;
  std::function<void(tq::TransactionGenerator&)> work;
  std::unique_ptr<kt::v1_scheduler::SchedulerThread> thread;
};

TEST_F(GatingTest, HoldsAnAccessUntilSoftwareHasReprogrammedTheController) {
  auto controller = KESTR_MemoryProtectionController::type().instantiate("mpc", this);
  auto ram = RAMDevice::type().instantiate("ram", this, {{"fill1", "7"}});
  controller->lookupPort("tqbus_m")->connectTo(*ram->lookupPort("tqbus"));
  for (auto* component : {ram.get(), controller.get()}) {
    component->init();
    component->reset(0);
  }

  uint64_t answeredAt = 0;
  uint32_t value = 0;
  Master secureSoftware(*this, *controller->lookupPort("config_tqbus_s"), [&](tq::TransactionGenerator& bus) {
    bus.write32(0x00, 0x40);
    scheduler->wait(1000);
    bus.write32(0x00, 0x40);  // still busy
    scheduler->wait(1000);
    bus.write32(0x00, 0);
  });
  Master reader(*this, *controller->lookupPort("tqbus_s"), [&](tq::TransactionGenerator& bus) {
    scheduler->wait(500);
    EXPECT_TRUE(bus.read32(0, value));
    answeredAt = scheduler->getCurrentTime();
    sc_core::sc_stop();
  });
  sc_core::sc_start();
  EXPECT_EQ(value, 7u);
  EXPECT_EQ(answeredAt, 2000u);
}

}  // namespace
