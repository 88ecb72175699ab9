"""A stand-in for a Chromecast receiver that really fetches and decodes what it is told to play.

    cast_receiver.py ADDRESS FOLDER [NAME]

It speaks CASTV2 on port 8009 and, when it has a name, tells it on port 8008. It prints "ready", and then keeps a
diary in FOLDER/receiver.log: one JSON object for each request and each film that it has played. A film is decoded
at full speed, by ffmpeg and by mpv; one whose title is "held" stays playing afterwards. Some titles make it misbehave.
"""
import contextlib
import http.client
import http.server
import json
import socket
import ssl
import struct
import subprocess
import sys
import threading
import urllib.parse

address, folder = sys.argv[1:3]
APP = {"appId": "CC1AD845", "displayName": "Default Media Receiver", "sessionId": "session-1",
       "transportId": "transport-1", "namespaces": [{"name": "urn:x-cast:com.google.cast.media"}]}
lock = threading.RLock()
apps, media, volume = [], {}, {"level": 0.5, "muted": False, "controlType": "attenuation"}


def note(entry):
    with lock, open(folder + "/receiver.log", "a") as diary:
        print(json.dumps(entry, separators=(",", ":")), file=diary)


def varint(number):
    return bytes([number]) if number < 128 else bytes([number & 127 | 128]) + varint(number >> 7)


def read_fields(body):
    fields, rest = {}, iter(body)
    for key in rest:
        value = shift = 0
        for byte in rest:
            value, shift = value | (byte & 127) << shift, shift + 7
            if byte < 128:
                break
        fields[key >> 3] = bytes(next(rest) for _ in range(value)).decode() if key & 7 == 2 else value
    return fields


def ask_for_head(url):
    """A receiver asks at once; the programs that decode here take a while to start."""
    parts = urllib.parse.urlsplit(url)
    if parts.scheme == "http":
        with contextlib.suppress(OSError), contextlib.closing(http.client.HTTPConnection(parts.netloc)) as server:
            server.request("HEAD", parts.path)
            server.getresponse()


def decode(url, position):
    """The duration that the film announces and the number of pictures from the position on, or None."""
    ask_for_head(url)
    probe = subprocess.run(["ffprobe", "-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", url],
                           capture_output=True, text=True)
    seek = ["-ss", str(position)] if position else []
    run = subprocess.run(["ffmpeg", "-nostdin", "-v", "error", *seek, "-i", url, "-fps_mode", "passthrough",
                          "-f", "framecrc", "-"], capture_output=True, text=True)
    if probe.returncode or run.returncode:
        return None
    second = subprocess.run(["mpv", "--no-config", "--load-scripts=no", "--ytdl=no", "--vo=null", "--ao=null",
                             "--untimed", "--ao-null-untimed", url], capture_output=True, text=True)
    if second.returncode or "End of file" not in second.stdout:
        return None
    return float(probe.stdout), sum(line.startswith("0,") for line in run.stdout.splitlines())


