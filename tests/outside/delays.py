# How old the pictures of each kind of feed are when the program shows them, beside those that ffplay shows when it is
# started for low delay. For `trials/delays`, which has made the folder and the show.
import http.server, json, os, signal, statistics, subprocess, sys, threading, time

from steering import ask, layer_with

BIN, WIDTH, HEIGHT, BITS = os.environ["VELA_BIN"], 320, 180, 24
SECONDS, MOST = 12, 0.3
SECRET = "passphrase=a-long-s3cret"
LOSSY = "-c:v libx264 -preset ultrafast -tune zerolatency -g 30 -c:a aac"


def sender(output, **options):
    """A live encoder whose pictures tell the host's clock in milliseconds, and below it its complement. One whose output
    nobody else takes begins anew when it ends."""
    clock = f"""
import sys, time
next = time.monotonic()
while True:
    now = int(time.monotonic() * 1000)
    rows = [bytes((16, 235)[(now >> (x * {BITS} // {WIDTH}) & 1) ^ below] for x in range({WIDTH})) for below in (0, 1)]
    sys.stdout.buffer.write(rows[0] * {HEIGHT // 2} + rows[1] * {HEIGHT // 2} + b'\\x80' * {WIDTH * HEIGHT // 2})
    sys.stdout.buffer.flush()
    next = max(next + 1 / 30, time.monotonic() - 0.1)
    time.sleep(max(0, next - time.monotonic()))"""
    command = (f"ffmpeg -nostdin -v error -f rawvideo -pix_fmt yuv420p -s {WIDTH}x{HEIGHT} -r 30 -i - -f lavfi -re -i "
               f"sine=r=48000 {output}")
    again = "" if options else "while sleep 0.2; do "
    return subprocess.Popen(["sh", "-c", f"{again}python3 -c \"$0\" 2>/dev/null | {command}{again and '; done'}", clock],
                            start_new_session=True, stderr=open("senders.log", "a"), **(options or {"stdout": subprocess.DEVNULL}))


class Web(http.server.SimpleHTTPRequestHandler):
    """Has the pieces of HLS in its folder, and makes other feeds for whoever asks."""
    def do_GET(self):
        if not (output := LIVE.get(self.path)):
            return super().do_GET()
        self.send_response(200)
        self.end_headers()
        live = sender(output, stdout=self.connection.fileno())
        live.wait()

    def log_message(self, *_):
        pass


def await_piece():
    pieces = lambda: open("live.m3u8").read().count(".ts") if os.path.exists("live.m3u8") else 0
    before = pieces()
    while pieces() <= before:
        time.sleep(0.01)


