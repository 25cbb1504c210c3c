#include "debug/sorel/plugin_library.h"

#include <filesystem>
#include <utility>

#include "foundations/dynamic_library.h"
#include "foundations/tasks.h"

namespace sorel {

namespace {

/// What a plug-in passes in order to receive messages.
struct Descriptor {
  uint64_t unused;
  int64_t (*handleMessage)(uint64_t context, const uint64_t* message);
  uint64_t context;
};

class SorelCChannel final : public SorelInterface {
 public:
  explicit SorelCChannel(const Descriptor& descriptor) : descriptor_(descriptor) {}
  void sorelHandleMessage(WordSpan message) override {
    const auto code = static_cast<int32_t>(descriptor_.handleMessage(descriptor_.context, message.data()));
    if (code != E_ok) fail(code, "The plug-in refused the message.");
  }

 private:
  Descriptor descriptor_;
};

/// Does the work of a C function and returns its status.
int64_t statusOf(const void* context, const std::function<void()>& work) {
  if (!context) return E_invalid_context;
  try {
    return kt::TaskQueue::instance().run(work) ? E_ok : E_operation_interrupted;
  } catch (const SorelErrorException& error) {
    return error.getCode();
  } catch (...) {
    return E_internal_error;
  }
}

}  // namespace

// The plug-in may call these on any thread. Its messages aren't checked: it shares our memory anyway.
struct SorelPlugin::Functions {
  static int64_t connect(SorelPlugin* plugin, const Descriptor* descriptor, uint64_t* channelId) {
    if (!descriptor || !descriptor->handleMessage) return E_unsupported_argument_value;
    return statusOf(plugin, [&] {
      *channelId = plugin->globalInstance_.registerChannel(std::make_shared<SorelCChannel>(*descriptor),
                                                           plugin->path_);
    });
  }
  static int64_t disconnect(SorelPlugin* plugin, uint64_t channelId) {
    return statusOf(plugin, [&] { plugin->globalInstance_.unregisterChannel(channelId); });
  }
  static int64_t handleMessage(SorelPlugin* plugin, const uint64_t* message) {
    if (!plugin) return E_invalid_context;
    if (wordKindOf(message[0]) != WordKind::Message) return E_malformatted_request;
    const WordSpan words(message, message[0] & 0xFFFFFFFFFFFF);
    return statusOf(plugin, [&] { plugin->globalInstance_.sorelHandleMessage(words); });
  }
  static int64_t processAsyncMessages(SorelPlugin* plugin, uint8_t wait) {
    kt::TaskQueue& tasks = kt::TaskQueue::instance();
    if (plugin && !tasks.isSimulationThread()) return E_current_thread_does_not_have_a_message_queue;
    return statusOf(plugin, [&] {
      bool served = !wait;
      tasks.serveUntil([&] { return std::exchange(served, true); });
    });
  }
};

SorelPlugin::SorelPlugin(SorelGlobalInstance& globalInstance, std::string path)
    : globalInstance_(globalInstance), path_(std::move(path)) {
  // The system doesn't look in the current folder for a name without a path.
  std::filesystem::path file = path_;
  if (std::error_code unreadable; exists(file, unreadable)) file = absolute(file);
  std::string reason;
  const auto library = kt::DynamicLibrary::load(file, reason);
  if (!library) {
    sorelLogError("framework.GlobalInstance", reason + "\n");
    throw SorelErrorException(E_error_loading_dso, "Failed to open DSO \"" + path_ + "\"");
  }
  const auto init = library.getSymbol<void(const uint64_t*)>("sorelInitPlugin");
  if (!init) throw SorelErrorException(E_invalid_plugin, "Invalid plugin entry point");
  library.keep();
  const auto address = [](auto* pointer) { return reinterpret_cast<uint64_t>(pointer); };
  const uint64_t table[] = {0,
                            address(this),
                            address(&Functions::connect),
                            address(&Functions::disconnect),
                            address(&Functions::handleMessage),
                            address(&Functions::processAsyncMessages)};
  init(table);
}

}  // namespace sorel
