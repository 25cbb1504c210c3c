#include "foundations/socket_loop.h"

#include <gtest/gtest.h>

#include <future>
#include <stdexcept>

#include "foundations/socket_connection.h"
#include "foundations/socket_test_client.h"

namespace kt {
namespace {

using Connection = std::shared_ptr<SocketConnection>;
constexpr auto thisHost = SocketLoop::Reach::ThisHost;

void echo(const Connection& connection) {
  connection->onData = [&c = *connection] { c.send(std::exchange(c.input, {})); };
}

TEST(SocketLoop, TakesTheFirstFreePortAndSaysWhenThereIsNone) {
  SocketLoop loop("test");
  const uint16_t first = loop.listen(0, 0, thisHost, echo);
  ASSERT_NE(first, 0);
  EXPECT_EQ(loop.listen(first, first, thisHost, echo), 0);
  EXPECT_GT(loop.listen(first, 65535, thisHost, echo), first);
}

TEST(SocketLoop, ServesClientsThatUseIPv6) {
  SocketLoop loop("test");
  for (const auto reach : {SocketLoop::ThisHost, SocketLoop::AnyHost}) {
    const uint16_t port = loop.listen(0, 0, reach, echo);
    SocketTestClient old(port), modern(port, AF_INET6);
    if (!modern.isConnected() && errno != ECONNREFUSED) GTEST_SKIP() << "This machine has no IPv6.";
    for (SocketTestClient* const client : {&old, &modern}) {
      client->send("hello");
      EXPECT_EQ(client->receive(5), "hello");
    }
  }
}

TEST(SocketLoop, AClientThatReadsNothingHoldsUpNobody) {
  SocketLoop loop("test");
  const uint16_t port = loop.listen(0, 0, thisHost, [](const Connection& connection) {
    echo(connection);
    connection->send(std::string(20'000'000, 'x'));  // far more than the socket takes
  });
  SocketTestClient sleeper(port), reader(port);
  EXPECT_EQ(reader.receive(20'000'000).size(), 20'000'000u);
  reader.send("hello");
  EXPECT_EQ(reader.receive(5), "hello");
  EXPECT_EQ(sleeper.receive(20'000'000).size(), 20'000'000u);
}

TEST(SocketLoop, AClientThatLeavesTooMuchUnreadIsDisconnected) {
  SocketLoop loop("test");
  std::promise<void> closed;
  const uint16_t port = loop.listen(0, 0, thisHost, [&](const Connection& connection) {
    connection->outputLimit = 1000;
    connection->onClosed = [&] { closed.set_value(); };
    connection->send(std::string(20'000'000, 'x'));
    connection->send("y");
  });
  SocketTestClient sleeper(port);
  closed.get_future().wait();
}

TEST(SocketLoop, AFullInputHoldsThePeerBackUntilItIsTaken) {
  SocketLoop loop("test");
  std::promise<Connection> accepted;
  const uint16_t port = loop.listen(0, 0, thisHost, [&](const Connection& connection) {
    connection->inputLimit = 10;
    accepted.set_value(connection);
  });
  SocketTestClient client(port);
  const Connection connection = accepted.get_future().get();
  client.send("0123456789");
  auto inputSize = [&] {
    std::promise<size_t> size;
    loop.post([&] { size.set_value(connection->input.size()); });
    return size.get_future().get();
  };
  while (inputSize() < 10) std::this_thread::yield();
  client.send("more");
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(inputSize(), 10u);
  loop.post([&] { connection->input.clear(); });
  while (inputSize() < 4) std::this_thread::yield();
}

TEST(SocketLoop, APeerThatNeverStopsSendingHoldsUpNobody) {
  SocketLoop loop("test");
  std::promise<Connection> accepted;
  const uint16_t port = loop.listen(0, 0, thisHost, [&](const Connection& c) { accepted.set_value(c); });
  SocketTestClient client(port);
  const Connection connection = accepted.get_future().get();
  loop.serve([&] {
    connection->onData = [&] {
      connection->input.clear();
      client.send("more");
    };
    client.send("more");
    connection->receiveAll();
    connection->onData = nullptr;
  });
}

TEST(SocketLoop, ClientsThatNeverStopConnectingHoldUpNobody) {
  std::atomic<uint16_t> port = 0;
  SocketLoop loop("test");
  port = loop.listen(0, 0, thisHost, [&port](const Connection&) { SocketTestClient next(port); });
  SocketTestClient first(port);
  loop.serve([] {});
}

TEST(SocketLoop, AHandlerThatThrowsOnlyLosesItsConnection) {
  SocketLoop loop("test");
  const uint16_t port = loop.listen(0, 0, thisHost, [](const Connection& connection) {
    connection->onData = [&c = *connection] {
      if (c.input == "bad") throw std::runtime_error("malformed message");
      c.send(std::exchange(c.input, {}));
    };
  });
  SocketTestClient bad(port), good(port);
  bad.send("bad");
  EXPECT_EQ(bad.receiveAll(), "");
  good.send("good");
  EXPECT_EQ(good.receive(4), "good");
}

TEST(SocketLoop, SendsWhatIsLeftBeforeItEnds) {
  for (const bool closes : {false, true}) {
    SocketLoop loop("test");
    std::promise<Connection> accepted;
    const uint16_t port = loop.listen(0, 0, thisHost, [&](const Connection& c) { accepted.set_value(c); });
    SocketTestClient client(port);
    const Connection connection = accepted.get_future().get();
    client.send("a key that nobody takes");
    connection->send(std::string(20'000'000, 'x'));
    connection->send("the end");
    if (closes) {
      connection->close();
      std::this_thread::sleep_for(std::chrono::milliseconds(1100));  // the client is busy
    }
    loop.stop(std::chrono::seconds(30));
    const std::string all = client.receiveAll();
    EXPECT_EQ(all.size(), 20'000'007u);
    EXPECT_TRUE(all.ends_with("the end"));
  }
}

TEST(SocketLoop, SendsEverythingToAClientThatStillTalksAtTheEnd) {
  SocketLoop loop("test");
  const uint16_t port = loop.listen(0, 0, thisHost, [](const Connection& connection) {
    connection->makesCalls = true;
    connection->send(std::string(500'000, 'x'));  // the socket takes all of it, but the client's host doesn't
  });
  SocketTestClient client(port);
  client.receive(1);
  loop.stop(std::chrono::seconds(30));
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  client.send("a late key");
  EXPECT_EQ(client.receiveAll().size(), 499'999u);
}

TEST(SocketLoop, EndsBeforeAClientsHostHasConfirmedTheLastAnswer) {
  std::chrono::steady_clock::duration shortest = std::chrono::seconds(1);
  for (int i = 0; i < 10; ++i) {
    auto loop = std::make_unique<SocketLoop>("test");
    SocketTestClient client(loop->listen(0, 0, thisHost, [](const Connection& connection) {
      connection->makesCalls = true;
      echo(connection);
    }));
    for (int call = 0; call < 3; ++call) {  // then, its host tries to confirm each answer with the next call
      client.send("?");
      client.receive(1);
    }
    const auto start = std::chrono::steady_clock::now();
    loop->stop(std::chrono::seconds(30));
    loop.reset();
    shortest = std::min(shortest, std::chrono::steady_clock::now() - start);
  }
  EXPECT_LT(shortest, std::chrono::milliseconds(30)) << "each run with a script would end 40 ms late";
}

TEST(SocketLoop, EndsBeforeAClientThatOnlyListensHasReadTheRest) {
  auto loop = std::make_unique<SocketLoop>("test");
  SocketTestClient client(loop->listen(0, 0, thisHost, [](const Connection& connection) {
    connection->send(std::string(500'000, 'x'));  // the socket takes all of it, but the client's host doesn't
  }));
  client.receive(1);
  const auto start = std::chrono::steady_clock::now();
  loop->stop(std::chrono::seconds(30));
  loop.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  EXPECT_EQ(client.receiveAll().size(), 499'999u);
}

TEST(SocketLoop, EndsInTimeWhenAClientReadsNothing) {
  auto loop = std::make_unique<SocketLoop>("test");
  std::promise<Connection> accepted;
  const uint16_t port = loop->listen(0, 0, thisHost, [&](const Connection& c) { accepted.set_value(c); });
  SocketTestClient sleeper(port);
  accepted.get_future().get()->send(std::string(20'000'000, 'x'));
  const auto start = std::chrono::steady_clock::now();
  testing::internal::CaptureStderr();
  loop->stop(std::chrono::milliseconds(50));
  loop.reset();
  EXPECT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(30));
  EXPECT_NE(testing::internal::GetCapturedStderr().find("which loses the rest"), std::string::npos);
}

TEST(SocketLoop, RunsTasksInOrderAndTimersWhenDue) {
  std::string order;
  std::promise<void> done;
  {
    SocketLoop loop("test");
    loop.post([&] {  // so that both tasks wait together
      loop.post([&] {
        order += "1";
        loop.after(std::chrono::milliseconds(200), [&] { order += "4", done.set_value(); });
        loop.after(std::chrono::milliseconds(1), [&] { order += "3"; });
      });
      loop.post([&] { order += "2"; });
    });
    done.get_future().get();
  }
  EXPECT_EQ(order, "1234");
}

TEST(SocketLoop, IsServedByAThreadThatNeedsTheResultAtOnce) {
  Connection first, last;
  SocketLoop loop("test");
  const uint16_t port = loop.listen(0, 0, thisHost, [&](const Connection& connection) {
    echo(connection);
    connection->onClosed = [&] { first->close(); };
    (first ? last : first) = connection;
  });
  SocketTestClient a(port), b(port);
  b.send("hello");
  loop.serve([] {});
  char answer[10];
  EXPECT_EQ(recv(b.descriptor(), answer, sizeof answer, MSG_DONTWAIT), 5);
  loop.serve([&] { last->close(); });
  EXPECT_EQ(recv(b.descriptor(), answer, sizeof answer, MSG_DONTWAIT), 0);
  EXPECT_EQ(recv(a.descriptor(), answer, sizeof answer, MSG_DONTWAIT), 0) << "closed by the other's end";
}

}  // namespace
}  // namespace kt
