#include "platform/processor_model.h"

#include <cstdlib>
#include <stdexcept>

#include "foundations/dynamic_library.h"
#include "foundations/numbers.h"
#include "foundations/text.h"
#include "foundations/version.h"

namespace {

constexpr const char* kLibrary = "zurnrqmodel.so";

/// Loaded once and never released, since components of the model may exist until the process ends.
const kt::DynamicLibrary& modelLibrary() {
  static const kt::DynamicLibrary library = [] {
    std::string errors;
    auto loaded = kt::DynamicLibrary::loadBesideModule(reinterpret_cast<const void*>(&processorModel),
                                                       kLibrary, errors);
    if (!loaded) throw std::runtime_error(errors);
    return loaded;
  }();
  return library;
}

void checkVersion(const kt::DynamicLibrary& library) {
  auto* getVersion = library.getSymbol<GetModelVersion>("getRQModelVersion");
  if (!getVersion) throw std::runtime_error("Couldn't find RQModel version function in DLL.\n");
  int32_t major = 0, minor = 0, build = 0;
  getVersion(&major, &minor, &build);
  const std::string found = kt::formatText("%d.%d.%d", major, minor, build);
  const char* disabled = std::getenv("QUARNEL_DISABLE_VERSIONCHECK");
  if (found != kt::kProductVersion && !(disabled && kt::stringToBool(disabled))) {
    throw std::runtime_error(std::string("Version mismatch between model and core. Expected: ") +
                             kt::kProductVersion + " found: " + found + "\n");
  }
}

const kt::ComponentType* theModel = nullptr;

std::unique_ptr<kt::WroughtComponent> makeProcessor(const kt::Creation& creation) {
  auto processor = theModel->make ? theModel->make(creation) : nullptr;
  if (!processor) throw std::runtime_error("Couldn't instantiate RQModel core from DLL.\n");
  return processor;
}

}  // namespace

const kt::ComponentType& processorModel(const char* name) {
  const kt::DynamicLibrary& library = modelLibrary();
  checkVersion(library);
  auto* makeFactory = library.getSymbol<MakeProcessorFactory>("makeCpuFactory");
  if (!makeFactory) throw std::runtime_error("Couldn't find RQModel core factory function in DLL.\n");
  std::string error;
  if (makeFactory(name, &theModel, error) != 0) throw std::runtime_error(error);
  if (!theModel) throw std::runtime_error("Couldn't instantiate factory from DLL.\n");
  static const kt::ComponentType checked = [] {
    kt::ComponentType type = *theModel;
    type.make = &makeProcessor;
    return type;
  }();
  return checked;
}
