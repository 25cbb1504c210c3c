#include "debug/sorel/transport/tcp_server.h"

#include <netinet/tcp.h>

#include <numeric>
#include <random>
#include <set>
#include <thread>

#include "debug/sorel/sorel_fixture.h"
#include "debug/sorel/transport/websocket.h"
#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"

namespace sorel {
namespace {

constexpr const char* kConnect = "CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n";
constexpr const char* kRegister =
    R"({"jsonrpc":"2.0","id":1,"method":"instanceRegistry_registerInstance","params":{"instName":"client.x","uniquify":true}})";

class SorelServer : public Sorel {
 protected:
  const uint16_t port = client.call<uint16_t>(0, "tcpServer_start", {{"minPort", 17100}, {"maxPort", 17900}});

  /// Runs a client on a thread of its own while this one serves it.
  void serve(const std::function<void()>& run) {
    std::atomic<bool> done = false;
    std::thread thread([&] {
      run();
      done = true;
      kt::TaskQueue::instance().wake();
    });
    kt::TaskQueue::instance().serveUntil([&] { return done.load(); });
    thread.join();
  }

  static std::string frame(std::string_view json) {
    return "SorelJson:" + std::to_string(json.size()) + ":" + std::string(json) + "\n";
  }
  static std::string readHeader(kt::SocketTestClient& socket) {
    std::string header;
    for (std::string next; !header.ends_with("\r\n\r\n") && !(next = socket.receive(1)).empty();)
      header += next;
    return header;
  }
  static std::string readFrame(kt::SocketTestClient& socket) {
    std::string head = socket.receive(11);
    while (!head.empty() && head.back() != ':') head += socket.receive(1);
    return head.empty() ? "" : socket.receive(std::stoul(head.substr(10)) + 1);
  }
  /// Registers a client as instance 3, and subscribes it to the first event that a test adds.
  static void listen(kt::SocketTestClient& socket, const std::string& syncEc) {
    socket.send(kConnect);
    readHeader(socket);
    socket.send(frame(kRegister));
    readFrame(socket);
    socket.send(
        frame(R"({"jsonrpc":"2.0","id":{"__SorelU64H":3,"__Sorel64L":2},"method":"eventStream_create",)"
              R"("params":{"instId":2,"evSrcId":1,"ecInstId":3,"syncEc":)" +
              syncEc + "}}"));
    readFrame(socket);
  }
};

TEST_F(SorelServer, SpeaksFramesHttpAndWebSockets) {
  serve([&] {
    kt::SocketTestClient raw(port);
    raw.send(kConnect);
    EXPECT_TRUE(readHeader(raw).starts_with("SorelRpc/1.0 200 OK"));
    raw.send("garbage" + frame(kRegister));
    EXPECT_EQ(readFrame(raw),
              "{\"jsonrpc\":\"2.0\",\"id\":1,\"result\":{\"instId\":3,\"instName\":\"client.x\"}}\n");

    const auto post = [](const std::string& headers, const std::string& body) {
      return "POST / HTTP/1.1\r\n" + headers + "content-length: " + std::to_string(body.size()) + "\r\n\r\n" +
             body;
    };
    for (const char* unfit : {R"("instName":7)", R"("instName":"x","sendIntegersAsObjects":"yes")"}) {
      raw.send(frame(R"({"jsonrpc":"2.0","id":1,"method":"instanceRegistry_registerInstance","params":{)" +
                     std::string(unfit) + "}}"));
      EXPECT_TRUE(readFrame(raw).starts_with(R"({"jsonrpc":"2.0","id":1,"error":{)")) << unfit;
    }
    for (const std::string host : {"localhost", "0.0.0.0", "[::]"}) {
      kt::SocketTestClient http(port);
      http.send(post("Origin: http://" + host + ":8000\r\n", kRegister));
      EXPECT_EQ(http.receive(17), "HTTP/1.1 200 OK\r\n") << host;
    }
    kt::SocketTestClient anonymous(port);
    anonymous.send(post("", R"({"jsonrpc":"2.0","method":"instance_ping"})"));
    EXPECT_EQ(readHeader(anonymous), "HTTP/1.1 204 No Content\r\n\r\n");
    const std::string pong = R"({"jsonrpc":"2.0","id":7,"result":"x"})";
    anonymous.send(post("", R"({"jsonrpc":"2.0","id":7,"method":"instance_ping","params":{"payload":"x"}})"));
    shutdown(anonymous.descriptor(), SHUT_WR);  // as `nc -N` does
    EXPECT_TRUE(readHeader(anonymous).starts_with("HTTP/1.1 200 OK\r\n"));
    EXPECT_EQ(anonymous.receive(pong.size()), pong);
    kt::SocketTestClient page(port);
    page.send(post("Origin: http://localhost.example.com\r\n", kRegister));
    EXPECT_EQ(page.receiveAll().substr(0, 22), "HTTP/1.1 403 Forbidden");

    kt::SocketTestClient chunks(port);
    chunks.send("POST / HTTP/1.1\r\nTransfer-Encoding: chunked\r\n\r\n2\r\n{}\r\n0\r\n\r\n");
    EXPECT_TRUE(chunks.receiveAll().starts_with("HTTP/1.1 411 "));

    kt::SocketTestClient web(port);
    web.send(
        "GET / HTTP/1.1\r\nUpgrade: websocket\r\nConnection: Upgrade\r\nSec-WebSocket-Key: dGhlIHNhbXBsZSBub25jZQ==\r\n"
        "Sec-WebSocket-Protocol: SorelJson\r\n\r\n");
    const std::string answer = readHeader(web);
    EXPECT_NE(answer.find("s3pPLMBiTxaQ9kYGzzhZRbK+xOo="), std::string::npos);
    const std::string message = kRegister;
    web.send(WebSocketFrame{false, WebSocketFrame::Text, message.substr(0, 50)}.serialize() +
             WebSocketFrame{true, WebSocketFrame::Ping, "hi"}.serialize() +
             WebSocketFrame{true, WebSocketFrame::Continuation, message.substr(50)}.serialize());
    EXPECT_EQ(web.receive(4), "\x8A\x02hi");
    EXPECT_EQ(WebSocketFrame::sizeOf(web.receive(2)), 72u);

    for (const char* opening :
         {"HELO x y\r\n\r\n", "CONNECT /x SorelRpc/1.0\r\n\r\n", "CONNECT / SorelRpc/2.0\r\n\r\n",
          "GET / HTTP/1.1\r\n\r\n", "x\r\n\r\n", "\r\n\r\n"}) {
      kt::SocketTestClient other(port);
      other.send(opening);
      EXPECT_TRUE(other.receiveAll().starts_with("SorelRpc/1.0 ")) << opening;
    }
  });
}

TEST_F(SorelServer, AnswersForInstancesThatDecline) {
  struct Busy final : SorelInterface {
    void sorelHandleMessage(WordSpan) override { fail(E_io_error, "not now"); }
  };
  global.registerInstance("plugin.busy", global.registerChannel(std::make_shared<Busy>()), false);
  serve([&] {
    kt::SocketTestClient raw(port);
    raw.send(kConnect + frame(R"({"jsonrpc":"2.0","id":7,"method":"work","params":{"instId":3}})"));
    readHeader(raw);
    EXPECT_EQ(readFrame(raw),
              "{\"jsonrpc\":\"2.0\",\"id\":7,\"error\":{\"code\":57622,\"message\":\"not now\"}}\n");
  });
}

TEST_F(SorelServer, AnswersClientsThatHaveStoppedSending) {
  Words asked;
  client.registerFunction("ponder", [&](auto& request) -> SorelInstance::Answer {
    asked.push_back(request.requestId);
    return std::nullopt;
  });
  std::string answers;
  std::thread remote([&] {
    kt::SocketTestClient raw(port);
    raw.send(kConnect + frame(kRegister) +
             frame(R"({"jsonrpc":"2.0","id":7,"method":"ponder","params":{"instId":2}})") +
             frame(R"({"jsonrpc":"2.0","id":0x300000001,"method":"ponder","params":{"instId":2}})"));
    shutdown(raw.descriptor(), SHUT_WR);
    answers = raw.receiveAll();
  });
  kt::TaskQueue::instance().serveUntil([&] { return asked.size() == 2; });
  kt::TaskQueue::instance().serveUntil([] { return false; },
                                       std::chrono::steady_clock::now() + std::chrono::milliseconds(20));
  for (const uint64_t id : asked) client.respond(id, "done");
  remote.join();
  EXPECT_TRUE(answers.ends_with("\"result\":\"done\"}\n")) << answers;
  EXPECT_NE(answers.find("\"id\":7,\"result\":\"done\""), std::string::npos) << answers;
}

TEST_F(SorelServer, CanBeStoppedByAClientThatHasStoppedSending) {
  kt::SocketTestClient raw(port);
  raw.send(kConnect + frame(R"({"jsonrpc":"2.0","id":7,"method":"tcpServer_stop"})"));
  shutdown(raw.descriptor(), SHUT_WR);
  readHeader(raw);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // so that the server knows about the end
  const int off = 0;                                           // its host confirms the answer late
  setsockopt(raw.descriptor(), IPPROTO_TCP, TCP_QUICKACK, &off, sizeof off);
  const auto isStopped = [&] { return errorOf([&] { client.call(0, "tcpServer_getPort"); }) != ""; };
  const auto patience = std::chrono::steady_clock::now() + std::chrono::seconds(60);
  testing::internal::CaptureStderr();
  EXPECT_TRUE(kt::TaskQueue::instance().serveUntil(isStopped, patience));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "") << "nobody has lost anything";
  EXPECT_EQ(readFrame(raw), "{\"jsonrpc\":\"2.0\",\"id\":7,\"result\":null}\n");
}

TEST_F(SorelServer, WaitsForAClientOnlyWhileItIsThere) {
  SorelEventSource& event = client.get<SorelInstanceEvent>().addEventSource({.name = "ASK"});
  client.registerFunction("change", [&](auto&) { event.fire(0, kNone, {}); });
  std::thread remote([&] {
    kt::SocketTestClient raw(port);
    listen(raw, "true");
    raw.send(frame(R"({"jsonrpc":"2.0","id":7,"method":"change","params":{"instId":2}})"));
    EXPECT_NE(readFrame(raw).find("\"method\":\"ec_ASK\""), std::string::npos);
  });  // disconnects without answering, while its own request waits for that
  kt::TaskQueue::instance().serveUntil([&] { return event.hasStreams(); });
  kt::TaskQueue::instance().serveUntil([&] { return !event.hasStreams(); });
  remote.join();
}

/// Otherwise the stack would overflow, as each of these calls waits within the previous one.
TEST_F(SorelServer, LetsFewCallsWaitForTheSameClient) {
  SorelEventSource& event = client.get<SorelInstanceEvent>().addEventSource({.name = "ASK"});
  int waiting = 0, most = 0;
  client.registerFunction("change", [&](auto&) {
    most = std::max(most, ++waiting);
    event.fire(0, kNone, {});
    --waiting;
  });
  serve([&] {
    kt::SocketTestClient silent(port);
    listen(silent, "true");
    for (int i = 0; i < 200; ++i) {
      kt::SocketTestClient raw(port);
      raw.send(kConnect + frame(R"({"jsonrpc":"2.0","id":7,"method":"change","params":{"instId":2}})"));
      readHeader(raw);
    }  // disconnects without its answer
  });
  kt::TaskQueue::instance().serve();
  EXPECT_LT(most, 20);
}

/// Each call needs an answer of the client, but that only reads when it has sent all its calls.
TEST_F(SorelServer, ServesAllCallsThatAClientSendsAhead) {
  constexpr uint64_t kCalls = 1000;  // of each kind: more than the server reads while none is handled
  SorelEventSource& event = client.get<SorelInstanceEvent>().addEventSource({.name = "ASK"});
  Words served;
  client.registerFunction("tell", [&](auto& request) {
    served.push_back(request.template getArg<uint64_t>("number"));
    event.fire(0, kNone, {});
  });
  client.registerFunction("fetch", [&](auto& request) {
    served.push_back(request.template getArg<uint64_t>("number"));
    return client.call(3, "give");
  });
  uint64_t questions = 0;
  serve([&] {
    kt::SocketTestClient raw(port);
    listen(raw, "true");
    const auto call = [](uint64_t id, const std::string& function) {
      const std::string number = std::to_string(id);
      return frame(R"({"jsonrpc":"2.0","id":)" + number + R"(,"method":")" + function +
                   R"(","params":{"instId":2,"number":)" + number + "}}");
    };
    bool needsCalls = false;  // to answer
    std::set<uint64_t> answered;
    const std::function<void(uint64_t)> waitFor = [&](uint64_t id) {
      while (!answered.contains(id)) {
        const std::string message = readFrame(raw);
        ASSERT_NE(message, "");
        EXPECT_EQ(message.find("\"error\""), message.npos) << message;
        const size_t position = message.find("\"id\":");
        const bool hasId = position != message.npos;
        const uint64_t number = hasId ? std::stoull(message.substr(position + 5)) : 0;
        if (message.find("\"method\"") == message.npos) {
          answered.insert(number);
          continue;
        }
        const uint64_t own = 10 * kCalls + ++questions;
        if (hasId && needsCalls) {
          raw.send(call(own, "instance_ping"));
          waitFor(own);
        }
        if (hasId) raw.send(frame(R"({"jsonrpc":"2.0","id":)" + std::to_string(number) + R"(,"result":1})"));
      }
    };
    uint64_t id = 0;
    for (const char* function : {"tell", "fetch", "tell"}) {
      std::string calls;
      for (uint64_t i = id; i < id + kCalls; ++i) calls += call(i, function);
      raw.send(calls);
      for (const uint64_t end = id + kCalls; id < end; ++id) waitFor(id);
      needsCalls = id == 2 * kCalls;
    }
  });
  Words all(3 * kCalls);
  std::iota(all.begin(), all.end(), 0);
  EXPECT_EQ(served, all);
  EXPECT_EQ(questions, 3 * kCalls);
}

