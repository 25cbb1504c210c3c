"""Loads tests/programs/questions.c into a processor without a program, controls it, and answers its questions. The
program is built by ./test. Start the simulation first:

  ./run --sorel-server -p -C zep_kalu2_board.kalu2_visualisation.rate_limit-enable=0
  python3 tests/sorel_services.py 7100 build/release/tests/programs/questions.elf"""
import sys

from sorel_client import Sorel

sorel = Sorel(int(sys.argv[1]))
cpu = "component.ZEP_KALU2_Ombra_DRX_710.cpu0"
with open(sys.argv[2], "rb") as file:
    program = file.read()


def words(data):
    return [int.from_bytes(data[i:i + 8], "little") for i in range(0, len(data), 8)]


def call(function, **arguments):
    return sorel.call(cpu, function, **arguments)


def refused(function, **arguments):
    try:
        call(function, **arguments)
    except RuntimeError as error:
        return str(error)


def listen(instance, event, **arguments):
    source = sorel.call(instance, "event_getEventSource", name=event)["evSrcId"]
    return sorel.call(instance, "eventStream_create", evSrcId=source, ecInstId=sorel.own_id, **arguments)


def counts():
    return call("step_getStepCounterValue", unit="instruction"), sorel.call(0, "simulationTime_get")["ticks"]


def let_time_pass():
    """Waits until simulated time has passed, and returns how many instructions ran."""
    instructions, ticks = counts()
    while (now := counts())[1] == ticks:
        pass
    return now[0] - instructions


# The program is loaded in pieces from here, and then some plain data.
def read_piece(tag, position, size, end=False):
    piece = program[position:position + size]
    return {"data": words(piece), "size": len(piece)}


sorel.functions["image_loadDataRead"] = read_piece
call("image_loadDataPull", tag=1, path="questions")
call("image_loadData", data=[0x1122334455667788], size=7, rawAddr=0x38000000, rawSpaceId=0)
assert call("memory_read", spaceId=1, address=0x38000000, byteWidth=1, count=7)["data"] == [0x22334455667788]
assert "is not an ELF file" in refused("image_loadFile", path=__file__)
assert "no access to 0x70000000" in refused("memory_read", spaceId=0, address=0x70000000, byteWidth=4, count=1)
assert [image["path"] for image in call("image_getMetaInfoList")] == ["questions", ""]

# A listener can look at a change at once, while the call that has made the change waits. If the listener fails, so does
# the call.
place, seen = {"spaceId": 0, "address": 0x38000000, "byteWidth": 1, "count": 1}, []


def look(**_):
    seen.extend(call("memory_read", **place)["data"])
    if seen != [5]:
        raise RuntimeError("not what was expected")


sorel.functions["ec_SOREL_STATE_CHANGED"] = look
listen(cpu, "SOREL_STATE_CHANGED")
call("memory_write", data=[5], **place)
assert seen == [5] and refused("memory_write", data=[6], **place) == "not what was expected"
sorel.functions["ec_SOREL_STATE_CHANGED"] = lambda **_: None

# Another client disconnects as soon as nothing refers to it. Otherwise, the board could wait for it forever.
Sorel(int(sys.argv[1]))
assert any(len(sorel.call(0, "instanceRegistry_getList")) == len(sorel.ids) for _ in range(1000))

# Runs three steps, and looks where the program is.
listen(1, "SOREL_SIMULATION_TIME_EVENT")
start = call("disassembler_getDisassembly", spaceId=0, address=0x10000000, count=3, mode="Current")
assert refused("disassembler_getDisassembly", spaceId=0, address=0x10000001, count=1, mode="Current")
assert refused("step_setup", steps=2**64, unit="instruction").find("out of range") > 0
call("step_setup", steps=3, unit="instruction")
sorel.call(0, "simulationTime_run")
while sorel.event()["fields"]["RUNNING"]:
    pass
pc = call("resource_getResourceInfo", group="General", name="pc")["rscId"]
assert call("resource_read", rscIds=[pc])["data"] == [start[-1]["addr"]]

