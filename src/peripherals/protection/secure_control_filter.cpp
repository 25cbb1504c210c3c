// Decides which accesses the secure control block lets pass to the memory and the peripherals.
#include <algorithm>
#include <span>

#include "peripherals/protection/secure_control.h"

namespace {

enum class Kind : uint8_t {
  Open,
  Reserved,    // there is nothing here
  CodeMemory,  // this block's own tables decide
  Sram,
  QrmSlots,  // sixteen peripherals of 4 KiB, each with a bit in the selection and in the privileges
  QltSlots,
  QltSelection17,  // one selection bit for the whole region
  QltSelection16,  // one selection bit and one privilege bit for the whole region
};

/// Most addresses exist twice, for secure and for non-secure accesses.
enum Alias : bool { NonSecure, Secure };

struct Region {
  uint32_t first;
  uint32_t last;
  Alias alias;
  Kind kind = Kind::Reserved;
};

constexpr Region kBoard[] = {
    {0x22000000, 0x22FFFFFF, NonSecure, Kind::Open},
    {0x00000000, 0x007FFFFF, NonSecure, Kind::CodeMemory},
    {0x00800000, 0x0FFFFFFF, NonSecure},
    {0x10000000, 0x107FFFFF, Secure, Kind::CodeMemory},
    {0x10800000, 0x1FFFFFFF, Secure},
    {0x20000000, 0x207FFFFF, NonSecure, Kind::Sram},
    {0x20800000, 0x20FFFFFF, NonSecure},
    {0x22000000, 0x23FFFFFF, NonSecure},
    {0x24010000, 0x2FFFFFFF, NonSecure},
    {0x30000000, 0x307FFFFF, Secure, Kind::Sram},
    {0x30800000, 0x3FFFFFFF, Secure},
    {0x40010000, 0x4001FFFF, NonSecure, Kind::QltSlots},
    {0x40020000, 0x4002FFFF, NonSecure, Kind::QrmSlots},
    {0x40030000, 0x401FFFFF, NonSecure},
    {0x40200000, 0x402FFFFF, NonSecure, Kind::QltSelection17},
    {0x40300000, 0x40FFFFFF, NonSecure},
    {0x41000000, 0x4100FFFF, NonSecure, Kind::QltSelection16},
    {0x41010000, 0x410FFFFF, NonSecure},
    {0x41100000, 0x4113FFFF, NonSecure, Kind::QltSelection16},
    {0x41140000, 0x48006FFF, NonSecure},
    {0x48008000, 0x4FFFFFFF, NonSecure},
    {0x50010000, 0x5001FFFF, Secure, Kind::QltSlots},
    {0x50020000, 0x5002FFFF, Secure, Kind::QrmSlots},
    {0x50030000, 0x501FFFFF, Secure},
    {0x50200000, 0x502FFFFF, Secure, Kind::QltSelection17},
    {0x50300000, 0x50FFFFFF, Secure},
    {0x51000000, 0x5100FFFF, Secure, Kind::QltSelection16},
    {0x51010000, 0x510FFFFF, NonSecure},
    {0x51100000, 0x5113FFFF, Secure, Kind::QltSelection16},
    {0x51140000, 0x57FFFFFF, Secure},
    {0x58010000, 0x5FFFFFFF, Secure},
    {0x60000000, 0x6FFFFFFF, NonSecure},
    {0x70000000, 0x7FFFFFFF, Secure},
    {0x80000000, 0x8FFFFFFF, NonSecure},
    {0x90000000, 0x9FFFFFFF, Secure},
    {0xA0000000, 0xAFFFFFFF, NonSecure},
    {0xB0000000, 0xBFFFFFFF, Secure},
    {0xC0000000, 0xCFFFFFFF, NonSecure},
    {0xD0000000, 0xDFFFFFFF, Secure},
    {0xE0000000, 0xEFFFFFFF, NonSecure},
    {0xF0100000, 0xF01FFFFF, NonSecure},
    {0xF0214000, 0xFFFFFFFF, NonSecure},
};

// The subsystems have their own protection controllers, so only unused addresses need to be refused here.
constexpr Region kEarlierSubsystems[] = {
    {0x00800000, 0x0FFFFFFF, NonSecure}, {0x10800000, 0x1FFFFFFF, Secure},
    {0x20020000, 0x23FFFFFF, NonSecure}, {0x24010000, 0x27FFFFFF, NonSecure},
    {0x28400000, 0x2FFFFFFF, NonSecure}, {0x30020000, 0x33FFFFFF, NonSecure},
    {0x34010000, 0x37FFFFFF, NonSecure}, {0x38400000, 0x3FFFFFFF, NonSecure},
    {0x40005000, 0x4001EFFF, Secure},    {0x40021000, 0x4002EFFF, Secure},
    {0x40030000, 0x4007FFFF, Secure},    {0x40082000, 0x400FFFFF, Secure},
    {0x50005000, 0x5000FFFF, NonSecure}, {0x50011000, 0x5001EFFF, NonSecure},
    {0x50030000, 0x5007FFFF, NonSecure}, {0x50087000, 0x50087FFF, NonSecure},
    {0x5008A000, 0x500FFFFF, NonSecure}, {0x60000000, 0x6FFFFFFF, NonSecure},
    {0x70000000, 0x7FFFFFFF, Secure},    {0xE0000000, 0xEFFFFFFF, NonSecure},
    {0xF0001000, 0xFFFFFFFF, Secure},
};

constexpr Region kSubsystem[] = {
    {0x01200000, 0x0FFFFFFF, NonSecure}, {0x11200000, 0x1FFFFFFF, Secure},
    {0x22000000, 0x27FFFFFF, NonSecure}, {0x28800000, 0x2FFFFFFF, Secure},
    {0x32000000, 0x37FFFFFF, Secure},    {0x38800000, 0x3FFFFFFF, Secure},
    {0x40002000, 0x40011FFF, NonSecure}, {0x40013000, 0x4001EFFF, NonSecure},
    {0x40020000, 0x4007FFFF, NonSecure}, {0x40081000, 0x4008FFFF, NonSecure},
    {0x40094000, 0x400FFFFF, NonSecure}, {0x48004000, 0x4801FFFF, NonSecure},
    {0x48021000, 0x4803FFFF, NonSecure}, {0x48042000, 0x480FFFFF, NonSecure},
    {0x50002000, 0x50010FFF, Secure},    {0x50013000, 0x5001EFFF, Secure},
    {0x50020000, 0x5007FFFF, Secure},    {0x50081000, 0x50082FFF, Secure},
    {0x50087000, 0x5008FFFF, Secure},    {0x50094000, 0x500FFFFF, Secure},
    {0x58010000, 0x5801FFFF, Secure},    {0x5802A000, 0x5802DFFF, Secure},
    {0x58030000, 0x5803FFFF, Secure},    {0x58042000, 0x580FFFFF, Secure},
    {0xE0000000, 0xEFFFFFFF, NonSecure}, {0xF0001000, 0xFFFFFFFF, Secure},
};

// Values of the parameter `platform_type`.
constexpr uint32_t kBoardType = 0, kSubsystemType = 4;

/// Returns the first region that contains the address. Addresses without a region are open.
Region regionOf(uint64_t address, uint32_t platformType) {
  if (address > 0xFFFFFFFF) return {0, 0, Secure};
  std::span<const Region> regions = kEarlierSubsystems;
  if (platformType == kBoardType) regions = kBoard;
  if (platformType == kSubsystemType) regions = kSubsystem;
  const auto found = std::ranges::find_if(
      regions, [&](const Region& region) { return region.first <= address && address <= region.last; });
  return found == regions.end() ? Region{0, 0, NonSecure, Kind::Open} : *found;
}

constexpr uint32_t kQltError = 4, kQrmError = 5;  // bits of SecErrState; 0 and 1 are those of the memories

}  // namespace

