// The controller of the board's display, behind the synchronous serial port.
#pragma once

#include "components/component_type.h"
#include "framework/ports.h"
#include "peripherals/ports.h"

/// Decodes the bytes that the target sends, and passes on each pixel with its position. It stores no picture.
class KALU2_LCD final : public kt::WroughtComponent {
 public:
  static const kt::ComponentType& type();
  using WroughtComponent::WroughtComponent;

 private:
  /// A transfer begins with a start byte and lasts until the display is deselected.
  enum class Transfer { None, IndexHighByte, Index, Data };

  void endTransfer();
  void select(kt::Signal::State state);
  void resetTransfer(kt::Signal::State state);
  void receive(uint32_t value);
  void writeRegister(uint32_t value);
  void receivePixelData(uint32_t value);

  kt::ValueState_64 LCD;

  Transfer transfer_ = Transfer::None;
  uint32_t index_ = 0;  // the register that data is written to
  // The window that pixels fill, row by row.
  uint32_t firstColumn_ = 0;
  uint32_t lastColumn_ = 319;
  uint32_t firstRow_ = 0;
  uint32_t pixelBytes_ = 0;  // received in this transfer
  uint32_t colour_ = 0;      // of the pixel that is being received
};
