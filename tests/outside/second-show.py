# The user of two shows. Runs in the folder that `trials/second-show` has made.
import json, os, random, subprocess, sys, time

from steering import ask, end_recording, layer_with, make, recorder, show

DURATION = int(os.environ.get("SECOND_SHOW_SECONDS", 600))
SEED = int(os.environ.get("SECOND_SHOW_SEED", time.time()))
BETWEEN_PRESSES, PATIENCE = 30, 3  # s
PANELS = (1285, 46), (1398, 46), (1530, 46), (1560, 463), (275, 46), (1583, 83)  # the buttons that open them
KEYS = "F5", "F6", "F7", "F8", "1", "e"  # of the layers on air
WORDS = "Ines Varga", "1 : 0", "Lied 12", "Pause bis 15:10", "Gäste & Heim", "eine lange Zeile, die nicht aufhört", "e", "21"


# ---- Hands

def x(*steps):
    return subprocess.run(["xdotool", *map(str, steps)], stdout=subprocess.PIPE, stderr=subprocess.DEVNULL, text=True).stdout.split()


def windows(name):
    return x("search", "--onlyvisible", "--name", name)


def questions():
    command = os.environ["VELA_SOURCE_DIR"] + "/tests/outside/questions"
    return subprocess.run(command, stdout=subprocess.PIPE, text=True).stdout.split()


class Window:
    """Places in it are those of a window of 1600 × 1000."""

    def __init__(self, name, left):
        self.id = windows(name)[0]
        x("windowsize", "--sync", self.id, 1600, 970, "windowmove", self.id, left, 0, "sleep", 1)

    def to(self, place):
        return "mousemove", "--window", self.id, *place

    def click(self, *place):
        x(*self.to(place), "sleep", 0.1, "click", 1, "sleep", 0.5)

    def drag(self, start, end, during=()):
        x(*self.to(start), "sleep", 0.2, "mousedown", 1)
        for step in range(1, 9):
            x(*self.to([round(a + (b - a) * step / 8) for a, b in zip(start, end)]), "sleep", 0.08)
        for action in during: action()
        x("sleep", 0.4, "mouseup", 1, "sleep", 0.5)

    def activate(self):
        x("windowactivate", "--sync", self.id, "sleep", 0.3)


def is_in_use(window):
    return x("getactivewindow") == [window.id]


def press(*keys):
    for key in keys: x("key", key, "sleep", 0.3)


def write(text):
    x("type", "--delay", 30, text)
    time.sleep(0.3)


def row(number):
    return 420, 123 + 52 * number


def switch(number):
    return 548, 123 + 52 * number


def select(number):
    """One of tomorrow's layers. Above it may be open ones."""
    tomorrow.click(*row(0))
    press(*["ctrl+Down"] * number)


# ---- What has come of it

def picture(name):
    if gallery := os.environ.get("VELA_GALLERY"): subprocess.run(["scrot", "-o", "-q", "50", f"{gallery}/{name}.jpg"])


def fault(text):
    faults.append(text)
    print(f"{time.time() - begin:7.1f} FAULT {text}")
    subprocess.run(["scrot", "-o", f"fault{len(faults)}.png"])


def data(path):
    return json.loads(ask(path))["data"]


def states(show):
    return [each["attributes"]["live-state"] in ("live", "startup") for each in data(show + "/layers")]


def others():
    return [each["links"]["self"] for each in data("/api/v1/documents") if each["links"]["self"] != air_show]


def layers():
    """Of the show for tomorrow: the types, from the top."""
    return [each["attributes"].get("name", "") for each in data(others()[0] + "/layers")]


# ---- The work for tomorrow

def add_layer():
    if len(layers()) > 8: return delete_layer()
    press("ctrl+shift+l")
    write(random.choice(("lower", "lower", "logo", "single", "pip", "comment")))
    press("Return")


def title():
    """Answers the row of a text, or None."""
    rows = [at for at, name in enumerate(layers()) if "Lower" in name and at < 10]
    return random.choice(rows) if rows else None


def edit_text(ends=True):
    at = title()
    if at is None: return add_layer()
    select(at)
    tomorrow.click(900, 600)
    press("ctrl+a")
    write(random.choice(WORDS))
    if ends: random.choice((lambda: press("Return"), lambda: press("Escape"), lambda: tomorrow.click(1290, 250), lambda: None))()


def any_row():
    return random.randrange(max(1, min(len(layers()), 9)))


def delete_layer():
    select(any_row())
    press("Delete")
    time.sleep(0.5)
    if questions(): press("Tab", "space")  # it is on air


def move_layer():
    tomorrow.drag(row(any_row()), row(any_row()))


