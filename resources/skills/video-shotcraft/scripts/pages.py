"""Renders a page that moves (HTML and CSS) as a film, with the engine of the application's video tools."""
import json
import os
import re
import subprocess
import sys
from pathlib import Path

from programs import Problem, making, program

TOOLS = Path(sys.prefix).parent


def engine():
    """How the engine is called, and where its Node.js lies; neither is on the path by itself."""
    try:
        prepared = json.loads((TOOLS / "video-engines.json").read_text(encoding="utf-8")).get("engines", "")
    except (OSError, ValueError):
        prepared = ""
    version = os.environ.get("HYPERFRAMES_VERSION") or next(iter(re.findall(r"hyperframes@([\d.]+)", prepared)), None)
    nodes = [*TOOLS.glob("node/*/bin/npx"), *TOOLS.glob("node/*/npx.cmd")]
    if not version or not nodes:
        raise Problem("The renderer for moving pages is not installed: the person can install the video tools in Settings > Connectors. Without it, build the film with `render`.")
    return [str(nodes[0]), "-y", f"hyperframes@{version}"], nodes[0].parent


def render(folder, out, fps):
    page = Path(folder) / "index.html"
    if not page.is_file():
        raise Problem(f"{page} is missing")
    command, node = engine()
    quiet = {"DO_NOT_TRACK": "1", "HYPERFRAMES_NO_TELEMETRY": "1", "HYPERFRAMES_NO_UPDATE_CHECK": "1", "HYPERFRAMES_SKIP_SKILLS": "1"}
    path = os.pathsep.join([str(node), str(Path(program("ffmpeg")).parent), os.environ.get("PATH", "")])
    with making(out, *(file for file in Path(folder).rglob("*") if file.is_file())) as draft:
        call = [*command, "render", str(folder), "-o", str(draft), "-f", str(fps)]
        done = subprocess.run(call, env={**os.environ, **quiet, "PATH": path}, capture_output=True, stdin=subprocess.DEVNULL)
        if done.returncode or not draft.is_file():
            lines = (done.stdout + done.stderr).decode("utf-8", "replace").strip().splitlines()
            raise Problem("The page was not rendered: " + " / ".join(lines[-6:])[-900:])
    print(out)
