// A listener that gets selected fields of each event:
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

/// Listens while it exists, and must not outlive the source. Texts and bytes are valid only during the call.
class TraceSubscription {
 public:
  using Fields = std::initializer_list<std::string_view>;

  /// Throws if a field doesn't exist, or if the function takes a number for a text or the reverse.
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
    using React = std::function<void(const uint8_t* record)>;
    Listener(EventSourceBase& source, Fields fields, std::initializer_list<bool> areData);
    ~Listener();
    Listener(const Listener&) = delete;
    void start(React react);
    TraceValue value(size_t field, const uint8_t* record) const {
      return events_.fieldValue(positions_[field], record);
    }

   private:
    static void call(void* listener, const KTEventClass&, const uint8_t* record) {
      const auto react = static_cast<Listener*>(listener)->react_;  // it may end its own subscription
      (*react)(record);
    }

    KTEventClass& events_;
    std::vector<uint32_t> positions_;  // of the fields in the event class
    std::shared_ptr<const React> react_;
  };

  std::unique_ptr<Listener> listener_;
};

}  // namespace kt