def use_source():
    tomorrow.drag((130, random.choice((152, 200, 250))), (400, random.choice((300, 600))))


def add_media():
    press("ctrl+shift+m")
    time.sleep(1)
    write(os.path.abspath(random.choice(("film.mp4", "picture.png", "song.flac", "damaged.mp4", "missing.mp4"))))
    press("Return")
    time.sleep(1)
    press("Escape", "Escape")


def save_as():
    press("ctrl+shift+s")
    time.sleep(1)
    write(os.path.abspath(random.choice(("Tomorrow", "Evening", "Sunday"))))
    press("Return")
    time.sleep(1)
    if random.random() < 0.5: press("Tab", "space")  # "Replace"
    time.sleep(1)
    press("Escape", "Escape")


def undo():
    press(*["ctrl+z"] * random.randint(1, 8), *["ctrl+shift+z"] * random.randint(0, 8))


def on_air():
    """Tomorrow's show has a rehearsal."""
    tomorrow.click(712, 46)
    time.sleep(1)
    press("Escape")  # a warning
    tomorrow.click(*switch(any_row()))
    time.sleep(3)
    tomorrow.click(712, 46)
    time.sleep(1)


def third_show():
    press("ctrl+shift+n")
    time.sleep(4)
    press("ctrl+shift+l")
    write("lower")
    press("Return", "1", "space", "ctrl+w")
    time.sleep(1)
    press("Tab", "space")  # "Don't Save"
    time.sleep(1)


def look_around():
    for place in random.choices(PANELS, k=2):
        tomorrow.click(*place)
        time.sleep(1)
        write("1e")
        press("Escape", "Escape")


def keys():
    tomorrow.click(*random.choice(((1290, 250), (780, 210), (120, 700), row(0))))
    press("1", "e", "space", "plus", "Down", "ctrl+l", "Tab", "1", "Up")


def preferences():
    press("ctrl+comma")
    time.sleep(1)
    write("1e")
    press("Tab", "Tab", "Escape")
    for window in windows("^General$"): x("windowactivate", "--sync", window, "key", "alt+F4", "sleep", 0.5)


STEPS = {  # and how often
    "add a layer": (4, add_layer), "edit a text": (8, edit_text), "delete a layer": (1, delete_layer), "move a layer": (3, move_layer),
    "use a source": (3, use_source), "add media": (3, add_media), "save": (3, lambda: press("ctrl+s")), "save as": (2, save_as),
    "undo": (3, undo), "a rehearsal": (1, on_air), "a third show": (1, third_show), "look around": (2, look_around), "keys": (2, keys),
    "preferences": (1, preferences), "duplicate": (1, lambda: press("ctrl+d")), "a variant": (2, lambda: press("ctrl+shift+d"))}


# ---- What is open while the other show is served

def question():
    press("ctrl+shift+l")
    write("lower")
    press("Return", "ctrl+w")


def panel(key="ctrl+shift+s", *more):
    press(key)
    time.sleep(1)
    for each in more: write(each), press("Return")


OPEN = {
    "nothing": lambda: None, "a half-typed text": lambda: edit_text(False), "a question": question,
    "a file panel": panel, "a question on a file panel": lambda: panel("ctrl+shift+s", os.path.abspath("Air")),
    "a panel to open": lambda: panel("ctrl+o"), "an error": lambda: panel("ctrl+o", os.path.abspath("Broken.hyshow")),
    "media to choose": lambda: panel("ctrl+shift+m"), "the new-show window": lambda: panel("ctrl+n"),
    "a popover": lambda: tomorrow.click(*random.choice(PANELS)), "the list of layers": lambda: press("ctrl+shift+l"),
    "a menu": lambda: press("alt+l"), "preferences": lambda: panel("ctrl+comma")}


def close_all():
    """Back to tomorrow's window, without whatever is open there."""
    tomorrow.activate()
    press("Escape", "Escape")
    for name in None, "^Save", "^Open", "^Add Media", "^New Show$", "^velaCast$":
        for window in windows(name) if name else questions():
            x("windowactivate", "--sync", window, "key", "Escape", "sleep", 0.3)
    for window in windows("^New Show$") + windows("^General$"): x("windowactivate", "--sync", window, "key", "alt+F4", "sleep", 0.5)
    tomorrow.activate()
    if not is_in_use(tomorrow): fault("Tomorrow's window doesn't get the keyboard")


# ---- The show on air