class Connection:
    def __init__(self, plain):
        self.stream = context.wrap_socket(plain, server_side=True)
        self.film = None  # its request, while it is being decoded
        self.result = []
        self.pending = b""

    def send(self, fields, payload):
        texts = {2: fields[3], 3: fields[2], 4: fields[4], 6: json.dumps(payload)}
        body = b"\x08\x00\x28\x00" + b"".join(
            bytes([number << 3 | 2]) + varint(len(text.encode())) + text.encode() for number, text in texts.items())
        self.stream.sendall(struct.pack(">I", len(body)) + body)

    def serve(self):
        # One thread reads and writes, as TLS wants it; the timeout lets it see a film end.
        self.stream.settimeout(0.02)
        while True:
            try:
                data = self.stream.recv(65536)
                if not data:
                    return self.stream.close()
                self.pending += data
            except TimeoutError:
                pass
            while len(self.pending) >= 4 and len(self.pending) >= (end := 4 + struct.unpack(">I", self.pending[:4])[0]):
                body, self.pending = self.pending[4:end], self.pending[end:]
                with lock:
                    self.answer(read_fields(body))
            if self.result:
                self.finish(self.result.pop())

    def answer(self, fields):
        request = json.loads(fields[6])
        kind = request["type"]
        if kind not in ("PING", "GET_STATUS"):
            note(request)
        if kind == "PING":
            self.send(fields, {"type": "PONG"})
        elif fields[4].endswith(".receiver"):
            if kind in ("LAUNCH", "STOP"):
                apps[:] = [APP] if kind == "LAUNCH" else []
                media.clear()
            volume.update(request.get("volume", {}))
            self.send(fields, {"type": "RECEIVER_STATUS", "requestId": request["requestId"],
                               "status": {"volume": volume, "applications": apps}})
        elif kind == "LOAD":
            self.load(fields, request)
        elif fields[4].endswith(".media"):
            if kind in ("PLAY", "PAUSE"):
                media["playerState"] = {"PLAY": "PLAYING", "PAUSE": "PAUSED"}[kind]
            if kind == "SEEK":
                media["currentTime"] = request["currentTime"]
            self.report(fields, request.get("requestId", 0))

    def report(self, fields, request_id):
        self.send(fields, {"type": "MEDIA_STATUS", "requestId": request_id, "status": [media] if media else []})

    def load(self, fields, request):
        title = request["media"].get("metadata", {}).get("title")
        if title == "garbage":
            return self.stream.sendall(b"\x00\x00\x00\x01\x07")
        if title == "oversized":
            return self.stream.sendall(b"\xff\xff\xff\xff")
        if title == "vanish":
            return self.stream.shutdown(socket.SHUT_RDWR)
        if title == "flood":
            self.stream.settimeout(None)  # and it never reads again
            while True:
                for _ in range(200):
                    self.send(fields, {"type": "INVALID_REQUEST"})
                self.send(fields, {"type": "MEDIA_STATUS", "status": [{"playerState": "PLAYING"}]})
        position = request.get("currentTime") or 0
        media.clear()
        media.update(mediaSessionId=request["requestId"], playerState="BUFFERING", currentTime=position)
        self.report(fields, request["requestId"])
        self.film, result = (fields, request, title), []
        self.result = result
        threading.Thread(target=lambda: result.append(decode(request["media"]["contentId"], position))).start()

    def finish(self, decoded):
        fields, request, title = self.film
        if decoded is None:
            media.update(playerState="IDLE", idleReason="ERROR")
            self.send(fields, {"type": "ERROR", "detailedErrorCode": 104, "media": request["media"]})
        else:
            note({"type": "played", "seconds": round(decoded[0]), "frames": decoded[1]})
            media.update(media={"duration": decoded[0]}, playerState="PLAYING")
            if title != "held":
                media.update(playerState="IDLE", idleReason="FINISHED")
        self.report(fields, 0)


class Setup(http.server.BaseHTTPRequestHandler):
    def do_GET(self):
        self.send_response_only(200)
        self.end_headers()
        self.wfile.write(json.dumps({"name": f" {sys.argv[3]} ", "ssdp_udn": "b7d8-42"}).encode())


def converse(plain):
    try:
        plain.setsockopt(socket.IPPROTO_TCP, socket.TCP_NODELAY, 1)
        Connection(plain).serve()
    except OSError:
        pass  # a sweep only knocks, and a sender may leave at any time


key = f"{folder}/receiver-{address}.pem"
subprocess.run(["openssl", "req", "-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-subj",
                "/CN=stand-in", "-keyout", key, "-out", key], check=True, capture_output=True)
context = ssl.SSLContext(ssl.PROTOCOL_TLS_SERVER)
context.load_cert_chain(key)
listener = socket.create_server((address, 8009))
if len(sys.argv) > 3:
    socket.getfqdn = str  # the HTTP server would ask a name server for its own name
    threading.Thread(target=http.server.ThreadingHTTPServer((address, 8008), Setup).serve_forever).start()
print("ready", flush=True)
while True:
    threading.Thread(target=converse, args=(listener.accept()[0],)).start()
