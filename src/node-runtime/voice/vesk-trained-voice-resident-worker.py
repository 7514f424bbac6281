"""Keeps the trained voice loaded: one JSON command a line on standard input, frames on output.

A frame is four letters for its kind, the length of its body in four big-endian bytes, and the body.
"""

import json
import os
import struct
import sys
import time

import vesk_voice_common as voice

LONGEST_LINE = 4000
LONGEST_FRAME = 25_000_000
MOST_SYNTHESES = 48
ANSWERED_FAILURES = (ValueError, MemoryError, PermissionError, RuntimeError)


class Worker:
    def __init__(self, to_node):
        self.to_node = to_node
        self.engine = None
        self.completed = 0

    def send(self, kind, body):
        if len(body) > LONGEST_FRAME:
            raise ValueError("The frame is too long")
        self.to_node.write(struct.pack(">4sI", kind, len(body)) + body)
        self.to_node.flush()

    def tell(self, kind, **fields):
        self.send(kind, json.dumps(fields, separators=(",", ":")).encode())

    def boot(self, threads):
        started = time.monotonic()
        voice.require_memory(voice.MIB_TO_LOAD)
        _, manifest_sha256 = voice.verify_model()
        self.engine = voice.load_engine(threads)
        self.tell(
            b"VRDY",
            model=voice.MODEL_ID,
            manifest_sha256=manifest_sha256,
            load_seconds=round(time.monotonic() - started, 3),
            cpu_threads=threads,
            isProductionApproved=False,
            watermark_retained=True,
        )

    def speak(self, text):
        if self.completed >= MOST_SYNTHESES:
            raise RuntimeError("This worker's syntheses are used up")
        started = time.monotonic()
        segments = voice.segments_of(text, earliest_cut=55)
        with voice.synthesis_lock():
            wav = voice.record(
                self.engine, segments, mib_per_segment=1200, fewest_each=24_000, most=2_640_000
            )
        self.send(b"VWAV", wav)
        seconds = round(time.monotonic() - started, 3)
        sys.stderr.buffer.write(f"VESK_QA_TIMING id={self.completed} secs={seconds}\n".encode())
        sys.stderr.buffer.flush()
        self.completed += 1

    def obey(self, command):
        """False once it was told to stop."""
        op = command.get("op") if isinstance(command, dict) else None
        if op == "stop":
            self.tell(b"VBYE", completed=self.completed)
            return False
        if op == "ping":
            free = voice.available_mib()
            self.tell(b"VRDY", model=voice.MODEL_ID, free_ram_mb=free, isProductionApproved=False)
        elif op == "speak" and set(command) == {"op", "text"}:
            self.speak(command["text"])
        else:
            raise ValueError("Unknown command")
        return True

    def serve(self, commands):
        while line := commands.readline(LONGEST_LINE + 1):
            if len(line) > LONGEST_LINE:
                while line and not line.endswith(b"\n"):
                    line = commands.readline(LONGEST_LINE)
                self.tell(b"VERR", reason="request_too_long")
                continue
            try:
                if not self.obey(json.loads(line)):
                    break
            except ANSWERED_FAILURES as error:
                self.tell(b"VERR", reason=type(error).__name__, stage="synthesis")
                if isinstance(error, MemoryError):
                    return voice.EXIT_LOW_MEMORY
        return 0


def main():
    threads = os.environ.get("VESK_CUSTOM_TTS_CPU_THREADS", "2")
    if threads not in ("2", "3", "4"):
        return 1
    worker = Worker(voice.prepare_process())
    try:
        worker.boot(int(threads))
    except Exception as error:
        worker.tell(b"VERR", reason=type(error).__name__, stage="boot")
        return voice.EXIT_LOW_MEMORY
    try:
        return worker.serve(sys.stdin.buffer)
    except Exception as error:
        # No traceback: an engine's message may quote the text.
        print(f"VESK resident voice failed: {type(error).__name__}", file=sys.stderr)
        return 1


if __name__ == "__main__":
    sys.exit(main())
