#include "peripherals/uart/talax_uart.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "bus/bus_slave.h"
#include "peripherals/identification.h"
#include "time/clock_divider.h"
#include "time/clock_timer.h"

namespace {

constexpr uint32_t kTicksPerCharacter = 10;
constexpr uint32_t kFlushDelay = 100;  // in character times: somebody may wait for a prompt
constexpr uint8_t kEndOfTransmission = 4;

// The control register.
constexpr uint32_t kTransmitEnable = 1 << 0;
constexpr uint32_t kReceiveEnable = 1 << 1;
constexpr uint32_t kInterruptEnables = 2;  // the bit of the first interrupt; the others follow

// The state register.
constexpr uint32_t kTransmitFull = 1 << 0;
constexpr uint32_t kReceiveFull = 1 << 1;
constexpr uint32_t kTransmitOverrun = 1 << 6;
constexpr uint32_t kReceiveOverrun = 1 << 11;

}  // namespace

const kt::ComponentType& TALAX_UART::type() {
  using T = TALAX_UART;
  static const kt::ComponentType type{
      .name = "TALAX_UART",
      .description = "ZURN TALAX UART Module",
      .documentationFile = " ",
      .parameters =
          {{"out_file", &T::out_file, "",
            "Output file to hold data written by the UART (use '-' to send all output to stdout)"},
           {"in_file", &T::in_file, "", "Input file for data to be read by the UART"},
           {"unbuffered_output", &T::unbuffered_output, false, "Unbuffered output"},
           {"in_file_escape_sequence", &T::in_file_escape_sequence, "##", "Input file escape sequence"},
           {"shutdown_on_eot", &T::shutdown_on_eot, false,
            "Shutdown simulation when a EOT (ASCII 4) char is transmitted (useful for regression tests when semihosting is not available)"},
           {"shutdown_tag", &T::shutdown_tag, "", "Shutdown simulation when a string is transmitted",
            kt::Change::AtRunTime}},
      .ports = {kt::ownPort<tq::Bus>("tqbus"),
                {"txInt", &T::txInt},
                {"rxInt", &T::rxInt},
                {"txOvrInt", &T::txOvrInt},
                {"rxOvrInt", &T::rxOvrInt},
                {"device", &T::device},
                {"serial_out", &T::serial_out},
                kt::ownPort<kt::ClockSignal>("clock")},
      .children = {{"tqbusslave", tq::BusSlave::type()},
                   {"clk_divider", kt::ClockDivider::type()},
                   {"timer", kt::ClockTimer::type()}},
      .wires = {{"clock", "clk_divider.clk_in"},
                {"clk_divider.clk_out", "timer.clk_in"},
                {"timer.timer_callback", &T::characterTime},
                {"tqbus", "tqbusslave.tqbus_s"},
                {"tqbusslave.device", "device"},
                {&T::timer, "timer.timer_control"},
                {&T::rate, "clk_divider.rate"}},
      .registers = {{0x00, "TALAX_UART_Data", kt::readsWrites(&T::readData, &T::writeData), ""},
                    {0x04, "TALAX_UART_State", kt::readsWrites(&T::readState, &T::writeState), ""},
                    {0x08, "TALAX_UART_Ctrl", kt::readsWrites(&T::control_, &T::writeControl), ""},
                    {0x0C, "TALAX_UART_Int", kt::readsWrites(&T::interrupts_, &T::clearInterrupts), ""},
                    {0x10, "TALAX_UART_BaudDiv", kt::readsWrites(&T::baudDivisor_, &T::writeBaudDivisor),
                     ""}},
      .unlistedRegisters = identification(0x21),
      .make = kt::make<T>};
  return type;
}

void TALAX_UART::onBuilt() {
  turns_.showOutput(*this, [this] {
    if (outFile_) std::fflush(outFile_.get());
  });
  turns_.lookForInput(*this, [this] { receiveEarly(); });
}

void TALAX_UART::onReset(int) {
  transmitFull_ = receiveFull_ = receiveOverrun_ = false;
  data_ = toTransmit_ = 0;
  writeControl(0);
  writeBaudDivisor(16);
  clearInterrupts(0xFF);
  openFiles();
}

/// Sends the last character: the program has no time left to wait for it.
void TALAX_UART::onDisconnect() {
  if (transmitFull_ && timer.isSet()) transmit();
  timer.cancel();
}

// ---- Registers

uint32_t TALAX_UART::readData() {
  if (std::exchange(receiveFull_, false)) endSilence();  // the next character may have waited
  return data_;
}