TEST_F(SorelServer, ServesAClientThatGetsMoreEventsThanItReads) {
  SorelEventSource& event = client.get<SorelInstanceEvent>().addEventSource({.name = "FLOOD"});
  std::atomic<bool> done = false;
  std::thread remote([&] {
    kt::SocketTestClient raw(port);
    listen(raw, "false");
    std::string message;
    for (int i = 0; i < 1000 && message.find("\"id\":7,") == message.npos; ++i) {
      if (i == 300)
        raw.send(frame(R"({"jsonrpc":"2.0","id":7,"method":"instance_ping","params":{"instId":2}})"));
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      message = readFrame(raw);
    }
    EXPECT_NE(message.find("\"id\":7,"), message.npos);
    done = true;
  });
  kt::TaskQueue::instance().serveUntil([&] { return event.hasStreams(); });
  const Members fields{{"TEXT", std::string(100'000, '.')}};
  while (!done) {
    event.fire(0, kNone, fields);
    kt::TaskQueue::instance().serve();
  }
  remote.join();
}

TEST_F(SorelServer, AsksAllInstancesThoughAClientIsSilent) {
  Members state{{"enable", true}};
  client.registerFunction("perInstanceExecution_getState", [&](auto&) { return SorelValue(state); });
  std::optional<kt::SocketTestClient> raw;
  serve([&] {
    raw.emplace(port);
    raw->send(kConnect + frame(kRegister));
    readHeader(*raw);
    readFrame(*raw);
  });
  EXPECT_EQ(text(client.call(0, "perInstanceExecution_getStateAll")), "{disabledSet:[], enabledSet:[2]}");
  state = {{"enable", "perhaps"}};
  EXPECT_EQ(text(client.call(0, "perInstanceExecution_getStateAll")), "{disabledSet:[], enabledSet:[]}");
}

TEST_F(SorelServer, ConnectsToOtherServers) {
  const auto connect = [&](uint16_t port) {
    return errorOf([&] { client.call(0, "service_connect", {{"hostname", "localhost"}, {"port", port}}); });
  };
  const Members place{{"hostname", "localhost"}, {"port", port}};
  EXPECT_EQ(connect(1), "E_connection_refused: Failed to connect to SorelService");
  EXPECT_EQ(connect(port), "");
  EXPECT_EQ(connect(port), "E_already_connected: Failed to connect to SorelService");
  client.call(0, "service_disconnect", place);
  EXPECT_EQ(errorOf([&] { client.call(0, "service_disconnect", place); }),
            "E_not_connected: Failed to disconnect from SorelService.");
  EXPECT_EQ(connect(port), "");

  kt::SocketLoop loop("slow service");
  const uint16_t slow = loop.listen(17100, 17900, kt::SocketLoop::ThisHost, [&](auto connection) {
    for (int i = 0; i < 300; ++i)
      loop.after(std::chrono::milliseconds(100 * i), [connection] { connection->send("S"); });
  });
  const auto start = std::chrono::steady_clock::now();
  EXPECT_EQ(connect(slow), "E_timeout: Failed to connect to SorelService");
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(20));
}

TEST_F(SorelServer, SurvivesHostileClients) {
  serve([&] {
    const std::string good = kConnect + frame(kRegister);
    std::vector<std::unique_ptr<kt::SocketTestClient>> silent;
    for (size_t length = 0; length < good.size(); ++length) {  // cut at every byte; half of them stay
      auto cut = std::make_unique<kt::SocketTestClient>(port);
      cut->send(good.substr(0, length));
      if (length % 2) silent.push_back(std::move(cut));
    }
    std::mt19937 random(1);
    for (int round = 0; round < 200; ++round) {
      kt::SocketTestClient noise(port);
      std::string bytes = round % 2 ? kConnect : "";
      for (int i = 0; i < 2000; ++i) bytes += static_cast<char>(random());
      noise.send(bytes);
    }
    for (const std::string& attack : {
             kConnect + std::string("SorelJson:9223372036854775808:"),
             kConnect + std::string("SorelJson:") + std::string(1000, '9'),
             kConnect + std::string("SorelU64Json:\xFF\xFF\xFF\xFF"),
             kConnect + frame(std::string(100000, '[')),
             std::string("POST / HTTP/1.1\r\nContent-Length: 9223372036854775808\r\n\r\n"),
             std::string(100000, 'x'),
         }) {
      kt::SocketTestClient attacker(port);
      attacker.send(attack);
      silent.push_back(std::make_unique<kt::SocketTestClient>(std::move(attacker)));
    }
    kt::SocketTestClient greedy(port);  // asks for 50 megabytes and reads nothing
    greedy.send(good);
    std::string questions;
    for (int i = 0; i < 2000; ++i) {
      questions += frame(
          R"({"jsonrpc":"2.0","id":{"__SorelU64H":3,"__Sorel64L":2},"method":"instance_getFunctionInfo"})");
    }
    greedy.send(questions);
    kt::SocketTestClient honest(port);
    honest.send(good);
    readHeader(honest);
    EXPECT_NE(readFrame(honest).find("client.x"), std::string::npos);
  });
}

}  // namespace
}  // namespace sorel
