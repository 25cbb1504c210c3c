// The core's interrupt controllers, at the addresses where portable RISC-V software expects them.
#pragma once

#include <array>
#include <bitset>
#include <cstdint>

namespace pexim {

/// The core-local interruptor: the software interrupt and the timer's compare value. The core keeps the time
/// itself.
class LocalInterruptor {
 public:
  static constexpr uint32_t kBase = 0x02000000, kSize = 0x10000;

  void reset() { *this = {}; }
  uint32_t read(uint32_t offset, uint64_t time) const;
  /// `time` is changed if the target sets it.
  void write(uint32_t offset, uint32_t value, uint64_t& time);

  bool software = false;
  uint64_t compare = ~uint64_t{0};
};

/// The platform-level interrupt controller. Its sources 1 to 128 are the 128 interrupt lines; it has one
/// context.
class InterruptController {
 public:
  static constexpr uint32_t kBase = 0x0c000000, kSize = 0x04000000;
  static constexpr int kLines = 128;
  static constexpr uint8_t kHighestPriority = 7;

  /// Forgets the settings and what is claimed; the lines keep their state.
  void reset();
  void setLine(int line, bool asserted);

  /// Reading the claim register claims the interrupt; peek() only looks.
  uint32_t read(uint32_t offset);
  uint32_t peek(uint32_t offset) const;
  void write(uint32_t offset, uint32_t value);

  /// One line as debuggers see it. They can change all but `asserted`.
  struct Line {
    uint8_t priority;
    bool enabled, pending, asserted;
  };
  Line line(int number) const;
  void change(int number, const Line& line);

  bool hasRequest() const { return priority_[best_] > threshold_; }
  bool hasEnabled() const { return enabled_.any(); }

 private:
  friend struct SavedState;
  void chooseBest();

  using Sources = std::bitset<kLines + 1>;
  Sources asserted_, pending_, claimed_, enabled_;
  std::array<uint8_t, kLines + 1> priority_{};
  uint8_t threshold_ = 0;
  int best_ = 0;  // the source to claim next; 0, whose priority is 0, for none
};

}  // namespace pexim
