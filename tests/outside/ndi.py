# What the trial "ndi" tries, in the folder and on the computers "near" and "far" that it has made. The program runs on the
# near one; cameras, and whoever receives it, on the far one. What a part finds wrong is told at the end.
import array, glob, json, os, plistlib, re, shutil, statistics, subprocess, sys, time

SECONDS = int(os.environ.get("NDI_SECONDS", 60))
PARTS = os.environ.get("NDI_PARTS", "hd full_hd comings_and_goings formats two_programs failsafe started_anew").split()
BIN = os.environ["VELA_BIN"]
faults, running = [], []


def start(computer, *command, log, **environment):
    """A program on that computer; what it says is in the log."""
    process = subprocess.Popen(["./on", computer, *command], env=dict(os.environ, **environment), text=True,
                               stdin=subprocess.PIPE, stdout=open(log, "w"), stderr=subprocess.STDOUT)
    running.append(process)
    return process


def peer(computer, *arguments, log):
    return start(computer, BIN + "/vela_ndi_peer", *map(str, arguments), log=log)


def stop(process):
    if process.poll() is None:
        process.terminate()
        process.wait(60)
    running.remove(process)


def tell(process, line):
    print(line, file=process.stdin, flush=True)


def blame(what):
    print("  FAULT:", what)
    faults.append(what)


def expect(what, condition, seconds=30):
    """How long it took."""
    begin = time.time()
    while time.time() < begin + seconds:
        try:
            if condition():
                print(f"  {what}: after {time.time() - begin:.1f} s")
                return True
        except (OSError, subprocess.CalledProcessError):
            pass
        time.sleep(0.1)
    blame(f"{what}: not in {seconds} s")
    return False


# ---- velaCast

class Program:
    """One velaCast with an empty show, steered through remote control."""
    def __init__(self, computer, width, height, rate, outputs=(), asked=()):
        """`asked`: further addresses at which it looks for sources."""
        self.computer, self.home = computer, os.path.abspath(f"{computer}/home")
        shutil.rmtree(self.home, ignore_errors=True)
        os.makedirs(self.home + "/.config", mode=0o700)
        os.makedirs(self.home + "/run", mode=0o700)
        with open(self.home + "/.config/com.nemba.velaCast.plist", "wb") as file:
            plistlib.dump({"HYHTTPServerEnabled": True, "HYShowsMayReachEverything": True, "NMDiagnosticsPermission": False,
                           "HYUserDefaultsNMMNDISettings": {"extraIPs": dict.fromkeys(asked, "")}}, file)
        show = self.home + "/Trial.hyshow"
        shutil.copytree(os.environ["VELA_SOURCE_DIR"] + "/resources/Templates/Blank.hyshow", show)
        with open(show + "/Document.plist", "rb") as file:
            document = plistlib.load(file)
        document["documentState"]["showController"]["showSettings"].update(width=width, height=height, frameRate={
            "value": 1, "timescale": rate, "epoch": 0, "flags": 1})
        document["documentState"]["outputDestinations"] = list(outputs)
        with open(show + "/Document.plist", "wb") as file:
            plistlib.dump(document, file)
        nobody = "unix:path=/dev/null"
        self.process = start(computer, BIN + "/velacast", show, log=f"{computer}/velacast.log", HOME=self.home,
                             XDG_RUNTIME_DIR=self.home + "/run", QT_QPA_PLATFORM="offscreen", LANG="C.UTF-8",
                             DBUS_SESSION_BUS_ADDRESS=nobody)
        expect(f"velaCast runs on the {computer} computer", lambda: self.ask("/api/v1/documents"), 60)
        self.show = self.ask("/api/v1/documents")[0]["links"]["self"]

    def ask(self, path, body=None, method="POST"):
        data = [] if body is None else ["-X", method, "-d", json.dumps(body)]
        answer = subprocess.run(["./on", self.computer, "curl", "-fsS", "http://127.0.0.1:8989" + path, *data],
                                check=True, capture_output=True).stdout
        return json.loads(answer)["data"] if answer else None

    def devices(self):
        return {each["id"]: each["attributes"]["name"] for each in self.ask("/api/v1/devices")}

    def put_on_air(self, device):
        expect(f"{device} is found", lambda: device in self.devices())
        source = self.ask(self.show + "/sources", {"source-type": "com.nemba.velaCast.sources.deviceVideoSource"})
        self.ask(source["links"]["self"], {"video-device-id": device, "audio-device-id": device}, "PATCH")
        layer = self.ask(self.show + "/layers", {"layerType": "com.nemba.marbeck.layer.singlevideo", "input-values": {
            "hyIn_VideoSourceAImage": source["id"]}})
        self.ask(layer["links"]["self"] + "/setLive")
        return source["links"]["self"]

    def start_output(self, kind, **settings):
        output = self.ask(self.show + "/output-destinations", {
            "output-destination-type": "com.nemba.velaCast.outputDestination." + kind, "settings": settings})
        path = output["links"]["self"]
        self.ask(path + "/setLive")
        expect(f"the output {kind} is live", lambda: self.ask(path)["attributes"]["live-state"] == "live")
        return path

    def processors(self, seconds):
        """How many it needs in that time."""
        used, begin = self.processor_seconds(), time.time()
        time.sleep(seconds)
        return (self.processor_seconds() - used) / (time.time() - begin)

    def processor_seconds(self):
        pid = subprocess.run(["pgrep", "-f", f"^{BIN}/velacast {self.home}"], capture_output=True, text=True).stdout.split()
        with open(f"/proc/{pid[0]}/stat") as file:
            fields = file.read().rsplit(")", 1)[1].split()
        return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def report(log):
    with open(log) as file:
        return file.read()


