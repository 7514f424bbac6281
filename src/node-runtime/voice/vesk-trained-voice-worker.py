"""Speaks one text in the trained voice: {"text": ...} on standard input, a WAV file on output."""

import json
import sys

import vesk_voice_common as voice


def speak(to_node):
    request = json.loads(sys.stdin.buffer.read())
    if not isinstance(request, dict) or set(request) != {"text"}:
        raise ValueError("Exactly the field text is required")
    segments = voice.segments_of(request["text"], earliest_cut=60)
    voice.require_memory(voice.MIB_TO_LOAD)
    manifest, _ = voice.verify_model()
    if manifest.get("production_accepted") is not False:
        raise PermissionError("The model is not a candidate")
    with voice.synthesis_lock():
        engine = voice.load_engine(threads=2)
        to_node.write(
            voice.record(
                engine, segments, mib_per_segment=1100, most_each=2_160_000, most=2_880_000
            )
        )
        to_node.flush()


def main():
    try:
        speak(voice.prepare_process())
    except Exception as error:
        # The kind alone: an engine's message may quote the text.
        print(f"VESK trained voice failed: {type(error).__name__}", file=sys.stderr)
        return voice.EXIT_LOW_MEMORY if isinstance(error, MemoryError) else 1
    return 0


if __name__ == "__main__":
    sys.exit(main())
