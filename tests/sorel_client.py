"""Looks into a simulation and controls it. Start the simulation first, then this script with the simulation's port:
./run --sorel-server -p build/release/firmware/demo.elf"""
import json
import socket
import sys


class Sorel:
    """A client that can call the functions of all parts of the simulation. Each thread needs its own client."""

    def __init__(self, port):
        with socket.create_connection(("127.0.0.1", port)) as connection:
            self.stream = connection.makefile("rwb")
        self.stream.write(b"CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n")
        self.stream.flush()
        while self.stream.readline().strip():
            pass
        self.own_id, self.calls, self.answers, self.events = 0, 0, {}, []
        # Functions of this client, by name. Others can call them while call() or event() waits.
        self.functions = functions = {}
        # This one doesn't use `self`. Otherwise, a client that a notebook has replaced would stay connected, and the
        # board would wait for its answers.
        functions["instance_getFunctionInfo"] = lambda **_: dict.fromkeys(functions, {})
        me = self.call(0, "instanceRegistry_registerInstance", instName="client.python", uniquify=True)
        self.own_id = me["instId"]
        self.ids = {i["instName"]: i["instId"] for i in self.call(0, "instanceRegistry_getList")}

    def send(self, **message):
        text = json.dumps({"jsonrpc": "2.0", **message}).encode()
        self.stream.write(b"SorelJson:%d:%s\n" % (len(text), text))
        self.stream.flush()

    def receive(self):
        """Takes the next message: a request to serve, or the answer to a call."""
        while not (line := self.stream.readline()).startswith(b"SorelJson:"):  # after Ctrl-C: the rest of a message
            if not line:
                raise ConnectionError("The simulation has ended.")
        message = json.loads(line.split(b":", 2)[2])
        if "method" in message:
            self.serve(message)
        else:
            self.answers[message["id"]] = message

    def serve(self, request):
        name, arguments, answer = request["method"], request["params"], {"result": None}
        arguments.pop("instId", None)  # that is this client
        try:
            if name in self.functions:
                answer = {"result": self.functions[name](**arguments)}
            elif name.startswith("ec_"):
                self.events.append(arguments)
            else:
                answer = {"error": {"code": 0xE110, "message": f"This client has no function {name}."}}
        except Exception as error:
            answer = {"error": {"code": 0xEF00, "message": repr(error)}}
            if name.startswith("ec_"):  # the sender ignores the error, but this script must see it
                raise
        finally:
            if "id" in request:
                self.send(id=request["id"], **answer)

    def call(self, instance, function, **arguments):
        """Calls a function and returns its result. Events that come first are kept."""
        self.calls += 1
        own_call = self.own_id << 32 | self.calls
        target = self.ids[instance] if isinstance(instance, str) else instance
        self.send(id=own_call, method=function, params={"instId": target, **arguments})
        while own_call not in self.answers:
            self.receive()
        answer = self.answers.pop(own_call)
        result = answer.get("result")
        # If some of several addresses or registers have failed, they are listed next to the data, each with a code.
        if error := answer.get("error") or isinstance(result, dict) and result.get("error"):
            if isinstance(error, list) and function.startswith("memory"):
                error = f"no access to {error[0]:#x}"
            raise RuntimeError(f"{function}: {error}")
        return result

    def event(self):
        """Waits for the next event, and returns it."""
        while not self.events:
            self.receive()
        return self.events.pop(0)


if __name__ == "__main__":
    board = "component.ZEP_KALU2_Ombra_DRX_710.zep_kalu2_board."
    uart, ram, engine = board + "UART0", board + "ssram1", "framework.SimulationEngine"
    cpu = "component.ZEP_KALU2_Ombra_DRX_710.cpu0"
    sorel = Sorel(int(sys.argv[1]))
    print(len(sorel.ids), "instances")

    registers = {r["name"]: r["rscId"] for r in sorel.call(uart, "resource_getList")}
    # "data" holds only numbers. Texts, such as the processor's first register, are in "strings".
    values = sorel.call(uart, "resource_read", rscIds=[*registers.values()][:5])["data"]
    for name, value in zip(registers, values):
        print(f"{name} = {value:#x}")
    sorel.call(uart, "resource_write", rscIds=[registers["shutdown_tag"]], data=[], strings=["Bye"])

    place = {"spaceId": 0, "address": 0x100, "byteWidth": 1, "count": 8}
    sorel.call(ram, "memory_write", data=[0x1122334455667788], **place)
    print(f"Memory holds {sorel.call(ram, 'memory_read', **place)['data'][0]:#x}")

    source = sorel.call(engine, "event_getEventSource", name="SOREL_SIMULATION_TIME_EVENT")["evSrcId"]
    sorel.call(engine, "eventStream_create", evSrcId=source, ecInstId=sorel.own_id)
    sorel.call(engine, "simulationTime_run")
    while sorel.call(engine, "simulationTime_get")["ticks"] == 0:
        pass
    sorel.call(engine, "simulationTime_stop")
    while sorel.event()["fields"]["RUNNING"]:
        pass
    time = sorel.call(engine, "simulationTime_get")
    pc = sorel.call(cpu, "resource_getResourceInfo", group="General", name="pc")["rscId"]
    address = sorel.call(cpu, "resource_read", rscIds=[pc])["data"][0]
    print(f"Stopped at {address:#x}, after {time['ticks'] / time['tickHz']:.6f} simulated seconds")
    sorel.call(engine, "simulation_requestShutdown")
