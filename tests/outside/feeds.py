# The senders of the feeds' trial, the program that receives them, and what its recording tells. Runs in the folder that
# `trials/feeds` has made.
import array, asyncio, glob, json, os, shutil, signal, ssl, statistics, subprocess, sys, threading, time, urllib.request

SECONDS = float(os.environ["FEEDS_SECONDS"])
BIN, PERIOD, WIDTH, HEIGHT = os.environ["VELA_BIN"], 2, 640, 360
FEEDS = {"Caller": (0, 0, 600), "Listener": (1, 0, 1300), "Camera": (0, 1, 2700), "Program": (1, 1, 5200)}
SECRET = "passphrase=a-long-s3cret"


def media(tone):
    """A flash and a beep at every even second. A bar at the bottom tells the time of day at which the picture is sent.
    Nothing waits in the sender, as it would with FFmpeg's usual settings."""
    beep = f"aevalsrc='0.4*sin(2*PI*{tone}*t)*lt(mod(t,{PERIOD}),0.2)':s=48000"
    return (f"-f lavfi -i color=black:s=320x180:r=30 -f lavfi -i color=white:s=8x20:r=30 -f lavfi -i \"{beep}\" "
            f"-filter_complex \"[0]drawbox=h=150:c=white:t=fill:enable='lt(mod(t,{PERIOD}),0.2)'[a];"
            "[a][1]overlay=x='mod(time(0),4)*80-4':y=156\" -pix_fmt yuv420p -c:v libx264 -preset ultrafast "
            "-tune zerolatency -g 30 -c:a aac -b:a 128k -muxdelay 0 -muxpreload 0 -flush_packets 1 ")


def sender(name):
    live = f"ffmpeg -v error -re {media(FEEDS[name][2])} -f mpegts "
    return {"Caller": f"{live} 'srt://127.0.0.1:9001?mode=listener&{SECRET}'",
            "Listener": f"{live} - | srt-live-transmit -q file://con 'srt://127.0.0.1:9002?{SECRET}'",
            "Camera": f"{BIN}/vela_rtsp_server 9003 camera.mp4",
            "Program": f"{live} 'srt://127.0.0.1:9004?{SECRET}'"}[name]


class Sender:
    """Begins anew whenever it ends, as an encoder would."""
    def __init__(self, name):
        self.process = subprocess.Popen(["sh", "-c", f"while :; do {sender(name)}; sleep 0.5; done"],
                                        start_new_session=True, stderr=open("senders.log", "a"))

    def kill(self):
        os.killpg(self.process.pid, signal.SIGKILL)
        self.process.wait()


def serve_tls():
    """The camera behind TLS, with a certificate for "localhost"."""
    async def carry(reader, writer):
        try:
            while data := await reader.read(65536):
                writer.write(data)
                await writer.drain()
        except OSError:
            pass
        writer.close()

    async def accept(reader, writer):
        try:
            far_reader, far_writer = await asyncio.open_connection("127.0.0.1", 9003)
        except OSError:
            return writer.close()
        await asyncio.gather(carry(reader, far_writer), carry(far_reader, writer))

    async def serve():
        context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
        context.load_cert_chain("certificate.pem")
        await (await asyncio.start_server(accept, "127.0.0.1", 9005, ssl=context)).serve_forever()

    subprocess.run("openssl req -x509 -newkey ec -pkeyopt ec_paramgen_curve:P-256 -nodes -subj /CN=localhost -addext "
                   "subjectAltName=DNS:localhost -keyout certificate.pem -out - 2>/dev/null >>certificate.pem",
                   shell=True, check=True)
    threading.Thread(target=lambda: asyncio.run(serve()), daemon=True).start()


# ---- The program

def ask(path, body=None):
    data = json.dumps(body).encode() if body is not None else None
    with urllib.request.urlopen("http://127.0.0.1:8989" + path, data, timeout=120) as answer:
        return answer.read()


def wait_for(what, condition, seconds=60):
    end = time.time() + seconds
    while time.time() < end:
        try:
            if condition():
                return
        except OSError:
            pass
        time.sleep(0.1)
    sys.exit(f"Waited in vain: {what}")


