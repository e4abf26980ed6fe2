# The user of the playhead's trial. Runs in the folder that `trials/playhead` has made.
import os, random, subprocess, sys, time

from steering import ask, end_recording, layer_with, make, numbers, recorder

ROUNDS = int(os.environ.get("PLAYHEAD_ROUNDS", 25))
SEED = int(os.environ.get("PLAYHEAD_SEED", time.time()))
LEFT, RIGHT, HEIGHT, PLAY = 712, 956, 640, 648  # of the playhead, and the button that plays or pauses
OTHER_BUTTONS = 607, 628, 669  # to the start, back and forth


def number():
    return numbers("-f png_pipe -i -", input=ask("picture?format=png&width=320"))[0]


def moves():
    """Whether the program shows other pictures within the time that a seek may take on a busy machine."""
    time.sleep(0.5)
    before = number()
    for _ in range(12):
        time.sleep(0.3)
        now = number()
        if 0 < now - before < 150:
            return True
        before = now
    return False


# ---- The hand

def mouse(*steps):
    subprocess.run(["xdotool", *map(str, steps)], check=True)


def x(part):
    return round(LEFT + (RIGHT - LEFT) * part)


def place():
    return random.uniform(0.02, 0.6)


def click():
    mouse("mousemove", x(place()), HEIGHT, "mousedown", 1, "sleep", random.choice((0.01, 0.08, 0.2, 0.5)), "mouseup", 1)


def drag(during=()):
    steps = []
    for _ in range(random.randint(1, 12)):
        steps += ["mousemove", x(place()), HEIGHT, "sleep", random.choice((0.01, 0.03, 0.1))]
    mouse("mousemove", x(place()), HEIGHT, "mousedown", 1, *steps, *during, "sleep", random.choice((0, 0.4)), "mouseup", 1)


def drag_with_menu():
    """A menu opens during the drag, and has the button's release."""
    drag(random.choice((("click", 3), ("key", "alt+l"))) + ("sleep", 0.3))
    mouse("key", "Escape", "sleep", 0.1, "key", "Escape")


def press(*buttons):
    for button in buttons:
        mouse("mousemove", button, HEIGHT, "click", 1, "sleep", random.choice((0, 0.05, 0.3)))


def remote(*commands):
    for command in commands:
        ask(f"{source['links']['self']}/media-control/{command}")


GESTURES = {
    "click": click, "drag": drag, "drag with menu": drag_with_menu,
    "button": lambda: press(random.choice(OTHER_BUTTONS)), "pause and play": lambda: press(PLAY, PLAY),
    "remote seek": lambda: remote(f"seektotime:{random.uniform(0, 15):.2f}"),
    "remote wind": lambda: remote(random.choice(("rewind", "fastforward", "skiptostart"))),
    "remote pause and play": lambda: remote("pause", "play")}


def rounds(kind):
    frozen = 0
    for at in range(ROUNDS):
        names = random.choices(list(GESTURES), k=random.randint(1, 5))
        for name in names:
            GESTURES[name]()
            time.sleep(random.choice((0, 0, 0.1, 0.6)))
        if not moves():
            frozen += 1
            print(f"{kind}: frozen at {number()} after {', '.join(names)}")
            subprocess.run(["scrot", "-o", f"frozen{frozen}.png"])
            remote("pause", "skiptostart", "play")
    print(f"{kind}: {ROUNDS} rounds, frozen after {frozen}")
    return frozen


def look_around():
    """A film that stands still shows each place that is sought, and stays there."""
    remote("pause")
    wrong = 0
    for _ in range(5):
        before = number()
        random.choice((click, drag))()
        time.sleep(3)
        there = number()
        time.sleep(0.5)
        wrong += there == before or number() != there
    remote("play")
    print(f"Standing still: {wrong} of 5 places wrong")
    return wrong + (not moves())


def put_on_air(source):
    ask(layer_with(source) + "/setLive")
    mouse("mousemove", 400, 200, "click", 1, "sleep", 1)
    if not moves():
        sys.exit("It does not play")


random.seed(SEED)
print("Seed", SEED)
film, second = (os.path.abspath(name) for name in ("film.mp4", "second.mp4"))
recording = recorder("take")
source = make("sources", {"source-type": "com.nemba.velaCast.sources.moviePlayerSource", "filepath": film})
put_on_air(source)
ask(recording + "/setLive")
faults = rounds("Film")
taken = end_recording(recording)
faults += look_around()
seen = numbers(f"-i '{taken}'")
changes = [0] + [at for at in range(1, len(seen)) if seen[at] != seen[at - 1]] + [len(seen)]
stills = sorted((b - a for a, b in zip(changes, changes[1:])), reverse=True)
print(f"Recorded {len(seen)} pictures; the longest times without a new one: {[round(each / 30, 1) for each in stills[:8]]} s")

for kind, attributes in (
        ("Last recording", {"source-type": "com.nemba.velaCast.sources.lastRecordingSource"}),
        ("Playlist", {"source-type": "HYPlaylistSource", "playlistItems": [
            {"index": 0, "filepath": film}, {"index": 1, "filepath": second}]})):
    source = make("sources", attributes)
    put_on_air(source)
    subprocess.run(["scrot", "-o", kind + ".png"])
    faults += rounds(kind)
sys.exit(f"{faults} faults" if faults else 0)
