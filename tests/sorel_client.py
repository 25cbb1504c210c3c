#!/usr/bin/env python3
"""Looks into a running simulation and steers it. Start one first: ./run --sorel-server -a PROGRAM"""
import json
import socket
import sys


class Sorel:
    """Calls the functions of everything that the simulation consists of."""

    def __init__(self, port=7100):
        self.stream = socket.create_connection(("localhost", port)).makefile("rwb")
        self.send(b"CONNECT / SorelRpc/1.0\r\nSupported-Formats: SorelJson\r\n\r\n")
        while self.stream.readline() != b"\r\n":
            pass
        self.own_id, self.calls, self.events = 0, 0, []
        me = self.call(0, "instanceRegistry_registerInstance", instName="client.python", uniquify=True)
        self.own_id = me["instId"]
        self.ids = {i["instName"]: i["instId"] for i in self.call(0, "instanceRegistry_getList")}

    def send(self, data):
        self.stream.write(data)
        self.stream.flush()

    def receive(self):
        self.stream.read(len("SorelJson:"))
        length = int(b"".join(iter(lambda: self.stream.read(1), b":")))
        return json.loads(self.stream.read(length + 1))

    def call(self, instance, function, **arguments):
        """The function's result. Events that come first are kept."""
        self.calls += 1
        target = self.ids[instance] if isinstance(instance, str) else instance
        request = {"jsonrpc": "2.0", "id": self.own_id << 32 | self.calls, "method": function,
                   "params": {"instId": target, **arguments}}
        text = json.dumps(request).encode()
        self.send(b"SorelJson:%d:%s\n" % (len(text), text))
        while (answer := self.receive()).get("id") != request["id"]:
            if "method" in answer:
                self.events.append(answer["params"])
        if "error" in answer:
            raise RuntimeError(f"{function}: {answer['error']}")
        return answer["result"]

    def event(self):
        """The next event, when it comes."""
        return self.events.pop(0) if self.events else self.receive()["params"]


if __name__ == "__main__":
    board = "component.ZEP_KALU2_Ombra_DRX_710.zep_kalu2_board."
    uart, ram, engine = board + "UART0", board + "ssram1", "framework.SimulationEngine"
    sorel = Sorel(*map(int, sys.argv[1:]))
    print(len(sorel.ids), "instances")

    registers = {r["name"]: r["rscId"] for r in sorel.call(uart, "resource_getList")}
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
    print(f"Stopped after {time['ticks'] / time['tickHz']:.6f} simulated seconds")
    sorel.call(engine, "simulation_requestShutdown")
