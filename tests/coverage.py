"""Runs a program to its end, or that of a --timelimit, and tells which lines of a source file never ran.
Start the simulation first:

  ./run --sorel-server -p build/release/firmware/power.elf
  python3 tests/coverage.py 7100 build/release/firmware/power.elf power.c"""
import re
import subprocess
import sys

from sorel_client import Sorel

port, program, source = sys.argv[1:]
sorel = Sorel(int(port))
cpu = "component.ZEP_KALU2_Ombra_DRX_710.cpu0"
pc = sorel.call(cpu, "resource_getResourceInfo", group="General", name="pc")["rscId"]

table = subprocess.check_output(["riscv64-unknown-elf-objdump", "-w", "--dwarf=decodedline", program], text=True)
lines = {}  # by the address where they begin
for line, address in re.findall(rf"^{re.escape(source)} +(\d+) +0x(\w+) .*x$", table, re.MULTILINE):
    lines.setdefault(int(address, 16), set()).add(int(line))
if not lines:
    sys.exit(f"{program} has no lines of {source}")

# Each address stops the program once.
breakpoints = {a: sorel.call(cpu, "breakpoint_set", type="code", spaceId=0, address=a) for a in lines}
missed = set().union(*lines.values())
try:
    while True:
        sorel.call(0, "simulationTime_run")
        while sorel.call(0, "simulationTime_get")["running"]:
            pass
        address = sorel.call(cpu, "resource_read", rscIds=[pc])["data"][0]
        sorel.call(cpu, "breakpoint_delete", bptId=breakpoints.pop(address))
        missed -= lines[address]
except ConnectionError:  # the program has ended
    print(f"{source}: lines {sorted(missed)} never ran")
