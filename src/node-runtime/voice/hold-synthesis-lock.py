"""Holds the synthesis lock for a Node worker, which can't lock a file, until its pipe closes."""

import sys

from vesk_voice_common import synthesis_lock

with synthesis_lock():
    print("held", flush=True)
    sys.stdin.buffer.read()
