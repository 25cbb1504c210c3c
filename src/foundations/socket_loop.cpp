#include "foundations/socket_loop.h"

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <pthread.h>
#include <signal.h>
#include <sys/eventfd.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <system_error>

#include "foundations/socket_connection.h"
#include "foundations/text.h"

namespace kt {

namespace {

thread_local const SocketLoop* currentLoop = nullptr;

/// The protocols' addresses start alike: the family and the port are in the same places.
union SocketAddress {
  sockaddr any;
  sockaddr_in ipv4;
  sockaddr_in6 ipv6{};
};

class Listener final : public LoopSocket {
 public:
  Listener(SocketLoop& loop, FileDescriptor socket, SocketLoop::AcceptedSocket accepted)
      : LoopSocket(std::move(socket)), loop_(loop), accepted_(std::move(accepted)) {}

  short wanted() const override { return isPaused_ ? 0 : POLLIN; }

  void ready(short) override {
    SocketAddress peer;
    socklen_t size = sizeof peer;
    // Only one at a time: some peers never stop connecting.
    if (FileDescriptor client{accept4(descriptor(), &peer.any, &size, SOCK_NONBLOCK | SOCK_CLOEXEC)}) {
      const bool isIPv4 = peer.any.sa_family == AF_INET;
      accepted_(isIPv4 ? ntohl(peer.ipv4.sin_addr.s_addr) : SocketLoop::ThisHost, ntohs(peer.ipv4.sin_port),
                std::move(client));
    } else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
      isPaused_ = true;  // the client has to wait until the host has resources again
      loop_.after(std::chrono::milliseconds(100), [this] { isPaused_ = false; });
    }
  }

