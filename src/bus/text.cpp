#include "bus/text.h"

#include "foundations/text.h"

namespace tq {

const char* nameOf(Tx_Result result) {
  static constexpr const char* names[] = {"Undefined",      "OK",           "ABORT",         "WAIT",
                                          nullptr,          "WONTPREFETCH", "DECODEABORT",   "EXCLUSIVEABORT",
                                          "ALIGNMENTABORT", "TRANSFAULT",   "RESET_OCCURRED"};
  return kt::nameIn(names, result, "Unknown");
}

const char* nameOf(Operation operation) {
  static constexpr const char* names[] = {"ReadNoSnoop",     "ReadOnce",           "ReadClean",
                                          "ReadShared",      "ReadNotSharedDirty", "ReadUnique",
                                          "CleanShared",     "CleanInvalid",       "MakeInvalid",
                                          "CleanUnique",     "MakeUnique",         "WriteNoSnoop",
                                          "PseudoWriteOnce", "WriteUnique",        "WriteLineUnique",
                                          "WriteBack",       "WriteClean",         "Evict",
                                          "Default",         "MemoryBarrier",      "SynchronisationBarrier",
                                          "NoOperation",     "DebugRead",          "DebugWrite"};
  return kt::nameIn(names, operation, "<Error>");
}

std::string describeAccess(uint64_t address, const DataTransferRecord& record) {
  const TransactionAttributes& attributes = *record.attributes;
  const bool isNonSecure = attributes.isNonSecure();
  std::string text =
      kt::formatText("id:%u-%s%016llx-%uBx%u-%c%c%c", attributes.masterId, isNonSecure ? "ns-" : "s-",
                     static_cast<unsigned long long>(address), record.beatSize(), record.beats,
                     attributes.has(TransactionAttributes::kInstructionFetch) ? 'I' : 'i',
                     isNonSecure ? 'N' : 'S', attributes.isPrivileged() ? 'P' : 'p');
  if (attributes.has(TransactionAttributes::kLocked)) text += "-lock";
  if (attributes.isExclusive()) text += "-excl";
  text += kt::formatText("-ic%x-oc%x", attributes.attributes & 0xF, attributes.attributes >> 4 & 0xF);
  if (attributes.userFlags) text += kt::formatText("-u%x", attributes.userFlags);
  const bool isTranslated = attributes.has(TransactionAttributes::kTranslated);
  if (attributes.has(TransactionAttributes::kNonStallable)) {
    text += isTranslated ? "-TransFaultFlow" : "-NonStallable";
  } else if (isTranslated) {
    text += "-ATSTranslatedAccess";
  }
  return text;
}

Tx_Result merge(Tx_Result first, Tx_Result second) {
  if (first == Tx_Result::EXABORT) return second > Tx_Result::OK ? second : first;
  return first <= Tx_Result::OK ? second : first;
}

}  // namespace tq

namespace KWO {

std::string describeResponse(uint32_t response) {
  std::string text = response & SnoopRequest::kPassDirty ? "PassDirty" : "PassClean";
  text += response & SnoopRequest::kIsShared ? "-Shared" : "-Unique";
  if (response & SnoopRequest::kDataTransfer) text += "-DataTransfer";
  if (response & SnoopRequest::kWasUnique) text += "-WasUnique";
  if (response & SnoopRequest::kError) text += "-Error";
  return text;
}

std::ostream& operator<<(std::ostream& out, const SnoopRequest& request) {
  if (request.operation == tq::Operation::NoOperation) return out << "<NoOperation>";
  const bool isEmpty = request.size() == 0;
  auto address = [&](uint64_t value) {
    return kt::formatText("%s%016llx", request.isNonSecure() ? "ns-" : " s-",
                          static_cast<unsigned long long>(value & SnoopRequest::kAddress));
  };
  return out << "[ " << address(isEmpty ? 1 : request.start) << ", " << address(isEmpty ? 0 : request.end)
             << describeResponse(request.response);
}

}  // namespace KWO
