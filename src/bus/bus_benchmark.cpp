// The cost of accesses that pass two decoders, a mapper and a gate, compared with a plain pointer.
#include <benchmark/benchmark.h>

#include <vector>

#include "bus/test_board.h"

namespace tq {
namespace {

using test::TestBoard;

void plainPointer(benchmark::State& state) {
  std::vector<uint8_t> memory(TestBoard::kMemorySize);
  uint64_t address = 0;
  for (auto _ : state) {
    uint32_t value;
    std::memcpy(&value, &memory[address], sizeof value);
    benchmark::DoNotOptimize(value);
    address = (address + 4) % TestBoard::kMemorySize;
    benchmark::DoNotOptimize(address);
  }
}
BENCHMARK(plainPointer);

void readMemory(benchmark::State& state) {
  auto board = TestBoard::create();
  auto bus = board->createGenerator();
  uint64_t address = 0;
  for (auto _ : state) {
    uint32_t value;
    bus->read32(TestBoard::kMemory + address, value);
    benchmark::DoNotOptimize(value);
    address = (address + 4) % TestBoard::kMemorySize;
    benchmark::DoNotOptimize(address);
  }
}
BENCHMARK(readMemory);

void writeMemory(benchmark::State& state) {
  auto board = TestBoard::create();
  auto bus = board->createGenerator();
  uint64_t address = 0;
  for (auto _ : state) {
    bus->write32(TestBoard::kMemory + address, 1);
    address = (address + 4) % TestBoard::kMemorySize;
    benchmark::DoNotOptimize(address);
  }
}
BENCHMARK(writeMemory);

/// Masters get no host pointer to a page if its parts are served in different ways.
void readMemoryWithoutDirectAccess(benchmark::State& state) {
  auto board = TestBoard::create();
  board->ram.setAccess(0x800, 0x1000, accessType::ReadWrite, accessMode::Abort);
  auto bus = board->createGenerator();
  uint64_t address = 0;
  for (auto _ : state) {
    uint32_t value;
    bus->read32(TestBoard::kMemory + address, value);
    benchmark::DoNotOptimize(value);
    address = (address + 4) % 0x800;
    benchmark::DoNotOptimize(address);
  }
}
BENCHMARK(readMemoryWithoutDirectAccess);

void readRegister(benchmark::State& state) {
  auto board = TestBoard::create();
  auto bus = board->createGenerator();
  for (auto _ : state) {
    uint32_t value;
    bus->read32(TestBoard::kDevice, value);
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(readRegister);

/// The first access to a page, which finds the route.
void findRoute(benchmark::State& state) {
  auto board = TestBoard::create();
  auto bus = board->createGenerator();
  auto& gate = board->gate();
  for (auto _ : state) {
    gate.forgetRoutes();
    uint32_t value;
    bus->read32(TestBoard::kMemory, value);
    benchmark::DoNotOptimize(value);
  }
}
BENCHMARK(findRoute);

}  // namespace
}  // namespace tq
