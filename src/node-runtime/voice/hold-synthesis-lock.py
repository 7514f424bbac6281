"""Holds the synthesis lock for a worker that cannot, until that worker's pipe closes."""

import sys

from vesk_voice_common import synthesis_lock

with synthesis_lock():
    print("held", flush=True)
    sys.stdin.buffer.read()
