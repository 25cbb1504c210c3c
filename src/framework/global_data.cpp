#include "framework/global_data.h"

namespace kt {

// Not in the header, where the program and a library that it loads would each get data of their own.
GlobalData& getGlobalData() {
  static GlobalData data;
  return data;
}

}  // namespace kt