uint32_t KALU2_SecureCtrl::remap(tq::RemapRequest& request) {
  if (DISABLE_GATING || request.attributes.isDebug()) return tq::kPass;
  constexpr uint64_t kInternalMemory = 0x21000000, kSecureAlias = 0x10000000;
  if ((request.address & ~kSecureAlias) - kInternalMemory < internalMemory_) return tq::kPass;
  const Region region = regionOf(request.address, platform_type);
  const bool isNonSecure = request.attributes.isNonSecure();
  const uint32_t slot = 1u << (request.address >> 12 & 0xF);
  switch (region.kind) {
    case Kind::Open:
      return tq::kPass;
    case Kind::Reserved:
      if (!isNonSecure) return tq::kBusError;
      if (region.alias == Secure) pulseError();
      return refuse(respondsWithError());
    case Kind::CodeMemory:
      return codeMemory_.filter(request);
    case Kind::Sram:
      return sram_.filter(request);
    case Kind::QrmSlots:
      return checkSelected(request, region.alias == Secure, slot, true);
    case Kind::QltSlots:
      return checkSelected(request, region.alias == Secure, slot, false);
    case Kind::QltSelection16:
      return checkSelected(request, region.alias == Secure, 1u << 16, false);
    case Kind::QltSelection17:
      if (region.alias == Secure ? !isNonSecure : QLTSELCTRL0 >> 17 & 1) return tq::kPass;
      reportViolation(kQltError);
      return refuse(respondsWithError());
  }
  return tq::kBusError;
}

