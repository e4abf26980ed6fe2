# What the trial "ndi" tries, in the folder and on the computers "near" and "far" that it has made. The program runs on the
# near one; cameras, and whoever receives it, on the far one. What a part finds wrong is told at the end.
import glob, json, os, plistlib, re, shutil, subprocess, sys, time, urllib.request

SECONDS = int(os.environ.get("NDI_SECONDS", 60))
SIZES = os.environ.get("NDI_SIZES", "1280x720 1920x1080").split()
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
    print(f"  {what}: NOT in {seconds} s")
    faults.append(what)
    return False


# ---- velaCast

class Program:
    """One velaCast with an empty show, steered through remote control."""
    def __init__(self, computer, width, height, rate):
        self.computer, self.home = computer, os.path.abspath(f"{computer}/home")
        shutil.rmtree(self.home, ignore_errors=True)
        os.makedirs(self.home + "/.config", mode=0o700)
        os.makedirs(self.home + "/run", mode=0o700)
        with open(self.home + "/.config/com.nemba.velaCast.plist", "wb") as file:
            plistlib.dump({"HYHTTPServerEnabled": True, "NMDiagnosticsPermission": False}, file)
        show = self.home + "/Trial.hyshow"
        shutil.copytree(os.environ["VELA_SOURCE_DIR"] + "/resources/Templates/Blank.hyshow", show)
        with open(show + "/Document.plist", "rb") as file:
            document = plistlib.load(file)
        document["documentState"]["showController"]["showSettings"].update(width=width, height=height, frameRate={
            "value": 1, "timescale": rate, "epoch": 0, "flags": 1})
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

    def processor_seconds(self):
        pid = subprocess.run(["pgrep", "-f", f"^{BIN}/velacast {self.home}"], capture_output=True, text=True).stdout.split()
        with open(f"/proc/{pid[0]}/stat") as file:
            fields = file.read().rsplit(")", 1)[1].split()
        return (int(fields[11]) + int(fields[12])) / os.sysconf("SC_CLK_TCK")


def report(log):
    with open(log) as file:
        return file.read()


def judge(recording):
    """Pictures as the peer counts them, and how far sound is behind them in ms."""
    grey = f"ffmpeg -v error -i {recording} -vf scale=160:90:flags=area,format=gray -fps_mode passthrough -f rawvideo -"
    counted = subprocess.run(f"{grey} | {BIN}/vela_ndi_peer judge", shell=True, check=True, capture_output=True, text=True)
    print("  the recording:", counted.stdout.strip().replace("\n", "\n    "))
    return counted.stdout


def pictures_and_claps(size):
    """A camera on air, recorded, and received again, all at once."""
    width, height = map(int, size.split("x"))
    print(f"== {size} at 60, load {os.getloadavg()[0]:.0f}")
    camera = peer("far", "send", "Cam", f"width={width}", f"height={height}", log="camera.log")
    program = Program("near", width, height, 60)
    program.put_on_air("DEBIAN (Cam)")
    output = program.start_output("ndi")
    time.sleep(5)
    recording = program.start_output("fileRecording", location=os.getcwd(), filename="take" + size)
    receiver = peer("far", "receive", "velaCast NDI", SECONDS, log="receiver.log")
    time.sleep(SECONDS)
    program.ask(recording + "/setOff")
    expect("the receiver has all", lambda: "left in" in report("receiver.log"))
    print(report("receiver.log"))
    judge(glob.glob("take" + size + "*")[0])
    stop(program.process)
    stop(camera)


try:
    for size in SIZES:
        pictures_and_claps(size)
finally:
    for process in running[:]:
        stop(process)
    if folder := os.environ.get("NDI_KEEP"):
        os.makedirs(folder, exist_ok=True)
        for each in glob.glob("take*") + glob.glob("*.log") + glob.glob("*/*.log"):
            shutil.copy(each, f"{folder}/{each.replace('/', '-')}")
sys.exit("Failed: " + ", ".join(faults) if faults else 0)
