#include "elf_file.h"

#include <elf.h>

#include <algorithm>
#include <cstring>
#include <fstream>

#include "components/core_control.h"
#include "foundations/text.h"

namespace pexim {
namespace {

using Fault = kt::ProgramError::Kind;

/// The bytes of a file. Only records that are completely inside it can be read.
class Image {
 public:
  Image(std::span<const std::byte> bytes, const std::string& name) : bytes_(bytes), name_(name) {}

  [[noreturn]] void fail(const std::string& what, Fault fault = Fault::Faulty) const {
    throw kt::ProgramError(fault, "'" + name_ + "' " + what);
  }

  std::span<const std::byte> part(uint64_t offset, uint64_t size) const {
    if (offset > bytes_.size() || size > bytes_.size() - offset) fail("is truncated");
    return bytes_.subspan(offset, size);
  }

  template <typename Record>
  Record record(uint64_t offset) const {
    Record record;
    std::memcpy(&record, part(offset, sizeof record).data(), sizeof record);
    return record;
  }

  bool isElf() const { return bytes_.size() >= SELFMAG && std::memcmp(bytes_.data(), ELFMAG, SELFMAG) == 0; }

 private:
  const std::span<const std::byte> bytes_;
  const std::string& name_;
};

}  // namespace

Program readElf(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  std::vector<char> bytes;
  char piece[1 << 16];
  while (file.read(piece, sizeof piece), file.gcount() > 0) {
    bytes.insert(bytes.end(), piece, piece + file.gcount());
    if (!Image(std::as_bytes(std::span(bytes)), path).isElf()) break;  // a device may have no end
  }
  const auto image = std::as_bytes(std::span(bytes));
  if (!file.is_open() || file.bad()) Image(image, path).fail("can't be read", Fault::Unreadable);
  return readElf(image, path);
}

Program readElf(std::span<const std::byte> bytes, const std::string& name) {
  const Image image(bytes, name);
  if (!image.isElf())
    image.fail(
        "is not an ELF file. --data loads raw files; objcopy converts HEX files and S-records into these",
        Fault::UnknownFormat);
  const auto header = image.record<Elf32_Ehdr>(0);
  if (header.e_ident[EI_CLASS] != ELFCLASS32 || header.e_ident[EI_DATA] != ELFDATA2LSB ||
      header.e_machine != EM_RISCV)
    image.fail("is not for this processor: it needs a little-endian 32-bit RISC-V program");
  if (header.e_type != ET_EXEC) image.fail("is not linked to fixed addresses");
  if (header.e_phentsize != sizeof(Elf32_Phdr)) image.fail("has a program header of an unknown size");

  std::vector<Elf32_Phdr> segments;
  for (int i = 0; i < header.e_phnum; ++i)
    segments.push_back(image.record<Elf32_Phdr>(header.e_phoff + sizeof(Elf32_Phdr) * i));
  std::ranges::sort(segments, {}, &Elf32_Phdr::p_paddr);

  Program program{.segments = {}, .entry = header.e_entry};
  size_t rest = bytes.size();  // thousands of segments could share their data, and need gigabytes
  for (const Elf32_Phdr& segment : segments) {
    if (segment.p_type != PT_LOAD || segment.p_filesz == 0) continue;
    if (segment.p_filesz - 1 > ~segment.p_paddr)
      image.fail("has a segment that extends beyond the end of memory");
    const Program::Segment* const before = program.segments.empty() ? nullptr : &program.segments.back();
    if (before && segment.p_paddr - before->address < before->data.size())
      image.fail(kt::formatText("has segments that overlap at 0x%08x", segment.p_paddr));
    const auto data = image.part(segment.p_offset, segment.p_filesz);
    if (data.size() > rest) image.fail("has segments that share their data");
    rest -= data.size();
    program.segments.push_back({segment.p_paddr, {data.begin(), data.end()}});
  }
  if (program.segments.empty()) image.fail("contains nothing to load");
  return program;
}

}  // namespace pexim
