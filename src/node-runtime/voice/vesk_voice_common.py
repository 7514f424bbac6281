"""What the speech workers share: the lock, free memory, the trained model, segments and WAV.

Only the standard library is used. The engine is reached through `vesk_engine.py` in the model's
`code` folder and in no other way.
"""

import array
import contextlib
import ctypes
import hashlib
import importlib
import io
import json
import math
import os
import re
import subprocess
import sys
import wave
from pathlib import Path

MODEL_ID = "VESK_CUSTOM_V3_25pct"
SAMPLE_RATE = 24_000
EXIT_LOW_MEMORY = 75
MIB_TO_LOAD = 3500

FIRST_SEED = 20261120
LONGEST_SEGMENT = 180
MOST_SEGMENTS = 9
CONDITIONING = "voice_profile/VESK_APPROVED_SOURCE_CONDITIONALS.pt"
MODEL_FILES = (
    "base_model/t3_nano_v1.safetensors",
    "base_model/s3gen_meanflow.safetensors",
    "base_model/ve.safetensors",
    CONDITIONING,
)
OFFLINE_ON_THE_CPU = {
    "CUDA_VISIBLE_DEVICES": "-1",
    "OMP_NUM_THREADS": "2",
    "MKL_NUM_THREADS": "2",
    "HF_HUB_OFFLINE": "1",
    "HF_HUB_DISABLE_TELEMETRY": "1",
    "TOKENIZERS_PARALLELISM": "false",
}


def prepare_process():
    """Gives the pipe to the node. From here on, whatever else is printed goes to the error stream.

    The descriptor itself is replaced, because an engine's native code prints past `sys.stdout`.
    """
    os.environ.update(OFFLINE_ON_THE_CPU)
    to_node = os.fdopen(os.dup(1), "wb")
    os.dup2(2, 1)
    sys.stdout = sys.stderr
    return to_node


def _folder(setting):
    # An empty path would mean the folder in which the node happened to be started.
    if not os.environ.get(setting):
        raise FileNotFoundError(f"{setting} is not set")
    return Path(os.environ[setting]).resolve()


@contextlib.contextmanager
def synthesis_lock():
    """One speech synthesis on this host at a time. Never waits; ends with its process."""
    path = Path(
        os.environ.get("VESK_SYNTHESIS_LOCK")
        or _folder("VESK_VOICE_ENGINE_DIR") / "voice_synthesis.lock"
    )
    path.parent.mkdir(parents=True, exist_ok=True)
    with open(path, "a+b", buffering=0) as file:
        try:
            if file.seek(0, os.SEEK_END) == 0:
                file.write(b"0")
            file.seek(0)
            _set_first_byte_locked(file, True)
        except OSError as error:
            raise RuntimeError("Another speech synthesis is running") from error
        try:
            yield
        finally:
            _set_first_byte_locked(file, False)


def _set_first_byte_locked(file, locked):
    if os.name == "nt":
        import msvcrt

        msvcrt.locking(file.fileno(), msvcrt.LK_NBLCK if locked else msvcrt.LK_UNLCK, 1)
    else:
        import fcntl

        fcntl.lockf(file, fcntl.LOCK_EX | fcntl.LOCK_NB if locked else fcntl.LOCK_UN, 1)


def available_mib():
    """The physical memory that a program could have without anything being swapped out."""
    if os.name == "nt":
        # MEMORYSTATUSEX: its size in the first field, the available physical bytes in the third.
        status = (ctypes.c_uint64 * 8)(64)
        if not ctypes.windll.kernel32.GlobalMemoryStatusEx(status):
            raise ctypes.WinError()
        return status[2] >> 20
    if sys.platform == "darwin":
        report = subprocess.check_output(["/usr/bin/vm_stat"], text=True)
        pages = re.findall(r"Pages (?:free|inactive|speculative):\s+(\d+)", report)
        return sum(map(int, pages)) * os.sysconf("SC_PAGE_SIZE") >> 20
    return int(re.search(r"MemAvailable:\s+(\d+)", Path("/proc/meminfo").read_text())[1]) >> 10


def require_memory(mib):
    if available_mib() < mib:
        raise MemoryError(f"Less than {mib} MiB of memory is available")


def _sha256_of(path):
    digest = hashlib.sha256()
    with open(path, "rb") as file:
        while block := file.read(4 << 20):
            digest.update(block)
    return digest.hexdigest()


def _is_pinned(manifest):
    """A pin that is not set matches nothing."""
    status = os.environ.get("VESK_TRAINED_MANIFEST_STATUS")
    scale = manifest["lora_blend_scale"]
    return (
        bool(status)
        and manifest["status"] == status
        and type(scale) in (int, float)
        and scale == float(os.environ["VESK_TRAINED_BLEND_SCALE"])
    )


def verify_model():
    """Checks the model folder against its manifest; gives the manifest and the manifest's digest."""
    folder = _folder("VESK_TRAINED_MODEL_DIR")
    stored = (folder / "VESK_MODEL_MANIFEST.json").read_bytes()
    manifest = json.loads(stored)
    try:
        is_verified = _is_pinned(manifest) and all(
            manifest["files"][name]["sha256"] == _sha256_of(folder / name) for name in MODEL_FILES
        )
    except (KeyError, TypeError, ValueError):
        is_verified = False
    if not is_verified:
        raise PermissionError("The trained model is not the pinned one")
    return manifest, hashlib.sha256(stored).hexdigest()


def load_engine(threads):
    folder = _folder("VESK_TRAINED_MODEL_DIR")
    sys.path.insert(0, str(folder / "code"))
    loader = importlib.import_module("vesk_engine")
    return loader.load(str(folder / "base_model"), str(folder / CONDITIONING), threads)


def segments_of(text, earliest_cut):
    """Cuts at blanks alone: a text that would have to be cut within a word is refused."""
    if not isinstance(text, str):
        raise ValueError("The text is no string")
    rest = " ".join(text.split())
    if not 10 <= len(rest) <= 1400:
        raise ValueError("The text must have 10 to 1400 characters")
    segments = []
    while len(rest) > LONGEST_SEGMENT:
        blank = rest.rfind(" ", 0, LONGEST_SEGMENT + 1)
        if blank < earliest_cut:
            raise ValueError("The text has a word that is too long")
        segments.append(rest[:blank])
        rest = rest[blank + 1 :]
    if len(segments) >= MOST_SEGMENTS:
        raise ValueError("The text has too many segments")
    return [*segments, rest]


def record(engine, segments, *, mib_per_segment, most, fewest_each=0, most_each=math.inf):
    """One WAV file of all segments. The limits count samples."""
    frames = array.array("h")
    for index, segment in enumerate(segments):
        require_memory(mib_per_segment)
        samples = [float(sample) for sample in engine.generate(segment, FIRST_SEED + index)]
        if not fewest_each <= len(samples) <= most_each or not all(map(math.isfinite, samples)):
            raise ValueError("The engine's audio is not usable")
        frames.extend(int(max(-1.0, min(1.0, sample)) * 32767) for sample in samples)
        if len(frames) > most:
            raise ValueError("The recording is too long")
    wav = io.BytesIO()
    with wave.open(wav, "wb") as writer:
        writer.setnchannels(1)
        writer.setsampwidth(2)
        writer.setframerate(SAMPLE_RATE)
        writer.writeframes(frames.tobytes())
    return wav.getvalue()
