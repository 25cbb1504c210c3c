#include "elf_file.h"

#include <elf.h>
#include <gtest/gtest.h>

#include <fstream>
#include <random>

#include "foundations/test_folder.h"

namespace pexim {
namespace {

struct ElfFile : testing::Test {
  void SetUp() override {
    const char* program = "processor/programs/O2/mixture.elf";
    image = kt::contentsOf(program);
    ASSERT_FALSE(image.empty()) << program << " is missing: run the tests in the folder of their build";
  }
  template <class Record>
  Record& at(size_t offset) {
    return *reinterpret_cast<Record*>(image.data() + offset);
  }
  Elf32_Phdr& segment(int index) {
    return at<Elf32_Phdr>(at<Elf32_Ehdr>(0).e_phoff + sizeof(Elf32_Phdr) * index);
  }

  /// The error message for the image as it is now, without the file's name.
  std::string complaint() {
    const kt::TestFolder folder;
    const std::string path = folder / "changed.elf";
    std::ofstream(path, std::ios::binary).write(image.data(), static_cast<std::streamsize>(image.size()));
    try {
      readElf(path);
      return "";
    } catch (const std::runtime_error& error) {
      const std::string text = error.what(), start = "'" + path + "' ";
      return text.starts_with(start) ? text.substr(start.size()) : text;
    }
  }
  std::string image;
};

TEST_F(ElfFile, NamesTheFaultOfABadFile) {
  ASSERT_EQ(complaint(), "");
  const std::string good = image;
  image.resize(5000);
  EXPECT_EQ(complaint(), "is truncated");
  image = "#!/bin/sh\n";
  EXPECT_TRUE(complaint().starts_with("is not an ELF file"));
  image = good;
  at<Elf32_Ehdr>(0).e_machine = EM_ARM;
  EXPECT_NE(complaint().find("is not for this processor"), std::string::npos);
  image = good;
  std::vector<int> loaded;
  for (int i = 0; i < at<Elf32_Ehdr>(0).e_phnum; ++i)
    if (segment(i).p_type == PT_LOAD && segment(i).p_filesz) loaded.push_back(i);
  ASSERT_GE(loaded.size(), 2u);
  segment(loaded[1]).p_paddr = segment(loaded[0]).p_paddr + 4;
  EXPECT_EQ(complaint(), "has segments that overlap at 0x10000004");
  image = good;
  segment(loaded[0]).p_paddr = segment(loaded[0]).p_offset = 0;
  segment(loaded[0]).p_filesz = static_cast<Elf32_Word>(image.size());
  EXPECT_EQ(complaint(), "has segments that share their data");
  EXPECT_THROW(readElf("/no/such/file"), std::runtime_error);
  EXPECT_THROW(readElf("/dev/zero"), std::runtime_error) << "which has no end";
}

TEST_F(ElfFile, SurvivesEveryKindOfDamage) {
  std::mt19937 random(1);
  const std::string good = image;
  for (int round = 0; round < 300; ++round) {
    image = good;
    for (int i = 0; i < 3; ++i) image[random() % 300] = static_cast<char>(random());
    complaint();
  }
}

}  // namespace
}  // namespace pexim
