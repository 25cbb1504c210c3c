// The board's serial port.
#pragma once

#include <cstdio>
#include <memory>
#include <string>

#include "bus/register_bank.h"
#include "components/component_type.h"
#include "components/view/turns.h"
#include "framework/ports.h"
#include "peripherals/uart/serial_script.h"
#include "peripherals/uart/text_watch.h"

/// Moves one character in each direction every ten ticks of the divided clock, with a buffer of one character
/// for each direction. It can also copy the output to a host file, take the input from a script, and end the
/// simulation when the target prints a certain text.
class TALAX_UART final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  enum Interrupt : uint32_t { Transmitted, Received, TransmitOverrun, ReceiveOverrun };

  void onBuilt() override;
  void onReset(int level) override;
  void onDisconnect() override;
  void onTerminate() override { closeFiles(); }

  uint32_t readData();
  void writeData(uint8_t value);
  uint32_t readState() const;
  void writeState(uint8_t value);
  void writeControl(uint8_t value);
  void clearInterrupts(uint8_t value);
  void writeBaudDivisor(uint8_t value);

  void startTimer();
  uint32_t charactersPerCheck() const;
  void endSilence();
  void receiveEarly();
  uint32_t characterTime();
  void transmit();
  void receive();
  bool holdsInputBack() const;
  uint16_t nextInput();

  kt::Signal& line(Interrupt interrupt);
  bool isEnabled(Interrupt interrupt) const;
  void raise(Interrupt interrupt);

  void openFiles();
  std::FILE* openOutput();
  void closeFiles();
  void closeOutput();
  void copyOutput(uint8_t character);

  std::string out_file;
  std::string in_file;
  bool unbuffered_output = false;
  std::string in_file_escape_sequence;
  bool shutdown_on_eot = false;
  std::string shutdown_tag;

  kt::Signal txInt;
  kt::Signal rxInt;
  kt::Signal txOvrInt;
  kt::Signal rxOvrInt;
  tq::RegisterBank device{*this, {.reads = tq::kAnyAccess, .writes = tq::kAnyAccess}};
  kt::SerialData serial_out;
  kt::TimerControl timer;
  kt::ClockRateControl rate;
  kt::Turns turns_;

  uint32_t data_ = 0;  // what software reads next
  uint32_t control_ = 0;
  uint32_t interrupts_ = 0;
  uint32_t baudDivisor_ = 16;
  uint8_t toTransmit_ = 0;
  uint64_t silence_ = 0;  // character times since the last character
  bool transmitFull_ = false;
  bool receiveFull_ = false;
  bool receivedBeforeClear_ = false;  // while the interrupt of the previous character was pending
  bool receiveOverrun_ = false;       // nothing is received until software writes the state register

  struct CloseFile {
    void operator()(std::FILE* file) const {
      file == stdout || file == stderr ? std::fflush(file) : std::fclose(file);
    }
  };
  std::unique_ptr<std::FILE, CloseFile> outFile_;
  std::string outName_;
  bool hasWarnedOfLoss_ = false;
  SerialScript script_;
  TextWatch shutdownWatch_;
};
