#include "debug/kumo/target_server.h"

#include <algorithm>
#include <cstring>

#include "debug/kumo/broker.h"
#include "debug/kumo/diagnostics.h"
#include "foundations/tasks.h"

namespace kumo {

using namespace eslapi;

namespace {

KUMO noTarget;

void copyText(std::string_view text, uint32_t size, char* buffer) {
  if (size == 0 || !buffer) return;
  buffer[text.copy(buffer, size - 1)] = '\0';
}

}  // namespace

TargetServer::TargetServer(KUMO* served, Broker& simulationBroker)
    : target(served ? *served : noTarget), broker(simulationBroker), servesSimulation_(!served) {
  isRegistered_ = target.KUMOXfaceAddCallback(this, only({}).data()) == KUMO_STATUS_OK;
}

TargetServer::~TargetServer() {
  if (isRegistered_) target.KUMOXfaceRemoveCallback(this);
}

KUInterface* TargetServer::ObtainInterface(const char* name, uint32_t minRevision, uint32_t* actualRevision) {
  KUInterface* self =
      answerAs<KUMOCallbackObj, KUMOProfilingCallbacks>(this, name, minRevision, actualRevision);
  return self ? self : broker.ObtainInterface(name, minRevision, actualRevision);
}

// ---- Subscriptions

void TargetServer::subscribe(Channel& channel, Events events) {
  if (channel.announcedVersion < kTaggedVersion) events[KUMO_CB_AppliInput] = false;
  const auto subscriber =
      std::make_shared<Subscriber>(Subscriber{channel.shared(), events, channel.announcedVersion});
  subscribers_.add(subscriber);
  if (channel.inputName) {
    acceptInput(channel, *channel.inputName);
    channel.inputName.reset();
  }
  updateRegistration();
}

void TargetServer::unsubscribe(const Channel& channel) {
  subscribers_.each([&](const auto& subscriber) {
    if (subscriber->channel.get() != &channel) return;
    subscriber->hasLeft = true;
    subscribers_.remove(subscriber);
  });
  updateRegistration();
}

void TargetServer::acceptInput(Channel& channel, const std::string& name) {
  std::shared_ptr<Subscriber> first;
  subscribers_.each([&](const auto& subscriber) {
    if (!first && subscriber->channel.get() == &channel) first = subscriber;
  });
  if (!first) {
    channel.inputName = name;
    return;
  }
  first->events[KUMO_CB_AppliInput] = true;
  first->name = name;
  updateRegistration();
}

/// Only asks for events that debuggers want. Others, such as the console, get the rest.
void TargetServer::updateRegistration() {
  KUMOCallbackFlags wanted = only({});
  subscribers_.each([&](const auto& subscriber) {
    for (size_t event = 0; event < wanted.size(); ++event) wanted[event] |= subscriber->events[event];
  });
  wanted[KUMO_CB_KillInterface] = !subscribers_.empty();
  wanted[KUMO_CB_AppliOutput] |= wanted[KUMO_CB_String];  // some debuggers get output as messages
  wanted[KUMO_CB_Refresh] |= wanted[KUMO_CB_ModeChange];  // older debuggers get a refresh as a stop
  if (isRegistered_) target.KUMOXfaceAddCallback(this, wanted.data());
}

void TargetServer::notify(KUMOCallbackId event, const Arguments& arguments) {
  subscribers_.each([&](const auto& subscriber) {
    if (!subscriber->events[event]) return;
    PacketWriter packet(subscriber->channel->version());
    arguments(packet);
    subscriber->channel->notify(event, packet.all());
  });
}

bool TargetServer::ask(Subscriber& subscriber, KUMOCallbackId event, const Arguments& arguments,
                       const std::function<void(PacketReader&)>& result) {
  if (!subscriber.events[event]) return false;
  PacketWriter packet(subscriber.channel->version());
  arguments(packet);
  const auto answer = subscriber.channel->ask(event, packet.all());
  if (!answer) return false;
  try {
    PacketReader reader(*answer, subscriber.channel->version());
    result(reader);
    return true;
  } catch (const BadPacket&) {
    return false;
  }
}

// ---- The program's files and console

uint32_t TargetServer::appliOpen(const char* fileName, const char* mode) {
  uint32_t stream = kNone;
  subscribers_.each([&](const auto& subscriber) {
    ask(
        *subscriber, KUMO_CB_AppliOpen, [&](auto& packet) { packet.countedText(fileName).countedText(mode); },
        [&](auto& answer) { stream = answer.get(); });
  });
  return stream;
}

uint32_t TargetServer::appliClose(uint32_t streamId) {
  uint32_t status = kNone;
  subscribers_.each([&](const auto& subscriber) {
    ask(
        *subscriber, KUMO_CB_AppliClose, [&](auto& packet) { packet.put(streamId); },
        [&](auto& answer) { status = answer.get(); });
  });
  return status;
}

std::string TargetServer::fetchInput(Subscriber& subscriber, uint32_t streamId, uint32_t count) {
  std::string input;
  ask(
      subscriber, KUMO_CB_AppliInput, [&](auto& packet) { packet.put(streamId).put(count); },
      [&](auto& answer) {
        const uint32_t actualCount = answer.get();
        if (actualCount != kNone) input = answer.bytes(actualCount);
      });
  return input;
}

void TargetServer::appliInput(uint32_t streamId, uint32_t count, uint32_t* actualCount, char* buffer) {
  const auto deliver = [&](std::string& input) {
    *actualCount = static_cast<uint32_t>(std::min<size_t>(count, input.size()));
    std::memcpy(buffer, input.data(), *actualCount);
    input.erase(0, *actualCount);
  };
  if (streamId != 0) {
    return subscribers_.each([&](const auto& subscriber) {
      if (!subscriber->events[KUMO_CB_AppliInput]) return;
      std::string& unread = subscriber->unread[streamId];
      if (unread.empty()) unread = fetchInput(*subscriber, streamId, count);
      deliver(unread);
    });
  }
  std::shared_ptr<Subscriber> first;
  subscribers_.each([&](const auto& subscriber) {
    if (!first && subscriber->events[KUMO_CB_AppliInput]) first = subscriber;
  });
  if (!first) return;
  // The first request shows the user that the program is waiting, the second one gets what the user has
  // typed. A debugger can send a whole line to a program that asks for one character.
  std::string& unread = first->unread[streamId];
  if (unread.empty()) {
    trace(Topic::Server, 1, "KUMOServer: %s is asked for input", first->name.c_str());
    isInputReady_ = false;
    unread = fetchInput(*first, streamId, count);
  }
  if (unread.empty()) {
    auto& tasks = kt::TaskQueue::instance();
    tasks.serveUntil([&] { return isInputReady_ || first->hasLeft || !tasks.isInputWanted(); });
    if (!isInputReady_ || first->hasLeft) return;  // unchanged count: somebody else must be asked
    unread = fetchInput(*first, streamId, count);
  }
  deliver(unread);
}

void TargetServer::appliOutput(uint32_t streamId, uint32_t count, uint32_t* actualCount, const char* buffer) {
  const std::string_view output(buffer, count);
  bool isTaken = false;
  subscribers_.each([&](const auto& subscriber) {
    if (!subscriber->events[KUMO_CB_AppliOutput]) return;
    isTaken = true;
    *actualCount = 0;
    ask(
        *subscriber, KUMO_CB_AppliOutput,
        [&](auto& packet) { packet.put(streamId).put(count).bytes(output); },
        [&](auto& answer) { *actualCount = answer.get(); });
  });
  if (isTaken) return;
  std::string text(output);
  std::erase(text, '\0');  // a message would end there
  doString(text.c_str());
  *actualCount = count;
}

void TargetServer::doString(const char* text) {
  notify(KUMO_CB_String, [&](auto& packet) { packet.text(text); });
}

// ---- Events of the target

void TargetServer::modeChange(uint32_t newMode, uint32_t bptNumber) {
  notify(KUMO_CB_ModeChange, [&](auto& packet) { packet.put(newMode).put(bptNumber); });
}

void TargetServer::reset(uint32_t resetLevel) {
  notify(KUMO_CB_Reset, [&](auto& packet) { packet.put(resetLevel); });
}

void TargetServer::cycleTick() {
  notify(KUMO_CB_CycleTick, [](auto&) {});
}

void TargetServer::killInterface() {
  subscribers_.each([&](const auto& subscriber) {
    subscriber->channel->notify(KUMO_CB_KillInterface, "");
    subscriber->channel->disconnect();
    unsubscribe(*subscriber->channel);
  });
}

/// Debuggers before 7.0 don't know refreshes. They get a stop instead, if the target is stopped.
void TargetServer::refresh(uint32_t refreshReason) {
  uint32_t mode = KUMO_EXECMODE_Run;
  target.KUMOExecGetMode(&mode);
  subscribers_.each([&](const auto& subscriber) {
    const bool knowsRefresh = subscriber->version >= kVersion7;
    if (!subscriber->events[knowsRefresh ? KUMO_CB_Refresh : KUMO_CB_ModeChange]) return;
    PacketWriter packet(subscriber->channel->version());
    if (knowsRefresh) {
      subscriber->channel->notify(KUMO_CB_Refresh, packet.put(refreshReason).all());
    } else if (mode == KUMO_EXECMODE_Stop) {
      subscriber->channel->notify(KUMO_CB_ModeChange, packet.put(mode).put(uint32_t{0}).all());
    }
  });
}

// ---- Requests to debuggers

uint32_t TargetServer::bypass(uint32_t commandLength, const char* command, uint32_t maxResponseLength,
                              char* response) {
  subscribers_.each([&](const auto& subscriber) {
    if (subscriber->version <= kFirstVersion) return;
    ask(
        *subscriber, KUMO_CB_Bypass,
        [&](auto& packet) {
          packet.put(commandLength).bytes({command, commandLength}).put(maxResponseLength);
        },
        [&](auto& answer) { copyText(answer.text(maxResponseLength), maxResponseLength, response); });
  });
  return 0;
}

uint32_t TargetServer::lookupSymbol(uint32_t symbolLength, const char* symbol, uint32_t maxResponseLength,
                                    char* response) {
  uint32_t status = 1;  // not found
  subscribers_.each([&](const auto& subscriber) {
    if (status == 0 || subscriber->version <= kFirstVersion) return;
    ask(
        *subscriber, KUMO_CB_LookupSymbol,
        [&](auto& packet) {
          packet.put(symbolLength).text({symbol, symbolLength}, symbolLength).put(maxResponseLength);
        },
        [&](auto& answer) {
          const std::string_view text = answer.text(maxResponseLength);
          status = answer.get();
          copyText(text, maxResponseLength, response);
        });
  });
  return status;
}

// ---- Profiling, whose callbacks can't be selected one by one

void TargetServer::profileResourceAccess(const char* resource, uint32_t value) {
  tellProfilers(ProfileResourceAccess, [&](auto& packet) {
    packet.countedText(resource);
    if (packet.version() >= kVersion6) packet.put(value);
  });
}

void TargetServer::profileRegisterHazard(const KUMORegisterHazard_t& hazard) {
  tellProfilers(ProfileRegisterHazard, [&](auto& packet) { packet.put(hazard); });
}

void TargetServer::tellProfilers(uint32_t callback, const Arguments& arguments) {
  subscribers_.each([&](const auto& subscriber) {
    if (subscriber->version < kVersion7) return;
    PacketWriter packet(subscriber->channel->version());
    arguments(packet);
    subscriber->channel->notify(callback, packet.all());
  });
}

}  // namespace kumo
