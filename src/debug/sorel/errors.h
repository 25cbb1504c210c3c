// The error codes of the Sorel protocol and the exceptions that carry them to the caller of a function.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <string_view>

namespace sorel {

// The errors that functions report, in the order of their numbers from 0xE100 up.
#define SOREL_FUNCTION_ERRORS(X)                                                                                \
  X(E_unknown_instance_id)                                                                                      \
  X(E_unknown_resource_id)                                                                                      \
  X(E_data_size_error)                                                                                          \
  X(E_unknown_memory_space_id)                                                                                  \
  X(E_unknown_event_source)                                                                                     \
  X(E_unknown_event_field)                                                                                      \
  X(E_unknown_event_stream_id)                                                                                  \
  X(E_unknown_disassembly_mode)                                                                                 \
  X(E_unknown_callback_instance_id)                                                                             \
  X(E_syncEc_mode_not_supported)                                                                                \
  X(E_counter_mode_not_supported) X(E_unknown_file_descriptor) X(E_invalid_context) X(E_unknown_sync_level) X(  \
      E_invalid_instName) X(E_instance_already_registered) X(E_function_not_supported_by_instance)              \
      X(E_unsupported_argument_name) X(E_unsupported_argument_value) X(E_address_out_of_range) X(               \
          E_unknown_resource_group) X(E_unknown_event_source_id) X(E_io_error) X(E_unknown_image_format)        \
          X(E_image_format_error) X(E_error_opening_file) X(E_missing_mandatory_argument) X(                    \
              E_not_supported_for_event_source) X(E_not_a_counter) X(E_unaligned_access)                        \
              X(E_unsupported_attribute_name) X(E_unsupported_attribute_value) X(                               \
                  E_unsupported_attribute_combination) X(E_unsupported_breakpoint_type)                         \
                  X(E_unsupported_argument_combination) X(E_invalid_rwMode) X(E_unknown_breakpoint_id) X(       \
                      E_unsupported_translation) X(E_unit_not_supported) X(E_unknown_function_name)             \
                      X(E_writing_init_time_parameter) X(E_not_connected) X(E_index_out_of_range) X(            \
                          E_unknown_table_id) X(E_argument_type_mismatch)                                       \
                          X(E_not_supported_while_instance_is_blocked) X(E_unsupported_mode) X(                 \
                              E_unknown_instance_name) X(E_connection_refused) X(E_timeout)                     \
                              X(E_unknown_hostname) X(E_socket_error) X(E_thread_error) X(E_not_compatible) X(  \
                                  E_already_connected) X(E_error_reading_write_only_resource)                   \
                                  X(E_error_writing_read_only_resource) X(E_error_reading_resource) X(          \
                                      E_error_writing_resource) X(E_not_implemented)                            \
                                      X(E_operation_interrupted) X(E_error_setting_breakpoint) X(               \
                                          E_error_deleting_breakpoint) X(E_error_creating_event_stream)         \
                                          X(E_error_enabling_event_stream) X(                                   \
                                              E_error_disabling_event_stream) X(E_error_memory_abort)           \
                                              X(E_approximation) X(E_value_not_available) X(                    \
                                                  E_current_thread_does_not_have_a_message_queue)               \
                                                  X(E_server_already_running) X(E_server_not_running) X(        \
                                                      E_error_loading_dso) X(E_invalid_plugin)                  \
                                                      X(E_plugin_already_loaded) X(                             \
                                                          E_error_writing_read_only_cell)                       \
                                                          X(E_invalid_breakpoint_condition) X(                  \
                                                              E_full_reset_not_supported)                       \
                                                              X(E_simulation_running) X(                        \
                                                                  E_function_already_registered)                \
                                                                  X(E_event_source_already_registered) X(       \
                                                                      E_error_saving_checkpoint)                \
                                                                      X(E_error_restoring_checkpoint) X(        \
                                                                          E_unsupported_option_name)            \
                                                                          X(E_unsupported_option_value) X(      \
                                                                              E_unsupported_option_combination) \
                                                                              X(E_stepping_blocked)             \
                                                                                  X(E_unknown_resource_name)

#define SOREL_OTHER_ERRORS(X)        \
  X(E_ok, 0)                         \
  X(E_no_response_yet, 1)            \
  X(E_internal_error, 0xEF00)        \
  X(E_type_mismatch, 0xEF10)         \
  X(E_unknown_member, 0xEF11)        \
  X(E_json_parse_error, 0xEF12)      \
  X(E_invalid_numeric_value, 0xEF13) \
  X(E_internal, 0x10000000)          \
  X(E_internal_max, 0x1FFFFFFF)      \
  X(E_u64json_encoding_error, -0xB0) X(E_malformatted_request, -0xB1) X(E_malformatted_response, -0xB2)

/// Other codes travel as well: a function may answer with any number.
enum ErrorCode : int32_t {
#define X(name, code) name = code,
  SOREL_OTHER_ERRORS(X)
#undef X
      E_before_function_errors = 0xE0FF,
#define X(name) name,
  SOREL_FUNCTION_ERRORS(X)
#undef X
};

/// The name of a code, or "(unknown error code)".
std::string_view errorCodeName(int32_t code);
/// The name of a code, or a text that gives the number.
std::string errorCodeText(int32_t code);

/// A failure on its way to the caller: a code, a message and data, which is JSON text or empty.
class SorelErrorException : public std::exception {
 public:
  explicit SorelErrorException(int32_t code, std::string message = {}, std::string data = {})
      : code_(code), message_(std::move(message)), data_(std::move(data)) {}

  int32_t getCode() const { return code_; }
  const std::string& getMessage() const { return message_; }
  const std::string& getData() const { return data_; }
  void setCode(int32_t code) { code_ = code; }
  void setMessage(std::string message) { message_ = std::move(message); }
  /// Names the member or argument that is to blame.
  void setName(std::string_view name);

  std::string getClassName() const;
  const char* what() const noexcept override;

 private:
  int32_t code_;
  std::string message_;
  std::string data_;
  mutable std::string description_;
};

/// A value of another kind than its reader asked for.
class SorelErrorTypeMismatch : public SorelErrorException {
 public:
  explicit SorelErrorTypeMismatch(std::string message, std::string_view name = {});
};

class SorelErrorUnknownMember : public SorelErrorException {
 public:
  explicit SorelErrorUnknownMember(std::string_view name);
};

/// Words that are no U64JSON.
class SorelErrorU64JsonEncodingError : public SorelErrorException {
 public:
  explicit SorelErrorU64JsonEncodingError(std::string message)
      : SorelErrorException(E_u64json_encoding_error, std::move(message)) {}
};

/// The program used the interface wrongly.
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