# Runs to the next change of a register, and finds its new value and what the instruction before has changed.
changed = []
sorel.functions["ec_REGISTER_UPDATE"] = lambda fields, **_: changed.append(fields["REGISTER"])
changes = listen(cpu, "REGISTER_UPDATE")
call("eventStream_setTraceRanges", esId=changes, aspect=":pc", ranges=[start[-1]["addr"]] * 2 + [2 ** 64 - 1])
listen(cpu, "SOREL_BREAKPOINT_HIT")
a0 = call("resource_getResourceInfo", group="General", name="a0")["rscId"]
breakpoint_id = call("breakpoint_set", type="register", rscId=a0, rwMode="w")
sorel.call(0, "simulationTime_run")
while "ACCESS_DATA" not in (fields := sorel.event()["fields"]):
    pass
while sorel.event()["fields"]["RUNNING"]:
    pass
assert fields["ACCESS_DATA"] == call("resource_read", rscIds=[a0])["data"]
call("breakpoint_delete", bptId=breakpoint_id)
assert changed == [call("resource_getResourceInfo", group="General", name="t0")["rscId"]]

# The core can be held while time continues.
sorel.call(0, "simulationTime_run")
assert "E_" not in str(call("perInstanceExecution_setState", enable=False))
assert let_time_pass() == 0
assert sorel.call(0, "perInstanceExecution_getStateAll") == {"enabledSet": [], "disabledSet": [sorel.ids[cpu]]}
call("step_setup", steps=1000, unit="cycle")  # these cycles pass nevertheless
while sorel.event()["fields"]["RUNNING"]:
    pass
sorel.call(0, "simulationTime_run")
call("perInstanceExecution_setState", enable=True)
while let_time_pass() == 0:
    pass
call("debuggableState_setRequest")
assert let_time_pass() == 0 and call("debuggableState_getAcknowledge")
call("debuggableState_setRequest", request=False)
assert refused("image_loadFile", path=sys.argv[2]).find("running") > 0

# The event at the end of the simulation has the time.
listen(0, "SOREL_SHUTDOWN_LEAVE")

# An interrupt from here makes the program ask its questions.
def answer(fields, **_):
    clock = 0x11
    if fields["OPERATION"] == clock:
        call("semihosting_return", retval=1000000000)
    else:
        call("semihosting_notImplemented")


def read(fields, **_):
    global output, said_good_night
    output += b"".join(word.to_bytes(8, "little") for word in fields["DATA"])[:fields["SIZE"]]
    if output.endswith(b"night"):  # the program goes to sleep as soon as this function returns
        said_good_night = counts()[1]
        interrupt()


def interrupt():
    call("table_write", tableId=0, records=[{"index": 100, "row": {"PENDING": True}}])


sorel.functions["ec_SOREL_SEMIHOSTING_CALL_EXTENSION"] = answer
sorel.functions["ec_SOREL_SEMIHOSTING_OUTPUT"] = read
listen(cpu, "SOREL_SEMIHOSTING_CALL_EXTENSION", syncEc=True)
listen(cpu, "SOREL_SEMIHOSTING_OUTPUT", syncEc=True)
listen(cpu, "SOREL_SEMIHOSTING_INPUT_REQUEST")
while not call("table_read", tableId=0, index=100)["data"][0]["row"]["ENABLED"]:
    pass  # the program isn't there yet
assert refused("table_write", tableId=0, records=[{"index": 100, "row": {"PRIORITY": 8}}])
output, paused = b"", False
interrupt()
try:
    while True:
        event = sorel.event()
        fields = event["fields"]
        if "SIZEHINT" in fields and not paused:
            # A program can be held or paused while it waits for input, and then asks again.
            call("debuggableState_setRequest")
            while not call("debuggableState_getAcknowledge"):
                pass
            call("debuggableState_setRequest", request=False)
            sorel.call(0, "simulationTime_stop")
            while sorel.event()["fields"].get("RUNNING", True):
                pass
            sorel.call(0, "simulationTime_run")
            paused = True
        elif "SIZEHINT" in fields:
            call("semihosting_provideInputData", fDes=0, data=words(b"Ada\n"), size=4)
except ConnectionError:
    assert output == b"It is 1000000000\nName? Hello Ada\nGood night", output
    assert fields == {} and 0 < event["time"] - said_good_night < 10**12, "it didn't wake up"
print("All answered")
