#include "debug/kumo/server.h"

#include <limits.h>
#include <netdb.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>

#include "components/view/client.h"
#include "debug/kumo/calls.h"
#include "debug/kumo/diagnostics.h"
#include "foundations/file_descriptor.h"
#include "foundations/tasks.h"

namespace kumo {

using namespace eslapi;

namespace {

constexpr uint32_t kIdentification = 0x4F4D554B;  // the first word of every greeting; plus 1 for a refusal
constexpr uint32_t kMaxClients = 1023;
constexpr std::string_view kBrokerName = "_BROKER_CHANNEL_";
constexpr uint32_t kEntryPort = 6666;  // means the server's own port in older lists

/// The requests of a debugger that hasn't chosen a target yet.
enum Request : uint32_t {
  GetShortList = 1,
  GetLongList = 2,
  Heartbeat = 3,
  GetPort = 4,
  Shutdown = 5,
  GetListForVersion = 6,
  ListForNewest = 8,  // only in answers
  GetFeatures = 9,
  GetFactories = 11,
};

const char* requestName(uint32_t request) {
  switch (request) {
    case GetShortList:
    case GetLongList:
    case GetPort:
    case GetListForVersion:
      return "KMQ_CONN_GET_TARGETS";
    case Heartbeat:
      return "KMQ_CONN_HEARTBEAT";
    case Shutdown:
      return "KMQ_CONN_SHUTDOWN";
    case GetFeatures:
      return "KMQ_CONN_GET_FEATURES";
    case GetFactories:
      return "KMQ_CONN_GET_FACTORIES";
    default:
      return nullptr;
  }
}

/// How this process describes itself to debuggers.
struct ProcessFacts {
  uint32_t id = static_cast<uint32_t>(getpid());
  std::string host = [] {
    char name[HOST_NAME_MAX + 1] = "";
    gethostname(name, sizeof name - 1);
    return std::string(name);
  }();
  std::string directory = [] {
    std::error_code error;
    return std::filesystem::current_path(error).string();
  }();
  std::string user = "Unknown";
  std::string startTime = [] {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    char text[32] = "";
    std::strftime(text, sizeof text, "%a %b %e %H:%M:%S %Y", localtime_r(&now, &local));
    return std::string(text);
  }();
  std::string simulator = "tssim";
};

/// The IPv4 address of a host, given by its name or in digits.
std::optional<uint32_t> resolve(const std::string& host) {
  if (host == "localhost") return INADDR_LOOPBACK;  // not all machines know this name
  addrinfo wanted{}, *found = nullptr;
  wanted.ai_family = AF_INET;
  wanted.ai_socktype = SOCK_STREAM;
  if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return {};
  const auto address = reinterpret_cast<const sockaddr_in*>(found->ai_addr)->sin_addr.s_addr;
  freeaddrinfo(found);
  return ntohl(address);
}

/// Shortens an instance name that is too long. Its start and its end remain.
std::string shorten(std::string name, size_t bound) {
  if (name.size() < bound) return name;
  return name.substr(0, 10) + "..." + name.substr(name.size() - (bound - 14));
}

}  // namespace

Server::Server(KUMOSimulation& simulation, KUMOBroker& broker)
    : simulation_(simulation), broker_(simulation, broker) {
  trace(Topic::Server, 1, "KUMOServer: TCP-only-version p0");
  trace(Topic::Requests, 1, "KUMOConnServer: enable debug messages (vlevel=%d).", levelOf(Topic::Requests));
  trace(Topic::Connections, 2, "ConnServer initialized successfully");
  const auto infos =
      readList<KUMOTargetInfo_t>([&](uint32_t start, uint32_t count, uint32_t* actual, auto* records) {
        return simulation.GetTargetInfos(start, count, records, actual);
      });
  for (uint32_t i = 0; i < infos.size(); ++i)
    targets_.insert_or_assign(infos[i].instanceName.str(), Target{i});
}

Server::~Server() {
  for (const auto& [name, target] : targets_)
    if (target.server) target.server->killInterface();
  loop_.reset();  // waits a moment, so that debuggers can read that
  if (port_) trace(Topic::Connections, 2, "ConnServer stopped");
  kt::TaskQueue::instance().withdraw(static_cast<ChannelOwner*>(this));
}

uint16_t Server::listen(const std::string& address, uint16_t first, uint16_t last) {
  kt::raiseDescriptorLimit();
  loop_ = std::make_unique<kt::SocketLoop>("KUMOServer");
  const auto host = resolve(address);
  if (!host) {
    complain(0, "Could not resolve address of host: %s", address.c_str());
    return 0;
  }
  port_ = loop_->listen(first, last, *host,
                        [this, &loop = *loop_](auto connection) { accept(loop, std::move(connection)); });
  if (port_ == 0) {
    complain(0, "Failed to connect to any port in range");
    return 0;
  }
  trace(Topic::Connections, 2, "Server listening on port = %u", port_);
  trace(Topic::Connections, 2, "ConnServer started successfully");
  if (std::getenv("SERVER_KUMO_PRINT_PORT") || levelOf(Topic::Server) != 0) {
    std::fflush(stdout);
    std::printf("KUMO server started listening to port %d\n", port_);
    std::fflush(stdout);
  }
  return port_;
}

/// Called on the loop's thread. Greets every debugger with the number of its channel.
void Server::accept(kt::SocketLoop& loop, std::shared_ptr<kt::SocketConnection> connection) {
  const uint32_t id = ++lastChannel_;
  const bool isFull = clients_ >= kMaxClients;
  const std::string greeting = PacketWriter(kFirstVersion).put(kIdentification + isFull).put(id).all();
  trace(Topic::Connections, 2, "Sending data size %zu on channel %u", greeting.size(), id);
  connection->send(frame(greeting));
  if (isFull) {
    trace(Topic::Connections, 2,
          "Refusing new client connection attempt due to connection limit, Channel ID = %u", id);
    return connection->close();
  }
  ++clients_;
  trace(Topic::Connections, 2, "New client connected, Channel ID = %u", id);
  std::make_shared<Channel>(*this, loop, std::move(connection), id)->start();
}

void Server::closed(Channel& channel) {
  --clients_;
  if (channel.server) channel.server->unsubscribe(channel);
  broker_.forget(channel);
}

void Server::received(Channel& channel, std::string_view packet) {
  try {
    PacketReader in(packet, channel.version());
    auto kind = in.get<PacketKind>();
    if (!channel.server) {
      if (kind == CallPacket) answerRequest(channel, in);
      if (kind == AttachPacket) attach(channel, in.text(in.rest().size()));
      return;
    }
    std::optional<uint32_t> sequence;
    if (kind == TaggedPacket && channel.announcedVersion >= kTaggedVersion) {
      sequence = in.get();
      kind = in.get<PacketKind>();
    }
    switch (kind) {
      case CallPacket:
        return answerCall(*channel.server, channel, sequence, in);
      case CallbackPacket:
        return channel.reportFault(stdout, "KUMOServer: Dropping malformed CALLBACK packet");
      case AnswerPacket:
        return channel.takeAnswer(sequence, in);
      default:
        trace(Topic::Packets, 1, "KUMOServer warning: Dropping malformed packet");
    }
  } catch (const std::exception& error) {
    complain(1, "Dropping a packet of channel id %u: %s", channel.id, error.what());
  }
}

/// An unknown name gets no answer, and the debugger can try another one.
void Server::attach(Channel& channel, std::string_view name) {
  if (name == kBrokerName) {
    channel.server = &brokerServer_;
  } else if (const auto found = targets_.find(name); found != targets_.end()) {
    Target& target = found->second;
    if (!target.server) {
      KUMO* const view = obtain<KUMO>(simulation_.GetTarget(describe(target).id));
      if (!view) return;
      target.server = std::make_unique<TargetServer>(view, broker_);
    }
    channel.server = target.server.get();
  } else {
    return;
  }
  channel.send(PacketWriter(kFirstVersion).put(AttachPacket).put(KUMO_STATUS_OK).all());
}

// ---- Before a debugger has chosen a target

void Server::answerRequest(Channel& channel, PacketReader in) {
  const uint32_t request = in.get();
  if (const char* const name = requestName(request)) {
    trace(Topic::Requests, 1, "KMQConnServer::handleRequest: %s", name);
  } else {
    trace(Topic::Requests, 1, "KUMOConnServer::handleRequest: invalid request id '%u'", request);
  }
  const bool isForNewest = request == GetListForVersion && in.get() == 0;
  PacketWriter answer(isForNewest ? kVersion7 : kFirstVersion);
  answer.put(CallPacket).put(isForNewest ? ListForNewest : request);
  if (request == GetFeatures) return channel.send(answer.countedText("SUPPORTS_KUMO20_FACTORY").all());
  if (request == GetFactories) return channel.send(answer.put(uint64_t{0}).all());  // there are none
  if (requestName(request) && request != Heartbeat && request != Shutdown) {
    static const ProcessFacts process;
    answer.put(process.id);
    for (const std::string* text :
         {&process.host, &process.directory, &process.user, &process.startTime, &process.simulator})
      answer.text(*text);
    answer.put(static_cast<uint32_t>(targets_.size()));
  }
  if (request == GetPort) answer.put(uint32_t{port_});
  if (request == GetShortList) {
    for (const auto& [name, target] : targets_)
      answer.text(name).text(describe(target).targetName).put(kEntryPort);
  }
  if (request == GetLongList) putTargets(answer, kEntryPort);
  if (request == GetListForVersion) putTargets(answer, port_);
  answer.put(requestName(request) ? KUMO_STATUS_OK : KUMO_STATUS_UnknownCommand);
  channel.send(answer.all());
}

void Server::putTargets(PacketWriter& answer, uint32_t port) {
  const size_t bound = nameBound(answer.version());
  for (const auto& [name, target] : targets_) {
    const KUMOTargetInfo_t info = describe(target);
    answer.put(port)
        .text(info.targetName, bound)
        .text(shorten(name, bound), bound)
        .put(info.version)
        .put(info.description)
        .text(info.componentType, bound)
        .put(info.numberOfParameters)
        .put(info.executesSoftware)
        .put(info.isHardwareModel)
        .text(info.systemName, bound)
        .countedText(info.systemDescription);
  }
}

KUMOTargetInfo_t Server::describe(const Target& target) {
  KUMOTargetInfo_t info;
  uint32_t count = 0;
  simulation_.GetTargetInfos(target.index, 1, &info, &count);
  return info;
}

}  // namespace kumo