def start_program():
    environment = {"PATH": os.environ["PATH"], "HOME": os.path.abspath("home"), "XDG_RUNTIME_DIR": os.path.abspath("run"),
                   "LANG": "C.UTF-8", "DBUS_SESSION_BUS_ADDRESS": "unix:path=/dev/null",
                   "DBUS_SYSTEM_BUS_ADDRESS": "unix:path=/dev/null", "VELA_SHARED_OBJECTS": f"velaCastTests{os.getpid()}-",
                   "SSL_CERT_FILE": os.path.abspath("certificate.pem"),
                   "LD_LIBRARY_PATH": os.environ.get("LD_LIBRARY_PATH", "")}
    program = subprocess.Popen([f"{BIN}/velacast", "Feeds.hyshow"], env=environment, stdout=open("velacast.log", "w"),
                               stderr=subprocess.STDOUT)
    return program


def put_on_air(show):
    sources = {each["attributes"]["name"]: each for each in json.loads(ask(show + "/sources"))["data"]}
    for name, (x, y, _) in FEEDS.items():
        layer = json.loads(ask(show + "/layers", {"layerType": "com.nemba.marbeck.layer.pipwindow", "input-values": {
            "hyIn_VideoSourceAImage": sources[name]["id"], "hyGroup_Window__X_TypeNembaX": x - 0.5,
            "hyGroup_Window__Y_TypeNembaY": 0.5 - y, "hyGroup_Window__Width": 50, "hyGroup_Window__Corners": 0,
            "hyGroup_Frame__Border": 0, "hyGroup_Frame__Shadow": 0, "hyIn_InTransitionType": 0}}))["data"]
        ask(layer["links"]["self"] + "/setLive")
    return sources


def grey_pictures(arguments):
    """Each picture as 64 × 36 grey values; one that was dropped is the one before again."""
    raw = subprocess.run(f"ffmpeg -v error {arguments} -vf scale=64:36:flags=area,format=gray -fps_mode cfr "
                         "-f rawvideo -", shell=True, check=True, stdout=subprocess.PIPE).stdout
    return [raw[at:at + 2304] for at in range(0, len(raw), 2304)]


def delay(show, name):
    """Seconds from a picture's way into the encoder to the program; the median of some looks."""
    found = []
    for _ in range(15):
        asked = time.time()
        with open("look.png", "wb") as file:
            file.write(ask(f"{show}/picture?format=png&width={WIDTH}"))
        raw = subprocess.run("ffmpeg -v error -i look.png -pix_fmt gray -f rawvideo -", shell=True, check=True,
                             stdout=subprocess.PIPE).stdout
        x, y, _ = FEEDS[name]
        row = raw[(y * 180 + 166) * WIDTH + x * 320:][:320]
        bright = [at for at, value in enumerate(row) if value > 128]
        if bright:
            found.append((asked - (bright[0] + bright[-1] + 1) / 2 / 80) % 4)
        time.sleep(0.13)
    return statistics.median(found) if found else float("nan")


# ---- What the recording tells

def flashes(pictures, name, rate):
    x, y, _ = FEEDS[name]
    at = (y * 18 + 7) * 64 + x * 32 + 16
    return [n / rate for n in range(1, len(pictures)) if pictures[n][at] > 128 >= pictures[n - 1][at]]


def beeps(recording, tone):
    raw = subprocess.run(f"ffmpeg -v error -i {recording} -af bandpass=f={tone}:width_type=h:w={tone / 4},"
                         f"bandpass=f={tone}:width_type=h:w={tone / 4} -ac 1 -ar 16000 -f s16le -", shell=True, check=True,
                         stdout=subprocess.PIPE).stdout
    samples = array.array("h", raw)
    peaks = [max(samples[at:at + 16]) for at in range(0, len(samples), 16)]  # of each millisecond
    limit = sorted(peaks)[int(len(peaks) * 0.97)] / 2
    loud = [at / 1000 for at, peak in enumerate(peaks) if peak > limit]
    return [time for before, time in zip([-9] + loud, loud) if time - before > 0.5]


