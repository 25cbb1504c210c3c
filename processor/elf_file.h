// Programs for this processor, read from ELF files.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

namespace pexim {

struct Program {
  struct Segment {
    uint32_t address;             // physical: where the image stores it
    std::vector<std::byte> data;  // the start-up code clears what follows in memory
  };
  std::vector<Segment> segments;
  uint32_t entry = 0;
};

/// Reads and checks a file, or the image of one in memory. Throws a kt::ProgramError with the name and the
/// fault.
Program readElf(const std::string& path);
Program readElf(std::span<const std::byte> image, const std::string& name);

}  // namespace pexim
