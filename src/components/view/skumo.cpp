#include "components/view/skumo.h"

#include "components/view/kumo_base.h"

namespace kt {

using namespace eslapi;

KUInterface* SKUMO::ObtainInterface(const char* ifName, uint32_t minRev, uint32_t* actualRev) {
  return view_.ObtainInterface(ifName, minRev, actualRev);
}

KUMOReturn_t SKUMO::KUMOXfaceGetFeatures(KUMOTargetFeatures_t* features) {
  return view_.KUMOXfaceGetFeatures(features);
}

KUMOReturn_t SKUMO::KUMOXfaceGetError(uint32_t room, uint32_t* length, char* text) {
  return view_.KUMOXfaceGetError(room, length, text);
}

KUMOReturn_t SKUMO::KUMOGetTargetInfo(KUMOTargetInfo_t* info) { return view_.KUMOGetTargetInfo(info); }

KUMOReturn_t SKUMO::KUMOGetParameters(uint32_t start, uint32_t desired, uint32_t* actual,
                                      KUMOParameterInfo_t* infos) {
  return view_.KUMOGetParameters(start, desired, actual, infos);
}

KUMOReturn_t SKUMO::KUMOGetParameterInfo(const char* parameter, KUMOParameterInfo_t* info) {
  return view_.KUMOGetParameterInfo(parameter, info);
}

KUMOReturn_t SKUMO::KUMOGetParameterValues(uint32_t count, uint32_t* actual, KUMOParameterValue_t* values) {
  return view_.KUMOGetParameterValues(count, actual, values);
}

KUMOReturn_t SKUMO::KUMOSetParameters(uint32_t count, KUMOParameterValue_t* values,
                                      KUMOFactoryErrorMessage_t* error) {
  return view_.KUMOSetParameters(count, values, error);
}

KUMOReturn_t SKUMO::KUMOExecStop() {
  view_.KUMOExecStop();
  return KUMO_STATUS_OK;
}

KUMOReturn_t SKUMO::KUMOGetInstructionCount(uint64_t& count) { return view_.KUMOGetInstructionCount(count); }

KUMOReturn_t SKUMO::KUMORegGetGroups(uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMORegGroup_t* groups) {
  return view_.KUMORegGetGroups(start, desired, actual, groups);
}

KUMOReturn_t SKUMO::KUMORegGetMap(uint32_t group, uint32_t start, uint32_t desired, uint32_t* actual,
                                  KUMORegDesc_t* registers) {
  return view_.KUMORegGetMap(group, start, desired, actual, registers);
}

KUMOReturn_t SKUMO::KUMORegGetCompound(uint32_t number, uint32_t start, uint32_t desired, uint32_t* actual,
                                       uint32_t* fields) {
  return view_.KUMORegGetCompound(number, start, desired, actual, fields);
}

KUMOReturn_t SKUMO::KUMORegWrite(uint32_t count, KUMORegValue_t* values, uint32_t* actual,
                                 bool doSideEffects) {
  return view_.KUMORegWrite(count, values, actual, doSideEffects);
}

KUMOReturn_t SKUMO::KUMORegRead(uint32_t count, KUMORegValue_t* values, uint32_t* actual,
                                bool doSideEffects) {
  return view_.KUMORegRead(count, values, actual, doSideEffects);
}

uint64_t SKUMO::KUMOGetPC(bool* isVirtual) { return view_.KUMOGetPC(isVirtual); }

uint64_t SKUMO::KUMOGetPC() { return view_.KUMOGetPC(); }

KUMOReturn_t SKUMO::KUMOMemGetSpaces(uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMOMemSpaceDesc_t* spaces) {
  return view_.KUMOMemGetSpaces(start, desired, actual, spaces);
}

KUMOReturn_t SKUMO::KUMOMemGetBlocks(uint32_t space, uint32_t start, uint32_t desired, uint32_t* actual,
                                     KUMOMemBlockInfo_t* blocks) {
  return view_.KUMOMemGetBlocks(space, start, desired, actual, blocks);
}

KUMOReturn_t SKUMO::KUMOMemWrite(const KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                                 const uint8_t* data, uint32_t* actual, bool doSideEffects) {
  return view_.memWriteDirect(start, units, unitSize, data, actual, doSideEffects);
}

KUMOReturn_t SKUMO::KUMOMemRead(const KUMOFullAddress_t& start, uint32_t units, uint32_t unitSize,
                                uint8_t* data, uint32_t* actual, bool doSideEffects) {
  return view_.memReadDirect(start, units, unitSize, data, actual, doSideEffects);
}

KUMOReturn_t SKUMO::KUMOBptGetList(uint32_t start, uint32_t desired, uint32_t* actual,
                                   KUMOBptDescription_t* breakpoints) {
  return view_.KUMOBptGetList(start, desired, actual, breakpoints);
}

KUMOReturn_t SKUMO::KUMOBptRead(uint32_t id, KUMOBptRequest_t* request) {
  return view_.KUMOBptRead(id, request);
}

KUMOReturn_t SKUMO::KUMOBptSet(KUMOBptRequest_t* request, uint32_t* id) {
  return view_.KUMOBptSet(request, id);
}

KUMOReturn_t SKUMO::KUMOBptClear(uint32_t id) { return view_.KUMOBptClear(id); }

KUMOReturn_t SKUMO::KUMOBptConfigure(uint32_t id, KUMOBptConfigure_t configuration) {
  return view_.KUMOBptConfigure(id, configuration);
}

KUMODisassembler* SKUMO::KUMOGetDisassembler() { return view_.KUMOGetDisassembler(); }

}  // namespace kt
