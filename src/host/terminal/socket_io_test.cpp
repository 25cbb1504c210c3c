#include "host/terminal/socket_io.h"

#include <gtest/gtest.h>
#include <linux/sockios.h>
#include <sys/ioctl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <latch>
#include <optional>
#include <thread>

#include "foundations/socket_test_client.h"
#include "foundations/tasks.h"

namespace {

using namespace std::chrono_literals;
using kt::SocketTestClient;

const SocketIO::Settings raw{.name = "terminal", .startPort = 5400, .telnet = false, .quiet = true};
const SocketIO::Settings telnet{.name = "terminal", .startPort = 5400, .telnet = true, .quiet = true};

void transmit(SocketIO& line, std::string_view text) {
  for (const char byte : text) line.transmit(static_cast<uint8_t>(byte));
}

/// Reads as the target would, until there are `count` bytes. Each time, new input must end the wait.
std::string receive(SocketIO& line, size_t count) {
  std::string text;
  kt::TaskQueue::instance().serveUntil([&] {
    for (int byte; text.size() < count && (byte = line.receive()) >= 0;) text += static_cast<char>(byte);
    return text.size() == count;
  });
  return text;
}

void waitForClient(const SocketIO& line) {
  while (!line.isConnected()) std::this_thread::yield();
}

TEST(ByteQueue, PassesWholeMessagesOnAtOnce) {
  ByteQueue queue(20'000);
  std::latch ready(1);
  std::thread reader([&] {
    ready.count_down();
    while (queue.isEmpty()) {
    }
    EXPECT_EQ(queue.used(), 20'000u);
  });
  ready.wait();
  EXPECT_EQ(queue.push(std::string(20'001, '-')), 20'000u);
  reader.join();
}

TEST(SocketIO, LinesTakeTheirPortsInOrder) {
  SocketIO::Settings alone = raw;  // with ports that no other test uses meanwhile
  alone.startPort = static_cast<uint16_t>(10'000 + getpid() % 20'000);
  SocketIO first(alone), second(alone), third(alone);
  EXPECT_LT(first.getPort(), second.getPort());
  EXPECT_LT(second.getPort(), third.getPort());
}

TEST(SocketIO, CarriesBytesBothWaysAndGivesTheLineToTheNewestClient) {
  SocketIO line(raw);
  transmit(line, "early ");
  SocketTestClient first(line.getPort());
  EXPECT_EQ(first.receive(6), "early ");
  first.send("AB");
  EXPECT_EQ(receive(line, 2), "AB");
  EXPECT_EQ(line.receive(), -1);

  SocketTestClient second(line.getPort());
  EXPECT_EQ(first.receiveAll(), "");
  transmit(line, "late\xFF");
  EXPECT_EQ(second.receive(5), "late\xFF");
}

TEST(SocketIO, KeepsTheNewestBytesForTheNextClient) {
  SocketIO line(raw);
  transmit(line, std::string(100'000, '-') + std::string(16383, '+'));
  std::this_thread::sleep_for(50ms);
  EXPECT_TRUE(line.isClearToSend());
  line.enableFlowControl();
  EXPECT_FALSE(line.isClearToSend());
  SocketTestClient client(line.getPort());
  EXPECT_EQ(client.receive(16383), std::string(16383, '+'));
  EXPECT_TRUE(line.isClearToSend());
}

TEST(SocketIO, SendsNothingToClientsThatOnlyCheckWhetherItListens) {
  SocketIO line(raw);
  transmit(line, "login: ");
  std::latch hasLeft(1);  // keeps the loop busy until then
  line.loop().post([&] { hasLeft.wait(); });
  { SocketTestClient look(line.getPort()); }
  hasLeft.count_down();
  std::this_thread::sleep_for(50ms);
  SocketTestClient client(line.getPort());
  EXPECT_EQ(client.receive(7), "login: ");
}

TEST(SocketIO, ReceivesInputOfANewClientBeforeTheSimulationContinues) {
  SocketIO line(raw);
  line.loop().post([] { std::this_thread::sleep_for(50ms); });  // a busy host
  SocketTestClient client(line.getPort());
  const std::string pasted(30'000, 'A');
  client.send(pasted);
  SocketTestClient next(line.getPort());  // takes over the line, and only listens
  line.fetchInput();
  std::string received;
  for (int byte = line.receive(); byte >= 0; byte = line.receive()) received += static_cast<char>(byte);
  EXPECT_EQ(received.size(), pasted.size());
}

TEST(SocketIO, AfterAStopEverythingIsAtAClientThatHasReadNothingYet) {
  SocketIO line(raw);
  SocketTestClient client(line.getPort());
  waitForClient(line);
  client.send("a question, after which the host confirms packets late");
  for (int i = 0; i < 100; ++i) {
    transmit(line, "..........");
    std::this_thread::sleep_for(500us);
  }
  line.flushOutput();
  char output[2000];
  EXPECT_EQ(recv(client.descriptor(), output, sizeof output, MSG_DONTWAIT), 1000);
}

TEST(SocketIO, SendsTheRestToClientsThatConnectJustBeforeTheEnd) {
  for (int i = 0; i < 20; ++i) {
    std::optional<SocketIO> line(raw);
    transmit(*line, "the end");
    SocketTestClient client(line->getPort());
    line.reset();
    EXPECT_EQ(client.receiveAll(), "the end");
  }
}

TEST(SocketIO, TenMegabytesArriveCompletelyEvenIfTheClientReadsLate) {
  std::string sent(10'000'000, '\0');
  for (size_t i = 0; i < sent.size(); ++i) sent[i] = static_cast<char>(i * 2654435761u >> 24);
  std::optional<SocketIO> line(raw);
  SocketTestClient client(line->getPort());
  waitForClient(*line);
  transmit(*line, sent);
  std::thread ending([&] { line.reset(); });
  EXPECT_TRUE(client.receiveAll() == sent);
  ending.join();
}

TEST(SocketIO, KeepsWhatAClientHasSentUntilTheTargetReadsIt) {
  SocketIO line(raw);
  std::optional<SocketTestClient> client(line.getPort());
  std::string typed;
  for (int i = 0; i < 3'000'000; ++i) typed += std::to_string(i);  // more than the line can store
  client->send(typed);
  for (int onTheWay = 1; onTheWay > 0; std::this_thread::yield())
    ASSERT_EQ(ioctl(client->descriptor(), SIOCOUTQ, &onTheWay), 0);
  client.reset();
  transmit(line, "nobody reads this");
  EXPECT_TRUE(receive(line, typed.size()) == typed);
}

TEST(SocketIO, ReceivesInputOfManyClientsThatLeaveAtOnce) {
  SocketIO line(raw);
  std::string commands;
  for (int i = 0; i < 200; ++i) {
    const std::string command = std::to_string(i) + "\n";
    SocketTestClient(line.getPort()).send(command);
    commands += command;
  }
  EXPECT_EQ(receive(line, commands.size()), commands);
}

TEST(SocketIO, AnswersClientsAfterTheirInputAndKeepsAnswersIfTheyHaveLeft) {
  std::optional<SocketIO> place(raw);
  SocketIO& line = *place;
  SocketTestClient waiting(line.getPort());
  waiting.send("one");
  shutdown(waiting.descriptor(), SHUT_WR);
  EXPECT_EQ(receive(line, 3), "one");
  for (int i = 0; i < 15; ++i) {
    transmit(line, ".");
    std::this_thread::sleep_for(100ms);
  }
  EXPECT_EQ(waiting.receiveAll(), std::string(15, '.'));

  SocketTestClient(line.getPort()).send("two");
  EXPECT_EQ(receive(line, 3), "two");
  transmit(line, "second answer");
  while (line.isConnected()) std::this_thread::yield();
  SocketTestClient next(line.getPort());
  EXPECT_EQ(next.receive(13), "second answer");

  shutdown(next.descriptor(), SHUT_WR);  // this one only listens
  std::this_thread::sleep_for(1200ms);
  transmit(line, "the end");
  place.reset();
  EXPECT_EQ(next.receiveAll(), "the end");
}

TEST(SocketIO, AsksATelnetClientForSingleCharacters) {
  SocketIO line(telnet);
  transmit(line, "login: ");
  SocketTestClient client(line.getPort());
  EXPECT_EQ(client.receive(3), "\xFF\xFD\x03");
  client.send("\xFF\xFB");
  client.send("\x03");
  EXPECT_EQ(client.receive(3), "\xFF\xFB\x03");
  client.send("typed too early");
  client.send("\xFF\xFD\x03");
  EXPECT_EQ(client.receive(3), std::string("\xFF\xFD\x00", 3));
  client.send(std::string("\xFF\xFE\x63\xFF\xFC\x00", 6));  // a refusal is an answer, too
  EXPECT_EQ(client.receive(3), std::string("\xFF\xFB\x00", 3));
  client.send(std::string("\xFF\xFD\x00", 3));
  EXPECT_EQ(client.receive(3), "\xFF\xFB\x01");
  client.send("\xFF\xFD\x01!");
  EXPECT_EQ(client.receive(7), "login: ");
  EXPECT_EQ(receive(line, 16), "typed too early!");
}

TEST(SocketIO, AcceptsSettingsThatClientsAnnounceFirst) {
  SocketIO line(telnet);
  SocketTestClient client(line.getPort());
  client.send("\xFF\xFB\x1F\xFF\xFD\x01\xFF\xFB\x03\xFF\xFD\x03");
  EXPECT_EQ(client.receive(9), std::string("\xFF\xFD\x03\xFF\xFB\x03\xFF\xFD\x00", 9));
  client.send(std::string("\xFF\xFB\x00", 3));
  EXPECT_EQ(client.receive(3), std::string("\xFF\xFB\x00", 3));
  client.send(std::string("\xFF\xFD\x00text", 7));
  EXPECT_EQ(client.receive(3), "\xFF\xFB\x01");
  EXPECT_EQ(receive(line, 4), "text");
}

TEST(SocketIO, TheEndOfARunDoesNotWaitForTelnetAnswers) {
  std::optional<SocketIO> line(telnet);
  SocketTestClient client(line->getPort());
  EXPECT_EQ(client.receive(3).size(), 3u);
  transmit(*line, "the last line\n");
  line.reset();
  EXPECT_EQ(client.receiveAll(), "the last line\n");
}

}  // namespace