def judge(recording, delays):
    rate = subprocess.run(f"ffprobe -v error -select_streams v -show_entries stream=r_frame_rate -of csv=p=0 {recording}",
                          shell=True, check=True, stdout=subprocess.PIPE, text=True).stdout
    rate = float(rate.split("/")[0]) / float(rate.split("/")[1])
    pictures, faults = grey_pictures("-i " + recording), []
    print(f"{len(pictures) / rate:.0f} s at {rate:.3g}, load {os.getloadavg()[0]:.0f}")
    for name, (_, _, tone) in FEEDS.items():
        seen, heard = flashes(pictures, name, rate), beeps(recording, tone)
        pairs = [(flash, min(heard, key=lambda beep: abs(beep - flash), default=99) - flash) for flash in seen]
        apart = [gap * rate for _, gap in pairs if abs(gap) < PERIOD / 2]
        growth = (seen[-1] - seen[0]) - PERIOD * round((seen[-1] - seen[0]) / PERIOD) if seen else 0
        print(f"{name}: {len(seen)} flashes, {len(heard)} beeps; sound behind the picture by "
              f"{min(apart, default=99):.1f} to {max(apart, default=99):.1f} frames, median "
              f"{statistics.median(apart or [99]):.1f}; delay grew by {growth * 1000:.0f} ms"
              + "".join(f", was {each:.2f} s" for each in delays.get(name, [])))
        if len(seen) < SECONDS / PERIOD - 2 or abs(len(heard) - len(seen)) > 1 or max(map(abs, apart), default=99) > 2:
            faults.append(name)
        if any(not each < 0.12 + 0.3 for each in delays.get(name, [])):
            faults.append(name + "'s delay")
    return faults


def main():
    serve_tls()
    subprocess.run(f"ffmpeg -v error {media(FEEDS['Camera'][2])} -t {SECONDS + 120} camera.mp4", shell=True, check=True)
    signal.signal(signal.SIGTERM, lambda *_: sys.exit("Ended"))
    senders, program = {}, None
    try:
        for name in FEEDS:
            senders[name] = Sender(name)
        program = start_program()
        wait_for("the show", lambda: len(json.loads(ask("/api/v1/documents"))["data"]) == 1)
        show = json.loads(ask("/api/v1/documents"))["data"][0]["links"]["self"]
        sources = put_on_air(show)

        def plays(name):
            path = sources[name]["links"]["self"] + "/picture?format=png&width=64"
            try:
                open("look.png", "wb").write(ask(path))
            except urllib.error.HTTPError:
                return False
            return any(value > 100 for value in grey_pictures("-i look.png")[0])  # the bar at least

        for name in FEEDS:
            wait_for(name, lambda: plays(name))
        time.sleep(8)  # the first seconds find each feed's delay
        recording = json.loads(ask(show + "/output-destinations", {
            "output-destination-type": "com.nemba.velaCast.outputDestination.fileRecording",
            "settings": {"location": os.getcwd(), "filename": "take"}}))["data"]["links"]["self"]
        ask(recording + "/setLive")
        begin = time.time()
        delays = {"Caller": [delay(show, "Caller")]}  # what feeds the listener's sender comes in larger pieces
        time.sleep(max(0, begin + SECONDS - 6 - time.time()))
        for name in delays:
            delays[name].append(delay(show, name))
        time.sleep(max(0, begin + SECONDS - time.time()))
        ask(recording + "/setOff")
        faults = judge(glob.glob("take*")[0], delays)
        for name in FEEDS:
            senders[name].kill()
            wait_for(name + " to be missed", lambda: not plays(name))
            senders[name] = Sender(name)
            wait_for(name + " to come back", lambda: plays(name))
            print(name, "came back")
    finally:
        if program:
            program.terminate()
            program.wait(60)
        for each in senders.values():
            each.kill()
        if folder := os.environ.get("FEEDS_KEEP"):
            os.makedirs(folder, exist_ok=True)
            for each in glob.glob("take*") + glob.glob("*.log"):
                shutil.copy(each, folder)
    sys.exit("Failed: " + ", ".join(faults) if faults else 0)


main()
