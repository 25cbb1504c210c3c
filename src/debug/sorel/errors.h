// The error codes of the Sorel protocol and the exceptions that carry them to the caller of a function.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>
#include <utility>

namespace sorel {

// The errors that functions report, in the order of their numbers from 0xE100 up.
#define SOREL_FUNCTION_ERRORS                                                                                \
  E_unknown_instance_id, E_unknown_resource_id, E_data_size_error, E_unknown_memory_space_id,                \
      E_unknown_event_source, E_unknown_event_field, E_unknown_event_stream_id, E_unknown_disassembly_mode,  \
      E_unknown_callback_instance_id, E_syncEc_mode_not_supported, E_counter_mode_not_supported,             \
      E_unknown_file_descriptor, E_invalid_context, E_unknown_sync_level, E_invalid_instName,                \
      E_instance_already_registered, E_function_not_supported_by_instance, E_unsupported_argument_name,      \
      E_unsupported_argument_value, E_address_out_of_range, E_unknown_resource_group,                        \
      E_unknown_event_source_id, E_io_error, E_unknown_image_format, E_image_format_error,                   \
      E_error_opening_file, E_missing_mandatory_argument, E_not_supported_for_event_source, E_not_a_counter, \
      E_unaligned_access, E_unsupported_attribute_name, E_unsupported_attribute_value,                       \
      E_unsupported_attribute_combination, E_unsupported_breakpoint_type,                                    \
      E_unsupported_argument_combination, E_invalid_rwMode, E_unknown_breakpoint_id,                         \
      E_unsupported_translation, E_unit_not_supported, E_unknown_function_name,                              \
      E_writing_init_time_parameter, E_not_connected, E_index_out_of_range, E_unknown_table_id,              \
      E_argument_type_mismatch, E_not_supported_while_instance_is_blocked, E_unsupported_mode,               \
      E_unknown_instance_name, E_connection_refused, E_timeout, E_unknown_hostname, E_socket_error,          \
      E_thread_error, E_not_compatible, E_already_connected, E_error_reading_write_only_resource,            \
      E_error_writing_read_only_resource, E_error_reading_resource, E_error_writing_resource,                \
      E_not_implemented, E_operation_interrupted, E_error_setting_breakpoint, E_error_deleting_breakpoint,   \
      E_error_creating_event_stream, E_error_enabling_event_stream, E_error_disabling_event_stream,          \
      E_error_memory_abort, E_approximation, E_value_not_available,                                          \
      E_current_thread_does_not_have_a_message_queue, E_server_already_running, E_server_not_running,        \
      E_error_loading_dso, E_invalid_plugin, E_plugin_already_loaded, E_error_writing_read_only_cell,        \
      E_invalid_breakpoint_condition, E_full_reset_not_supported, E_simulation_running,                      \
      E_function_already_registered, E_event_source_already_registered, E_error_saving_checkpoint,           \
      E_error_restoring_checkpoint, E_unsupported_option_name, E_unsupported_option_value,                   \
      E_unsupported_option_combination, E_stepping_blocked, E_unknown_resource_name

/// Functions may also return numbers that aren't listed here.
enum ErrorCode : int32_t {
  E_ok = 0,
  E_no_response_yet = 1,
  E_internal_error = 0xEF00,
  E_type_mismatch = 0xEF10,
  E_unknown_member = 0xEF11,
  E_json_parse_error = 0xEF12,
  E_invalid_numeric_value = 0xEF13,
  E_internal = 0x10000000,
  E_internal_max = 0x1FFFFFFF,
  E_u64json_encoding_error = -0xB0,
  E_malformatted_request = -0xB1,
  E_malformatted_response = -0xB2,
  E_before_function_errors = 0xE0FF,
  SOREL_FUNCTION_ERRORS
};

/// The name of a code, or "(unknown error code)".
std::string_view errorCodeName(int32_t code);
/// The name of a code, or a text with its number if it has no name.
std::string errorCodeText(int32_t code);

/// An error that the caller of a function gets: a code, a message and data, which is JSON text or empty.
class SorelErrorException : public std::exception {
 public:
  explicit SorelErrorException(int32_t code, std::string message = {}, std::string data = {})
      : code_(code), message_(std::move(message)), data_(std::move(data)) {}

  int32_t getCode() const { return code_; }
  const std::string& getMessage() const { return message_; }
  const std::string& getData() const { return data_; }
  void setCode(int32_t code) { code_ = code; }
  void setMessage(std::string message) { message_ = std::move(message); }
  /// Names the member or argument that caused the error.
  void setName(std::string_view name);
  /// Adds a reason to the message, whose text is fixed.
  void setReason(std::string_view reason);

  std::string getClassName() const;
  const char* what() const noexcept override;

 private:
  int32_t code_;
  std::string message_;
  std::string data_;
  mutable std::string description_;
};

[[noreturn]] inline void fail(int32_t code, std::string message) {
  throw SorelErrorException(code, std::move(message));
}
/// Fails unless the code is E_ok. Clients get the code as a number, with its name as the reason.
inline void require(int32_t code, const std::string& complaint) {
  if (code == E_ok) return;
  SorelErrorException failure(code, complaint);
  failure.setReason(errorCodeName(code));
  throw failure;
}
/// Calls a function of a model, which returns an error code. Fails if there is none, or the code isn't E_ok.
template <class Work, class... Arguments>
void perform(const std::string& complaint, const Work& work, Arguments&&... arguments) {
  require(work ? work(std::forward<Arguments>(arguments)...) : E_not_implemented, complaint);
}

/// Thrown if a value doesn't have the type that its reader expects.
class SorelErrorTypeMismatch : public SorelErrorException {
 public:
  explicit SorelErrorTypeMismatch(std::string message, std::string_view name = {});
};

class SorelErrorUnknownMember : public SorelErrorException {
 public:
  explicit SorelErrorUnknownMember(std::string_view name);
};

/// Thrown for words that aren't valid U64JSON.
class SorelErrorU64JsonEncodingError : public SorelErrorException {
 public:
  explicit SorelErrorU64JsonEncodingError(std::string message)
      : SorelErrorException(E_u64json_encoding_error, std::move(message)) {}
};

/// Thrown if the program itself uses the interface wrongly.
class SorelInternalError : public SorelErrorException {
 public:
  explicit SorelInternalError(std::string message)
      : SorelErrorException(E_internal_error, std::move(message)) {}
};

class SorelErrorJsonParseError : public SorelErrorException {
 public:
  explicit SorelErrorJsonParseError(std::string message)
      : SorelErrorException(E_json_parse_error, std::move(message)) {}
};

}  // namespace sorel