void TALAX_UART::writeData(uint8_t value) {
  toTransmit_ = value;
  if (!receiveFull_) data_ = value;  // or a character that has come would be lost
  if (transmitFull_) raise(TransmitOverrun);
  transmitFull_ = true;
  endSilence();
}

uint32_t TALAX_UART::readState() const {
  return (transmitFull_ ? kTransmitFull : 0) | (receiveFull_ ? kReceiveFull : 0) |
         (interrupts_ >> TransmitOverrun & 1 ? kTransmitOverrun : 0) |
         (interrupts_ >> ReceiveOverrun & 1 ? kReceiveOverrun : 0);
}

void TALAX_UART::writeState(uint8_t value) {
  transmitFull_ = value & kTransmitFull;
  receiveFull_ = value & kReceiveFull;
  receiveOverrun_ = false;
  endSilence();
  // Overruns are cleared at their bits in the interrupt register, not at those that show them here.
  clearInterrupts(value & (1 << TransmitOverrun | 1 << ReceiveOverrun));
}

void TALAX_UART::writeControl(uint8_t value) {
  const bool wasInterruptEnabled = isEnabled(Received);
  control_ = value;
  // A character that has already come holds up all others, so software must be told about it.
  if (receiveFull_ && !wasInterruptEnabled) raise(Received);
  if (control_ & (kTransmitEnable | kReceiveEnable)) {
    startTimer();
  } else {
    timer.cancel();
    if (outFile_) std::fflush(outFile_.get());  // the timer, which would do this, is off
  }
}

void TALAX_UART::writeBaudDivisor(uint8_t value) {
  baudDivisor_ = value;
  rate.set(1, baudDivisor_);
  if (control_ & (kTransmitEnable | kReceiveEnable)) startTimer();
}

/// Lets the next check of the line come at the end of the current character time.
void TALAX_UART::startTimer() {
  silence_ = 0;
  if (!timer.isSet()) return timer.set(kTicksPerCharacter);
  const uint32_t left = timer.remaining();
  if (left > kTicksPerCharacter) timer.set((left - 1) % kTicksPerCharacter + 1);
}

// ---- Interrupts

kt::Signal& TALAX_UART::line(Interrupt interrupt) {
  constexpr kt::Signal TALAX_UART::*lines[] = {&TALAX_UART::txInt, &TALAX_UART::rxInt, &TALAX_UART::txOvrInt,
                                               &TALAX_UART::rxOvrInt};
  return this->*lines[interrupt];
}

bool TALAX_UART::isEnabled(Interrupt interrupt) const {
  return control_ >> (kInterruptEnables + interrupt) & 1;
}

void TALAX_UART::raise(Interrupt interrupt) {
  if (!isEnabled(interrupt)) return;
  interrupts_ |= 1 << interrupt;
  line(interrupt).drive(true);
}

void TALAX_UART::clearInterrupts(uint8_t value) {
  // Software may clear a character's interrupt late. If the next one has already come, its interrupt stays.
  if (receiveFull_ && value >> Received & 1 && std::exchange(receivedBeforeClear_, false))
    value &= ~(1 << Received);
  interrupts_ &= ~value;
  for (const Interrupt interrupt : {ReceiveOverrun, TransmitOverrun, Received, Transmitted}) {
    if (!(interrupts_ >> interrupt & 1)) line(interrupt).drive(false);
  }
}

// ---- Characters

/// Each check of the line interrupts the processor or its sleep, so checks become rarer during a long
/// silence. The next character waits for at most a hundredth of that silence.
uint32_t TALAX_UART::charactersPerCheck() const {
  return static_cast<uint32_t>(std::clamp<uint64_t>(silence_ / 100, 1, 500));
}

void TALAX_UART::endSilence() {
  if (charactersPerCheck() > 1 && timer.isSet()) startTimer();
}

/// At the start of a run, for clients that take turns with the board. Without input, the next check stays
/// where it is: to move it would change when the program's next character is sent.
void TALAX_UART::receiveEarly() {
  if (charactersPerCheck() == 1) return;
  receive();
  if (silence_ == 0) startTimer();
}

uint32_t TALAX_UART::characterTime() {
  silence_ += charactersPerCheck();
  if (silence_ == kFlushDelay && outFile_) std::fflush(outFile_.get());
  if (transmitFull_) transmit();
  receive();
  return charactersPerCheck() * kTicksPerCharacter;
}

