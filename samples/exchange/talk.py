#!/usr/bin/env python3
"""Lets a triangle of cloth fall in the simulator, as any program that speaks WebSocket can.

The subprotocol "tarsk-tjn" makes documents JSON. "$text" is what a node says itself beside its children. "$binary" is
the same in base64 without "=", for bytes and for long texts.
"""
import base64, json, os, socket, struct

link = socket.create_connection(("127.0.0.1", 12540)).makefile("rwb")
link.write(b"GET / HTTP/1.1\r\nHost: localhost\r\nUpgrade: websocket\r\nConnection: Upgrade\r\n"
           b"Sec-WebSocket-Version: 13\r\nSec-WebSocket-Protocol: tarsk-tjn\r\n"
           b"Sec-WebSocket-Key: " + base64.b64encode(os.urandom(16)) + b"\r\n\r\n")
link.flush()
while link.readline().strip():
    pass

name = f"Python-{os.getpid()}"  # The simulator keeps one scene for each.


def ask(endpoint, slot, content):
    message = json.dumps({"LocalEndpoint": name, "RemoteEndpoint": {"$text": endpoint, "Slot": slot},
                          "Content": content}).encode()
    link.write(b"\x82\xff" + struct.pack(">Q4x", len(message)) + message)  # masked by zeros
    link.flush()
    while True:
        size = link.read(2)[1]
        if size > 125:
            size = int.from_bytes(link.read(2 if size == 126 else 8), "big")
        answer = json.loads(link.read(size))
        if "Exception" in answer:
            raise RuntimeError("\n".join(text(answer["Exception"].get(key)) for key in ("Message", "Details")))
        # When somebody leaves, the simulator asks the others whether they are still there.
        if "Content" in answer:
            return answer["Content"]


def text(node):
    if isinstance(node, dict) and "$binary" in node:
        return base64.b64decode(node["$binary"] + "==").decode()
    return node or ""


def pack(kind, *values):
    return {"$binary": base64.b64encode(struct.pack(f"<{len(values)}{kind}", *values)).decode().rstrip("=")}


print(ask("System.Router", "Echo", {"Greeting": "Hello"}))
triangle = {"$text": "Cloth", "Streams": {"Vertices": {"Positions": pack("f", 0, 0, 0, 10, 0, 0, 0, 0, 10)}},
            "Topology": {"Faces": {"Indices": pack("i", 0, 1, 2)}}}
scene = ask("Physics.Remote.Peer", "SetScene", {"Graph": {"Triangle": triangle}})
print(scene)  # A body has "TrianglesLeftOut" if some name vertices that aren't there.
# Vertices come back in shared memory. It has a name until the first "Advance".
memory = open("/dev/shm/" + scene["Ipc"]["Memory"], "rb", buffering=0)
cloth = scene["Graph"]["Triangle"]
print(ask("Physics.Remote.Peer", "Advance",
          {"Steps": 10, "Bodies": {"Cloth-0": None}, "StatsFilter": {"Position": None}}))
memory.seek(int(cloth["Ipc"]["Offset"]))
print(list(struct.iter_unpack("<3f", memory.read(int(cloth["Ipc"]["Size"])))))
