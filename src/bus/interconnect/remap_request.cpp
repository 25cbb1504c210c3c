#include "bus/interconnect/remap_request.h"

#include "bus/interconnect/intermediated_page.h"

namespace tq {

RemapTransactionIntermediary::~RemapTransactionIntermediary() {
  for (IntermediatedPage* page : pages_) page->close();
}

}  // namespace tq
