#include "debug/sorel/function_info.h"

#include "debug/sorel/json_text.h"
#include "foundations/text.h"

namespace sorel {

namespace {

// One paragraph for each function:
//
//   NAME | DESCRIPTION          an asterisk before the name marks functions of the whole simulation
//     NAME TYPE | DESCRIPTION   an argument; '?' after the type if it is optional, then perhaps "= DEFAULT"
//     -> TYPE | DESCRIPTION     the result, if there is one
//     ! ERROR ERROR...          the errors that it can return
//
// Every function also has the argument "instId".
constexpr std::string_view kFunctions = R"(
instance_getProperties | Gets all properties of an instance. Numbers may be given as numbers or strings.
  -> Map[String]Value | All properties.
  ! E_unknown_instance_id
instance_ping | Returns the payload, which shows that the instance can be reached.
  payload Value? | Any value.
  -> Value | The payload, or Null without one.
  ! E_unknown_instance_id
instance_getCppInterface | The pointer is never null. Only callers in the same process can use it, if they were built with the same layout of the class.
  -> CppInterfacePointer | The pointer, and details that show whether the caller can use it.
  ! E_unknown_instance_id
instance_checkFunctionSupport | Checks whether an instance supports all given functions with all given arguments.
  functions FunctionSupportRequest[] | Objects with the function's 'name' and optionally a list 'args' of argument names.
  -> Boolean | True if everything is supported.
  ! E_unknown_instance_id
instance_getFunctionInfo | Gets the descriptions of an instance's functions. Instance 0 is the global instance.
  prefix String? | Return only functions whose names start with this.
  -> Map[String]FunctionInfo | Function names and their descriptions.
  ! E_unknown_instance_id
instance_registerProxyFunction | Internal infrastructure function: offers another instance's function on this one. Clients never need to call this.
  name String | Name of the function on both instances.
  targetInstId NumberU64? | The instance that implements the function. Default: the caller.
  ! E_unknown_instance_id E_unknown_function_name E_function_already_registered
instance_unregisterProxyFunction | Internal infrastructure function: withdraws a proxy function. Clients never need to call this.
  name String | Name of the function.
  ! E_unknown_instance_id E_unknown_function_name

instanceRegistry_registerInstance | Registers a new instance in the global instance registry and assigns an instance id ('instId') to it.
  instName String | Hierarchical name whose levels are separated by dots and are C identifiers. The first level is the instance's class: 'component', 'client' or 'framework'.
  channelId NumberU64? | Mandatory for in-process instances, ignored for TCP clients.
  uniquify Boolean? = false | Only for client instances: add a number to the name if it is taken.
  sendIntegersAsObjects Boolean? | For TCP clients that read JSON: send integers of more than 32 bits as {"__SorelU64H":high,"__Sorel64L":low}.
  -> InstanceInfo | The instance id and the name that were assigned.
  ! E_invalid_instName E_instance_already_registered
instanceRegistry_unregisterInstance | Unregisters an instance from the instance registry.
  aInstId NumberU64 | The instance to unregister, one of the caller's own. It isn't called 'instId' because the call is addressed to the registry.
  ! E_unknown_instance_id E_unsupported_argument_value
instanceRegistry_getList | Gets a list of all instances, optionally filtered by a specific prefix.
  prefix String? | Matches whole levels of the name. An empty or missing prefix returns all instances.
  -> InstanceInfo[] | Ids and names.
instanceRegistry_getInstanceInfoByInstId | Gets the instance name for an instance id.
  aInstId NumberU64 | The instance to look for.
  -> InstanceInfo | Id and name.
  ! E_unknown_instance_id
instanceRegistry_getInstanceInfoByName | Gets the instance Id for a named instance.
  instName String | The name to look for.
  -> InstanceInfo | Id and name.
  ! E_unknown_instance_name
perInstanceExecution_setStateAll | Updates the execution state of all instances in the system that support per-instance execution control. This is a convenience function, calling perInstanceExecution_setState() on all instances in the system that support it.
  enable Boolean | State of the instances in the set. All others get the opposite.
  instanceSet NumberU64[] | Instance ids; may be empty.
  ! E_unknown_instance_id
perInstanceExecution_getStateAll | Gets the execution state of all instances in the system that support per-instance execution control. This is a convenience function, calling perInstanceExecution_getState() on all instances in the system that support it.
  -> Object | 'enabledSet' and 'disabledSet', lists of instance ids.
tcpServer_start | Starts the Sorel server listening on a port in the range [minPort to maxPort].
  maxPort NumberU64 | Highest port.
  minPort NumberU64 | Lowest port.
  -> NumberU64 | The port.
  ! E_server_already_running E_data_size_error
tcpServer_stop | Stops the running Sorel server. Any instances connected using TCP are automatically unregistered in the process.
  ! E_server_not_running
tcpServer_getPort | Gets the TCP port number that the Sorel server is listening on.
  -> NumberU64 | The port.
  ! E_server_not_running
plugin_load | Loads a plug-in library.
  path String | The library.
  -> InstanceInfo[] | The instances that the plug-in has registered.
  ! E_error_loading_dso E_invalid_plugin E_plugin_already_loaded
service_connect | Connects to a local or remote Sorel service server.
  hostname String | Host of the server.
  port NumberU64 | Port of the server.
  ! E_already_connected E_unknown_hostname E_socket_error E_not_compatible E_connection_refused E_timeout
service_disconnect | Disconnects from an already connected Sorel service server.
  hostname String | Host of the server.
  port NumberU64 | Port of the server.
  ! E_socket_error E_not_connected

event_getEventSources | Gets the event sources of an instance.
  -> EventSourceInfo[] | Names, descriptions and fields.
  ! E_unknown_instance_id
event_getEventSource | Gets one event source by its name.
  name String | Name of the event source.
  -> EventSourceInfo | Its description and fields.
  ! E_unknown_instance_id E_unknown_event_source
ec_ | Receives an event.
  esId NumberU64 | Event stream id.
  fields Object | Object which contains the names and values of event source fields.
  time NumberU64 | Simulation time timestamp of the event.
  sInstId NumberU64 | Source instId: Instance which generated and sent this event.
  syncEc Boolean? | Synchronous callback behaviour.
eventStream_create | Subscribes to an event source: each event calls a function of the receiving instance. A counter stream counts events, and only makes the calls that counterMode asks for.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  evSrcId NumberU64 | The event source.
  ecInstId NumberU64 | The instance that receives the events.
  fields String[]? | Fields to receive. Default: all.
  ecFunc String? | Function to call; it must start with 'ec_'. Default: 'ec_' and the name of the event source.
  syncEc Boolean? | The simulation waits until the receiver has answered.
  counter Boolean? | Count events instead of sending them.
  startVal NumberU64? | First value of the counter. It overflows when it passes 2^64-1.
  counterMode EventCounterMode? | What happens when the counter overflows and when it doesn't.
  disable Boolean? | Create the stream disabled.
  stop Boolean? | Not used.
  options Map[String]Value? | Options of the event source.
  -> NumberU64 | Event stream id ('esId').
  ! E_unknown_instance_id E_unknown_event_source_id E_unknown_event_field E_unknown_callback_instance_id E_unsupported_argument_value E_unsupported_option_name E_unsupported_option_value E_unsupported_option_combination E_syncEc_mode_not_supported E_counter_mode_not_supported E_error_creating_event_stream E_error_enabling_event_stream
eventStream_destroy | Ends a subscription.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  ! E_unknown_instance_id E_unknown_event_stream_id E_error_destroying_event_stream
eventStream_enable | Enables an event stream. Enabling an enabled one does nothing.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  ! E_unknown_instance_id E_unknown_event_stream_id E_error_enabling_event_stream
eventStream_disable | Disables an event stream. Disabling a disabled one does nothing.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  ! E_unknown_instance_id E_unknown_event_stream_id E_error_disabling_event_stream
eventStream_getCounter | Gets the value of a counter stream.
  esId NumberU64 | Event stream id.
  -> NumberU64 | The value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_a_counter
eventStream_setTraceRanges | Filters events: only those are sent for which (start & mask) <= (value & mask) <= (end & mask) is true for one of the ranges.
  aspect String | The value to check: ':pc' for the program counter, or the name of a field that the stream receives.
  esId NumberU64 | Event stream id.
  ranges NumberU64[] | Triples of start, end and mask. An empty list lets all events pass.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_getState | Gets the current state, if the event source reports changes of a state.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  -> EventState | Values by field name.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_flush | Sends buffered events.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_setOptions | Changes options of an event stream.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  options Map[String]Value | Options of the event source.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_action | Executes the action of a breakpoint.
  instId NumberU64? | Opaque number uniquely identifying the target instance.
  esId NumberU64 | Event stream id.
  action BreakpointAction | The action.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source

memory_getMemorySpaces | Gets the memory spaces of an instance.
  -> MemorySpaceInfo[] | Ids, names, address ranges and attributes.
  ! E_unknown_instance_id
memory_read | Reads memory. The semantics are 'peek' rather than a bus access.
  spaceId NumberU64 | Memory space id.
  address NumberU64 | Start address; a multiple of byteWidth.
  byteWidth NumberU64 | Bytes in each element; a power of 2.
  count NumberU64 | Number of elements.
  attrib Map[String]Value? | Transaction attributes.
  -> MemoryReadResult | 'data': the elements, packed into 64-bit words from the lowest bits up. 'error': address and error code of each element that failed.
  ! E_unknown_instance_id E_unknown_memory_space_id E_data_size_error E_address_out_of_range E_unaligned_access E_unsupported_attribute_name E_unsupported_attribute_value E_unsupported_attribute_combination.
memory_write | Writes memory. The semantics are 'poke' rather than a bus access.
  spaceId NumberU64 | Memory space id.
  address NumberU64 | Start address; a multiple of byteWidth.
  byteWidth NumberU64 | Bytes in each element; a power of 2.
  count NumberU64 | Number of elements.
  data NumberU64[] | The elements, packed into 64-bit words from the lowest bits up.
  attrib Map[String]Value? | Transaction attributes.
  -> MemoryWriteResult | 'error': address and error code of each element that failed.
  ! E_unknown_instance_id E_unknown_memory_space_id E_data_size_error E_address_out_of_range E_unaligned_access E_unsupported_attribute_name E_unsupported_attribute_value E_unsupported_attribute_combination.
memory_translateAddress | Translates an address into another memory space.
  spaceId NumberU64 | Memory space of the address.
  address NumberU64 | The address.
  outSpaceId NumberU64 | The other memory space.
  -> MemoryAddressTranslationResult | 'address': no, one or several addresses.
  ! E_unknown_instance_id E_unknown_memory_space_id E_address_out_of_range E_unsupported_translation
memory_getUsefulAddressTranslations | Gets the translations between memory spaces that make sense for users.
  -> MemorySupportedAddressTranslationResult[] | Pairs of memory spaces.
  ! E_unknown_instance_id
memory_getSidebandInfo | Gets additional information about an address.
  spaceId NumberU64 | Memory space id.
  address NumberU64 | The address.
  attrib Map[String]Value? | Transaction attributes.
  request String[]? | Names of the values to get.
  -> Map[String]Value | The values.
  ! E_unknown_instance_id E_unknown_memory_space_id E_address_out_of_range E_unaligned_access E_unsupported_attribute_name E_unsupported_attribute_value E_unsupported_attribute_combination.

breakpoint_set | Sets and adds a breakpoint on a specific instance.
  type String | 'code': hit just before the instruction at address executes. 'data': hit by an access to address. 'register': hit by an access to a register.
  address NumberU64? | Start address. Mandatory for code and data.
  spaceId NumberU64? | Memory space id. Mandatory for code and data.
  size NumberU64? | Size of the address range in bytes. 0 is the exact address.
  rscId NumberU64? | Resource id of the register. Mandatory for register.
  rwMode String? = "rw" | Accesses that hit: 'r', 'w' or 'rw'.
  dontStop Boolean? | Report the hit without stopping.
  noCallback Boolean? | Stop without reporting the hit.
  action BreakpointAction? | An eventStream_* function that runs on every hit.
  conditions Map[String]Value? | Additional conditions. See breakpoint_getAdditionalConditions().
  syncEc Boolean? = false | Synchronous callback behaviour.
  -> NumberU64 | Breakpoint id ('bptId'). This is specific to the instance.
  ! E_unknown_instance_id E_unsupported_argument_combination E_invalid_rwMode E_invalid_breakpoint_condition E_error_setting_breakpoint
breakpoint_delete | Deletes the specified breakpoint.
  bptId NumberU64 | Breakpoint id.
  ! E_unknown_instance_id E_unknown_breakpoint_id E_error_deleting_breakpoint
breakpoint_getList | Gets information about one or all breakpoints that have been set.
  bptId NumberU64? | Return only this breakpoint.
  -> BreakpointInfo[] | The breakpoints.
  ! E_unknown_instance_id E_unknown_breakpoint_id
breakpoint_getAdditionalConditions | Discovers any component-specific breakpoint conditions that are supported by an instance.
  type String? | If present, return only conditions that are applicable to the specified breakpoint type. Must be one of: 'code', 'data', or 'register'. See breakpoint_set().
  -> BreakpointConditionInfo[] | The conditions.
  ! E_unknown_instance_id E_unsupported_breakpoint_type

resource_getList | Retrieves the static aspects of a resource. Debuggers usually call this function only once, after connecting to the target. If neither 'group' nor 'rscId' arguments are specified, all resources are returned.
  group String? | Return information just for resources that are part of this resource group. If no such group is known, E_unknown_resource_group is returned. If a valid rscId is also specified, in addition to a group, only a single matching resource or an empty array (and no error) is returned.
  rscId NumberU64? | Return information just for the resource with 'rscId'. The return value is an array with a single element. If 'rscId' is not known, E_unknown_resource_id is returned. If 'group' is also specified, the resource is just searched for in the group. If a valid 'rscId' is not part of the specified group, an empty array and no error is returned.
  -> ResourceInfo[] | Zero or more ResourceInfo Objects.
  ! E_unknown_instance_id E_unknown_resource_id E_unknown_resource_group
resource_getListOfResourceGroups | Gets the meta information of all resource groups. Each resource group has a name, a description, and a list of ids of the resources in the group.
  -> ResourceGroupInfo[] | Zero or more ResourceGroupInfo Objects.
  ! E_unknown_instance_id
resource_getResourceInfo | Get the ResourceInfo object from a specific resource that belongs to a specific group.
  name String | Name of the resource.
  group String | Group which the resource belongs to.
  -> ResourceInfo | Object that contains the resource information for the specified instId, name and group name.
  ! E_unknown_resource_group E_unknown_resource_name
resource_read | Reads the values of a set of resources. The semantics are 'peek' rather than architectural read.
  rscIds NumberU64[] | List of opaque resource ids uniquely identifying the resources within the target instance to be read. An empty array is valid and results in an empty result array. An rscId can occur multiple times, in which case the same resource is read multiple times.
  -> ResourceReadResult | Resource data, undefined bits, and errors.
  ! E_unknown_instance_id E_unknown_resource_id
resource_write | Writes values to a set of resources. The semantics are 'poke' rather than architectural write.
  data NumberU64[] | List of numeric resource values to be written, in the order they are specified in the "rscIds" argument. See ResourceReadResult.data for the encoding. If this array does not match the number of resources being written, E_data_size_error is returned.
  rscIds NumberU64[] | List of opaque resource ids uniquely identifying the resources within the target instance to be written. An empty array is valid. The same rscId can occur more than once, in which case the same resource is written multiple times.
  strings String[]? | List of string resource values. Missing if no string resources are written. See ResourceReadResult.strings for the encoding. If this array does not match the number of resources being written, E_data_size_error is returned.
  -> ResourceWriteResult | Write errors.
  ! E_unknown_instance_id E_unknown_resource_id E_data_size_error

image_loadFile | Loads an image from a file. Loading an image might cause some state to be modified, for example the start address in the PC register, or the symbol table. The file must be accessible under 'path' on the host that runs the target instance.
  path String | Path of the image file to load. It can be absolute or relative to the current working directory. This path must be on a filesystem that is accessible to the callee, but is not necessarily accessible to the client that calls the function.\nMultiple image file formats are usually supported. The image file format is auto-detected, based on the content of the file. If the image format is unknown, E_unknown_image_format is returned. If the image format is known but the image could not be loaded because of unsupported content or a malformatted image, E_image_format_error is returned. The instance property 'loadfileExtension' provides a hint to clients about which filename extensions are supported.
  rawAddr NumberU64? | If specified, treat the file content as a contiguous chunk of data, ignoring any format signature, and load it to rawAddr and rawSpaceId. A format-specific loader, for example an ELF loader, is not used to load the data, even if it has a valid format signature. If not specified, the file is loaded according to its format signature, see 'path'.
  rawSpaceId NumberU64? | Memory space id to load raw data into. This must be present iff rawAddr is present, otherwise E_unknown_memory_space_id is returned.
  ! E_unknown_instance_id E_unknown_image_format E_image_format_error E_error_opening_file E_io_error E_unknown_memory_space_id
image_loadData | Loads an image from a data buffer. Loading an image might cause some state to be modified, for example the start address in the PC register, or the symbol table. This function is semantically equivalent to image_loadFile() except that this function does not open a file. Instead, it expects the image contents as an argument.
  data NumberU64[] | Image data to be pushed into the target instance. If rawAddr is not specified, this byte sequence is the complete image, for example a complete ELF file. The bytes are stored in little-endian format in the NumberU64 values. The last element in the array can contain 1-8 valid bytes. Unused bytes must be set to 0 by the callee. The length of this array is floor((size+7)/8), else E_data_size_error is returned.\nOnly the first 'size' bytes in 'data' are interpreted. The remaining 0-7 unused bytes are ignored. A non-raw image file, for example an ELF file, cannot be pushed into the target in multiple chunks using this function. Use image_loadDataPull() instead to achieve a chunked read of huge ELF files. Multiple ELF files can, of course, be loaded by calling image_loadData() multiple times.
  path String? | Hint to the target instance about the original client-side filename. The target instance must not use this filename to open a file. The path only makes sense on the client's host. It might still be useful to show this path to the user, with a note that this is a path on the client side.
  rawAddr NumberU64? | If specified, treat the data as a contiguous chunk that starts at byte position 0 and load it to rawAddr and rawSpaceId. A format-specific loader, for example an ELF loader, is not used to load the data, even if it has a valid format signature. If not specified, the data is loaded according to its format signature, see the 'path' argument to image_loadFile().
  rawSpaceId NumberU64? | Memory space id to load raw data into. This must be present iff rawAddr is present, otherwise E_unknown_memory_space_id is returned.
  size NumberU64 | Exact size of the image. The size of the data array is insufficient as it has a granularity of 8 bytes. The length of the data array is floor((pushDataSize+7)/8), else E_data_size_error is returned.
  ! E_unknown_instance_id E_unknown_image_format E_image_format_error E_unsupported_argument_name E_data_size_error
image_getMetaInfoList | Gets image filenames and other meta information as loaded by the client using image_loadData(), or by the target instance using image_loadFile(), since the list of meta information was last reset using image_clearMetaInfoList().
  -> ImageMetaInfo[] | List of image meta information records of images loaded since the last call to image_clearMetaInfoList().
  ! E_unknown_instance_id
image_clearMetaInfoList | Clears the list of meta information for the loaded images in the target instance.
  ! E_unknown_instance_id
image_loadDataPull | Loads an image from a data buffer. Loading an image might cause some state to be modified, for example the start address in the PC register, or the symbol table. This function is semantically equivalent to image_loadData() except that the image data is not provided as an argument. Instead, the target instance pulls the image data from the client by calling the callback function image_loadDataRead().
  path String? | Hint to the target instance about the original client-side filename. The target instance must not use this filename to open a file. The path only makes sense on the client's host. It might still be useful to show this path to the user, with a note that this is a path on the client side.
  rawAddr NumberU64? | If specified, treat the data as a contiguous chunk that starts at byte position 0 and load it to rawAddr and rawSpaceId. A format-specific loader, for example an ELF loader, is not used to load the data, even if it has a valid format signature. If not specified, the data is loaded according to its format signature, see the 'path' argument to image_loadFile().
  rawSpaceId NumberU64? | Memory space id to load raw data into. This must be present iff rawAddr is present, otherwise E_unknown_memory_space_id is returned.
  tag NumberU64 | Opaque tag provided by the caller which is passed back to the callback function image_loadDataRead() so the caller can match the callbacks to the correct call, like a stream id. The instance id of the caller is in the top 32 bits of the request "id" (for all function calls).
  ! E_unknown_instance_id E_unknown_image_format E_image_format_error E_unsupported_argument_name E_data_size_error E_operation_interrupted
image_loadDataRead | Reads and returns a chunk of data. This is the callback function of image_loadDataPull().
  instId NumberU64 | Opaque number uniquely identifying the target instance. This is the instance id of the caller of image_loadDataPull().
  end Boolean? | If this is present and true, this is the last callback for this tag. The client will not be called back again for this tag/image. The client should still return data if 'size' > 0.
  position NumberU64 | Absolute read position in bytes, relative to the start of the image. Consumers may read the data in any order, may skip data, and may read data again. This may be any byte position and is not guaranteed to be aligned to any boundary, in particular not an 8-byte boundary. 'position' may be equal to or exceed the image size. Neither is an error and an empty 'ImageReadResult' is returned in this case.
  size NumberU64 | Size of the chunk to read in bytes. This may be 0 and the position + size may exceed the image size (which is unknown to the caller).
  tag NumberU64 | This is the value of the 'tag' argument of the image_loadDataPull() call for which this is a callback. It allows clients to match image_loadDataRead() callbacks to the original image_loadDataPull() calls.
  -> ImageReadResult | An object containing the chunk of data that was read.
  ! E_unknown_instance_id E_io_error E_operation_interrupted

semihosting_provideInputData | Feeds user input as a sequence of bytes into the model for a semihosted read.
  instId NumberU64 | Opaque number uniquely identifying the target instance to which the input data should be sent.
  data NumberU64[] | Characters (bytes) to be provided to the file descriptor 'fDes' as input data. This must not be empty. The encoding is 8 bytes per array element. The first byte is in the lowest bits (little-endian). The last element contains 1-8 bytes in the lowest bits.
  fDes NumberU64 | File descriptor number used for input. This is usually 0, meaning stdin. This value should be passed to the semihosting_provideInputData() function when passing data.
  size NumberU64 | Number of bytes in 'data'.
  ! E_unknown_instance_id E_unknown_file_descriptor E_data_size_error
semihosting_return | Returns a value from a semihosting override function. This function must be called from within the event callback of the SOREL_SEMIHOSTING_CALL_EXTENSION event, before returning from the callback. It must not be called from any other event callback. If called from outside of an SOREL_SEMIHOSTING_CALL_EXTENSION event, E_invalid_context is returned.
  instId NumberU64 | Opaque number uniquely identifying the target instance to which the return value should be sent. This must be the instId argument of the current ec_FOO() callback.
  retval NumberU64 | Return value of the function being called. The semantics depend on the function being called.
  ! E_unknown_instance_id E_invalid_context
semihosting_notImplemented | If a client has registered the SOREL_SEMIHOSTING_CALL_EXTENSION event source but only wants to override a subset of the semihosting functions, it can call semihosting_notImplemented() from within the ec_FOO() callback function for SOREL_SEMIHOSTING_CALL_EXTENSION. This indicates that the function was not yet executed and that it should be handled by another client or by the original built-in function. This function is called in the same context as, and instead of, semihosting_return().
  instId NumberU64 | Opaque number uniquely identifying the target instance. This must be the instId argument of the current ec_FOO() callback.
  ! E_unknown_instance_id E_invalid_context

debuggableState_setRequest | Sets or clears the debuggable-state-request flag in a specific instance. This flag is changed only by this function, and does not change spontaneously.
  request Boolean? = true | If missing or true, set the debuggable-state-request flag, that is, request to go into a debuggable state. If present and false, clear the debuggable-state-request flag, that is, resume normal execution. Default is true.
  ! E_unknown_instance_id
debuggableState_getAcknowledge | Queries the debuggable-state-acknowledge flag of an instance.
  -> Boolean | Returns true iff the instance is in a debuggable state, else false.
  ! E_unknown_instance_id

disassembler_getModes | Retrieves a list of supported disassembly modes. The mode name string is used to identify the disassembly mode.
  -> DisassemblyMode[] | List of supported disassembly modes. Empty if the target does not support disassembly. If the target supports disassembly, this must contain at least one element.
  ! E_unknown_instance_id
disassembler_getCurrentMode | Gets a hint from the target about which disassembly mode is best suited to disassemble the memory around the current PC location of the target. It has similar semantics to resource_read(). Debuggers can use this function to implement an 'auto' mode which always displays disassembly in the current mode.
  -> String | Name of the current mode. This is the mode that is best suited to disassemble the current PC location. If the target does not support disassembly, this is an empty string.
  ! E_unknown_instance_id
disassembler_getDisassembly | Disassembles a chunk of memory.
  address NumberU64 | Start disassembling at this address. Must be within minAddr and maxAddr in the memory space. If the set of implemented architectures has strong per-instruction alignment requirements which are not met by 'address', E_unaligned_access must be returned.
  attrib Object? | Transaction attributes for the memory read access. The attributes are represented as key/value pairs as members in the object. See memory_read() for details.
  count NumberU64 | Maximum number of lines to disassemble. Must be > 0.
  maxAddr NumberU64? | Stop disassembling at or shortly after maxAddr. One element is returned that is >= maxAddr. In any case, no more than 'count'+1 elements are returned.
  mode String | Mode name to use for disassembling. This must either be one of the modes returned by disassembler_getModes() or the special mode 'Current' which selects the mode returned by disassembler_getCurrentMode().
  spaceId NumberU64 | Opaque number uniquely identifying the memory space.
  -> DisassemblyLine[] | List of DisassemblyLine Objects containing the disassembly. The length of this array is one element more than the number of returned disassembly lines ([0 to 'count'] + 1). A trailing DisassemblyLine element is appended which only has a valid address member containing the next address to start disassembling from. The 'opcode' and 'disass' members are invalid, and might be missing, for this last element.
  ! E_unknown_instance_id E_unknown_memory_space_id E_data_size_error E_unknown_disassembly_mode E_address_out_of_range E_unaligned_access E_unsupported_attribute_name E_unsupported_attribute_value E_unsupported_attribute_combination
disassembler_disassembleOpcode | Retrieves the disassembly for an individual opcode.
  address NumberU64 | Context for the disassembly. Address of the opcode, for example for addresses of relative branches. If unknown, specify 0.
  context Object? | More context information for the disassembly. The contents of this object depend on the instance and the selected mode. When this is missing, reasonable defaults should be used.
  mode String | Mode name to use for disassembling. This must either be one of the modes returned by disassembler_getModes() or the special mode 'Current' which selects the mode currently returned by disassembler_getCurrentMode().
  opcode NumberU64[] | Opcode to disassemble, in 64-bit units in little-endian format.
  -> DisassemblyLine | DisassemblyLine object containing the disassembly.
  ! E_unknown_instance_id E_unknown_disassembly_mode

perInstanceExecution_setState | Sets the current per-instance execution state of a specific instance.
  enable Boolean | Iff True, enable execution of instructions or processing of work items.
  ! E_unknown_instance_id
perInstanceExecution_getState | Gets the current per-instance execution state of a specific instance.
  -> Object | Object containing one member, 'enable' (Boolean), which is True iff execution is enabled in this instance.
  ! E_unknown_instance_id

step_setup | Sets the 'remaining steps' counter to N steps for a specified instance. Steps are measured in the specified 'units'.
  steps NumberU64 | Number of steps to perform before stopping the simulation time. This overwrites the previous 'remaining steps' counter of the instance. A value of zero cancels a currently running stepping operation. Note: To run the simulation time, simulationTime_run() must be called after calling this function.
  unit String | Unit for steps. Must be one of:\n - "instruction": A step is one executed instruction. Typically, all core models support this unit.\n - "cycle": A step is one cycle. Not all core models support this unit.
  ! E_unknown_instance_id E_unit_not_supported
step_getRemainingSteps | Queries the current 'remaining steps' counter value of an instance. A value of zero means that the instance is not stepping, but is running freely.
  unit String | Unit of the return value. See unit argument of step_setup().
  -> NumberU64 | Number of remaining steps to execute before stopping the simulation time. If zero, this instance is currently not stepping in this unit.
  ! E_unknown_instance_id E_unit_not_supported
step_getStepCounterValue | Queries the current 'step counter' value of an instance in the specified units. This can be used to query and monitor the current instruction count or cycle count of an instance. The step counter is a 64-bit unsigned value that is always increasing and silently wrapping around, so it must always be assumed to have an unknown offset. It can still be used to measure relative step counts.
  unit String | Unit of the return value. See unit argument of step_setup().
  -> NumberU64 | Number of total elapsed steps in this instance so far. This wraps around and so always has an unknown offset. It is still useful to get relative readings.
  ! E_unknown_instance_id E_unit_not_supported

table_getList | Gets the static meta information of all tables exposed by an instance. This information can be used to retrieve the actual volatile data and render this data in a client in a suitable form.
  -> TableInfo[] | List of tables that are exposed by this instance. The client should honor the order of this list when displaying a list of tables.
  ! E_unknown_instance_id
table_read | Reads data from a table in order to display it to the user. The semantics are 'peek' rather than 'bus read'. This must be as free of side effects as possible.
  count NumberU64? | Number of records to read, starting at 'index'. Default is 1. The index 'index'+'count'-1 must be in the range minIndex to maxIndex, else E_index_out_of_range is returned.
  index NumberU64 | The row number from which to start reading. This must be in the range minIndex to maxIndex, else E_index_out_of_range is returned.
  tableId NumberU64 | Opaque table id of the table to read from.
  -> TableReadResult | List of table records that were read from the table. This is an array even if only one record was read. The size of the array is always the same as 'count'.
  ! E_unknown_instance_id E_unknown_table_id E_index_out_of_range
table_write | Writes individual fields in individual table records. The semantics are 'poke' rather than 'bus write'. This should be as free of side effects as possible while keeping all simulation state consistent.
  records TableRecord[] | List of table records to be written. This is an array even if only one record is written. The size of the array determines how many records are written. It is valid to specify a subset of the values of a record to write a subset of table cells, potentially only one.
  tableId NumberU64 | Opaque table id of the table to write to.
  -> TableWriteResult | An object that contains errors, if any occurred when writing cells.
  ! E_unknown_instance_id E_unknown_table_id E_index_out_of_range

checkpoint_save | Saves the state of this instance alone. A checkpoint of the board takes all instances that have this function; they can share the directory.
  checkpointDir String | A directory on the machine where the target instance runs.
  ! E_error_saving_checkpoint
checkpoint_restore | Restores the state of this instance alone. Devices without this function continue with what they were doing. That is fine for a step back within a run. To start again from a checkpoint, reset the simulation once, before the first instance is restored.
  checkpointDir String | A directory on the machine where the target instance runs.
  ! E_error_restoring_checkpoint

*simulationTime_run | Requests to resume the progress of simulation time soon. If simulation time is already running, this function is silently ignored.
*simulationTime_stop | Requests to stop the progress of simulation time soon. If simulation time is already stopped, this function is silently ignored.
*simulationTime_get | Gets the current simulation time in ticks and the run/stop state.
  -> SimulationTimeObject | Object containing the current simulation time in ticks, the tick resolution, and the run/stop state.
*simulation_getInstantiationParameterInfo | Gets the meta information of all instantiation parameters of a not-yet-instantiated simulation.
  prefix String? | Matches whole levels of the parameter's hierarchical name. An empty or missing prefix returns all parameters.
  -> ResourceInfo[] | The parameters. They have no 'rscId'; 'name' is "<instance_path>.<parameter_name>".
*simulation_setInstantiationParameterValues | Sets the instantiation parameter values. They are used for all init-time and run-time parameters at instantiation.
  data InstantiationParameterValue[] | List of instantiation parameter values.
  ! E_unknown_parameter_name E_type_mismatch
*simulation_instantiate | Pre-instantiation clients use this function to instantiate the simulation. It implicitly uses the parameter state that was set up by simulation_setInstantiationParameterValues().
  -> InstantiationResult | Errors and warnings of the instantiation, such as invalid parameter values.
*simulation_requestShutdown | Requests that the simulation destroys itself cleanly. The shutdown might be delayed and is likely to happen after this function returns. Receiving a response to this function call does not mark any special event and does not mean the simulation has been shut down.
*simulation_waitForInstantiation | Returns when the simulation is instantiated and all components are initialised; immediately if they already are.
*simulation_reset | Resets the simulation to the state just after instantiation. Simulation time is not resumed.
  allowPartialReset Boolean? | Accept a partial reset where a full one is not supported.
  ! E_full_reset_not_supported E_simulation_running
)";

std::map<std::string, FunctionInfo, std::less<>> parseFunctions() {
  std::map<std::string, FunctionInfo, std::less<>> infos;
  FunctionInfo* info = nullptr;
  for (std::string_view line : kt::split(kFunctions, '\n')) {
    if (line.empty()) continue;
    const size_t bar = line.find(" | ");
    std::string_view head = kt::trim(line.substr(0, bar));
    const std::string text =
        bar == std::string_view::npos ? "" : kt::replaceAll(line.substr(bar + 3), "\\n", "\n");
    if (line[0] != ' ') {
      const bool isGlobal = head.starts_with('*');
      info = &infos[std::string(head.substr(isGlobal))];
      info->description = text;
      info->retval = {.type = "Null", .description = "Function has no return value."};
      info->args["instId"] = {
          .type = "NumberU64",
          .description =
              isGlobal ? "Clients should omit this argument or specify 0 because this is a global function."
                       : "Opaque number uniquely identifying the target instance.",
          .isOptional = isGlobal};
    } else if (head.starts_with('!')) {
      for (std::string_view error : kt::split(head.substr(2), ' ')) info->errors.emplace_back(error);
    } else if (head.starts_with("->")) {
      info->retval = {.type = std::string(head.substr(3)), .description = text};
    } else {
      const auto words = kt::split(head, ' ', 3);  // name, type, "=" and the default
      const bool isOptional = words[1].ends_with('?');
      ValueInfo& argument = info->args[std::string(words[0])];
      argument = {.type = std::string(words[1].substr(0, words[1].size() - isOptional)),
                  .description = text,
                  .isOptional = isOptional};
      if (words.size() > 3) argument.defval = SorelU64JsonReader(parseJson(words[3])).readValue();
    }
  }
  return infos;
}

}  // namespace

FunctionInfo standardFunctionInfo(std::string_view name) {
  static const auto infos = parseFunctions();
  if (name.starts_with("ec_")) name = "ec_";  // subscribers choose the rest of the name
  const auto found = infos.find(name);
  return found == infos.end() ? FunctionInfo() : found->second;
}

}  // namespace sorel
