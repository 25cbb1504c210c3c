// What a processor model and the plug-ins that refine its timing and its caches offer each other. The model
// registers a FactoryPluginInterface for each kind that it can use, as a component with the name of the
// interface `I`; a plug-in finds it there and hands over what creates its `I`. kt::FactoryPlugin in
// plugins/factory_plugin.h does so for its authors, and tests/plugins/profile.cpp is an example.
//
// All calls come on the simulation thread.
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
    /// Null if the plug-in has nothing to offer in this run.
    virtual std::unique_ptr<I> create() = 0;
  };

  /// Takes the creator and the version of the program for which the plug-in was built. False if that is
  /// another one, or the model has a plug-in of this kind already.
  virtual bool registerFactory(Factory& factory, int32_t major, int32_t minor, int32_t patch) = 0;

  eslapi::KUInterface* ObtainInterface(const char* wanted, uint32_t minRevision,
                                       uint32_t* actualRevision) override {
    return eslapi::answerAs<FactoryPluginInterface>(this, wanted, minRevision, actualRevision);
  }
};

// ---- How many cycles instructions take

/// Answers for one core.
class CpiPluginHandlerInterface {
 public:
  virtual ~CpiPluginHandlerInterface() = default;
  /// The cycles of an instruction. The code type tells its instruction set.
  virtual double ComputeCpi(uint32_t opcode, int32_t codeType) = 0;
};

class CPIPluginInterface {
 public:
  static constexpr const char* name = "CPIPluginInterface";

  virtual ~CPIPluginInterface() = default;
  virtual bool LoadFile(const char* path) = 0;
  /// For a core, by its instance and its type; the caller gives it back through ReleaseHandler.
  virtual CpiPluginHandlerInterface* GetHandler(const char* instanceName, const char* typeName) = 0;
  virtual void ReleaseHandler(CpiPluginHandlerInterface* handler) = 0;
};

// ---- What is fetched into caches ahead of its use

/// The data caches, as the model shows them to a prefetcher.
class DataPrefetchMemoryInterface {
 public:
  /// In place of the number of a level: any of them, or the one that the model chooses.
  static constexpr uint32_t kNoLevel = 0xffff;

  virtual ~DataPrefetchMemoryInterface() = default;
  virtual uint32_t cacheLevels() = 0;
  virtual bool isPresent(uint64_t address, uint64_t context, uint32_t level) = 0;
  virtual void prefetch(uint64_t address, uint64_t context, uint32_t level) = 0;
};

class DataPrefetchHandlerInterface {
 public:
  /// The end of its use. The model destroys the handler afterwards.
  virtual void release() = 0;
  /// Comes before the first access.
  virtual void reset() = 0;
  /// A data access, before its line is filled. The first two arguments are the model's own.
  virtual void access(uint64_t first, uint64_t second, uint64_t address, uint64_t context) = 0;
  virtual ~DataPrefetchHandlerInterface() = default;
};

class DataPrefetchPluginInterface {
 public:
  static constexpr const char* name = "DataPrefetchPluginInterface";

  virtual ~DataPrefetchPluginInterface() = default;
  /// Whether the plug-in wants to serve this core.
  virtual bool matches(uint32_t cluster, uint32_t subcluster, uint32_t core) = 0;
  /// Null for none.
  virtual DataPrefetchHandlerInterface* createHandler(DataPrefetchMemoryInterface& memory) = 0;
};

/// The instruction cache, as the model shows it to a prefetcher.
class InstPrefetchFetchInterface {
 public:
  virtual ~InstPrefetchFetchInterface() = default;
  virtual bool isPresent(uint64_t address, uint32_t context) = 0;
  virtual void prefetch(uint64_t address, uint32_t context) = 0;
};

/// Hears which way the program takes, which is enough for a profile.
class InstPrefetchHandlerInterface {
 public:
  /// Destroys the handler.
  virtual void release() = 0;
  /// A fetch, and a later one: the codes tell the sizes of both instructions, `taken` whether a jump may lie
  /// between them. Only those are told that begin a line of the cache, or follow a jump, an interrupt or an
  /// access to a device. Up to `nextAddress`, `count` instructions have run in a row since that of the call
  /// before: the last of them is the jump, if there was one. The count is 0 where a checkpoint has come.
  /// `second` is the model's own.
  virtual uint64_t instructionFetch(uint64_t address, uint32_t code, uint64_t nextAddress, uint32_t nextCode,
                                    bool taken, bool second, uint32_t count) = 0;

 protected:
  virtual ~InstPrefetchHandlerInterface() = default;
};

class InstPrefetchPluginInterface {
 public:
  static constexpr const char* name = "InstPrefetchPluginInterface";

  virtual ~InstPrefetchPluginInterface() = default;
  /// `depth` lines of `step` bytes are to follow the first of each run. Null for none.
  virtual InstPrefetchHandlerInterface* createHandler(InstPrefetchFetchInterface& fetches, uint32_t depth,
                                                      uint32_t context, uint32_t step) = 0;
};

}  // namespace kt
