// A listener that gets the fields it wants of each event:
//
//   kt::TraceSubscription end(source, {"EXITCODE", "REASON"}, [](int32_t code, std::string_view reason) {
//     std::cout << reason << ": " << code << "\n";
//   });
#pragma once

#include <cstdint>
#include <functional>
#include <initializer_list>
#include <memory>
#include <string_view>
#include <utility>
#include <vector>

#include "trace/event_source.h"

namespace kt {

/// Listens for as long as it lives, at most as long as the source. Texts and bytes live as long as the call.
class TraceSubscription {
 public:
  using Fields = std::initializer_list<std::string_view>;

  /// Throws when the source lacks one of the fields, or has a number where a text is asked for or the
  /// reverse.
  template <class React>
  TraceSubscription(EventSourceBase& source, Fields fields, React react)
      : TraceSubscription(source, fields, std::function(std::move(react))) {}
  template <class... Values>
  TraceSubscription(EventSourceBase& source, Fields fields, std::function<void(Values...)> react)
      : listener_(std::make_unique<Listener>(source, fields,
                                             std::initializer_list<bool>{TraceValue::isData<Values>...})) {
    listener_->start([react = std::move(react), &listener = *listener_](const uint8_t* record) {
      [&]<size_t... i>(std::index_sequence<i...>) {
        react(listener.value(i, record).template as<Values>()...);
      }
      (std::index_sequence_for<Values...>());
    });
  }

 private:
  class Listener {
   public:
    Listener(EventSourceBase& source, Fields fields, std::initializer_list<bool> areData);
    ~Listener();
    Listener(const Listener&) = delete;
    void start(std::function<void(const uint8_t* record)> react);
    TraceValue value(size_t field, const uint8_t* record) const {
      return events_.fieldValue(places_[field], record);
    }

   private:
    static void call(void* listener, const KTEventClass&, const uint8_t* record) {
      static_cast<Listener*>(listener)->react_(record);
    }

    KTEventClass& events_;
    std::vector<uint32_t> places_;  // of the fields in the event class
    std::function<void(const uint8_t* record)> react_;
  };

  std::unique_ptr<Listener> listener_;
};

}  // namespace kt
