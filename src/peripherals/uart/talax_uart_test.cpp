#include "peripherals/uart/talax_uart.h"

#include <sys/stat.h>
#include <unistd.h>

#include <fstream>
#include <thread>

#include "components/view/interface.h"
#include "foundations/test_folder.h"
#include "peripherals/device_bench.h"

namespace {

enum : uint32_t { Data = 0x00, State = 0x04, Control = 0x08, Interrupts = 0x0C, BaudDivisor = 0x10 };

struct UartBench : DeviceBench {
  explicit UartBench(kt::Params params = {}) : DeviceBench(TALAX_UART::type(), std::move(params)) {
    connectClock("clock", 25'000'000);
    line.dataTransmit.addBinding([this](uint16_t character) { sent.push_back(character); });
    line.dataReceive.addBinding([this]() -> uint16_t {
      if (typed.empty()) return 0x1000;
      const char character = typed.front();
      typed.erase(0, 1);
      return static_cast<uint8_t>(character);
    });
    port<kt::SerialData>("serial_out").connectTo(line);
    device->control().quit.addBinding([this] { ++quits; });
    start();
  }
  void passCharacters(int count) { advance(count * 160); }
  void print(const std::string& text) {
    for (const char character : text) {
      write(Data, static_cast<uint8_t>(character));
      passCharacters(1);
    }
  }