bool TALAX_UART::holdsInputBack() const {
  // Input waits on the host and isn't lost, unless software wants to know about overruns of a live line.
  return receiveFull_ && (script_.isActive() || !isEnabled(ReceiveOverrun));
}

void TALAX_UART::transmit() {
  silence_ = 0;
  transmitFull_ = false;
  const uint8_t character = std::exchange(toTransmit_, 0);
  serial_out.dataTransmit(static_cast<uint16_t>(static_cast<int8_t>(character)));
  copyOutput(character);
  raise(Transmitted);
}

void TALAX_UART::receive() {
  if (!(control_ & kReceiveEnable) || receiveOverrun_ || holdsInputBack()) return;
  const uint16_t input = nextInput();
  if (input & serial_out.kNoCharacter) return;
  silence_ = 0;
  data_ = input & 0xFF;
  if (receiveFull_) {
    receiveOverrun_ = true;
    raise(ReceiveOverrun);
  } else {
    receivedBeforeClear_ = interrupts_ >> Received & 1;
  }
  receiveFull_ = true;
  raise(Received);
}

uint16_t TALAX_UART::nextInput() {
  if (const std::optional<uint8_t> character = script_.read()) return *character;
  return script_.isActive() ? serial_out.kNoCharacter : serial_out.dataReceive();
}

// ---- Host files

void TALAX_UART::openFiles() {
  // Files are overwritten. Pipes and terminals stay open, since their readers would stop at the end.
  struct stat kind;
  const bool isFile = outFile_ && fstat(fileno(outFile_.get()), &kind) == 0 && S_ISREG(kind.st_mode);
  if (isFile || outName_ != out_file) closeOutput();  // a client may have chosen another file
  if (!out_file.empty() && !outFile_) {
    outFile_.reset(openOutput());
    outName_ = out_file;
    hasWarnedOfLoss_ = false;
    if (!outFile_)
      printMessage(kt::MessageLevel::Error, "could not open output file <%s> for writing", out_file.c_str());
  }
  if (in_file.empty()) {
    script_.close();
  } else if (!script_.open(in_file, in_file_escape_sequence)) {
    printMessage(kt::MessageLevel::Error, "could not open input file <%s> for reading", in_file.c_str());
  }
  shutdownWatch_.restart();
}

std::FILE* TALAX_UART::openOutput() {
  // Opening these by name would clear a log file that they are redirected to, and would fail for a socket.
  if (out_file == "-" || out_file == "/dev/stdout") return stdout;
  if (out_file == "/dev/stderr") return stderr;
  const int flags = O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC;  // several ports may share the file
  int file = ::open(out_file.c_str(), flags | O_NONBLOCK, 0666);
  if (file < 0 && errno == ENXIO) {  // a named pipe that nobody reads
    printMessage(kt::MessageLevel::Info, "waits until somebody reads <%s>", out_file.c_str());
    file = ::open(out_file.c_str(), flags, 0666);
  }
  if (file < 0) return nullptr;
  fcntl(file, F_SETFL, O_APPEND);  // it may block from now on
  std::FILE* const stream = fdopen(file, "wb");
  if (stream) std::setvbuf(stream, nullptr, _IOLBF, BUFSIZ);  // ports that share it take turns line by line
  return stream;
}

void TALAX_UART::closeFiles() {
  closeOutput();
  script_.close();
}

void TALAX_UART::closeOutput() {
  const bool isLost = outFile_ && (std::fflush(outFile_.get()) || std::ferror(outFile_.get()));
  if (isLost && outFile_.get() != stdout) {  // the simulator checks its own standard output
    printMessage(kt::MessageLevel::Error, "could not write all output to <%s>", outName_.c_str());
  }
  outFile_.reset();
}

void TALAX_UART::copyOutput(uint8_t character) {
  if (outFile_) {
    int result = character ? std::fputc(character, outFile_.get()) : std::fputs("<NUL>", outFile_.get());
    if (unbuffered_output) result = std::fflush(outFile_.get());
    // The run may take weeks, so its end would be too late to tell the user.
    if (result == EOF && outFile_.get() != stdout && !std::exchange(hasWarnedOfLoss_, true))
      printMessage(kt::MessageLevel::Warning, "output to <%s> is lost: %s", outName_.c_str(),
                   std::strerror(errno));
  }
  if (shutdown_on_eot && character == kEndOfTransmission) quit();
  if (shutdownWatch_.completes(shutdown_tag, character)) quit();
  script_.watch(character);
}
