// What a checkpoint keeps of the core, its interrupt controllers and its memories.
#pragma once

#include "components/checkpoint.h"
#include "core.h"

namespace pexim {

struct SavedState {
  static void serialize(Core& core, cp::SerializationInterface& state, const cp::Files& files);

 private:
  static void serialize(InterruptController& controller, cp::SerializationInterface& state);
  static void serialize(std::span<std::byte> memory, const char* name, bool saving, const cp::Files& files);
};

}  // namespace pexim
