# Plays films in the program, and compares its recording with what ffmpeg decodes. For `trials/joined`.
import array, json, os, subprocess, sys, time

from steering import ask, end_recording, layer_with, make, numbers, recorder

RATE, SAMPLES = 30, 16000
BUSY = 0.05  # of the pictures may be passed over by a machine that has other things to do
output = recorder("take")


def beeps(path):
    """When each begins, in seconds."""
    raw = subprocess.run(f"ffmpeg -nostdin -v error -i '{path}' -vn -ac 1 -ar {SAMPLES} -f s16le -", shell=True, check=True,
                         stdout=subprocess.PIPE).stdout
    samples = array.array("h", raw)
    loud = [at / 1000 for at in range(len(samples) // 16) if max(samples[at * 16:at * 16 + 16]) > 3000]
    return [time for before, time in zip([-9] + loud, loud) if time - before > 0.3]


def without_repeats(pictures):
    return [each for before, each in zip([None] + pictures, pictures) if each != before]


def play(path):
    """The faults of one film."""
    expected = without_repeats(numbers(f"-i {path} 2>/dev/null"))
    length = len(expected) / RATE
    source = make("sources", {"source-type": "com.nemba.velaCast.sources.moviePlayerSource", "filepath": os.path.abspath(path)})
    layer = layer_with(source)
    ask(output + "/setLive")
    time.sleep(1)
    ask(layer + "/setLive")
    time.sleep(length + 3)
    taken = end_recording(output)
    ask(layer + "/setOff")

    recorded = numbers(f"-i '{taken}'")
    seen = without_repeats(recorded)
    begin = next(at for at, each in enumerate(recorded) if each)
    end = len(recorded) - next(at for at, each in enumerate(reversed(recorded)) if each)
    missing = [each for each in expected if each and each not in set(seen)]
    backwards = sum(b < a for a, b in zip(expected, expected[1:])), sum(b < a for a, b in zip(seen, seen[1:]))
    heard, told = beeps(taken), beeps(path)
    seconds = [at / RATE for at in range(1, end) if recorded[at] != recorded[at - 1] and recorded[at] % RATE == 0]
    apart = [min((beep - second for beep in heard), key=abs, default=9) for second in seconds]
    print(f"{path}: {len(expected)} pictures, {len(missing)} missing {missing[:8]}; {length:.2f} s took {(end - begin) / RATE:.2f}; "
          f"{len(told)} beeps, heard {len(heard)}, apart from their pictures by {min(apart, default=9):.2f} to "
          f"{max(apart, default=9):.2f} s; told {json.loads(ask(source['links']['self']))['data']['attributes'].get('summary')}")
    os.remove(taken)
    return [name for name, is_wrong in {
        "pictures": len(missing) > len(expected) * BUSY, "order": backwards[1] > backwards[0] + 1, "speed": abs((end - begin) / RATE - length) > 0.5,
        "beeps": len(heard) != len(told), "step": max(map(abs, apart), default=9) > 0.1}.items() if is_wrong]


faults = {path: found for path in sys.argv[1:] if (found := play(path))}
sys.exit(f"Failed: {faults}" if faults else 0)
