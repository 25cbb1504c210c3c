#include "host/terminal/socket_io.h"

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <string_view>
#include <utility>

#include "foundations/tasks.h"

namespace {

using namespace std::chrono_literals;

constexpr size_t kKeptWithoutClient = 16383;
constexpr size_t kOutputSize = size_t{64} << 20;
constexpr size_t kOutputReserve = size_t{1} << 20;  // for new bytes until the loop has dropped the oldest
// The line stores this much input for the target, and then reads as much again before it holds the client
// back. Input that is still in the socket when the client leaves is lost as soon as the target prints
// something.
constexpr size_t kMostInput = size_t{16} << 20;
constexpr auto kPumpInterval = 1ms;  // the simulation wakes the loop no more often than this

}  // namespace

SocketIO::SocketIO(Settings settings)
    : settings_(std::move(settings)),
      received_(kMostInput),
      transmitted_(kOutputSize),
      loop_(settings_.name) {
  openListener();
  if (port_ || settings_.quiet) return;
  std::fprintf(stderr, "%s: warning: can't listen for serial connections yet: %s\n", settings_.name.c_str(),
               std::strerror(errno));
}

void SocketIO::openListener() {
  const auto reach = kt::SocketLoop::Reach::AnyHost;
  const auto accepted = [this](const Client& client) { connect(client); };
  const uint16_t last = static_cast<uint16_t>(std::min(settings_.startPort + 999, 65535));
  port_ = loop_.listen(settings_.startPort, last, reach, accepted);
  if (!port_ && last == 65535) port_ = loop_.listen(0, 0, reach, accepted);  // the host picks one
  if (!port_) {
    loop_.post([this] { loop_.after(1s, [this] { openListener(); }); });
  } else if (!settings_.quiet) {
    std::printf("%s: Listening for serial connection on port %d\n", settings_.name.c_str(), getPort());
    std::fflush(stdout);
  }
}

/// Runs the task after the delay, unless the client has left by then.
void SocketIO::runLater(std::chrono::milliseconds delay, kt::SocketLoop::Task task) {
  loop_.after(delay, [this, client = std::weak_ptr(client_), task = std::move(task)] {
    if (client_ && client_ == client.lock() && client_->descriptor() >= 0) task();
  });
}

size_t SocketIO::limit() const { return connected_ ? kOutputSize - kOutputReserve : kKeptWithoutClient; }

void SocketIO::transmit(uint8_t byte) {
  const char character = static_cast<char>(byte);
  if (!transmitted_.push({&character, 1})) dataLost_ = true;
  if (!pumping_ && !pumping_.exchange(true)) loop_.post([this] { pump(); });
}

void SocketIO::enableFlowControl() {
  if (flowControl_.exchange(true) || !dataLost_ || settings_.quiet) return;
  std::fprintf(stderr,
               "%s: warning: lost data because CTS flow control was disabled (now enabling CTS flow control)",
               settings_.name.c_str());
}

void SocketIO::flushOutput() {
  if (!connected_ || transmitted_.isEmpty()) return;
  loop_.catchUp([this] { reader_ == Reader::New ? acceptReader() : sendOutput(); });
}

void SocketIO::requestStop() {
  loop_.post([this] {
    stopping_ = true;  // and there is no next client who could get the output
    acceptReader();
  });
  loop_.stop();
}

void SocketIO::connect(const Client& client) {
  if (client_) {
    client_->onData = client_->onDrained = client_->onEnd = client_->onClosed = nullptr;
    client_->receiveAll();  // it may have left, but its input still counts
    unread_ = std::exchange(client_->input, {});
    client_->close();
  }
  client_ = client;
  connected_ = true;
  client->inputLimit = kMostInput;
  hasSent_ = false;
  client->onData = [this] {
    hasSent_ = true;
    takeInput();
  };
  client->onDrained = [this] { sendOutput(); };
  client->onEnd = [this] { endInput(); };
  client->input = std::exchange(unread_, {});
  client->onClosed = [this] {
    unread_ = std::exchange(client_->input, {});
    client_ = nullptr;
    takeInput();
    connected_ = false;
    sendOutput();
  };
  awaitReader(Reader::New);
  requests_ = {};
  sendRequest();
  takeInput();  // the last client's, since this one may only listen
}

