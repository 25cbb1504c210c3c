// The interfaces between a processor model and the plug-ins that refine its timing and its caches. For each
// kind of plug-in that it can use, the model registers a FactoryPluginInterface, as a component with the name
// of the interface `I`. The plug-in finds it there and registers a factory for its `I`. kt::FactoryPlugin in
// plugins/factory_plugin.h does this for authors of plug-ins, and tests/plugins/profile.cpp is an example.
//
// All calls are made on the simulation thread.
#pragma once

#include <cstdint>
#include <memory>

#include "framework/interfaces.h"

namespace kt {

template <class I>
class FactoryPluginInterface : public eslapi::KUInterface {
 public:
  static constexpr const char* name = I::name;
  static constexpr uint32_t revision = 0;

  class Factory {
   public:
    virtual ~Factory() = default;
    /// Called for each processor, in their order. Null if the plug-in has nothing to offer in this run.
    virtual std::unique_ptr<I> create() = 0;
  };

  /// Takes the factory, and the version of the program that the plug-in was built for. Returns false if that
  /// is another version, or if the model already has a plug-in of this kind.
  virtual bool registerFactory(Factory& factory, int32_t major, int32_t minor, int32_t patch) = 0;

  eslapi::KUInterface* ObtainInterface(const char* wanted, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<FactoryPluginInterface>(this, wanted, minRevision, actualRevision);
  }
};

// ---- How many cycles instructions take

/// Serves one core.
class CpiPluginHandlerInterface {
 public:
  virtual ~CpiPluginHandlerInterface() = default;
  /// Returns the cycles of an instruction. The code type is its instruction set. The model remembers the
  /// answer, so it doesn't ask each time the instruction runs.
  virtual double ComputeCpi(uint32_t opcode, int32_t codeType) = 0;
};

class CPIPluginInterface {
 public:
  static constexpr const char* name = "CPIPluginInterface";

  virtual ~CPIPluginInterface() = default;
  virtual bool LoadFile(const char* path) = 0;
  /// Returns the handler for a core, by its instance and type. Release it with ReleaseHandler.
  virtual CpiPluginHandlerInterface* GetHandler(const char* instanceName, const char* typeName) = 0;
  virtual void ReleaseHandler(CpiPluginHandlerInterface* handler) = 0;
};

// ---- Prefetching into caches

/// The data caches, as the model shows them to a prefetcher.
class DataPrefetchMemoryInterface {
 public:
  /// In place of a level's number: any level, or the one that the model chooses.
  static constexpr uint32_t kNoLevel = 0xffff;

  virtual ~DataPrefetchMemoryInterface() = default;
  virtual uint32_t cacheLevels() = 0;
  virtual bool isPresent(uint64_t address, uint64_t context, uint32_t level) = 0;
  virtual void prefetch(uint64_t address, uint64_t context, uint32_t level) = 0;
};

class DataPrefetchHandlerInterface {
 public:
  /// Called when the model no longer uses the handler. The model then destroys it.
  virtual void release() = 0;
  /// Called before the first access.
  virtual void reset() = 0;
  /// Called for each access to memory, but not to devices, before the line is filled. Ignore the first two
  /// arguments.
  virtual void access(uint64_t first, uint64_t second, uint64_t address, uint64_t context) = 0;
  virtual ~DataPrefetchHandlerInterface() = default;
};

class DataPrefetchPluginInterface {
 public:
  static constexpr const char* name = "DataPrefetchPluginInterface";

  virtual ~DataPrefetchPluginInterface() = default;
  /// Whether the plug-in wants to serve this core.
  virtual bool matches(uint32_t cluster, uint32_t subcluster, uint32_t core) = 0;
  /// Returns null for no prefetcher.
  virtual DataPrefetchHandlerInterface* createHandler(DataPrefetchMemoryInterface& memory) = 0;
};

/// The instruction cache, as the model shows it to a prefetcher.
class InstPrefetchFetchInterface {
 public:
  virtual ~InstPrefetchFetchInterface() = default;
  virtual bool isPresent(uint64_t address, uint32_t context) = 0;
  virtual void prefetch(uint64_t address, uint32_t context) = 0;
};

/// Is told which code the program runs. That is enough to write a profiler, or to find branches that were
/// never taken.
class InstPrefetchHandlerInterface {
 public:
  /// Called when the model no longer uses the handler. The model doesn't destroy it.
  virtual void release() = 0;
  /// Called when the program reaches another cache line, and after jumps, interrupts and accesses to devices.
  /// `nextAddress` is the new fetch, `address` an earlier one. The codes give the sizes of both instructions,
  /// and `taken` says whether there may be a jump between them. Since the `nextAddress` of the previous call,
  /// `count` instructions have run in a row; if there was a jump, it was the last one. KUMOGetCycleCount() of
  /// the processor tells how long they took. After a checkpoint was restored, the count is 0. The last
  /// instructions before a stop are reported when the board runs again, even after a reset. Ignore `second`.
  virtual uint64_t instructionFetch(uint64_t address, uint32_t code, uint64_t nextAddress, uint32_t nextCode,
                                    bool taken, bool second, uint32_t count) = 0;

 protected:
  virtual ~InstPrefetchHandlerInterface() = default;
};

class InstPrefetchPluginInterface {
 public:
  static constexpr const char* name = "InstPrefetchPluginInterface";

  virtual ~InstPrefetchPluginInterface() = default;
  /// Fetch `depth` lines of `step` bytes after the first one of each run. Returns null for no prefetcher.
  virtual InstPrefetchHandlerInterface* createHandler(InstPrefetchFetchInterface& fetches, uint32_t depth,
                                                      uint32_t context, uint32_t step) = 0;
};

}  // namespace kt