# ---- What is seen

def number_in(program, path):
    """What the camera's picture says, as the program shows it at that path; none without a camera."""
    png = subprocess.run(["./on", program.computer, "curl", "-fsS", f"http://127.0.0.1:8989{path}/picture?format=png&width=640"],
                         check=True, capture_output=True).stdout
    grey = subprocess.run("ffmpeg -v error -i - -vf scale=160:90:flags=area,format=gray -f rawvideo -".split(), input=png,
                          check=True, capture_output=True).stdout
    bits = [grey[90 // 16 * 160 + int((bit + 0.5) * 8)] for bit in range(20)]
    number = sum(1 << bit for bit in range(20) if bits[bit] > 128)
    return number if number and not any(90 < value < 165 for value in bits) else None


def lives(program, path, least=0):
    """Whether pictures come that count on, from `least` up."""
    before = number_in(program, path)
    time.sleep(0.2)
    after = number_in(program, path)
    return before is not None and after is not None and least <= before < after


def judge(recording):
    """Counts its pictures as the peer does, and answers how many ms the sound is behind the picture at each clap."""
    grey = f"ffmpeg -v error -i {recording} -vf scale=160:90:flags=area,format=gray -fps_mode passthrough -f rawvideo -"
    counted = subprocess.run(f"{grey} | {BIN}/vela_ndi_peer judge", shell=True, check=True, capture_output=True, text=True)
    print("  recorded:", "\n    ".join(line for line in counted.stdout.splitlines() if not line.startswith("flash")))
    stamps = subprocess.run(f"ffprobe -v error -select_streams v -show_entries packet=pts_time -of csv=p=0 {recording}",
                            shell=True, check=True, capture_output=True, text=True).stdout
    times = sorted(float(each.strip(",")) for each in stamps.split())
    raw = subprocess.run(f"ffmpeg -v error -i {recording} -af aresample=async=1:first_pts=0 -ac 1 -ar 16000 -f s16le -",
                         shell=True, check=True, capture_output=True).stdout
    samples, beeps, quiet = array.array("h", raw), [], -1
    for at, sample in enumerate(samples):
        if abs(sample) > 1500:
            if at / 16000 - quiet > 0.3:
                beeps.append(at / 16000)
            quiet = at / 16000
    flashes = [times[int(each)] for each in re.findall(r"flash (\d+)", counted.stdout)]
    return [(min(beeps, key=lambda beep: abs(beep - flash), default=9) - flash) * 1000 for flash in flashes]


def judge_claps(what, apart):
    if not apart:
        return blame(what + ": no claps")
    middle = statistics.median(apart)
    print(f"  {what}: sound after picture by {min(apart):.0f} to {max(apart):.0f} ms, median {middle:.0f}, of {len(apart)}")
    if abs(middle) > 40:
        blame(what + ": claps")


# ---- The parts

def bare(width, height, seconds=12):
    """The processors that a sender and a receiver of the same pictures need without velaCast, and how they fare."""
    sender = peer("far", "send", "Bare", f"width={width}", f"height={height}", log="sender.log")
    receiver = peer("near", "receive", "Bare", seconds, log="receiver.log")
    expect("the receiver has all", lambda: "left in" in report("receiver.log"), seconds + 30)
    stop(sender)
    told = report("receiver.log")
    print("  without velaCast:", *re.findall(r"pictures .*|longest pause.*", told), sep="\n    ")
    pictures, used = re.findall(r"sent (\d+),.* processor ([\d.]+)", report("sender.log"))[-1]
    return float(used) / int(pictures) * 60 + float(re.search(r"processor ([\d.]+)", told)[1]) / seconds


def pictures_and_claps(width, height):
    """A camera on air, recorded, and received again, all at once."""
    load, least = os.getloadavg()[0], bare(width, height)
    camera = peer("far", "send", "Cam", f"width={width}", f"height={height}", log="camera.log")
    program = Program("near", width, height, 60)
    program.put_on_air("DEBIAN (Cam)")
    program.start_output("ndi")
    time.sleep(10)  # "once it runs"
    receiver = peer("far", "receive", "velaCast NDI", SECONDS + 12, log="receiver.log")
    time.sleep(2)
    alone = program.processors(10)
    recording = program.start_output("fileRecording", location=os.getcwd(), filename=f"take{height}")
    used = program.processors(SECONDS)
    program.ask(recording + "/setOff")
    expect("the receiver has all", lambda: "left in" in report("receiver.log"))
    told = report("receiver.log")
    print("  received:", "\n    ".join(line for line in told.splitlines() if not line.startswith(("metadata", "event"))))
    judge_claps("recording", judge(glob.glob(f"take{height}*")[0]))
    for clock in "arrival", "timecode":
        if not (found := re.search(rf"by {clock}: .* median (-?\d+)", told)) or abs(int(found[1])) > 40:
            blame(f"claps by {clock}")
    print(f"  processors: {alone:.2f} for the program, {alone / least:.1f} times the {least:.2f} of a sender and a receiver "
          f"alone; {used:.2f} with its recording; load {load:.0f} to {os.getloadavg()[0]:.0f}")
    stop(program.process)
    stop(camera)


def hd():
    pictures_and_claps(1280, 720)


def full_hd():
    pictures_and_claps(1920, 1080)


def comings_and_goings():
    camera = peer("far", "send", "Cam", "from=1000", log="camera.log")
    program = Program("near", 640, 360, 30, asked=["10.7.7.1"])
    program.put_on_air("DEBIAN (Cam)")
    expect("the camera is on air", lambda: lives(program, program.show))
    expect("the camera is told", lambda: "tally program=1" in report("camera.log"))

    stop(camera)
    expect("the camera is missed", lambda: number_in(program, program.show) is None)
    camera = peer("far", "send", "Cam", "from=100000", log="camera.log")
    expect("it comes back", lambda: lives(program, program.show, 100000))

    namesake = peer("near", "send", "Cam", "from=900000", log="namesake.log")
    expect("both are listed", lambda: {name.split(":")[0] for name in program.devices().values() if "Cam" in name} ==
           {"DEBIAN (Cam) @10.7.7.1", "DEBIAN (Cam) @10.7.7.2"})
    time.sleep(10)
    if not 100000 < (number_in(program, program.show) or 0) < 900000:
        blame("a namesake took its place")
    stop(namesake)

    stop(camera)
    other = peer("far", "send", "Other", log="other.log")  # takes the port
    time.sleep(1)
    camera = peer("far", "send", "Cam", "from=200000", log="camera.log")
    expect("it comes back under another address", lambda: lives(program, program.show, 200000))
    complaints = lambda: report("near/velacast.log").count("Can't capture from DEBIAN (Cam)")
    before = complaints()
    subprocess.run(["./on", "far", "ip", "link", "set", "eth0", "down"], check=True)
    expect("a pulled cable is told", lambda: complaints() > before)
    time.sleep(10)
    subprocess.run(["./on", "far", "ip", "link", "set", "eth0", "up"], check=True)
    subprocess.run(["./on", "far", "ip", "route", "add", "default", "via", "10.7.7.254", "dev", "eth0"], check=False)
    expect("the cable is back", lambda: lives(program, program.show, 200000))
    for process in camera, other, program.process:
        stop(process)


def formats():
    """All that may change while a camera is on air."""
    camera = peer("far", "send", "Cam", log="camera.log")
    program = Program("near", 640, 360, 30)
    program.put_on_air("DEBIAN (Cam)")
    expect("the camera is on air", lambda: lives(program, program.show))
    for change in ("width=1920 height=1080", "width=641 height=361", "width=1280 height=720 padding=64", "format=BGRA",
                   "format=BGRX", "format=RGBA", "format=UYVA", "format=UYVY fields=1", "fields=0 rate=25", "rate=59.94",
                   "sound=44100", "sound=96000", "channels=1", "channels=8", "channels=0", "channels=2 stamps=zero",
                   "stamps=none", "stamps=own sound=48000"):
        for each in change.split():
            tell(camera, each)
        time.sleep(1.5)
        expect(change, lambda: lives(program, program.show), 10)
    stop(program.process)
    stop(camera)


def two_programs():
    """The one's program is a source of the other, though both send under one name."""
    camera = peer("far", "send", "Cam", log="camera.log")
    near, far = Program("near", 640, 360, 30), Program("far", 640, 360, 30)
    near.put_on_air("DEBIAN (Cam)")
    near.start_output("ndi")
    far.put_on_air("DEBIAN (velaCast NDI)")
    expect("the second shows the first one's program", lambda: lives(far, far.show))
    far.start_output("ndi")
    expect("the first sees the second, which has another name", lambda: "DEBIAN (velaCast NDI 2)" in near.devices())
    expect("the second still shows the first", lambda: lives(far, far.show))
    for program in near, far:
        print(f"  listed on the {program.computer} one:", *(name for name in program.devices().values() if "(" in name),
              sep="\n    ")
        stop(program.process)
    stop(camera)


def failsafe():
    """Receivers turn to another source when the program is gone."""
    camera = peer("far", "send", "Cam", "from=900000", log="camera.log")
    time.sleep(3)
    chosen = {"FailsafeSourceName": "DEBIAN (Cam)", "FailsafeSourceIP": "10.7.7.2"}
    program = Program("near", 640, 360, 30, [{"type": "HYNDIWriterOutputDestination", "initiallyLive": True,
                                              "ndiSenderSettings": {"FailsafeSource": chosen}}])
    receiver = peer("far", "receive", "velaCast NDI", 25, log="receiver.log")
    expect("the program is received", lambda: "begins" in report("receiver.log"))
    time.sleep(5)
    stop(program.process)
    expect("the receiver has all", lambda: "left in" in report("receiver.log"), 60)
    if "number 900" not in report("receiver.log"):
        blame("the failsafe source did not take over")
    stop(camera)


def started_anew():
    """The one's program is shown by the other, which turns to its failsafe source while that program is started anew."""
    camera = peer("near", "send", "Cam", "from=1000", log="camera.log")
    spare = peer("far", "send", "Spare", "from=900000", log="spare.log")
    far = Program("far", 640, 360, 30)
    shown = lambda: number_in(far, far.show) or 0
    sender = {"type": "HYNDIWriterOutputDestination", "initiallyLive": True, "ndiSenderSettings": {
        "FailsafeSource": {"FailsafeSourceName": "DEBIAN (Spare)", "FailsafeSourceIP": "10.7.7.2"}}}
    for time_on_air in "first", "second":
        near = Program("near", 640, 360, 30, [sender])
        near.put_on_air("DEBIAN (Cam)")
        if time_on_air == "first":
            far.put_on_air("DEBIAN (velaCast NDI)")
        expect(f"the program is seen the {time_on_air} time", lambda: 1000 <= shown() < 900000)
        time.sleep(5)
        stop(near.process)
        expect("its failsafe source takes over", lambda: shown() >= 900000)
    for process in camera, spare, far.process:
        stop(process)


try:
    for part in PARTS:
        print(f"== {part}, load {os.getloadavg()[0]:.0f}")
        globals()[part]()
finally:
    for process in running[:]:
        stop(process)
    if folder := os.environ.get("NDI_KEEP"):
        os.makedirs(folder, exist_ok=True)
        for each in glob.glob("take*") + glob.glob("*.log") + glob.glob("*/*.log"):
            shutil.copy(each, f"{folder}/{each.replace('/', '-')}")
sys.exit("Failed: " + ", ".join(faults) if faults else 0)
