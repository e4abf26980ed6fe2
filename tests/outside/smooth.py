# Records a film again and again, and looks for pictures that are missing or there twice. For `trials/smooth`.
import os, sys, time

from numbered import ask, end_recording, layer_with, make, numbers, recorder

program, runs, seconds = sys.argv[1], int(sys.argv[2]), int(sys.argv[3])


def processor_time():
    with open(f"/proc/{program}/stat") as stat:
        return sum(map(int, stat.read().rsplit(")", 1)[1].split()[11:13])) / os.sysconf("SC_CLK_TCK")


output = recorder("take")
film = make("sources", {"source-type": "com.nemba.velaCast.sources.moviePlayerSource", "filepath": os.path.abspath("film.mp4")})
layer = layer_with(film)
faults = 0
for run in range(runs):
    ask(layer + "/setLive")
    time.sleep(2)
    ask(output + "/setLive")
    before, begin = processor_time(), time.monotonic()
    time.sleep(seconds)
    used = (processor_time() - before) / (time.monotonic() - begin)
    taken = end_recording(output)
    ask(layer + "/setOff")
    seen = numbers(f"-i '{taken}'")
    os.remove(taken)
    steps = [(f"{at / 60:.2f} s", b - a) for at, (a, b) in enumerate(zip(seen, seen[1:])) if b - a != 1]
    faults += bool(steps)
    print(f"{len(seen)} pictures, {sum(step == 0 for _, step in steps)} twice, "
          f"{sum(step - 1 for _, step in steps if step > 1)} missing {steps[:8]}; {used:.2f} processors; "
          f"load {os.getloadavg()[0]:.1f}")
sys.exit(f"Failed: {faults} of {runs}" if faults else 0)
