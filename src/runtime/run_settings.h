// What the command line sets for a run. The engine reads each setting when it needs it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace scx {

struct RunSettings {
  // Listings to print instead of running the platform.
  bool listInstances = false;
  bool listMemory = false;
  bool listRegisters = false;
  bool checkRegisters = false;  // also compare single records of the debug interface with its lists
  std::string listingFile;      // for all listings; empty for standard output

  /// An empty instance means the only processor.
  struct Breakpoint {
    std::string instance;
    uint64_t address;
    std::optional<uint32_t> thread;
  };
  struct StartAddress {
    std::string instance;
    uint64_t address;
  };
  struct MemoryDump {
    std::string instance;
    std::string file;
    std::string memorySpace;  // name or id; empty for the first
    uint64_t address;
    uint64_t size;
  };
  std::vector<Breakpoint> breakpoints;
  std::vector<StartAddress> startAddresses;
  std::vector<MemoryDump> memoryDumps;

  /// What the user has set, in ticks of the scheduler. A checkpoint's settings don't replace it.
  std::optional<uint64_t> globalQuantum, minSyncLatency;
  std::string restoreDirectory;
  std::string saveDirectory;

  double cpuTimeLimit = -1;       // seconds of the process's CPU time; negative for none
  double runTimeLimit = -1;       // seconds of wall-clock time; negative for none
  uint64_t cycleLimit = 0;        // 0 for none
  double simulatedTimeLimit = 0;  // seconds of simulated time; 0 for none
  /// Whether a run that hangs after a limit can end the process. False inside other programs.
  bool ownsProcess = false;

  uint16_t sorelMinPort = 7100;
  uint16_t sorelMaxPort = 7163;
  bool shutdownOnRelease = false;  // end the run when the last debugger leaves
  bool statistics = false;
};

}  // namespace scx
