#include <thread>

#include "debug/sorel/services/simulation.h"
#include "debug/sorel/sorel_fixture.h"
#include "foundations/tasks.h"

namespace sorel {
namespace {

TEST_F(Sorel, GivesInstancesIdsAndNames) {
  const auto names = [&](const char* prefix) {
    return text(client.call(0, "instanceRegistry_getList", {{"prefix", prefix}}));
  };
  EXPECT_EQ(client.info().instId, 2u);
  EXPECT_EQ(names("framework"), R"([{instId:0, instName:"framework.GlobalInstance"}])");
  SorelInstance engine(&global, "framework.SimulationEngine");
  EXPECT_EQ(engine.info().instId, 1u);
  {
    SorelInstance second(&global, "client.test", true), third(&global, "client.test", true);
    EXPECT_EQ(second.info().instName, "client.test_1");
    EXPECT_EQ(third.info().instName, "client.test_2");
  }
  SorelInstance board(&global, "component.board"), boards(&global, "component.boards");
  EXPECT_EQ(board.info().instId, 5u) << "answers for those who left can't reach it";
  EXPECT_EQ(names("component.board"), R"([{instId:5, instName:"component.board"}])");
  EXPECT_EQ(errorOf([&] { SorelInstance(&global, "client.test"); }),
            "E_instance_already_registered: instance \"client.test\" already registered and uniquify=false");
  EXPECT_EQ(
      errorOf([&] { client.call(77, "instance_ping"); }),
      "E_unknown_instance_id: unknown instance id in sorelHandleMessage(), instance id not registered in instance registry");
  const auto unregister = [&](uint64_t instId) {
    return errorOf([&] { client.call(0, "instanceRegistry_unregisterInstance", {{"aInstId", instId}}); });
  };
  EXPECT_EQ(unregister(0),
            "E_unknown_instance_id: instance with this id is not registered in the instance registry");
  EXPECT_EQ(
      unregister(1),
      "E_unsupported_argument_value: Only the client that has registered an instance can unregister it.");
  EXPECT_EQ(unregister(client.info().instId), "");
}

TEST_F(Sorel, CallsFunctionsAndCarriesTheirErrors) {
  EXPECT_EQ(text(client.call(0, "instance_ping", {{"payload", SorelValueMap{{"a", Words{1, 2}}}}})),
            "{a:[1, 2]}");
  EXPECT_EQ(errorOf([&] { client.call(0, "nonsense"); }),
            "E_function_not_supported_by_instance: instance does not support this function");
  EXPECT_EQ(errorOf([&] { client.call(0, "plugin_load"); }),
            "E_missing_mandatory_argument: Missing mandatory argument.");
  try {
    client.call(0, "plugin_load", {{"path", 1}});
    FAIL();
  } catch (const SorelErrorException& error) {
    EXPECT_EQ(error.getCode(), E_argument_type_mismatch);
    EXPECT_EQ(error.getData(), R"({"name":"path"})");
  }
  client.registerFunction("explode", [](auto&) -> SorelValue { throw std::length_error("too long"); });
  EXPECT_EQ(errorOf([&] { client.call(client.info().instId, "explode"); }), "E_internal_error: too long");
  EXPECT_THROW(client.registerFunction("explode", {}), SorelInternalError);
  client.registerFunction("vanish", [](auto&) -> SorelValue { throw 7; });
  EXPECT_EQ(errorOf([&] { client.call(client.info().instId, "vanish"); }),
            "E_internal_error: unknown exception");
  client.registerFunction("repeat", [&](auto&) { return client.call(client.info().instId, "repeat"); });
  EXPECT_EQ(errorOf([&] { client.call(client.info().instId, "repeat"); }),
            "E_internal_error: The calls lead to each other endlessly.");

  const auto infos = client.call<std::map<std::string, FunctionInfo>>(0, "instance_getFunctionInfo");
  EXPECT_GT(infos.size(), 30u);
  for (const auto& [name, info] : infos) {
    EXPECT_FALSE(info.retval.type.empty()) << name;
  }
  client.registerFunction("ec_TICK", [](auto&) {});
  const SorelValue told = Members{{"name", "ec_TICK"}, {"args", std::vector<std::string>{"time", "fields"}}};
  EXPECT_TRUE(client.call<bool>(client.info().instId, "instance_checkFunctionSupport",
                                {{"functions", std::vector{told}}}));
}

TEST_F(Sorel, ServesOtherThreadsUntilTheEnd) {
  kt::TaskQueue& tasks = kt::TaskQueue::instance();
  uint64_t id = 0;
  std::thread other([&] {
    SorelInstance instance(&global, "client.thread");
    instance.registerFunction("report", [&](auto&) {
      EXPECT_TRUE(tasks.isSimulationThread());
      id = instance.info().instId;
    });
    EXPECT_EQ(errorOf([&] {
                for (;;) instance.call(instance.info().instId, "report");
              }),
              "E_operation_interrupted: The simulation is ending.");
  });
  tasks.serveUntil([&] { return id != 0; });
  tasks.endCalls();
  other.join();
  EXPECT_EQ(errorOf([&] { client.call(id, "instance_ping"); }),
            "E_unknown_instance_id: The instance no longer exists.");
  tasks.open();
}

TEST_F(Sorel, OffersAnotherInstancesFunction) {
  SorelInstance engine(&global, "framework.SimulationEngine");
  auto& time = engine.get<SorelInstanceSimulationTime>();
  EXPECT_EQ(errorOf([&] { client.call(0, "simulationTime_run"); }),
            "E_not_implemented: Failed to run simulation time");
  time.get = [](SimulationTimeObject& now) {
    now = {5, 1000, true};
    return E_ok;
  };
  EXPECT_EQ(text(client.call(0, "simulationTime_get")), "{ticks:5, tickHz:1000 /*0x3e8u*/, running:true}");
  EXPECT_EQ(
      errorOf([&] {
        engine.call(0, "instance_registerProxyFunction", {{"name", "simulationTime_get"}});
      }),
      "E_function_already_registered: function was already registered, either as a proxy or a non-proxy function");

  auto& simulation = engine.get<SorelInstanceSimulation>();
  EXPECT_EQ(text(client.call(0, "simulation_instantiate")), "{success:false, errors:[]}");
  simulation.enterInstantiatedState();
  EXPECT_NE(errorOf([&] { client.call(0, "simulation_instantiate"); }), "");
  EXPECT_EQ(errorOf([&] { client.call(0, "simulation_reset"); }),
            "E_not_implemented: Failed to reset simulation.");
}

}  // namespace
}  // namespace sorel
