"""Stands in for an owner's engine: 100 samples of a tone. A word in the text makes it misbehave."""

import hashlib
import json
import math
import os
import struct
import sys
import time
from pathlib import Path

_, _, text, _, output = sys.argv
with open(Path(__file__).with_name("calls"), "a") as calls:
    call = {"text": text, "pid": os.getpid(), "parent": os.getppid(), "env": dict(os.environ)}
    print(json.dumps(call), file=calls)
if "HANG" in text:
    Path(output).write_bytes(b"RIFF")
    time.sleep(120)

rate = 16_000 if "SLOWER" in text else 24_000
if "FLOAT" in text:
    code, width, data = 3, 4, struct.pack("<6f", 0.5, -0.5, 2, -2, 100, math.nan)
else:
    code, width, data = 1, 2, struct.pack("<100h", *(int(9000 * math.sin(n / 9)) for n in range(100)))
body = b"WAVEfmt " + struct.pack("<IHHIIHH", 16, code, 1, rate, rate * width, width, width * 8)
body += b"note" + struct.pack("<I", 3) + b"odd\0" + b"data" + struct.pack("<I", len(data)) + data
wav = b"RIFF" + struct.pack("<I", len(body)) + body
Path(output).write_bytes(wav)
digest = hashlib.sha256(b"other" if "FORGED" in text else wav).hexdigest()
Path(output).with_suffix(".json").write_text(json.dumps({"output_sha256": digest}))
sys.exit(3 if "CRASH" in text else 0)