uint32_t KALU2_SecureCtrl::checkSelected(const tq::RemapRequest& request, bool isSecureAlias, uint32_t bit,
                                         bool isQrm) {
  const bool isNonSecure = request.attributes.isNonSecure();
  const uint32_t selected = isQrm ? QRMSELCTRL0 : QLTSELCTRL0;
  const uint32_t unprivileged =
      isQrm ? (isNonSecure ? QRMNSAPCTRL0 : QRMSAPCTRL0) : (isNonSecure ? QLTNSAPCTRL0 : QLTSAPCTRL0);
  const bool mayReach = isSecureAlias ? !isNonSecure : (selected & bit) != 0;
  if (mayReach && (request.attributes.isPrivileged() || unprivileged & bit)) return tq::kPass;
  reportViolation(isQrm ? kQrmError : kQltError);
  return refuse(respondsWithError());
}

bool KALU2_SecureCtrl::respondsWithError() const {
  return isBoard() ? CTRL & kRespondsWithError : SECRESPCFG;
}

void KALU2_SecureCtrl::reportViolation(uint32_t statusBit) {
  SecErrState |= 1u << statusBit;
  pulseError();
}

void KALU2_SecureCtrl::pulseError() {
  SecureErrorIRQ.drive(true);
  SecureErrorIRQ.drive(false);
}

uint32_t KALU2_SecureCtrl::BoardMemory::filter(tq::RemapRequest& request) {
  if (!request.isRead && control & kWriteProtected) {
    return owner_.refuse(control & kErrorResponse || !request.attributes.isNonSecure());
  }
  return check(request);
}

MemGating::Verdict KALU2_SecureCtrl::BoardMemory::judge(const Access& access, bool isBlockNonSecure) const {
  const bool isSecureAlias = access.address >> 28 & 1;
  if (!isSecureAlias) return isBlockNonSecure ? Verdict::Pass : Verdict::RefuseAndReport;
  if (access.attributes.isNonSecure()) return Verdict::RefuseAndReport;
  return isBlockNonSecure ? Verdict::Refuse : Verdict::Pass;
}

bool KALU2_SecureCtrl::BoardMemory::respondWithError(const Access& access) const {
  return control & kErrorResponse || !access.attributes.isNonSecure();
}
