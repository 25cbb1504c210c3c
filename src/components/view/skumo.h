// A second, smaller view of a component, for callers that must not run the simulation or load programs.
#pragma once

#include "components/view/interface.h"

namespace kt {

class KUMOBase;

/// For the simulation thread only. Hands calls on to the debug view; what isn't here, it doesn't support.
class SKUMO final : public eslapi::KUMO {
 public:
  static constexpr const char* name = "eslapi.SKUMO2";
  static constexpr uint32_t revision = 0;

  explicit SKUMO(KUMOBase& view) : view_(view) {}

  eslapi::KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override;
  Status KUMOXfaceGetFeatures(eslapi::KUMOTargetFeatures_t* features) override;
  Status KUMOXfaceGetError(uint32_t room, uint32_t* length, char* text) override;
  Status KUMOGetTargetInfo(eslapi::KUMOTargetInfo_t* info) override;

  Status KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                           eslapi::KUMOParameterInfo_t* infos) override;
  Status KUMOGetParameterInfo(const char* parameter, eslapi::KUMOParameterInfo_t* info) override;
  Status KUMOGetParameterValues(uint32_t count, uint32_t* actual,
                                eslapi::KUMOParameterValue_t* values) override;
  Status KUMOSetParameters(uint32_t count, eslapi::KUMOParameterValue_t* values,
                           eslapi::KUMOFactoryErrorMessage_t* error) override;

  /// Always answers KUMO_STATUS_OK.
  Status KUMOExecStop() override;
  Status KUMOGetInstructionCount(uint64_t& count) override;

  Status KUMORegGetGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMORegGroup_t* groups) override;
  Status KUMORegGetMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                       eslapi::KUMORegDesc_t* registers) override;
  Status KUMORegGetCompound(uint32_t number, uint32_t start, uint32_t desired, uint32_t* actual,
                            uint32_t* fields) override;
  Status KUMORegWrite(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual,
                      bool doSideEffects) override;
  Status KUMORegRead(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual,
                     bool doSideEffects) override;
  uint64_t KUMOGetPC(bool* isVirtual) override;
  uint64_t KUMOGetPC() override;

  Status KUMOMemGetSpaces(uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMOMemSpaceDesc_t* spaces) override;
  Status KUMOMemGetBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMOMemBlockInfo_t* blocks) override;
  Status KUMOMemWrite(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                      const uint8_t* data, uint32_t* actual, bool doSideEffects) override;
  Status KUMOMemRead(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize, uint8_t* data,
                     uint32_t* actual, bool doSideEffects) override;

  Status KUMOBptGetList(uint32_t start, uint32_t desired, uint32_t* actual,
                        eslapi::KUMOBptDescription_t* breakpoints) override;
  Status KUMOBptRead(uint32_t id, eslapi::KUMOBptRequest_t* request) override;
  Status KUMOBptSet(eslapi::KUMOBptRequest_t* request, uint32_t* id) override;
  Status KUMOBptClear(uint32_t id) override;
  Status KUMOBptConfigure(uint32_t id, eslapi::KUMOBptConfigure_t configuration) override;

  eslapi::KUMODisassembler* KUMOGetDisassembler() override;
  eslapi::KUMOFullAddress_t KUMOVirtualToPhysical(const eslapi::KUMOFullAddress_t&) override { return {}; }
  eslapi::KUMOFullAddress_t KUMOPhysicalToVirtual(const eslapi::KUMOFullAddress_t&) override { return {}; }

 private:
  KUMOBase& view_;
};

}  // namespace kt
