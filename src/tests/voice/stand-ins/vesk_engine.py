"""Stands in for a trained model: a second of a tone. A word in the text makes it misbehave."""

import json
import math
import os
import time
from pathlib import Path

CALLS = Path(os.environ["VESK_VOICE_ENGINE_DIR"], "calls")
TONE = [2.0, -0.5, *(0.3 * math.sin(n / 9) for n in range(23_998))]


class Engine:
    def generate(self, text, seed):
        os.write(1, b"noise from native code\n")
        with open(CALLS, "a") as calls:
            print(json.dumps({"text": text, "seed": seed, "pid": os.getpid()}), file=calls)
        if "HANG" in text:
            time.sleep(120)
        if "LINGER" in text:
            time.sleep(0.3)
        if "CRASH" in text:
            raise KeyError(text)
        return [math.nan, *TONE] if "NAN" in text else TONE


def load(base_model, conditioning, threads):
    print("noise from the loader")
    assert Path(base_model).is_dir() and Path(conditioning).is_file() and threads in (2, 3, 4)
    return Engine()
