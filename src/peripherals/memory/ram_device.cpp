#include "peripherals/memory/ram_device.h"

#include <algorithm>
#include <cstring>
#include <istream>
#include <ostream>

#include "bus/bus_slave.h"
#include "components/checkpoint.h"
#include "components/view/kumo_base.h"

const kt::ComponentType& RAMDevice::type() {
  using T = RAMDevice;
  static const kt::ComponentType type{
      .name = "RAMDevice",
      .description = "RAM device, can be dynamic or static ram.",
      .debugVersion = "1.0",
      .documentationFile = "src/peripherals/memory/ram_device.h",
      .parameters =
          {{"size", &T::size, kt::Hex{0x100000000}, "Memory Size"},
           {"fill1", &T::fill1, kt::Hex{0xDFDFDFCF},
            "Fill pattern 1, initialise memory at start of simulation with alternating fill1, fill2 pattern"},
           {"fill2", &T::fill2, kt::Hex{0xCFDFDFDF},
            "Fill pattern 2, initialise memory at start of simulation with alternating fill1, fill2 pattern"},
           {"enable_atomic_ops", &T::enable_atomic_ops, false, "Supports Atomic Operations"}},
      .ports = {kt::ownPort<tq::Bus>("tqbus")},
      .children = {{"bus_slave", tq::BusSlave::type(), {{"size", &T::size}}}},
      .wires = {{"tqbus", "bus_slave.tqbus_s"}, {&T::memory_, "bus_slave.control"}},
      .make = kt::make<T>};
  return type;
}

void RAMDevice::onBuilt() {
  keepInCheckpoints([this](auto& state, auto& files) { serialize(state, files); });
}

void RAMDevice::onInit() {
  memory_.setFillPattern(fill1, fill2);
  memory_.setAccess(0, end_, tq::accessType::ReadWrite, tq::accessMode::Memory);
  if (enable_atomic_ops) {
    tq::slave_config_t config{.atomicsServed = true};
    memory_.configure(&config);
  }
}

std::unique_ptr<kt::KUMOBase> RAMDevice::makeDebugView() {
  end_ = size ? size : ~uint64_t{0};  // 0 means the whole address space
  auto view = WroughtComponent::makeDebugView();
  kt::DebugMemoryBlock contents{
      .name = "ram_contents", .description = "ram_contents", .size = end_, .unitSizes = {1, 2, 4, 8}};
  contents.read = [this](uint64_t address, uint8_t* data, size_t count, uint32_t, bool) {
    return forEachPiece(
        memory_.getReadStorage, address, count,
        [data](const uint8_t* host, size_t at, size_t length) { std::memcpy(data + at, host, length); });
  };
  contents.write = [this](uint64_t address, const uint8_t* data, size_t count, uint32_t, bool) {
    return forEachPiece(
        memory_.getWriteStorage, address, count,
        [data](uint8_t* host, size_t at, size_t length) { std::memcpy(host, data + at, length); });
  };
  view->AddMemorySpace(
      {.name = "ram_contents", .description = "ram_contents", .maxAddress = end_ - 1, .blocks = {contents}});
  return view;
}

void RAMDevice::serialize(cp::SerializationInterface& state, const cp::Files& files) {
  std::vector<tq::TQBusSlaveRegionInfo> regions;
  if (state.isSaving()) {
    const uint32_t list = memory_.getRegionIterHandle();
    for (tq::TQBusSlaveRegionInfo region; memory_.getNextRegionInfo(list, &region);)
      regions.push_back(region);
    memory_.closeRegionIterHandle(list);
  }
  const auto open = [&](auto which) {
    try {
      return (files.*which)("data");
    } catch (const cp::Error& error) {
      throw cp::Error(std::string("Couldn't open data stream: ") + error.what());
    }
  };
  const auto input = state.isSaving() ? nullptr : open(&cp::Files::read);
  // Memory that isn't in the checkpoint had never been written.
  if (input) memory_.provideReadWriteStorage(0, ~uint64_t{0}, nullptr);
  const auto output = state.isSaving() ? open(&cp::Files::write) : nullptr;
  state.array("regions", regions.size(), [&](size_t i) {
    uint64_t base = 0;
    uint32_t length = 0;
    if (output) {
      base = regions[i].first;
      length = static_cast<uint32_t>(std::min(regions[i].end, end_) - base);
    }
    state.field("base", base);
    state.field("size", length);
    if (base > end_ || length > end_ - base)
      throw cp::Error("The checkpoint's memory is larger than this one");
    if (output) {
      forEachPiece(memory_.getReadStorage, base, length, [&](const uint8_t* host, size_t, size_t count) {
        output->write(reinterpret_cast<const char*>(host), static_cast<std::streamsize>(count));
      });
    } else {
      std::vector<char> piece;  // a system call can't write to memory that is watched for writes
      forEachPiece(memory_.getWriteStorage, base, length, [&](uint8_t* host, size_t, size_t count) {
        piece.resize(count);
        if (!input->read(piece.data(), static_cast<std::streamsize>(count)))
          throw cp::Error("Couldn't read from data stream");
        std::memcpy(host, piece.data(), count);
      });
    }
  });
  if (output && !output->flush()) throw cp::Error("Couldn't write to data stream");
}

template <class Storage, class Copy>
size_t RAMDevice::forEachPiece(Storage& storage, uint64_t address, size_t count, Copy copy) {
  size_t done = 0;
  while (done < count) {
    const uint64_t offset = (address + done) % end_;
    uint64_t end = 0;
    auto* host = storage(offset, &end);
    const uint64_t length = std::min<uint64_t>(std::min(end, end_) - offset, count - done);
    if (!host || end <= offset) break;
    copy(host, done, length);
    done += length;
  }
  return done;
}
