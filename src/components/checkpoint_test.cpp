#include "components/checkpoint.h"

#include <gtest/gtest.h>

#include <chrono>
#include <fstream>
#include <future>

#include "foundations/test_folder.h"

namespace cp {
namespace {

namespace fs = std::filesystem;

struct Beeper {
  uint32_t pitch = 440;
  int16_t offset = -3;
  double volume = 0.1;
  std::string tune = "a\nb";
  std::vector<uint64_t> queue = {1, ~0ull};
  std::vector<bool> keys = {true, false, true};

  Checkpoint checkpoint{"Beeper", nullptr, [this](SerializationInterface& state, const Files&) {
                          state.field("pitch", pitch);
                          state.object("sound", [&] {
                            state.field("offset", offset);
                            state.field("volume", volume);
                            state.field("tune", tune);
                          });
                          state.field("queue", queue);
                          const size_t stored = state.array("keys", keys.size(), [&](size_t i) {
                            bool down = i < keys.size() && keys[i];
                            state.field("down", down);
                            if (i < keys.size()) keys[i] = down;
                          });
                          EXPECT_EQ(stored, 3u);
                        }};
};

struct Checkpoints : testing::Test {
  const kt::TestFolder folder;
  const Files files{folder.path.string(), "board.beeper"};
};

TEST_F(Checkpoints, KeepEveryKindOfValue) {
  const Beeper original;
  EXPECT_EQ(Beeper().checkpoint.save(files), "");
  Beeper other{0, 0, 0, "", {}, {false, true, false}};
  EXPECT_EQ(other.checkpoint.restore(files), "");
  EXPECT_EQ(other.pitch, original.pitch);
  EXPECT_EQ(other.offset, original.offset);
  EXPECT_EQ(other.volume, original.volume);
  EXPECT_EQ(other.tune, original.tune);
  EXPECT_EQ(other.queue, original.queue);
  EXPECT_EQ(other.keys, original.keys);

  EXPECT_EQ(Files("", "beeper").path("root"), "beeper-root") << "in the current directory";
  const std::string text = kt::contentsOf(folder / "board.beeper-root");
  EXPECT_LT(text.find("\"component\""), text.find("\"version\""));
  EXPECT_LT(text.find("\"version\""), text.find("\"keys\""));
}

TEST_F(Checkpoints, SayWhyTheyDontFit) {
  const auto errorOf = [&](const std::string& document) {
    std::ofstream(folder / "board.beeper-root") << document;
    return Beeper().checkpoint.restore(files);
  };
  const std::string header = R"({"component": "Beeper", "version": [11, 14, 24], )";
  const std::pair<std::string, const char*> cases[] = {
      {"{", "Error parsing JSON"},
      {"[]", "Error parsing JSON"},
      {R"({"component": "Siren", "version": [11, 14, 24]})", "component is inconsistent"},
      {R"({"component": "Beeper", "version": [11, 15, 24]})", "version is inconsistent"},
      {header + R"("pitch": 1})", "sound"},
      {header + R"("pitch": -1})", "-1"},
      {header + R"("pitch": 1, "sound": 7})", "object"},
  };
  for (const auto& [document, reason] : cases) {
    EXPECT_NE(errorOf(document).find(reason), std::string::npos) << document << ": " << errorOf(document);
  }
  fs::create_symlink("endless-root", folder / "endless-root");
  for (const char* name : {"nobody", "endless"})
    EXPECT_NE(Beeper().checkpoint.restore({folder.path.string(), name}).find("Failed to read stream"),
              std::string::npos);
  EXPECT_NE(Beeper().checkpoint.save({folder.path.string() + "/missing", "x"}), "");
  fs::create_symlink("/dev/full", folder / "full-root");
  EXPECT_NE(Beeper().checkpoint.save({folder.path.string(), "full"}), "");
}

TEST_F(Checkpoints, DontChangeFilesOutside) {
  const kt::TestFolder other;
  const fs::path outside = fs::absolute(other.path), file = outside / "private-root";
  EXPECT_EQ(Beeper().checkpoint.save({outside, "private"}), "");
  fs::create_symlink(file, folder / "board.beeper-root");
  EXPECT_EQ(Beeper().checkpoint.restore(files), "") << "build tools link to their inputs";
  const std::string before = kt::contentsOf(file);
  const auto save = [](auto& place) { return Beeper{1}.checkpoint.save({place, "board.beeper"}); };
  EXPECT_EQ(saveAllOrNothing(folder.path, save), "");
  fs::create_directory_symlink(outside, folder / "unfinished-replacement");
  EXPECT_NE(saveAllOrNothing(folder.path, save), "");
  EXPECT_EQ(kt::contentsOf(file), before);
}

/// Without the lock, a board that restores a checkpoint while it is being replaced gets parts of both.
TEST_F(Checkpoints, AreReplacedWhenNobodyReadsThem) {
  kt::FileDescriptor reader = lockForReading(folder.path);
  auto saved = std::async(std::launch::async, [&] {
    return saveAllOrNothing(folder.path, [&](auto& place) {
      return Beeper().checkpoint.save({place, "board.beeper"});
    });
  });
  EXPECT_EQ(saved.wait_for(std::chrono::milliseconds(50)), std::future_status::timeout);
  reader.reset();
  EXPECT_EQ(saved.get(), "");
}

TEST_F(Checkpoints, ReplaceFormerOnesOnlyWhenTheyAreComplete) {
  const auto save = [&](uint32_t pitch, const char* errors) {
    return saveAllOrNothing(folder.path, [&](const std::string& place) {
      Beeper().checkpoint.save({place, "other"});
      return Beeper{pitch}.checkpoint.save({place, "board.beeper"}) + errors;
    });
  };
  const auto savedPitch = [&] {
    Beeper beeper;
    EXPECT_EQ(beeper.checkpoint.restore(files), "");
    return beeper.pitch;
  };
  EXPECT_EQ(save(1, ""), "");
  EXPECT_EQ(save(2, "full"), "full");
  EXPECT_EQ(savedPitch(), 1u);
  EXPECT_EQ(save(3, ""), "");
  EXPECT_EQ(savedPitch(), 3u);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path), {}), 2) << "no other files are left";
  EXPECT_NE(saveAllOrNothing(folder / "missing", [](auto&) { return ""; }), "");

  // As if the process were killed while the files are being moved.
  fs::remove(folder / "other-root");
  fs::create_directories(folder / "other-root/in the way");
  EXPECT_NE(save(4, ""), "");
  EXPECT_EQ(savedPitch(), 4u);
  fs::remove_all(folder / "other-root");
  EXPECT_EQ(save(5, ""), "");
  EXPECT_EQ(savedPitch(), 5u);
  EXPECT_EQ(std::distance(fs::directory_iterator(folder.path), {}), 2);
}

}  // namespace
}  // namespace cp
