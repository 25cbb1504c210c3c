// An example to copy: a profiler. It prints where the program has run most of its instructions.
//
//   kalu2 --plugin ./profile.so program.elf
//   riscv64-unknown-elf-addr2line -apifCe program.elf ADDRESS...
#include <algorithm>
#include <iostream>
#include <map>
#include <vector>

#include "plugins/factory_plugin.h"

namespace {

struct Profile final : kt::FactoryPlugin<kt::InstPrefetchPluginInterface> {
  /// Takes the place of a prefetcher, because it is told of all instructions.
  struct Listener final : kt::InstPrefetchPluginInterface, kt::InstPrefetchHandlerInterface {
    explicit Listener(Profile& profile) : profile(profile) {}
    kt::InstPrefetchHandlerInterface* createHandler(kt::InstPrefetchFetchInterface&, uint32_t, uint32_t,
                                                    uint32_t) override {
      return this;
    }
    void release() override {}
    uint64_t instructionFetch(uint64_t address, uint32_t, uint64_t nextAddress, uint32_t, bool, bool,
                              uint32_t count) override {
      profile.counts[start ? start : address] += count;
      start = nextAddress;
      return 0;
    }

    Profile& profile;
    uint64_t start = 0;
  };

  std::unique_ptr<kt::InstPrefetchPluginInterface> create() override {
    return std::make_unique<Listener>(*this);
  }
  void simulationEnded() override {
    std::vector<std::pair<uint64_t, uint64_t>> busiest;
    uint64_t total = 0;
    for (const auto& [address, count] : counts) busiest.emplace_back(count, address), total += count;
    std::ranges::sort(busiest, std::greater());
    busiest.resize(std::min<size_t>(busiest.size(), 10));
    std::cout << total << " instructions, most of them from\n";
    for (const auto& [count, address] : busiest)
      std::cout << "0x" << std::hex << address << std::dec << ": " << count << std::endl;
  }

  std::map<uint64_t, uint64_t> counts;  // of instructions in a row, by the address of the first
};

}  // namespace

extern "C" eslapi::KUInterface* GetKUInterface() {
  static kt::GenericPluginFactory<Profile> factory{"PROFILE", {}};
  return &factory;
}