 private:
  SocketLoop& loop_;
  SocketLoop::AcceptedSocket accepted_;
  bool isPaused_ = false;
};

FileDescriptor openWakeUp() {
  FileDescriptor wakeUp(eventfd(0, EFD_NONBLOCK | EFD_CLOEXEC));
  if (!wakeUp) throw std::system_error(errno, std::generic_category(), "Can't start a socket loop");
  return wakeUp;
}

FileDescriptor openListener(const SocketAddress& address) {
  FileDescriptor socket(::socket(address.any.sa_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket) return socket;  // errno says why
  const int on = 1;            // otherwise, connections of the last run block the port for a minute
  setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  setsockopt(socket.get(), IPPROTO_IPV6, IPV6_V6ONLY, &on, sizeof on);  // IPv4 has a socket of its own
  // A client whose host has vanished is disconnected, or whoever waits for its answer would wait forever.
  const int idleSeconds = 60;
  setsockopt(socket.get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
  setsockopt(socket.get(), IPPROTO_TCP, TCP_KEEPIDLE, &idleSeconds, sizeof idleSeconds);
  const bool open = bind(socket.get(), &address.any, sizeof address) == 0 && ::listen(socket.get(), 128) == 0;
  return open ? std::move(socket) : FileDescriptor();
}

uint16_t portOf(const FileDescriptor& socket) {
  SocketAddress address;
  socklen_t size = sizeof address;
  getsockname(socket.get(), &address.any, &size);
  return ntohs(address.ipv4.sin_port);
}

}  // namespace

std::string LoopSocket::peerAddress() const {
  SocketAddress address;
  socklen_t size = sizeof address;
  getpeername(descriptor(), &address.any, &size);
  char host[INET6_ADDRSTRLEN + IF_NAMESIZE] = "", port[6] = "";
  getnameinfo(&address.any, size, host, sizeof host, port, sizeof port, NI_NUMERICHOST | NI_NUMERICSERV);
  return formatText(address.any.sa_family == AF_INET6 ? "[%s]:%s" : "%s:%s", host, port);
}

size_t LoopSocket::bytesOnTheWay() const {
  int bytes = 0;
  ioctl(descriptor(), SIOCOUTQ, &bytes);
  return bytes;
}

bool LoopSocket::hasFewPacketsLeft() const {
  tcp_info info{};
  socklen_t size = sizeof info;
  getsockopt(descriptor(), IPPROTO_TCP, TCP_INFO, &info, &size);
  return info.tcpi_unacked > 0 && 2 * info.tcpi_unacked >= info.tcpi_snd_cwnd;
}

ssize_t LoopSocket::sendSparingly(std::string_view bytes, int flags) const {
  const bool holdsBack = hasFewPacketsLeft();
  if (holdsBack) flags |= MSG_MORE;
  const ssize_t count = ::send(descriptor(), bytes.data(), bytes.size(), flags | MSG_NOSIGNAL);
  // If the peer has confirmed everything meanwhile, nothing else would soon release the rest.
  if (holdsBack && !hasFewPacketsLeft()) sendAtOnce();
  return count;
}

void LoopSocket::sendAtOnce() const {
  const int on = 1;
  setsockopt(descriptor(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
}

void LoopSocket::confirmInput() const {
  const int on = 1;  // the system resets this later
  setsockopt(descriptor(), IPPROTO_TCP, TCP_QUICKACK, &on, sizeof on);
}

SocketLoop::SocketLoop(const std::string& threadName) : wakeUp_(openWakeUp()), thread_([this] { run(); }) {
  pthread_setname_np(thread_.native_handle(), threadName.substr(0, 15).c_str());
}

SocketLoop::~SocketLoop() {
  stop();
  thread_.join();
}

uint16_t SocketLoop::listen(uint16_t first, uint16_t last, uint32_t address, Accepted accepted) {
  const AcceptedSocket connect = [this, accepted = std::move(accepted)](uint32_t, uint16_t,
                                                                        FileDescriptor client) {
    auto connection = std::make_shared<SocketConnection>(*this, std::move(client));
    connection->sendAtOnce();
    add(connection);
    accepted(connection);
  };
  for (uint32_t port = first; port <= last; ++port) {
    if (const uint16_t taken = listen(address, static_cast<uint16_t>(port), connect)) return taken;
  }
  return 0;
}

uint16_t SocketLoop::listen(uint32_t host, uint16_t port, AcceptedSocket accepted) {
  FileDescriptor ipv4 = openListener({.ipv4 = {AF_INET, htons(port), {htonl(host)}, {}}}), ipv6;
  if (!ipv4 && errno != EADDRNOTAVAIL) return 0;
  if (host == ThisHost || host == AnyHost) {
    const uint16_t samePort = ipv4 ? portOf(ipv4) : port;
    const in6_addr sameReach = host == ThisHost ? in6addr_loopback : in6addr_any;
    ipv6 = openListener({.ipv6 = {AF_INET6, htons(samePort), 0, sameReach, 0}});
    // Another program has this port. Clients that ask for `localhost` would reach that one.
    if (!ipv6 && errno == EADDRINUSE) return port ? 0 : listen(host, 0, std::move(accepted));
  }
  if (!ipv4 && !ipv6) return 0;
  const uint16_t opened = portOf(ipv4 ? ipv4 : ipv6);
  for (FileDescriptor* const socket : {&ipv4, &ipv6})
    if (*socket) add(std::make_shared<Listener>(*this, std::move(*socket), accepted));
  return opened;
}

void SocketLoop::post(Task task) {
  const std::lock_guard lock(postedMutex_);
  posted_.push_back(std::move(task));
  if (posted_.size() == 1) eventfd_write(wakeUp_.get(), 1);
}

void SocketLoop::serve(const Task& task) {
  std::unique_lock lock(serving_);
  const SocketLoop* const own = std::exchange(currentLoop, this);  // the thread may have a loop of its own
  const bool wasAnnounced = std::exchange(isAnnounced_, false);
  task();
  runTasks();
  constexpr int kMostRounds = 100;  // each reads one packet per socket; some peers never stop sending
  for (int round = 0; round < kMostRounds && serveSockets(); ++round) {
  }
  currentLoop = own;
  const auto isClosed = [](const auto& socket) { return socket->descriptor() < 0; };
  const auto isOverlooked = [&](const auto& socket) {
    return isClosed(socket) || (socket->wanted() & ~socket->watched_);
  };
  // Now, the loop's thread may have to wait for something else.
  if (wasAnnounced || nextTimer() < watchedUntil_ || std::ranges::any_of(sockets_, isOverlooked))
    eventfd_write(wakeUp_.get(), 1);
  // The host only closes a socket, and tells the peer, when no thread waits for it any more.
  forgotten_.wait(lock, [&] { return std::ranges::none_of(sockets_, isClosed); });
}

void SocketLoop::catchUp(const Task& task) {
  serve([] {});
  serve(task);
}

void SocketLoop::leaveSocketsToOthers(Task announce) {
  post([this, announce] { announce_ = announce; });
}

void SocketLoop::stop(std::chrono::milliseconds patience) {
  post([this, patience] { patience_ = std::min(patience, patience_.value_or(patience)); });
}

void SocketLoop::add(std::shared_ptr<LoopSocket> socket) {
  if (!isLoopThread()) return post([this, socket] { add(socket); });
  sockets_.push_back(socket);
}

void SocketLoop::after(std::chrono::milliseconds delay, Task task) {
  timers_.emplace(Clock::now() + delay, std::move(task));
}

bool SocketLoop::isLoopThread() const { return currentLoop == this; }

void SocketLoop::run() {
  currentLoop = this;
  sigset_t all;  // signals belong to the program's own threads
  sigfillset(&all);
  pthread_sigmask(SIG_BLOCK, &all, nullptr);
  const std::lock_guard lock(serving_);
  // The last round still serves the clients, and accepts one that connected just before the end.
  while (!patience_) waitAndServe();
  announce_ = nullptr;  // nobody would react
  isAnnounced_ = false;
  sendRemainingOutput();
  for (const auto& socket : sockets_) socket->release();
  forgetClosedSockets();
}

/// Peers have buffers of their own: one that reads slowly seems to take a lot at a time, with long pauses.
void SocketLoop::sendRemainingOutput() {
  constexpr std::chrono::seconds kReportTime{1}, kLongest{60};
  const auto start = Clock::now();
  auto latest = start;  // when a peer last took something
  bool isReported = false;
  for (size_t before = 0; isSending(); waitAndServe()) {
    size_t onTheWay = 0;
    std::string peer;
    for (const auto& socket : sockets_) {
      if (!socket->isSending()) continue;
      onTheWay += socket->bytesOnTheWay();
      peer = socket->peerAddress();
    }
    const auto now = Clock::now();
    if (std::exchange(before, onTheWay) != onTheWay) latest = now;
    if (now - latest >= *patience_ || now - start >= kLongest) {
      std::fprintf(stderr, "No longer waiting for %s, which loses the rest\n", peer.c_str());
      return;
    }
    if (now - start >= kReportTime && !std::exchange(isReported, true))
      std::fprintf(stderr, "Waiting for %s to read the rest, for a minute at most\n", peer.c_str());
  }
}

void SocketLoop::forgetClosedSockets() {
  const auto firstClosed = std::stable_partition(
      sockets_.begin(), sockets_.end(), [](const auto& socket) { return socket->descriptor() >= 0; });
  const std::vector closed(firstClosed, sockets_.end());
  sockets_.erase(firstClosed, sockets_.end());
  for (const auto& socket : closed) socket->closed();
  if (!closed.empty()) return forgetClosedSockets();  // these calls may have closed others
  forgotten_.notify_all();
}

void SocketLoop::runTasks() {
  std::vector<Task> tasks;
  {
    const std::lock_guard lock(postedMutex_);
    tasks.swap(posted_);
  }
  for (const Task& task : tasks) task();
  while (!timers_.empty() && timers_.begin()->first <= lastPoll_) timers_.extract(timers_.begin()).mapped()();
}

void SocketLoop::waitAndServe() {
  runTasks();
  forgetClosedSockets();
  std::vector<pollfd> watched{{wakeUp_.get(), POLLIN, 0}};
  for (const auto& socket : sockets_) {
    socket->watched_ = socket->wanted();
    watched.push_back({isAnnounced_ ? -1 : socket->descriptor(), socket->watched_, 0});
  }
  watchedUntil_ = nextTimer();
  const int time = waitingTime();
  serving_.unlock();  // now, others can serve the sockets
  poll(watched.data(), watched.size(), time);
  eventfd_t ignored;
  if (watched[0].revents) eventfd_read(wakeUp_.get(), &ignored);
  serving_.lock();
  serveSockets(announce_);
}

/// Returns false if there was nothing to do. With `announce`, calls this instead of the handlers.
bool SocketLoop::serveSockets(const Task& announce) {
  const std::vector<std::shared_ptr<LoopSocket>> served = sockets_;  // copied, since handlers change the list
  std::vector<pollfd> polled;
  for (const auto& socket : served) polled.push_back({socket->descriptor(), socket->wanted(), 0});
  lastPoll_ = Clock::now();
  if (poll(polled.data(), polled.size(), 0) <= 0) return false;
  if (announce) {
    isAnnounced_ = true;
    announce();
    return true;
  }
  for (size_t i = 0; i < served.size(); ++i) {
    const short events = polled[i].revents;
    if (events && served[i]->descriptor() >= 0) served[i]->ready(events);
  }
  return true;
}

bool SocketLoop::isSending() const {
  return std::ranges::any_of(sockets_, [](const auto& socket) { return socket->isSending(); });
}

int SocketLoop::waitingTime() const {
  constexpr int kFinalPollTime = 1;  // in ms: there is no event when a peer has received everything
  if (patience_) return isSending() ? kFinalPollTime : 0;
  if (timers_.empty()) return -1;
  const auto left = std::chrono::ceil<std::chrono::milliseconds>(timers_.begin()->first - Clock::now());
  return static_cast<int>(std::clamp<int64_t>(left.count(), 0, 60'000));
}

}  // namespace kt
