# Steers the program in a trial, and reads films whose pictures tell their number in sixteen stripes.
import functools, json, os, subprocess, urllib.request


@functools.cache
def show():
    return json.loads(ask("/api/v1/documents"))["data"][0]["links"]["self"]


def ask(path, body=None, method=None):
    """A path that doesn't begin with a slash is one of the show."""
    data = json.dumps(body).encode() if body is not None else None
    whole = path if path.startswith("/") else f"{show()}/{path}"
    request = urllib.request.Request("http://127.0.0.1:8989" + whole, data, method=method)
    with urllib.request.urlopen(request, timeout=60) as answer:
        return answer.read()


def make(collection, attributes):
    return json.loads(ask(collection, attributes))["data"]


def layer_with(source):
    return make("layers", {"layerType": "com.nemba.marbeck.layer.singlevideo", "index": 0, "input-values": {
        "hyIn_VideoSourceAImage": source["id"], "hyIn_InTransitionType": 0}})["links"]["self"]


def recorder(name):
    return make("output-destinations", {
        "output-destination-type": "com.nemba.velaCast.outputDestination.fileRecording",
        "settings": {"location": os.getcwd(), "filename": name}})["links"]["self"]


def end_recording(output):
    """Answers the path of the file."""
    return json.loads(ask(output + "/setOff"))["data"]["attributes"]["last-recording-file-path"]


def numbers(arguments, **options):
    raw = subprocess.run(f"ffmpeg -nostdin -v error {arguments} -an -vf scale=320:180,format=gray -fps_mode passthrough "
                         "-f rawvideo -", shell=True, check=True, stdout=subprocess.PIPE, **options).stdout
    return [sum(1 << bit for bit in range(16) if raw[at + 320 * 90 + bit * 20 + 10] > 127)
            for at in range(0, len(raw), 320 * 180)]
