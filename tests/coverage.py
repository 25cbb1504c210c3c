"""Runs a program until it ends or a --timelimit is over, and prints which lines of a source file never ran.
Lines that the compiler has optimized away aren't listed, nor are functions that the linker has left out because nothing
calls them. make OPTIMIZE=-O0 LDFLAGS=-Wl,--no-gc-sections keeps both. Start the simulation first:

  ./run --sorel-server -p build/release/firmware/power.elf
  python3 tests/coverage.py 7100 build/release/firmware/power.elf power.c"""
import os
import re
import subprocess
import sys

from sorel_client import Sorel

port, program, source = sys.argv[1:]
sorel = Sorel(int(port))
cpu = "component.ZEP_KALU2_Ombra_DRX_710.cpu0"

table = subprocess.check_output(["riscv64-unknown-elf-objdump", "-w", "--dwarf=decodedline", program], text=True)
# Functions that the linker has left out begin at 0.
table = re.sub(r"^\S+ +\d+ +0\b.*?(?= - +\w+$)", "", table, flags=re.MULTILINE | re.DOTALL)
# Lines belong to the file that was named last. After the end of a function, that is the unit's own file again.
rows = r"^CU: (.+):$|^(\S.*):(?:\[\+\+])?$|^(\S.*?) +(\d+) +0x(\w+) .*x$| - +\w+$"
files, own = {}, ""  # the lines of each file that fits, by the address where they begin
for unit, path, name, line, address in re.findall(rows, table, re.MULTILINE):
    if not line:
        own = unit or own
        file = os.path.normpath(path or own)
    elif not file.endswith(name):  # with DWARF 5, the table doesn't name the header that a unit begins with
        if f"/{source}".endswith(f"/{name}"):
            sys.exit(f"{program} doesn't say in which folder {name} is. Build it with the option -gdwarf-4")
    elif f"/{file}".endswith(f"/{source}") or f"/{source}".endswith(f"/{file}"):  # either can lack folders
        files.setdefault(file, {}).setdefault(int(address, 16), set()).add(int(line))
if not files:
    sys.exit(f"{program} has no lines of {source}. Was it built with the option -g?")
if len(files) > 1 and source not in files:
    sys.exit(f"Please name one of them with its folder: {', '.join(sorted(files))}")
lines = files.get(source) or files.popitem()[1]

# Each address stops the program once.
hits = sorel.call(cpu, "event_getEventSource", name="SOREL_BREAKPOINT_HIT")["evSrcId"]
sorel.call(cpu, "eventStream_create", evSrcId=hits, ecInstId=sorel.own_id)
breakpoints = {sorel.call(cpu, "breakpoint_set", type="code", spaceId=0, address=a): lines[a] for a in lines}
missed = set().union(*lines.values())
try:
    while True:
        sorel.call(0, "simulationTime_run")
        hit = sorel.event()["fields"]["BPT_ID"]
        missed -= breakpoints[hit]
        while sorel.call(0, "simulationTime_get")["running"]:
            pass
        sorel.call(cpu, "breakpoint_delete", bptId=hit)
except ConnectionError:  # the program has ended
    print(f"{source}: lines {sorted(missed)} never ran")
