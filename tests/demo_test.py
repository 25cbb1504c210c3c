"""Tests a program on the board, here firmware/demo.c. To test yours, copy this file together with sorel_client.py.
Copies need BUILD=FOLDER/build/release in the environment to find the simulator. pytest can run them, too."""
import atexit
import contextlib
import functools
import os
import re
import socket
import subprocess
import sys
import threading
import unittest

from sorel_client import Sorel

CPU = "component.ZEP_KALU2_Ombra_DRX_710.cpu0"
BUILD = os.environ.get("BUILD", os.path.dirname(os.path.abspath(__file__)) + "/../build/release")
for display in "DISPLAY", "WAYLAND_DISPLAY", "SDL_VIDEODRIVER":
    os.environ.pop(display, None)  # on a desktop, the boards' windows would take the keyboard


class Board:
    """A board that runs a program, from the first call of run(). Each board finds free ports, so many can run at a
    time."""

    def __init__(self, program, *options):
        self.program = program
        self.process = subprocess.Popen(
            [BUILD + "/bin/kalu2", program, "--sorel-server", "--print-port-number", "--timelimit", "60",
             *(f"-Czep_kalu2_board.telnetterminal{i}.mode=raw" for i in range(3)), *options],
            stdout=subprocess.PIPE, text=True, errors="replace",
            start_new_session=True)  # Ctrl-C and a notebook's stop button reach only the script
        atexit.register(self.process.terminate)
        self.printed, self.ports = [], {}  # lines of standard output, with those of the program's printf()
        while len(self.ports) < 4:  # three serial ports, and the server for scripts
            line = self.process.stdout.readline()
            if port := re.match(r"(\w+).* port (\d+)$", line):
                self.ports[port[1]] = int(port[2])
                continue
            self.printed.append(line)
            if not line or line.startswith("Error"):
                raise RuntimeError("The board hasn't started: " + "".join(self.printed))
        self.reader = threading.Thread(target=self.read, daemon=True)
        self.reader.start()
        self.serial = self.connect(0)
        self.sorel = Sorel(self.ports["Sorel"])

    def read(self):
        with self.process:  # waits for its end
            for line in self.process.stdout:
                self.printed.append(line)
                if re.match("Trap |Error|assertion |Info: Simulation is stopping", line):  # why a test is about to fail
                    print(line, end="", file=sys.stderr)

    def connect(self, port, timeout=10):
        """Connects to a serial port, 0 to 2, and returns a file. Its read(n) returns what has arrived, up to n bytes, and
        only waits if nothing has."""
        with socket.create_connection(("127.0.0.1", self.ports[f"telnetterminal{port}"])) as connection:
            connection.settimeout(timeout)
            return connection.makefile("rwb", buffering=0)  # keeps the connection open until this file is closed

    def read_until(self, end):
        """Returns what the program sends to the first serial port, up to a prompt or another text."""
        text = b""
        while not text.endswith(end):
            try:
                byte = self.serial.read(1)
            except TimeoutError:
                raise TimeoutError(f"The board has only sent {text}") from None
            if not byte:
                raise EOFError(f"The board has ended after {text}")
            text += byte
        return text

    def run(self, cycles=None):
        """Runs the program for a number of cycles, of 40 ns each at 25 MHz, or without a limit."""
        while self.sorel.call(0, "simulationTime_get")["running"]:  # the last run had no limit
            self.sorel.call(0, "simulationTime_stop")
        if cycles == 0:
            return
        self.sorel.call(CPU, "step_setup", steps=cycles or 0, unit="cycle")
        self.sorel.call(0, "simulationTime_run")
        while cycles and self.sorel.call(0, "simulationTime_get")["running"]:
            pass

    @functools.cached_property
    def symbols(self):
        return subprocess.check_output(["riscv64-unknown-elf-nm", "-CS", self.program], text=True)

    def symbol(self, name):
        """The address and size of a function or variable. There must be exactly one with this name. If a C++ function
        is overloaded, add the types of its parameters."""
        pattern = rf"^(\w+) (?:(\w+) )?. {re.escape(name)}(?:\([^()]*\)(?: const)?)?$"
        found = set(re.findall(pattern, self.symbols, re.MULTILINE))  # a constructor is listed twice
        if len(found) != 1:
            similar = re.findall(rf".*(?<!\w){re.escape(name)}(?!\w).*", self.symbols)
            hint = "The compiler may leave out functions, and variables that aren't volatile. Similar:"
            raise LookupError("\n".join([f"{self.program} has {len(found)} symbols named {name}.", hint, *similar]))
        return [int(number or "4", 16) for number in found.pop()]  # assembler code may leave the size out

    def address(self, name):
        return self.symbol(name)[0]

    def variable(self, name):
        """The value of a variable of up to 64 bits, as an unsigned number. Make it volatile, or it may be old."""
        address, size = self.symbol(name)
        [value] = self.sorel.call(CPU, "memory_read", spaceId=0, address=address, byteWidth=1, count=size)["data"]
        return value

    def wait(self):
        """Waits until the program has ended, and returns its exit code. Meanwhile, the board can call this script."""
        with contextlib.suppress(ConnectionError):
            while True:
                self.sorel.receive()
        self.reader.join()
        return self.process.returncode

    def end(self):
        self.process.terminate()
        for client in self.serial, self.sorel.stream:  # the board would wait until they have read everything
            with contextlib.suppress(ConnectionError):
                client.close()
        self.reader.join()


class Demo(unittest.TestCase):
    def setUp(self):
        self.board = Board(BUILD + "/firmware/demo.elf")
        self.addCleanup(self.board.end)
        self.board.run()

    def test_echoes_what_it_hears(self):
        self.assertRegex(self.board.serial.readline(), b"Hello from the board")
        self.board.serial.write(b"ping\r")
        self.assertEqual(self.board.serial.readline(), b"ping\r\n")
        self.assertEqual(self.board.variable("characters"), 5)


if __name__ == "__main__":
    unittest.main()