def obeys(number, hand, how):
    """Switches a layer, which does so at once."""
    wanted[number] = not wanted[number]
    pressed = time.time()
    hand()
    while states(air_show) != wanted:
        if time.time() > pressed + PATIENCE:
            fault(f"{how} of layer {number + 1}: {states(air_show)} instead of {wanted}")
            wanted[:] = states(air_show)
            break
        time.sleep(0.03)
    delays.append(time.time() - pressed)
    switches.append((pressed, number, wanted[number]))
    time.sleep(0.9)  # a press right after a change means what was seen before


def serve():
    what = random.choice(list(OPEN))
    OPEN[what]()
    time.sleep(0.5)
    print(f"{time.time() - begin:7.1f} {what}")
    picture(f"{time.time() - begin:06.1f} with {what}")
    if states(air_show) != wanted:
        fault(f"{states(air_show)} without a key, instead of {wanted}")
        wanted[:] = states(air_show)
    number = random.randrange(4)
    obeys(number, lambda: press(KEYS[number]), KEYS[number])
    number = random.randrange(6)
    obeys(number, lambda: air.click(*switch(number)), "Live")
    if random.random() < 0.5:
        number = random.randrange(6)
        air.click(*random.choice(((1290, 250), (780, 210), (120, 700))))
        obeys(number, lambda: press(KEYS[number]), KEYS[number])
    if what == "nothing":  # one hand drags
        tomorrow.drag(row(0), row(1), [lambda: obeys(0, lambda: press(KEYS[0]), "F5 during a drag")])
    close_all()


def pictures(path):
    """What the recording shows: for each picture the six stripes, and what lies below them."""
    size = 32 * 18
    reader = subprocess.Popen(["ffmpeg", "-v", "error", "-i", path, "-an", "-vf", "scale=32:18:flags=area,format=gray", "-fps_mode",
                               "passthrough", "-f", "rawvideo", "-"], stdout=subprocess.PIPE)
    while len(picture := reader.stdout.read(size)) == size:
        yield [picture[4 * 32 + 4 * stripe + 1] > 127 for stripe in range(6)], picture[10 * 32:]


def compare(path):
    shown, still, strange, count = None, None, 0, 0
    seen = []
    for count, (stripes, below) in enumerate(pictures(path)):
        if still is None: still = below
        strange += max(abs(a - b) for a, b in zip(below, still)) > 24
        if shown is not None: seen += [(count / 25, at, now) for at, (now, before) in enumerate(zip(stripes, shown)) if now != before]
        shown = stripes
    print(f"{count + 1} pictures, {len(seen)} changes, {len(switches)} presses, {strange} pictures with another title")
    asked = [(pressed - recorded, at, state) for pressed, at, state in switches]
    if [each[1:] for each in seen] != [each[1:] for each in asked]:
        fault("The recording shows other changes than those that were asked for")
        with open("changes.json", "w") as file: json.dump({"seen": seen, "asked": asked}, file)
    else:
        late = [a[0] - b[0] for a, b in zip(seen, asked)]
        print(f"Changes are seen {min(late):.2f} to {max(late):.2f} s after the press")
    if strange: fault("Something else on air has changed")


random.seed(SEED)
print("Seed", SEED)
begin, faults, delays, switches = time.time(), [], [], []
air, tomorrow, air_show = Window("^Air", 0), Window("^Tomorrow", 1600), show()

make("layers", {"layerType": "com.nemba.marbeck.layer.lowerthirds", "input-values": {"hyGroup_Text__Title": "Tonight"}})
for stripe in reversed(range(6)):
    layer_with(make("sources", {"source-type": "com.nemba.velaCast.sources.imageSource",
                                "filepath": os.path.abspath(f"stripe{stripe}.png")}))
air.activate()
for number, key in enumerate(KEYS):
    air.click(*row(number))
    air.click(918, 407)
    press(key)
air.click(*switch(6))
take = recorder("take")
ask(air_show + "/setLive")
ask(take + "/setLive")
recorded = time.time()
time.sleep(4)  # the title comes in
wanted = [False] * 6 + [True]
tomorrow.activate()
while time.time() < begin + DURATION:
    serve()
    last = time.time()
    while time.time() < last + BETWEEN_PRESSES:
        name = random.choices(list(STEPS), [each[0] for each in STEPS.values()])[0]
        STEPS[name][1]()
        time.sleep(random.choice((0.2, 0.5, 2)))
        picture(f"{time.time() - begin:06.1f} {name}")
        if is_in_use(air):
            fault(f"The keyboard is in the show on air after: {name}")
            close_all()
    close_all()
compare(end_recording(take))
print(f"{len(switches)} presses took {max(delays):.2f} s at most, half of them {sorted(delays)[len(delays) // 2]:.2f} s")
sys.exit(f"{len(faults)} faults" if faults else 0)
