// A second, smaller view of a component, for callers that must not run the simulation or load programs.
#pragma once

#include "components/view/kumo_base.h"

namespace kt {

/// For the simulation thread only. Passes calls on to the debug view. It only supports the calls below.
class SKUMO final : public eslapi::KUMO {
 public:
  static constexpr const char* name = "eslapi.SKUMO2";
  static constexpr uint32_t revision = 0;

  explicit SKUMO(KUMOBase& view) : view_(view) {}

  eslapi::KUInterface* ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) override {
    return view_.ObtainInterface(ifName, minRev, actualRev);
  }
  Status KUMOXfaceGetFeatures(eslapi::KUMOTargetFeatures_t* features) override {
    return view_.KUMOXfaceGetFeatures(features);
  }
  Status KUMOXfaceGetError(uint32_t room, uint32_t* length, char* text) override {
    return view_.KUMOXfaceGetError(room, length, text);
  }
  Status KUMOGetTargetInfo(eslapi::KUMOTargetInfo_t* info) override { return view_.KUMOGetTargetInfo(info); }

  Status KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                           eslapi::KUMOParameterInfo_t* infos) override {
    return view_.KUMOGetParameters(start, desired, actual, infos);
  }
  Status KUMOGetParameterInfo(const char* parameter, eslapi::KUMOParameterInfo_t* info) override {
    return view_.KUMOGetParameterInfo(parameter, info);
  }
  Status KUMOGetParameterValues(uint32_t count, uint32_t* actual,
                                eslapi::KUMOParameterValue_t* values) override {
    return view_.KUMOGetParameterValues(count, actual, values);
  }
  Status KUMOSetParameters(uint32_t count, eslapi::KUMOParameterValue_t* values,
                           eslapi::KUMOFactoryErrorMessage_t* error) override {
    return view_.KUMOSetParameters(count, values, error);
  }

  /// Always returns KUMO_STATUS_OK.
  Status KUMOExecStop() override { return view_.KUMOExecStop(), eslapi::KUMO_STATUS_OK; }
  Status KUMOGetInstructionCount(uint64_t& count) override { return view_.KUMOGetInstructionCount(count); }

  Status KUMORegGetGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMORegGroup_t* groups) override {
    return view_.KUMORegGetGroups(start, desired, actual, groups);
  }
  Status KUMORegGetMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                       eslapi::KUMORegDesc_t* registers) override {
    return view_.KUMORegGetMap(group, start, desired, actual, registers);
  }
  Status KUMORegGetCompound(uint32_t number, uint32_t start, uint32_t desired, uint32_t* actual,
                            uint32_t* fields) override {
    return view_.KUMORegGetCompound(number, start, desired, actual, fields);
  }
  Status KUMORegWrite(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual,
                      bool doSideEffects) override {
    return view_.KUMORegWrite(count, values, actual, doSideEffects);
  }
  Status KUMORegRead(uint32_t count, eslapi::KUMORegValue_t* values, uint32_t* actual,
                     bool doSideEffects) override {
    return view_.KUMORegRead(count, values, actual, doSideEffects);
  }
  uint64_t KUMOGetPC(bool* isVirtual) override { return view_.KUMOGetPC(isVirtual); }
  uint64_t KUMOGetPC() override { return view_.KUMOGetPC(); }

  Status KUMOMemGetSpaces(uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMOMemSpaceDesc_t* spaces) override {
    return view_.KUMOMemGetSpaces(start, desired, actual, spaces);
  }
  Status KUMOMemGetBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                          eslapi::KUMOMemBlockInfo_t* blocks) override {
    return view_.KUMOMemGetBlocks(space, start, desired, actual, blocks);
  }
  // These access memory on the calling thread.
  Status KUMOMemWrite(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                      const uint8_t* data, uint32_t* actual, bool doSideEffects) override {
    return view_.memWriteDirect(start, units, unitSize, data, actual, doSideEffects);
  }
  Status KUMOMemRead(const eslapi::KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize, uint8_t* data,
                     uint32_t* actual, bool doSideEffects) override {
    return view_.memReadDirect(start, units, unitSize, data, actual, doSideEffects);
  }

  Status KUMOBptGetList(uint32_t start, uint32_t desired, uint32_t* actual,
                        eslapi::KUMOBptDescription_t* breakpoints) override {
    return view_.KUMOBptGetList(start, desired, actual, breakpoints);
  }
  Status KUMOBptRead(uint32_t id, eslapi::KUMOBptRequest_t* request) override {
    return view_.KUMOBptRead(id, request);
  }
  Status KUMOBptSet(eslapi::KUMOBptRequest_t* request, uint32_t* id) override {
    return view_.KUMOBptSet(request, id);
  }
  Status KUMOBptClear(uint32_t id) override { return view_.KUMOBptClear(id); }
  Status KUMOBptConfigure(uint32_t id, eslapi::KUMOBptConfigure_t configuration) override {
    return view_.KUMOBptConfigure(id, configuration);
  }

  eslapi::KUMODisassembler* KUMOGetDisassembler() override { return view_.KUMOGetDisassembler(); }
  eslapi::KUMOFullAddress_t KUMOVirtualToPhysical(const eslapi::KUMOFullAddress_t&) override { return {}; }
  eslapi::KUMOFullAddress_t KUMOPhysicalToVirtual(const eslapi::KUMOFullAddress_t&) override { return {}; }

 private:
  KUMOBase& view_;
};

}  // namespace kt
