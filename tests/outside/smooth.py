# Records a film again and again, and looks for pictures that are missing or there twice. For `trials/smooth`.
import os, sys, threading, time

from steering import ask, end_recording, layer_with, make, numbers, recorder

RATE = 60
HELD_UP = 0.02  # s: a frame of the program that comes so late stands for the next one, too

program, runs, seconds = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])
stalls = []  # of the machine: when, and for how long


def watch(processor):
    os.sched_setaffinity(0, {processor})
    try:
        os.sched_setscheduler(0, os.SCHED_FIFO, os.sched_param(99))
    except PermissionError:
        pass  # then other programs count as stalls, too
    before = time.monotonic()
    while True:
        time.sleep(0.004)
        now = time.monotonic()
        if now - before > HELD_UP:
            stalls.append((now, now - before))
        before = now


def stall_at(moment):
    """The longest around that time, in milliseconds; the recording begins within a quarter of a second."""
    return round(1000 * max((length for end, length in stalls if -0.1 < end - moment < 0.3), default=0))


def processor_time():
    with open(f"/proc/{program}/stat") as stat:
        return sum(map(int, stat.read().rsplit(")", 1)[1].split()[11:13])) / os.sysconf("SC_CLK_TCK")


for processor in os.sched_getaffinity(0):
    threading.Thread(target=watch, args=(processor,), daemon=True).start()
output = recorder("take")
film = make("sources", {"source-type": "com.nemba.velaCast.sources.moviePlayerSource", "filepath": os.path.abspath("film.mp4")})
layer = layer_with(film)
failed = 0
for run in range(runs):
    ask(layer + "/setLive")
    time.sleep(2)
    begin, before = time.monotonic(), processor_time()
    ask(output + "/setLive")
    time.sleep(seconds)
    used = (processor_time() - before) / (time.monotonic() - begin)
    taken = end_recording(output)
    ask(layer + "/setOff")
    seen = numbers(f"-i '{taken}'")
    os.remove(taken)
    steps = [(at / RATE, b - a) for at, (a, b) in enumerate(zip(seen, seen[1:])) if b - a != 1]
    faults = [f"{at:.2f} s: {step:+d}, the machine stood still for {stall_at(begin + at)} ms" for at, step in steps]
    failed += any(not stall_at(begin + at) for at, _ in steps)
    print(f"{len(seen)} pictures, {sum(step == 0 for _, step in steps)} twice, "
          f"{sum(step - 1 for _, step in steps if step > 1)} missing {faults[:8]}; {used:.2f} processors; "
          f"load {os.getloadavg()[0]:.1f}; {len(stalls)} stalls so far")
sys.exit(f"Failed: {failed} of {runs}" if failed else 0)
