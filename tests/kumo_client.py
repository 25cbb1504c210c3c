"""Runs a program like a debugger, over the KUMO interface. Start the simulation first, then this script with its port:
./run --kumo-server -p PROGRAM"""
import socket
import struct
import sys


class Kumo:
    """A channel to the server. Once it is attached to a target, it can make calls and receive callbacks.

    Packets consist of values: numbers have 32 bits, texts end with a zero byte, and bytes are sent as they are. In
    calls, texts follow their lengths, and some flags have one byte. So this loads a program:
    call(140, 6, "a.elf", bytes([1, 0]), 1, "")
    """

    def __init__(self, port, target=None):
        with socket.create_connection(("127.0.0.1", port)) as connection:
            self.stream = connection.makefile("rwb")
        self.callbacks = []
        self.identification, self.channel = self.receive(2)
        if target:
            self.attach(target)

    def send(self, *values):
        packet = b"".join(value if isinstance(value, bytes) else value.encode() + b"\0"
                          if isinstance(value, str) else struct.pack("<I", value & 0xFFFFFFFF)
                          for value in values)
        self.stream.write(struct.pack("<I", len(packet)) + packet)
        self.stream.flush()

    def receive(self, words=0):
        """The next packet, or its words if their number is given. Empty if the server has gone."""
        length = self.stream.read(4)
        packet = self.stream.read(struct.unpack("<I", length)[0]) if len(length) == 4 else b""
        if words and not packet:
            raise ConnectionError("The simulation has ended.")
        return struct.unpack_from(f"<{words}I", packet) if words else packet

    def attach(self, target):
        self.send(7, target)  # an unknown one gets no answer
        self.send(0, 6, 17, "PRVO_VERSION 2.0", 0)  # without this, packets have another debugger's layout
        if self.receive(2) != (7, 0):
            raise RuntimeError(f"There is no target {target}")
        self.receive()

    def call(self, number, *arguments, words=0):
        """Makes a call and returns its result, as bytes or as words. Callbacks that come first are kept."""
        self.send(0, number, *arguments)
        while (packet := self.receive()).startswith(b"\1"):
            self.callbacks.append(self.answer(packet))
        if not packet:
            raise ConnectionError("The simulation has ended.")
        assert struct.unpack_from("<2I", packet) == (0, number), packet
        return struct.unpack_from(f"<{words}I", packet, 8) if words else packet[8:]

    def callback(self):
        """The next callback: its number and its arguments. None if the server has gone."""
        return self.callbacks.pop(0) if self.callbacks else self.answer(self.receive())

    def answer(self, packet):
        if not packet:
            return None
        number = struct.unpack_from("<I", packet, 4)[0]
        if number == 2:  # the program's output: tells the program that all of it was taken
            self.send(2, 2, len(packet) - 16)
        return number, packet[8:]


if __name__ == "__main__":
    cpu = Kumo(int(sys.argv[1]), "cpu0")
    print(f"The program starts at {cpu.call(115, words=1)[0]:#x}")
    cpu.call(4, bytes(number in (2, 5) for number in range(14)))  # the callbacks to receive
    cpu.call(17)  # run
    while happened := cpu.callback():
        number, arguments = happened
        if number == 2:
            print(arguments[8:].decode(errors="replace"), end="")
        elif number == 5:  # 0 means stopped; it is repeated for each change during a stop, such as a new breakpoint
            print("Mode", struct.unpack("<2I", arguments)[0])