def age(picture, taken):
    """Seconds; none when it does not show the clock."""
    upper, lower = (sum(1 << bit for bit in range(BITS) if picture[y * WIDTH + (2 * bit + 1) * WIDTH // (2 * BITS)] > 125)
                    for y in (HEIGHT // 4, 3 * HEIGHT // 4))
    return ((int(taken * 1000) - upper) % (1 << BITS)) / 1000 if upper ^ lower == (1 << BITS) - 1 else None


def told(name, begin, seen):
    """The delay at the first picture and the median of some seconds later on."""
    if not seen:
        sys.exit(f"{name}: nothing is seen")
    later = statistics.median(each for at, each in seen if at > seen[0][0] + 5)
    print(f"  {name}: the first picture after {seen[0][0] - begin:.1f} s, "
          f"{statistics.median(each for _, each in seen[:5]):.2f} s old; later {later:.2f} s", flush=True)
    return statistics.median(each for _, each in seen[:5]), later


def in_program(name):
    layer = layer_with(next(each for each in json.loads(ask("sources"))["data"] if each["attributes"]["name"] == name))
    ask(layer + "/setLive")
    begin, seen = time.monotonic(), []
    while not seen or time.monotonic() < seen[0][0] + SECONDS:
        png = ask(f"picture?format=png&width={WIDTH}")
        taken = time.monotonic()
        picture = subprocess.run("ffmpeg -nostdin -v error -f png_pipe -i - -vf format=gray -f rawvideo -", shell=True,
                                 input=png, stdout=subprocess.PIPE).stdout
        if len(picture) == WIDTH * HEIGHT and (found := age(picture, taken)) is not None:
            seen.append((taken, found))
        if time.monotonic() > begin + 60:
            break
    ask(layer, method="DELETE")  # or the preview keeps the port
    return told("the program", begin, seen)


def in_player(arguments):
    begin, seen = time.monotonic(), []
    player = subprocess.Popen(
        f"exec ffplay -v error -noborder -left 0 -top 0 -x {WIDTH} -y {HEIGHT} -fflags nobuffer -flags low_delay {arguments}",
        shell=True, env=dict(os.environ, SDL_AUDIODRIVER="dummy"), stderr=open("ffplay.log", "a"))
    screen = subprocess.Popen(f"exec ffmpeg -nostdin -v error -f x11grab -draw_mouse 0 -framerate 30 -video_size {WIDTH}x{HEIGHT} "
                              f"-i {os.environ['DISPLAY']}+0,0 -f rawvideo -pix_fmt gray -", shell=True, stdout=subprocess.PIPE)
    while (not seen or time.monotonic() < seen[0][0] + SECONDS) and time.monotonic() < begin + 60:
        picture = screen.stdout.read(WIDTH * HEIGHT)
        if len(picture) == WIDTH * HEIGHT and (found := age(picture, time.monotonic())) is not None:
            seen.append((time.monotonic(), found))
    for each in player, screen:
        each.kill()
        each.wait()
    return told("ffplay", begin, seen)


CAMERA = f"{LOSSY} -map 0 -f rtp 'rtp://127.0.0.1:9010' -map 1 -c:a pcm_mulaw -ar 8000 -ac 1 -f rtp 'rtp://127.0.0.1:9012'"
LOGIN = "rtsp://ada:s3cret@127.0.0.1:9003/camera"
# What the web server has made.
LIVE = {"/mjpeg": "-an -c:v mjpeg -q:v 3 -f mpjpeg -", "/ts": LOSSY + " -f mpegts -"}
# What the source in the show is told, the sender's output, and what ffplay is told, when that is another.
FEEDS = {
    "Camera": (None, CAMERA, "-rtsp_transport tcp -i " + LOGIN),
    "RTSP through ffmpeg": ("-rtsp_transport tcp -i " + LOGIN, CAMERA),
    "Caller": (None, f"{LOSSY} -f mpegts 'srt://127.0.0.1:9001?mode=listener&{SECRET}'", f"-i 'srt://127.0.0.1:9001?{SECRET}'"),
    "Listener": (None, f"{LOSSY} -f mpegts 'srt://127.0.0.1:9002?{SECRET}'",
                    f"-i 'srt://127.0.0.1:9002?mode=listener&{SECRET}'"),
    "UDP": ("-i udp://127.0.0.1:9004", LOSSY + " -f mpegts 'udp://127.0.0.1:9004?pkt_size=1316'"),
    "RTP": ("-i rtp://127.0.0.1:9006", LOSSY + " -f rtp_mpegts rtp://127.0.0.1:9006"),
    "RTP of pictures alone": ("-protocol_whitelist file,udp,rtp -i live.sdp",
                              LOSSY + " -an -sdp_file live.sdp -f rtp rtp://127.0.0.1:9020"),
    "RTMP from a server": ("-i rtmp://127.0.0.1:1935/live/x", LOSSY + " -f flv rtmp://127.0.0.1:1935/live/x"),
    "RTMP as a server": ("-listen 1 -i rtmp://127.0.0.1:1936/live/x", LOSSY + " -f flv rtmp://127.0.0.1:1936/live/x"),
    "MJPEG over HTTP": ("-i http://127.0.0.1:9080/mjpeg", None),
    "MPEG-TS over HTTP": ("-i http://127.0.0.1:9080/ts", None),
    "HLS": ("-i http://127.0.0.1:9080/live.m3u8", LOSSY + " -f hls -hls_time 1 -hls_list_size 0 live.m3u8",
            "-live_start_index -1 -i http://127.0.0.1:9080/live.m3u8")}

if "sources" in sys.argv:
    sys.exit(print("\n".join(f"{name}|{arguments}" for name, (arguments, *_) in FEEDS.items() if arguments)))
threading.Thread(target=http.server.ThreadingHTTPServer(("127.0.0.1", 9080), Web).serve_forever, daemon=True).start()
faults = []
for name, (arguments, output, *player) in FEEDS.items():
    if name not in os.environ.get("DELAYS_ONLY", name).split(","):
        continue
    print(name, flush=True)
    found = []
    for look in (lambda: in_program(name)), (lambda: in_player((player or [arguments])[0])):
        camera = subprocess.Popen([BIN + "/vela_rtsp_server", "9003", "9010"], stderr=subprocess.DEVNULL)
        live = sender(output) if output else None
        time.sleep(2)
        if name == "HLS":  # both begin when a piece has just come
            await_piece()
        try:
            found.append(look())
        finally:
            if live:
                os.killpg(live.pid, signal.SIGKILL)
            camera.kill()
            camera.wait()
    faults += [name for ours, theirs in zip(*found) if ours > theirs + MOST][:1]
sys.exit(f"Too late: {', '.join(faults)}" if faults else 0)