bool SocketIO::isNegotiating() const { return settings_.telnet && !requests_.areOver() && !stopping_; }

void SocketIO::sendRequest() {
  if (isNegotiating()) {
    client_->send(std::string(requests_.current()));
    runLater(2s, [this, asked = requests_.current()] {
      if (!isNegotiating() || requests_.current() != asked) return;
      requests_.next();
      sendRequest();
      takeInput();
    });
  } else {
    enableFlowControl();
    sendOutput();
  }
}

void SocketIO::takeInput() {
  std::string& input = client_ ? client_->input : unread_;
  if (client_ && isNegotiating()) {
    requests_.takeAnswers(input);
    while (isNegotiating() && requests_.isAnswered()) {
      requests_.next();
      sendRequest();
    }
    if (isNegotiating()) return;
  }
  input.erase(0, received_.push(input));
  kt::TaskQueue::instance().wake();  // the simulation may be waiting for real time
  if (!input.empty() && !inputWaits_) {
    inputWaits_ = true;
    loop_.after(kPumpInterval, [this] {
      inputWaits_ = false;
      takeInput();
    });
  }
}

/// The client sends nothing more, but may wait for the answer, as `nc -q 1` does.
void SocketIO::endInput() {
  if (isNegotiating()) return client_->close();
  if (!stopping_) reader_ = Reader::Silent;
  sendOutput();
  if (hasSent_) closeAfterAnswer(10);  // others only listen, such as `ncat localhost 5000 >log &`
}

/// Closes the connection when the target has printed nothing for a second, or after `mostSeconds`: some
/// targets print all the time.
void SocketIO::closeAfterAnswer(int mostSeconds) {
  runLater(1s, [=, this, printed = transmitted_.written()] {
    const bool isSilent = transmitted_.isEmpty() && transmitted_.written() == printed;
    isSilent || mostSeconds == 1 ? client_->close() : closeAfterAnswer(mostSeconds - 1);
  });
}

/// Holds back the output until it is clear that this client stays. Otherwise, the next client gets it.
void SocketIO::awaitReader(Reader reader) {
  reader_ = stopping_ ? Reader::Here : reader;
  runLater(20ms, [=, this] {
    if (reader_ == reader) acceptReader();
  });
}

void SocketIO::acceptReader() {
  if (std::exchange(reader_, Reader::Here) == Reader::Asked) transmitted_.skip(1);
  sendOutput();
}

void SocketIO::sendOutput() {
  if (client_ && !isNegotiating()) {
    if (reader_ == Reader::Silent && client_->trySend(transmitted_.peek().substr(0, 1)) > 0)
      awaitReader(Reader::Asked);
    // Without what the target prints meanwhile, which would become packets of one byte each.
    for (size_t left = transmitted_.used(); reader_ == Reader::Here && left > 0;) {
      const std::string_view bytes = transmitted_.peek().substr(0, left);
      const size_t sent = client_->trySend(bytes);
      transmitted_.skip(sent);
      left -= sent;
      if (sent < bytes.size()) break;
    }
  }
  if (const size_t used = transmitted_.used(); used > limit()) {
    transmitted_.skip(used - limit());
    dataLost_ = true;
  }
}

void SocketIO::pump() {
  // While few packets are left, output waits here. At the end of a turn, flushOutput() sends it.
  const bool mustWait = client_ && client_->hasFewPacketsLeft() && transmitted_.used() < limit();
  if (!mustWait) {
    sendOutput();
    if (transmitted_.written() == pumped_) {
      pumping_ = false;  // from now on, transmit() wakes the loop, unless it has just missed this
      if (transmitted_.written() == pumped_ || pumping_.exchange(true)) return;
    }
  }
  pumped_ = transmitted_.written();
  loop_.after(kPumpInterval, [this] { pump(); });
}