  kt::SerialData line;
  std::vector<uint16_t> sent;
  std::string typed;
  int quits = 0;
};

TEST(TALAX_UART, MovesACharacterEachWayEveryTenTicksOfItsClock) {
  UartBench uart;
  uart.write(Control, 3);
  uart.typed = "ab";
  uart.write(Data, 'x');
  EXPECT_EQ(uart.read(State), 1u);
  uart.advance(159);
  EXPECT_TRUE(uart.sent.empty());
  uart.advance(2);
  EXPECT_EQ(uart.sent, std::vector<uint16_t>{'x'});
  EXPECT_EQ(uart.read(State), 2u);
  uart.write(Data, 'X');
  EXPECT_EQ(uart.read(Data), 'a');
  uart.write(State, 0);
  EXPECT_EQ(uart.read(State), 0u);

  uart.write(BaudDivisor, 0x1232);
  EXPECT_EQ(uart.read(BaudDivisor), 0x32u);
  uart.write(Control, 2);  // a waiting character is sent nevertheless
  uart.write(Data, 0xE4);
  uart.advance(500);
  EXPECT_EQ(uart.sent.back(), 0xFFE4);
  EXPECT_EQ(uart.read(Data), 'b');

  uart.write(Control, 0);
  uart.write(Data, 'y');
  uart.advance(5000);
  EXPECT_EQ(uart.sent.size(), 2u);
  uart.device->disconnect();
  EXPECT_EQ(uart.sent.size(), 2u);
  uart.write(Control, 1);
  uart.device->disconnect();
  EXPECT_EQ(uart.sent.back(), 'y') << "a program's last character isn't lost";
  EXPECT_EQ(uart.read(0xFE0), 0x21u);
  EXPECT_EQ(uart.read(0xFEC), 0u);
}

TEST(TALAX_UART, KeepsItsPaceAfterALongSilence) {
  UartBench uart;
  uart.write(Control, 3);
  uart.passCharacters(1234);
  uart.advance(64);
  uart.write(Data, 'x');
  uart.advance(95);
  EXPECT_TRUE(uart.sent.empty());
  uart.advance(2);
  EXPECT_EQ(uart.sent.size(), 1u);
  uart.passCharacters(2000);
  uart.typed = "a";
  uart.passCharacters(21);
  EXPECT_EQ(uart.read(Data), 'a');

  uart.passCharacters(2000);
  uart.write(Control, 0);
  uart.write(Data, 'y');
  uart.passCharacters(2);
  EXPECT_EQ(uart.sent.size(), 1u) << "a port that is off sends nothing";
}

TEST(TALAX_UART, RaisesEachInterruptUntilItIsCleared) {
  UartBench uart;
  SignalProbe sent(uart.port<kt::Signal>("txInt")), received(uart.port<kt::Signal>("rxInt")),
      sentTooMuch(uart.port<kt::Signal>("txOvrInt")), receivedTooMuch(uart.port<kt::Signal>("rxOvrInt"));
  uart.write(Control, 0x3F);
  uart.write(Data, 'a');
  uart.write(Data, 'b');
  EXPECT_EQ(uart.read(Interrupts), 4u);
  EXPECT_EQ(uart.read(State), 0x41u);
  uart.typed = "123";
  uart.passCharacters(3);
  EXPECT_EQ(uart.sent, std::vector<uint16_t>{'b'});
  EXPECT_EQ(uart.typed, "3") << "after an overrun nothing is received";
  EXPECT_EQ(uart.read(Interrupts), 0xFu);
  EXPECT_TRUE(sent.isActive && received.isActive && sentTooMuch.isActive && receivedTooMuch.isActive);

  uart.write(Interrupts, 3);
  EXPECT_FALSE(sent.isActive || received.isActive);
  EXPECT_EQ(uart.read(State), 0x842u);
  uart.write(State, 0xC);
  EXPECT_FALSE(sentTooMuch.isActive || receivedTooMuch.isActive);
  uart.passCharacters(1);
  EXPECT_EQ(uart.read(Data), '3');
  EXPECT_TRUE(received.isActive);
  uart.device->reset(1);
  EXPECT_FALSE(received.isActive);
}

TEST(TALAX_UART, InputWaitsForSoftwareThatDoesNotAskForOverruns) {
  const kt::TestFolder folder;
  UartBench uart({{"out_file", folder / "out"}});
  uart.write(Control, 3);
  uart.typed = "abc";
  uart.passCharacters(9);
  EXPECT_EQ(uart.read(Data), 'a');
  uart.passCharacters(9);
  uart.print("A log");
  uart.passCharacters(100);
  EXPECT_EQ(kt::contentsOf(folder / "out"), "A log") << "somebody may be following it";
  uart.passCharacters(5000);
  EXPECT_EQ(uart.read(Data), 'b');
  uart.passCharacters(1);
  EXPECT_EQ(uart.read(Data), 'c');
}

TEST(TALAX_UART, InterruptsForEveryCharacter) {
  UartBench uart;
  SignalProbe received(uart.port<kt::Signal>("rxInt"));
  uart.write(Control, 2);
  uart.typed = "abc";
  uart.passCharacters(9);
  uart.write(Control, 0xA);
  EXPECT_TRUE(received.isActive) << "one came before software enabled the interrupt";
  for (const char character : {'a', 'b', 'c'}) {
    EXPECT_EQ(uart.read(Data), character);
    uart.passCharacters(1);
    uart.write(Interrupts, 2);
    EXPECT_EQ(received.isActive, character != 'c') << "the next one came before the interrupt was cleared";
  }

  uart.write(Control, 0x2A);
  uart.typed = "123";
  uart.passCharacters(1);
  EXPECT_EQ(uart.read(Data), '1');
  uart.passCharacters(2);
  uart.write(Interrupts, 2);
  EXPECT_TRUE(received.isActive) << "3 has replaced 2 and waits";
}

TEST(TALAX_UART, AScriptAndAnOutputFileReplaceThePersonAtTheTerminal) {
  const kt::TestFolder folder;
  const std::string in = folder / "in", out = folder / "out";
  std::ofstream(in) << "##WaitForPrompt name? \nkt\n";
  UartBench uart({{"in_file", in}, {"out_file", out}, {"shutdown_on_eot", "1"}, {"shutdown_tag", "aab"}});
  uart.write(Control, 3);
  uart.typed = "later";
  uart.passCharacters(5);
  EXPECT_EQ(uart.read(State), 0u);
  uart.print("name? ");
  uart.passCharacters(5);
  std::string answer(1, static_cast<char>(uart.read(Data)));
  for (int i = 0; i < 3; ++i) {
    uart.passCharacters(1);
    answer += static_cast<char>(uart.read(Data));
  }
  EXPECT_EQ(answer, "kt\nl");

  uart.print(std::string("\0aaab", 5));
  EXPECT_EQ(uart.quits, 0);
  uart.print("aab");
  EXPECT_EQ(uart.quits, 1);
  uart.print("\4");
  EXPECT_EQ(uart.quits, 2);
  uart.device->terminate();
  EXPECT_EQ(kt::contentsOf(out), "name? <NUL>aaabaab\4");
  for (int start = 0; start < 2; ++start) {
    uart.device->reset(0);
    uart.write(Control, 3);
    uart.print("again");
    uart.passCharacters(100);
  }
  EXPECT_EQ(kt::contentsOf(out), "again") << "a reset clears the file";
  uart.print("!");
  uart.write(Control, 0);
  EXPECT_EQ(kt::contentsOf(out), "again!") << "a port that is switched off has written everything";
}

TEST(TALAX_UART, PortsCanShareAnOutputFile) {
  const kt::TestFolder folder;
  const std::string out = folder / "out";
  UartBench first({{"out_file", out}}), second({{"out_file", out}});
  for (UartBench* uart : {&first, &second, &first}) {
    uart->write(Control, 1);
    uart->print("ab");
    uart->write(Control, 0);
  }
  EXPECT_EQ(kt::contentsOf(out), "ababab");
  for (UartBench* uart : {&first, &second}) uart->write(Control, 1);
  first.print("1\n3");
  second.print("2\n");
  first.print("\n");
  EXPECT_EQ(kt::contentsOf(out), "ababab1\n2\n3\n") << "lines stay whole and in order";
}

TEST(TALAX_UART, CanPrintToTheSimulatorsOwnOutput) {
  for (const auto& [name, own] : {std::pair("-", stdout), {"/dev/stdout", stdout}, {"/dev/stderr", stderr}}) {
    testing::internal::CaptureStdout();  // redirects them to files
    testing::internal::CaptureStderr();
    std::fputs("<", own);
    UartBench uart({{"out_file", name}});
    uart.write(Control, 1);
    uart.print("ab");
    std::fputs(">", own);
    EXPECT_EQ(testing::internal::GetCapturedStdout() + testing::internal::GetCapturedStderr(), "<ab>")
        << name;
  }
}

TEST(TALAX_UART, SwitchesToTheFilesOfAClientAtTheNextReset) {
  const kt::TestFolder folder;
  const std::string in = folder / "in", out = folder / "out";
  std::ofstream(in) << "abc";
  UartBench uart({{"in_file", in}});
  kt::KUMOMap map;
  uart.device->populateKUMOMap(map, "");
  auto* view = eslapi::obtain<eslapi::KUMO>(map["device"]);
  const auto set = [view](const char* parameter, const std::string& file) {
    eslapi::KUMOParameterInfo_t info;
    view->KUMOGetParameterInfo(parameter, &info);
    eslapi::KUMOParameterValue_t value{
        .parameterID = info.id, .dataType = eslapi::KUMO_PARAM_STRING, .stringValue = file};
    eslapi::KUMOFactoryErrorMessage_t error;
    EXPECT_EQ(view->KUMOSetParameters(1, &value, &error), eslapi::KUMO_STATUS_OK);
  };
  set("in_file", "");
  for (const std::string& file : {std::string("-"), out}) {
    set("out_file", file);
    uart.device->reset(0);
  }
  uart.write(Control, 3);
  uart.print("ab");
  EXPECT_EQ(uart.read(State), 0u) << "there is no input";
  uart.passCharacters(100);
  EXPECT_EQ(kt::contentsOf(out), "ab");
}

TEST(TALAX_UART, SaysWhichFileItCannotOpen) {
  testing::internal::CaptureStdout();
  UartBench uart({{"in_file", "/nowhere/in"}, {"out_file", "/nowhere/out"}});
  const std::string text = testing::internal::GetCapturedStdout();
  EXPECT_NE(text.find("ERROR: device: could not open output file </nowhere/out> for writing\n"), text.npos)
      << text;
  EXPECT_NE(text.find("ERROR: device: could not open input file </nowhere/in> for reading\n"), text.npos)
      << text;
}

TEST(TALAX_UART, SaysOnceAndAtOnceThatItsFileTakesNoMore) {
  testing::internal::CaptureStdout();
  UartBench uart({{"out_file", "/dev/full"}});
  uart.write(Control, 1);
  uart.print("a\nb\n");
  EXPECT_EQ(testing::internal::GetCapturedStdout(),
            "WARNING: device: output to </dev/full> is lost: No space left on device\n");
}

TEST(TALAX_UART, SaysThatAPipeNeedsAReader) {
  const kt::TestFolder folder;
  const std::string out = folder / "pipe";
  ASSERT_EQ(mkfifo(out.c_str(), 0600), 0);
  std::string got;
  testing::internal::CaptureStdout();
  std::thread reader([&] {
    struct stat said {};
    while (fstat(STDOUT_FILENO, &said) == 0 && said.st_size == 0) std::this_thread::yield();
    got = kt::contentsOf(out);
  });
  UartBench uart({{"out_file", out}});
  uart.write(Control, 1);
  uart.print("ab");
  uart.device->terminate();
  reader.join();
  EXPECT_EQ(got, "ab");
  EXPECT_NE(testing::internal::GetCapturedStdout().find("waits until somebody reads <" + out), got.npos);
}

}  // namespace
