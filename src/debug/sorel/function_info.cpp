#include "debug/sorel/function_info.h"

#include "framework/text.h"

namespace sorel {

namespace {

// One paragraph for each function: its name and description; "name type" and description of each argument,
// with
// '?' behind an optional one's type; "-> type" and description of the result; "!" and the errors. Every
// function has the argument "instId", which is optional for those that are marked with '*'.
constexpr std::string_view kFunctions = R"(
instance_getProperties | Gets all properties of an instance. Numbers may be given as numbers or strings.
  -> Map[String]Value | All properties.
  ! E_unknown_instance_id
instance_ping | Answers with the payload, which shows that the instance can be reached.
  payload Value? | Any value.
  -> Value | The payload, or Null without one.
  ! E_unknown_instance_id
instance_checkFunctionSupport | Tells whether an instance supports all given functions with all given arguments.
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
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_function_name E_function_already_registered
instance_unregisterProxyFunction | Internal infrastructure function: withdraws a proxy function. Clients never need to call this.
  name String | Name of the function.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_function_name

instanceRegistry_registerInstance | Registers a new instance in the global instance registry and assigns an instance id ('instId') to it.
  instName String | Hierarchical name whose levels are separated by dots and are C identifiers. The first level is the instance's class: 'component', 'client' or 'framework'.
  channelId NumberU64? | Mandatory for in-process instances, ignored for TCP clients.
  uniquify Boolean? | Only for client instances: add a number to the name if it is taken.
  sendIntegersAsObjects Boolean? | For TCP clients that read JSON: send integers of more than 32 bits as {"__SorelU64H":high,"__Sorel64L":low}.
  -> InstanceInfo | The instance id and the name that were assigned.
  ! E_invalid_instName E_instance_already_registered
instanceRegistry_unregisterInstance | Unregisters an instance from the instance registry.
  aInstId NumberU64 | The instance to unregister. It isn't called 'instId' because the call is addressed to the registry.
  -> Null | Function has no return value.
  ! E_unknown_instance_id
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
  -> Null | Function has no return value.
  ! E_unknown_instance_id
perInstanceExecution_getStateAll | Gets the execution state of all instances in the system that support per-instance execution control. This is a convenience function, calling perInstanceExecution_getState() on all instances in the system that support it.
  -> Object | 'enabledSet' and 'disabledSet', lists of instance ids.
tcpServer_start | Starts the Sorel server listening on a port in the range [minPort to maxPort].
  maxPort NumberU64 | Highest port.
  minPort NumberU64 | Lowest port.
  -> NumberU64 | The port.
  ! E_server_already_running E_data_size_error
tcpServer_stop | Stops the running Sorel server. Any instances connected using TCP are automatically unregistered in the process.
  -> Null | Function has no return value.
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
  -> Null | Function has no return value.
  ! E_already_connected E_unknown_hostname E_socket_error E_not_compatible E_connection_refused E_timeout
service_disconnect | Disconnects from an already connected Sorel service server.
  hostname String | Host of the server.
  port NumberU64 | Port of the server.
  -> Null | Function has no return value.
  ! E_socket_error E_not_connected

event_getEventSources | Gets the event sources of an instance.
  -> EventSourceInfo[] | Names, descriptions and fields.
  ! E_unknown_instance_id
event_getEventSource | Gets one event source by its name.
  name String | Name of the event source.
  -> EventSourceInfo | Its description and fields.
  ! E_unknown_instance_id E_unknown_event_source
eventStream_create | Subscribes to an event source: each event calls a function of the receiving instance. A counter stream counts events and calls only as counterMode says.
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
  ! E_unknown_instance_id E_unknown_event_source_id E_unknown_event_field E_unsupported_argument_value E_unsupported_option_name E_error_creating_event_stream E_error_enabling_event_stream
eventStream_destroy | Ends a subscription.
  esId NumberU64 | Event stream id.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id
eventStream_enable | Enables an event stream. Enabling an enabled one does nothing.
  esId NumberU64 | Event stream id.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_error_enabling_event_stream
eventStream_disable | Disables an event stream. Disabling a disabled one does nothing.
  esId NumberU64 | Event stream id.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_error_disabling_event_stream
eventStream_getCounter | Gets the value of a counter stream.
  esId NumberU64 | Event stream id.
  -> NumberU64 | The value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_a_counter
eventStream_setTraceRanges | Lets only events pass for which (start & mask) <= (value & mask) <= (end & mask) holds for one of the ranges.
  aspect String | The value to check: ':pc' for the program counter, or the name of a field.
  esId NumberU64 | Event stream id.
  ranges NumberU64[] | Triples of start, end and mask. An empty list lets all events pass.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_getState | Gets the current state of what the event source reports changes of.
  esId NumberU64 | Event stream id.
  -> EventState | Values by field name.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_flush | Sends buffered events.
  esId NumberU64 | Event stream id.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_setOptions | Changes options of an event stream.
  esId NumberU64 | Event stream id.
  options Map[String]Value | Options of the event source.
  -> Null | Function has no return value.
  ! E_unknown_instance_id E_unknown_event_stream_id E_not_supported_for_event_source
eventStream_action | Executes the action of a breakpoint.
  esId NumberU64 | Event stream id.
  action BreakpointAction | The action.
  -> Null | Function has no return value.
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
memory_getSidebandInfo | Gets what else is known of an address.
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
  rwMode String? | Accesses that hit: 'r', 'w' or 'rw'.
  dontStop Boolean? | Report the hit without stopping.
  noCallback Boolean? | Stop without reporting the hit.
  action BreakpointAction? | An eventStream_* function that runs on every hit.
  conditions Map[String]Value? | Additional conditions. See breakpoint_getAdditionalConditions().
  syncEc Boolean? | Synchronous callback behaviour.
  -> NumberU64 | Breakpoint id ('bptId'). This is specific to the instance.
  ! E_unknown_instance_id E_unsupported_argument_combination E_invalid_rwMode E_invalid_breakpoint_condition E_error_setting_breakpoint
breakpoint_delete | Deletes the specified breakpoint.
  bptId NumberU64 | Breakpoint id.
  -> Null | Function has no return value.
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

checkpoint_save | Saves the state of an instance.
  checkpointDir String | A directory on the machine where the target instance runs.
  -> Null | Function has no return value.
  ! E_error_saving_checkpoint
checkpoint_restore | Restores the state of an instance.
  checkpointDir String | A directory on the machine where the target instance runs.
  -> Null | Function has no return value.
  ! E_error_restoring_checkpoint

*simulationTime_run | Requests to resume the progress of simulation time soon. If simulation time is already running, this function is silently ignored.
  -> Null | Function has no return value.
*simulationTime_stop | Requests to stop the progress of simulation time soon. If simulation time is already stopped, this function is silently ignored.
  -> Null | Function has no return value.
*simulationTime_get | Gets the current simulation time in ticks and the run/stop state.
  -> SimulationTimeObject | Object containing the current simulation time in ticks, the tick resolution, and the run/stop state.
*simulation_getInstantiationParameterInfo | Gets the meta information of all instantiation parameters of a not-yet-instantiated simulation.
  prefix String? | Matches whole levels of the parameter's hierarchical name. An empty or missing prefix returns all parameters.
  -> ResourceInfo[] | The parameters. They have no 'rscId'; 'name' is "<instance_path>.<parameter_name>".
*simulation_setInstantiationParameterValues | Sets the instantiation parameter values. They are used for all init-time and run-time parameters at instantiation.
  data InstantiationParameterValue[] | List of instantiation parameter values.
  -> Null | Function has no return value.
  ! E_unknown_parameter_name E_type_mismatch
*simulation_instantiate | Pre-instantiation clients use this function to instantiate the simulation. It implicitly uses the parameter state that was set up by simulation_setInstantiationParameterValues().
  -> InstantiationResult | Errors and warnings of the instantiation, such as invalid parameter values.
*simulation_requestShutdown | Requests that the simulation destroys itself cleanly. The shutdown might be delayed and is likely to happen after this function returns. Receiving a response to this function call does not mark any special event and does not mean the simulation has been shut down.
  -> Null | Function has no return value.
*simulation_waitForInstantiation | Answers once the simulation is instantiated and all components are initialised; at once if that is already so.
  -> Null | Function has no return value.
*simulation_reset | Resets the simulation to the state just after instantiation. Simulation time is not resumed.
  allowPartialReset Boolean? | Accept a partial reset where a full one is not supported.
  -> Null | Function has no return value.
  ! E_full_reset_not_supported E_simulation_running
)";

std::map<std::string, FunctionInfo, std::less<>> parseFunctions() {
  std::map<std::string, FunctionInfo, std::less<>> infos;
  FunctionInfo* info = nullptr;
  for (std::string_view line : kt::split(kFunctions, '\n')) {
    if (line.empty()) continue;
    const size_t bar = line.find(" | ");
    std::string_view head = kt::trim(line.substr(0, bar));
    const std::string text(bar == std::string_view::npos ? "" : line.substr(bar + 3));
    if (line[0] != ' ') {
      const bool isGlobal = head.starts_with('*');
      info = &infos[std::string(head.substr(isGlobal))];
      info->description = text;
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
      const size_t space = head.find(' ');
      const bool isOptional = head.ends_with('?');
      const std::string_view type = head.substr(space + 1, head.size() - space - 1 - isOptional);
      info->args[std::string(head.substr(0, space))] = {
          .type = std::string(type), .description = text, .isOptional = isOptional};
    }
  }
  return infos;
}

}  // namespace

FunctionInfo standardFunctionInfo(std::string_view name) {
  static const auto infos = parseFunctions();
  const auto found = infos.find(name);
  return found == infos.end() ? FunctionInfo() : found->second;
}

}  // namespace sorel
