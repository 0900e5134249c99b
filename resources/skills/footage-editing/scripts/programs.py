"""Finds and runs ffmpeg, the application's own copy first, and puts what a script makes in its place."""
import json
import os
import shutil
import signal
import subprocess
import sys
import uuid
from contextlib import contextmanager
from pathlib import Path

USUAL = ["/opt/homebrew/bin", "/usr/local/bin", "/usr/bin"]


class Problem(Exception):
    """A sentence for whoever called the script."""


def program(name):
    named = os.environ.get(name.upper())
    if named and Path(named).is_file():
        return named
    # The application's Python lies beside its other tools.
    own = Path(sys.prefix).parent / "ffmpeg" / "bin" / (name + (".exe" if os.name == "nt" else ""))
    found = str(own) if own.is_file() else shutil.which(name) or shutil.which(name, path=os.pathsep.join(USUAL))
    if not found:
        raise Problem(f"{name} is not installed on this computer.")
    return found


def run(name, args, folder=None):
    """Standard output as bytes; a failure gives the program's last words."""
    done = subprocess.run([program(name), *map(str, args)], cwd=folder, capture_output=True, stdin=subprocess.DEVNULL)
    if done.returncode:
        words = done.stderr.decode("utf-8", "replace").strip().splitlines()
        raise Problem(f"{name}: " + " / ".join(words[-4:]))
    return done.stdout


def free_name(file):
    return next(name for count in range(2, 10_000) if not (name := file.with_name(f"{file.stem}-{count}{file.suffix}")).exists())


@contextmanager
def making(out, *sources):
    """
    Gives a place beside the file to write to, and renames it at the end: what was there before stays whole until then, and
    can be had back after. Sources are never replaced.
    """
    target = Path(out).resolve()
    for source in sources:
        if target.exists() and Path(source).exists() and os.path.samefile(target, source):
            raise Problem(f"{out} is one of the sources, which stay as they are. Write to another file, such as {free_name(Path(out))}")
    if target.is_dir():
        raise Problem(f"{out} is a folder: name a file in it.")
    if target.exists() and not os.access(target, os.W_OK):
        raise Problem(f"{out} is write-protected.")
    target.parent.mkdir(parents=True, exist_ok=True)
    draft = target.with_name(f".{uuid.uuid4().hex}{target.suffix}")
    # Whoever stops the script stops it with its programs, and leaves no draft behind.
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(143))
    try:
        yield draft
        try:
            os.replace(draft, target)
        except OSError as error:
            raise Problem(f"{out} can't be replaced, perhaps because a program has it open: {error.strerror}") from None
    finally:
        draft.unlink(missing_ok=True)


def ffmpeg(args, folder=None):
    return run("ffmpeg", ["-y", "-v", "error", "-nostdin", *args], folder)


def probe(file):
    """Width and height as shown, seconds, and whether there is sound. A full path is never taken for an option or an address."""
    out = run("ffprobe", ["-v", "error", "-show_streams", "-show_format", "-of", "json", "-i", Path(file).absolute()])
    found = json.loads(out)
    streams = found.get("streams", [])
    picture = next((s for s in streams if s.get("codec_type") == "video"), {})
    width, height = picture.get("width", 0), picture.get("height", 0)
    turn = next((abs(int(side["rotation"])) for side in picture.get("side_data_list", []) if "rotation" in side), 0)
    if turn in (90, 270):
        width, height = height, width
    return {
        "width": width,
        "height": height,
        "seconds": float(found.get("format", {}).get("duration") or 0),
        "sound": any(s.get("codec_type") == "audio" for s in streams),
    }
