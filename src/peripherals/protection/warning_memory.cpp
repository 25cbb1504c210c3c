#include "peripherals/protection/warning_memory.h"

#include "bus/bus_slave.h"

using kt::MessageLevel;

const kt::ComponentType& WarningMemory::type() {
  static const kt::ComponentType type{
      .name = "WarningMemory",
      .description = "Memory that prints warnings, and RAZ/WIs or aborts",
      .documentationFile = "src/peripherals/protection/warning_memory.h",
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
      .wires = {{"tqbus", "busslave.tqbus_s"},
                {"busslave.device.read", &WarningMemory::read},
                {"busslave.device.write", &WarningMemory::write},
                {"busslave.device.debugRead", &WarningMemory::debugRead},
                {"busslave.device.debugWrite", &WarningMemory::debugWrite}},
      .make = kt::make<WarningMemory>};
  return type;
}

tq::Tx_Result WarningMemory::read(tq::ReadTransaction transaction) {
  if (warn_on_reads) {
    printMessage(MessageLevel::Warning, "%s: Read %d bytes from 0x%llx%s.\n", warning.c_str(),
                 transaction.size(), static_cast<unsigned long long>(transaction.address),
                 abort_on_reads ? ". Aborting" : "");
  }
  return debugRead(transaction);
}

tq::Tx_Result WarningMemory::write(tq::WriteTransaction transaction) {
  if (warn_on_writes) {
    printMessage(MessageLevel::Warning, "%s: Write %d bytes 0x%llx to 0x%llx. %s.\n", warning.c_str(),
                 transaction.size(), static_cast<unsigned long long>(transaction.writtenData()),
                 static_cast<unsigned long long>(transaction.address),
                 abort_on_writes ? "Aborting" : "Ignoring");
  }
  return debugWrite(transaction);
}

tq::Tx_Result WarningMemory::debugRead(tq::ReadTransaction transaction) {
  return abort_on_reads ? tq::Tx_Result::SLVERR : transaction.setReturnData64(read_data);
}

tq::Tx_Result WarningMemory::debugWrite(tq::WriteTransaction) {
  return abort_on_writes ? tq::Tx_Result::SLVERR : tq::Tx_Result::OK;
}
