#include "peripherals/protection/warning_memory.h"

#include "bus/bus_slave.h"

using kt::MessageLevel;

const kt::ComponentType& WarningMemory::type() {
  static const kt::ComponentType type{
      .name = "WarningMemory",
      .description = "Memory that prints warnings, and RAZ/WIs or aborts",
      .parameters = {{"warn_on_reads", &WarningMemory::warn_on_reads, true, "Warn on reads"},
                     {"warn_on_writes", &WarningMemory::warn_on_writes, true, "Warn on writes"},
                     {"abort_on_reads", &WarningMemory::abort_on_reads, false,
                      "Abort on reads (read 0 if false)"},
                     {"abort_on_writes", &WarningMemory::abort_on_writes, false,
                      "Abort on writes (ignore if false)"},
                     {"read_data", &WarningMemory::read_data, 0, "Data to return on reads, if not aborting"},
                     {"warning", &WarningMemory::warning, "Invalid access", "Warning string"}},
      .ports = {kt::ownPort<tq::Bus>("tqbus")},
      .children = {{"busslave", tq::BusSlave::type()}},
      .wires = {{"tqbus", "busslave.tqbus_s"}, {"busslave.device", &WarningMemory::device_}},
      .make = kt::make<WarningMemory>};
  return type;
}

WarningMemory::WarningMemory(const kt::Creation& creation) : WroughtComponent(creation) {
  device_.read.addBinding([this](tq::ReadTransaction transaction) {
    if (warn_on_reads) reportRead(transaction);
    return read(transaction);
  });
  device_.write.addBinding([this](tq::WriteTransaction transaction) {
    if (warn_on_writes) reportWrite(transaction);
    return write();
  });
  device_.debugRead.addBinding([this](tq::ReadTransaction transaction) { return read(transaction); });
  device_.debugWrite.addBinding([this](tq::WriteTransaction) { return write(); });
}

tq::Tx_Result WarningMemory::read(const tq::ReadTransaction& transaction) const {
  return abort_on_reads ? tq::Tx_Result::SLVERR : transaction.setReturnData64(read_data);
}

void WarningMemory::reportRead(const tq::ReadTransaction& transaction) {
  printMessage(MessageLevel::Warning, "%s: Read %d bytes from 0x%llx%s.\n", warning.c_str(),
               transaction.size(), static_cast<unsigned long long>(transaction.address),
               abort_on_reads ? ". Aborting" : "");
}

void WarningMemory::reportWrite(const tq::WriteTransaction& transaction) {
  printMessage(MessageLevel::Warning, "%s: Write %d bytes 0x%llx to 0x%llx. %s.\n", warning.c_str(),
               transaction.size(), static_cast<unsigned long long>(transaction.writtenData()),
               static_cast<unsigned long long>(transaction.address),
               abort_on_writes ? "Aborting" : "Ignoring");
}
