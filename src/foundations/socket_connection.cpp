#include "foundations/socket_connection.h"

#include <linux/sockios.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <exception>
#include <utility>

namespace kt {

namespace {

constexpr size_t kReceiveAllLimit = size_t{16} << 20, kBlock = 65536;

}  // namespace

SocketConnection::SocketConnection(SocketLoop& loop, FileDescriptor socket)
    : LoopSocket(std::move(socket)), loop_(loop) {}

void SocketConnection::send(std::string bytes) {
  const std::lock_guard lock(outputMutex_);
  if (closing_ || descriptor() < 0) return;
  if (output_.size() - sent_ > outputLimit)
    return loop_.post([self = shared_from_this()] { self->release(); });
  if (output_.empty()) {
    output_ = std::move(bytes);
  } else {
    output_ += bytes;
  }
  const bool wasBlocked = blocked_;
  flush();
  if (blocked_ && !wasBlocked) loop_.post([] {});  // wakes the loop, so that it waits for this socket, too
}

size_t SocketConnection::unsentBytes() const {
  const std::lock_guard lock(outputMutex_);
  return output_.size() - sent_;
}

size_t SocketConnection::trySend(std::string_view bytes) {
  const std::lock_guard lock(outputMutex_);
  return descriptor() < 0 ? 0 : write(bytes);
}

/// Sends as much as the socket takes at once, and returns how much that was. The loop itself notices a broken
/// connection, and first reads what the peer has sent. The caller must hold the lock.
size_t SocketConnection::write(std::string_view bytes) {
  size_t taken = 0;
  while (taken < bytes.size() && !blocked_) {
    const std::string_view rest = bytes.substr(taken);
    const ssize_t count =
        sendsSparingly ? sendSparingly(rest) : ::send(descriptor(), rest.data(), rest.size(), MSG_NOSIGNAL);
    if (count >= 0) {
      taken += count;
    } else if (isTemporary(errno)) {
      blocked_ = errno != EINTR;
    } else {
      break;
    }
  }
  return taken;
}

/// The caller must hold the lock.
void SocketConnection::flush() {
  sent_ += write(std::string_view(output_).substr(sent_));
  if (sent_ == output_.size()) {
    output_.clear();
    sent_ = 0;
  } else if (sent_ > output_.size() / 2) {
    output_.erase(0, sent_);
    sent_ = 0;
  }
}

bool SocketConnection::isBlocked() const {
  const std::lock_guard lock(outputMutex_);
  return blocked_;
}

/// What the host has sent arrives in any case, though many peers take 40 ms to confirm it.
bool SocketConnection::isSending() const {
  if (descriptor() < 0) return false;
  int unsent = 0;
  if (makesCalls) ioctl(descriptor(), SIOCOUTQNSD, &unsent);
  return isBlocked() || unsent > 0;
}

void SocketConnection::close() {
  if (!loop_.isLoopThread()) return loop_.post([self = shared_from_this()] { self->close(); });
  if (!isBlocked()) return release();
  if (!closing_.exchange(true)) releaseUnlessRead(unsentBytes() + bytesOnTheWay());
}

void SocketConnection::releaseUnlessRead(size_t unsent) {
  loop_.after(std::chrono::seconds(5), [self = shared_from_this(), unsent] {
    const size_t left = self->unsentBytes() + self->bytesOnTheWay();
    left == unsent ? self->release() : self->releaseUnlessRead(left);
  });
}

void SocketConnection::release() {
  if (descriptor() < 0) return;
  // Closing with unread input would reset the connection, and the peer could lose the end of our output.
  char rest[4096];
  for (int i = 0; i < 256 && recv(descriptor(), rest, sizeof rest, 0) > 0;) ++i;
  const std::lock_guard lock(outputMutex_);
  LoopSocket::release();
}

void SocketConnection::closed() {
  if (onClosed) onClosed();
  onData = onDrained = onEnd = onClosed = nullptr;  // they may own this connection
}

short SocketConnection::wanted() const {
  const bool reading = !closing_ && !hasEnded_ && input.size() < inputLimit;
  return static_cast<short>((reading ? POLLIN : 0) | (isBlocked() ? POLLOUT : 0));
}

void SocketConnection::ready(short events) {
  try {
    if (events & POLLOUT) {
      {
        const std::lock_guard lock(outputMutex_);
        blocked_ = false;
        flush();
      }
      if (!isBlocked() && onDrained) onDrained();
      if (!isBlocked() && closing_) release();
    }
    if (events & POLLIN) {
      receive();
    } else if (events & (POLLERR | POLLHUP | POLLNVAL)) {
      receiveAll();
      release();
    }
  } catch (const std::exception& error) {
    std::fprintf(stderr, "Connection from %s closed: %s\n", peerAddress().c_str(), error.what());
    release();
  }
}

void SocketConnection::receiveAll() {
  // The input may be taken as it arrives, and some peers never stop sending.
  size_t blocks = kReceiveAllLimit / kBlock;
  while (blocks-- > 0 && !closing_ && !hasEnded_ && input.size() < kReceiveAllLimit && receive()) {
  }
}

/// Returns false if there was nothing to read.
bool SocketConnection::receive() {
  char block[kBlock];
  const ssize_t count = recv(descriptor(), block, sizeof block, 0);
  if (count > 0) {
    confirmInput();
    input.append(block, count);
    if (onData) onData();
  } else if (count == 0) {
    hasEnded_ = true;
    onEnd ? onEnd() : close();
  } else if (!isTemporary(errno)) {
    release();
  }
  return count > 0;
}

}  // namespace kt
