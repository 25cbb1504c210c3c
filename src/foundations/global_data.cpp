#include "foundations/global_data.h"

namespace kt {

// Not inline in the header: the program and each library that it loads would then have data of their own.
GlobalData& getGlobalData() {
  static GlobalData data;
  return data;
}

}  // namespace kt
