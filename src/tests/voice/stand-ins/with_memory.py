"""Runs a real worker, for which the free memory is what the file `memory` of the engine says."""

import os
import runpy
import sys
from pathlib import Path

worker = sys.argv[1]
sys.path.insert(0, str(Path(worker).parent))
import vesk_voice_common

memory = Path(os.environ["VESK_VOICE_ENGINE_DIR"], "memory")
assert vesk_voice_common.available_mib() > 0
vesk_voice_common.available_mib = lambda: int(memory.read_text())
runpy.run_path(worker, run_name="__main__")
