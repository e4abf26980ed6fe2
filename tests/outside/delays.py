# How old the pictures of each kind of feed are when the program shows them, beside those that ffplay shows when it is
# started for low delay. For `trials/delays`, which has made the folder and the show.
import json, os, signal, statistics, subprocess, sys, time

from numbered import ask, layer_with

BIN, WIDTH, HEIGHT, BITS = os.environ["VELA_BIN"], 320, 180, 24
SECONDS, MOST = 12, 0.3
SECRET = "passphrase=a-long-s3cret"


def sender(output):
    """A live encoder whose pictures tell the host's clock in milliseconds, and below it its complement."""
    clock = f"""
import sys, time
begin, n = time.monotonic(), 0
while True:
    now = int(time.monotonic() * 1000)
    rows = [bytes((16, 235)[(now >> (x * {BITS} // {WIDTH}) & 1) ^ below] for x in range({WIDTH})) for below in (0, 1)]
    sys.stdout.buffer.write(rows[0] * {HEIGHT // 2} + rows[1] * {HEIGHT // 2} + b'\\x80' * {WIDTH * HEIGHT // 2})
    sys.stdout.buffer.flush()
    n += 1
    time.sleep(max(0, begin + n / 30 - time.monotonic()))"""
    command = (f"exec ffmpeg -nostdin -v error -f rawvideo -pix_fmt yuv420p -s {WIDTH}x{HEIGHT} -r 30 -i - -f lavfi -re -i "
               f"sine=r=48000 -c:v libx264 -preset ultrafast -tune zerolatency -g 30 -c:a aac {output}")
    return subprocess.Popen(["sh", "-c", f"python3 -c \"$0\" | ({command})", clock], start_new_session=True,
                            stdout=open("senders.log", "a"), stderr=subprocess.STDOUT)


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


def in_program(source):
    layer = layer_with(source)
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
    ask(layer + "/setOff")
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


CAMERA = ("-map 0 -f rtp 'rtp://127.0.0.1:9010' -map 1 -c:a pcm_mulaw -ar 8000 -ac 1 -f rtp 'rtp://127.0.0.1:9012'")
# The source in the show, what its sender is told, and what ffplay is. Listeners have their sender call them.
FEEDS = {
    "RTSP": ("Camera", CAMERA, "-rtsp_transport tcp rtsp://ada:s3cret@127.0.0.1:9003/camera"),
    "SRT": ("Caller", f"-f mpegts 'srt://127.0.0.1:9001?mode=listener&{SECRET}'", f"'srt://127.0.0.1:9001?{SECRET}'"),
    "MPEG-TS through ffmpeg": ("Program", "-f mpegts 'udp://127.0.0.1:9004?pkt_size=1316'", "'udp://127.0.0.1:9004?reuse=1'")}

sources = {each["attributes"]["name"]: each for each in json.loads(ask("sources"))["data"]}
faults = []
for name, (source, output, address) in FEEDS.items():
    if os.environ.get("DELAYS_ONLY", name) != name:
        continue
    print(name, flush=True)
    found = []
    for look in (lambda: in_program(sources[source])), (lambda: in_player(address)):
        camera = subprocess.Popen([BIN + "/vela_rtsp_server", "9003", "9010"], stderr=subprocess.DEVNULL)
        live = sender(output)
        time.sleep(2)
        try:
            found.append(look())
        finally:
            os.killpg(live.pid, signal.SIGKILL)
            camera.kill()
            camera.wait()
    faults += [name for ours, theirs in zip(*found) if ours > theirs + MOST][:1]
sys.exit(f"Too late: {', '.join(faults)}" if faults else 0)
