#!/usr/bin/env python3
"""Edits real footage.

videotools.py health [--no-model]                        what of the tools is there, as JSON
videotools.py probe FILE...                              size, length, sound and loudness of recordings
videotools.py transcribe FILE -o work/transcript.json    every word with its time; as .txt what was said, to be read, and as
                                                         .srt subtitles
videotools.py tighten work/transcript.json -o work/edit.json [--pause 0.45]
                                                         an edit without pauses and filler sounds, to be revised; names
                                                         what was said twice in a row
videotools.py cut work/edit.json -o work/cut.mp4         joins its clips, and the words with their new times
videotools.py voice FILE -o FILE                         cleans speech and brings it to the loudness of platforms
videotools.py captions FILM -o FILM [--words work/captions.json --accent "#FFD34E"]
"""
import sys

# The skills' folders are compared with what was shipped.
sys.dont_write_bytecode = True

import argparse
import importlib.util
import json
import os
import re
import subprocess
import tempfile
from pathlib import Path

from programs import Problem, ffmpeg, making, probe, program, run

FILTERS = ["ass", "zoompan", "xfade", "loudnorm", "afftdn", "sidechaincompress", "alimiter", "ebur128", "blackdetect", "freezedetect", "silencedetect"]
# By language: the sound that fills a pause in one is a word in another ("um" is "at" in German and "a" in Portuguese).
FILLERS = {
    "en": {"um", "uh", "uhm", "umm", "erm", "hmm"},
    "de": {"äh", "ähm", "öh", "öhm", "hmm"},
    "fr": {"euh", "heu", "hmm"},
    "es": {"em", "ehm", "mmm"},
    "it": {"ehm", "uhm", "mmm"},
    "nl": {"uh", "uhm", "euh", "ehm", "hmm"},
}
FILMS = {".mp4", ".mov", ".m4v", ".mkv", ".webm"}
# Air before and after a cut, so that no consonant loses its edge.
BEFORE, AFTER = 0.08, 0.14


def works(check):
    try:
        return {"ok": True, "detail": check()}
    except Exception as error:  # whatever is wrong with a tool, it is missing
        return {"ok": False, "detail": str(error)[:200]}


def version(name):
    return run(name, ["-version"]).decode("utf-8", "replace").splitlines()[0][:80]


def filters():
    known = {line.split()[1] for line in run("ffmpeg", ["-hide_banner", "-filters"]).decode().splitlines() if len(line.split()) > 2}
    missing = [name for name in FILTERS if name not in known]
    if missing:
        raise Problem("missing: " + ", ".join(missing))
    return "all there"


def module(name):
    if importlib.util.find_spec(name) is None:
        raise Problem("not installed")
    return str(getattr(__import__(name), "__version__", "installed"))


def models():
    """The application's Python lies beside its speech models; any other keeps them where it likes."""
    own = Path(sys.prefix).parent / "whisper-models"
    return os.environ.get("WHISPER_MODELS") or (str(own) if own.is_dir() else None)


def speech_model():
    found = [path.parent.name for path in Path(models() or "whisper-models").rglob("model.bin")]
    if not found:
        raise Problem("no speech model yet; the first transcription fetches one")
    return f"{len(found)} found"


def health(model):
    checks = {
        "ffmpeg": works(lambda: version("ffmpeg")),
        "ffprobe": works(lambda: version("ffprobe")),
        "ffmpeg_filters": works(filters),
        "python": works(lambda: sys.version.split()[0]),
        "numpy": works(lambda: module("numpy")),
        "faster_whisper": works(lambda: module("faster_whisper")),
        "opencv": works(lambda: module("cv2")),
        "node": works(lambda: subprocess.run(["node", "--version"], capture_output=True, check=True, text=True).stdout.strip()),
        **({"speech_model": works(speech_model)} if model else {}),
    }
    ready = all(check["ok"] for name, check in checks.items() if name != "node")
    print(json.dumps({"ready": ready, **checks}))


def loudness(file):
    done = subprocess.run([program("ffmpeg"), "-hide_banner", "-nostats", "-i", str(Path(file).absolute()), "-vn", "-af", "ebur128", "-f", "null", "-"], capture_output=True)
    found = re.findall(rb"I:\s+(-?[\d.]+) LUFS", done.stderr)
    return float(found[-1]) if found else None


def read(file):
    try:
        return json.loads(Path(file).read_text(encoding="utf-8"))
    except (OSError, ValueError) as error:
        raise Problem(f"{file} can't be read: {error}") from None


def write(file, value, *sources):
    with making(file, *sources) as draft:
        draft.write_text(json.dumps(value, ensure_ascii=False, indent=1) + "\n", encoding="utf-8")


def readable(segments, subtitles):
    """A line for each thing that was said, with its time."""

    def clock(second):
        whole = f"{int(second // 3600)}:{int(second // 60 % 60):02}:{int(second % 60):02}"
        return f"{whole.zfill(8)},{int(second * 1000 % 1000):03}" if subtitles else whole

    lines = []
    for number, segment in enumerate(segments, 1):
        said = segment.text.strip()
        lines.append(f"{number}\n{clock(segment.start)} --> {clock(segment.end)}\n{said}\n" if subtitles else f"[{clock(segment.start)}] {said}")
    return "\n".join(lines) + "\n"


def transcribe(file, out, model, language):
    try:
        from faster_whisper import WhisperModel
    except ImportError:
        raise Problem("The speech recogniser is not installed: the person can install the video tools in Settings > Connectors.") from None
    speech = WhisperModel(model, device="cpu", compute_type="int8", download_root=models())
    segments, info = speech.transcribe(str(Path(file).absolute()), language=language, word_timestamps=True, vad_filter=True)
    if Path(out).suffix in (".txt", ".srt"):
        with making(out, file) as draft:
            draft.write_text(readable(segments, Path(out).suffix == ".srt"), encoding="utf-8")
        print(f"{out}: {info.duration / 60:.0f} minutes, {info.language}")
        return
    words = [[round(word.start, 3), round(word.end, 3), word.word.strip()] for segment in segments for word in segment.words if word.word.strip()]
    write(out, {"file": str(file), "language": info.language, "words": words}, file)
    print(f"{out}: {len(words)} words, {info.language}")


def plain(word):
    return re.sub(r"\W", "", word).lower()


def repeated(words):
    """What was said twice in a row: a false start, or meant so. Only who reads it can tell."""
    said, found, i = [plain(word[2]) for word in words], [], 0
    while i < len(words):
        size = next((n for n in range(8, 0, -1) if all(said[i : i + n]) and len(said[i : i + n]) == n and said[i : i + n] == said[i + n : i + 2 * n]), 0)
        if size:
            found.append((words[i][0], words[i + size][0], " ".join(word[2] for word in words[i : i + size])))
        i += size or 1
    return found


def tighten(transcript, out, pause):
    source = read(transcript)
    fillers = FILLERS.get(source.get("language"), set())
    keep, left, clips, follows = [], [], [], False
    for start, end, text in source["words"]:
        if plain(text) in fillers:
            left.append((start, end))
            follows = False
            continue
        keep.append((start, end, text))
        if follows and start - clips[-1]["to"] <= pause:
            clips[-1]["to"], clips[-1]["says"] = end, f"{clips[-1]['says']} {text}"
        else:
            clips.append({"file": source["file"], "from": start, "to": end, "says": text})
        follows = True
    for i, clip in enumerate(clips):
        # The air takes nothing back of a sound that was left out.
        before = [min(end, clip["from"]) for start, end in left if start < clip["from"]]
        after = [max(start, clip["to"]) for start, end in left if end > clip["to"]]
        clip["from"] = round(max(0, clip["from"] - BEFORE, clips[i - 1]["to"] if i else 0, *before), 3)
        following = clips[i + 1]["from"] if i + 1 < len(clips) else clip["to"] + AFTER + 0.2
        clip["to"] = round(min(clip["to"] + AFTER, following, *after), 3)
    write(out, {"transcript": str(transcript), "clips": clips}, transcript, source["file"])
    length = sum(clip["to"] - clip["from"] for clip in clips)
    print(f"{out}: {len(clips)} clips, {length:.1f} s of {source['words'][-1][1] if source['words'] else 0:.1f} s, {len(left)} filler sounds left out")
    for start, again, text in repeated(keep)[:40]:
        print(f'said twice: "{text}" at {start:.2f} s and {again:.2f} s. Leave out the first if it is a false start')


def cut_words(edit, clips):
    """Words of the transcript with their new times, and how many a cut goes through."""
    if not edit.get("transcript"):
        return [], 0
    source = read(edit["transcript"])
    words, halved, at = [], 0, 0.0
    for clip in clips:
        for start, end, text in source["words"] if Path(clip["file"]).resolve() == Path(source["file"]).resolve() else []:
            if end <= clip["from"] or start >= clip["to"]:
                continue
            if start < clip["from"] - 0.02 or end > clip["to"] + 0.02:
                halved += 1
            else:
                words.append([round(start - clip["from"] + at, 3), round(end - clip["from"] + at, 3), text])
        at += clip["to"] - clip["from"]
    return words, halved


def cut(file, out):
    edit = read(file)
    clips = edit.get("clips") or []
    if not clips:
        raise Problem(f"{file} names no clips")
    size = edit.get("size") or [probe(clips[0]["file"])[side] for side in ("width", "height")]
    if not all(size):
        raise Problem(f"{clips[0]['file']} has no picture: cut joins films only")
    fps = edit.get("fps", 30)
    with making(out, file, *(clip["file"] for clip in clips)) as draft, tempfile.TemporaryDirectory(prefix="cut-") as name:
        parts = []
        for number, clip in enumerate(clips):
            length = clip["to"] - clip["from"]
            found = probe(clip["file"])
            if length <= 0 or clip["to"] > found["seconds"] + 0.5:
                raise Problem(f"clips[{number}]: {clip['from']} to {clip['to']} s is not in {clip['file']} ({found['seconds']:.1f} s)")
            x, y = clip.get("focus", [0.5, 0.5])
            # A slightly closer picture hides that a sentence is missing.
            zoom = clip.get("zoom", 1)
            wide, high = (round(side * zoom / 2) * 2 for side in size)
            picture = f"fps={fps},scale={wide}:{high}:force_original_aspect_ratio=increase,crop={size[0]}:{size[1]}:(iw-ow)*{x}:(ih-oh)*{y},setsar=1,format=yuv420p"
            # Without these few milliseconds every cut clicks.
            sound = f"aresample=48000:async=1,apad,atrim=0:{length:.3f},afade=in:d=0.012,afade=out:st={max(0, length - 0.02):.3f}:d=0.02"
            silent = [] if found["sound"] else ["-f", "lavfi", "-i", "anullsrc=r=48000:cl=stereo"]
            source = ["-ss", f"{clip['from']:.3f}", "-i", Path(clip["file"]).absolute(), *silent, "-t", f"{length:.3f}"]
            part = Path(name) / f"{number:04}.mkv"
            streams = ["-map", "0:v:0", "-map", f"{1 if silent else 0}:a:0", "-vf", picture, "-af", sound]
            ffmpeg([*source, *streams, "-c:v", "libx264", "-preset", "veryfast", "-crf", 14, "-c:a", "pcm_s16le", "-ac", 2, part])
            parts.append(part)
        listing = Path(name) / "parts.txt"
        listing.write_text("".join(f"file '{part.name}'\n" for part in parts))
        encode = ["-c:v", "libx264", "-preset", "medium", "-crf", 18, "-pix_fmt", "yuv420p", "-c:a", "aac", "-b:a", "192k", "-movflags", "+faststart"]
        ffmpeg(["-f", "concat", "-safe", 0, "-i", listing, *encode, draft])
    words, halved = cut_words(edit, clips)
    write(file, {**edit, "rendered": str(out), "cut_words": halved})
    if words:
        write(Path(file).parent / "captions.json", [[start, end, part] for start, end, text in words for part in [text.replace(" ", "")]])
    print(f"{out}: {probe(out)['seconds']:.2f} s from {len(clips)} clips" + (f"; {halved} words are cut through: move those cuts" if halved else ""))


def voice(file, out):
    clean = "highpass=f=85,afftdn=nr=10:nf=-40,equalizer=f=250:t=q:w=1:g=-2,equalizer=f=3500:t=q:w=1:g=2,acompressor=threshold=0.09:ratio=3:attack=8:release=160:makeup=2"
    with making(out, file) as draft, tempfile.TemporaryDirectory(prefix="voice-") as name:
        mixed = Path(name) / "clean.wav"
        recording = Path(file).absolute()
        ffmpeg(["-i", recording, "-vn", "-af", clean, "-ar", 48000, mixed])
        gain = -14 - (loudness(mixed) or -14)
        level = f"volume={min(24, gain):.2f}dB,alimiter=limit=0.8:attack=4:release=80:level=disabled"
        picture = ["-i", recording, "-map", "1:v:0", "-c:v", "copy", "-c:a", "aac", "-b:a", "192k"] if probe(file)["width"] and Path(out).suffix.lower() in FILMS else []
        ffmpeg(["-i", mixed, *picture, "-map", "0:a", "-af", level, draft])
    print(f"{out}: {loudness(out):.1f} LUFS")


def grouped(words):
    """What is read at one glance: up to four words, broken at pauses and ends of sentences."""
    groups = []
    for start, end, text in words:
        last = groups[-1] if groups else None
        fits = last and len(last) < 4 and start - last[-1][1] < 0.45 and not re.search(r"[.!?,;:]$", last[-1][2]) and sum(len(w[2]) for w in last) + len(text) < 22
        if fits:
            last.append([start, end, text])
        else:
            groups.append([[start, end, text]])
    return groups


def captions(film, out, words_file, accent, font):
    found, words = probe(film), read(words_file)
    wide, high = found["width"], found["height"]
    upright = high > wide
    size = round(min(wide, high) * (0.088 if upright else 0.062))
    bottom = round(high * (0.26 if upright else 0.1))

    def clock(second):
        return f"{int(second // 3600)}:{int(second // 60 % 60):02}:{second % 60:05.2f}"

    tint = "&H" + "".join(accent.lstrip("#")[i : i + 2] for i in (4, 2, 0)) + "&"
    lines, groups = [], grouped(words)
    for number, group in enumerate(groups):
        following = groups[number + 1][0][0] if number + 1 < len(groups) else found["seconds"]
        ends = [word[0] for word in group[1:]] + [min(following, group[-1][1] + 0.6)]
        for i, (start, _end, _text) in enumerate(group):
            said = " ".join((f"{{\\c{tint}}}{w[2]}{{\\c&HFFFFFF&}}" if j == i else w[2]) for j, w in enumerate(group))
            lines.append(f"Dialogue: 0,{clock(start)},{clock(max(ends[i], start + 0.04))},Words,,0,0,0,,{said}")
    head = [
        *("[Script Info]", "ScriptType: v4.00+", f"PlayResX: {wide}", f"PlayResY: {high}", "[V4+ Styles]"),
        "Format: Name, Fontname, Fontsize, PrimaryColour, OutlineColour, BackColour, Bold, Outline, Shadow, Alignment, MarginL, MarginR, MarginV, Encoding",
        f"Style: Words,{font},{size},&H00FFFFFF,&H00181410,&H80000000,-1,{size * 0.055:.1f},{size * 0.03:.1f},2,{round(wide * 0.08)},{round(wide * 0.08)},{bottom},1",
        *("[Events]", "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text"),
    ]
    with making(out, film, words_file) as draft, tempfile.TemporaryDirectory(prefix="captions-") as name:
        (Path(name) / "words.ass").write_text("\n".join([*head, *lines]) + "\n", encoding="utf-8")
        encode = ["-c:v", "libx264", "-preset", "medium", "-crf", 18, "-pix_fmt", "yuv420p", "-c:a", "copy", "-movflags", "+faststart"]
        ffmpeg(["-i", Path(film).resolve(), "-vf", "ass=words.ass", *encode, draft], name)
    print(f"{out}: {len(words)} words in {len(groups)} captions")


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    commands = parser.add_subparsers(dest="command", required=True)

    def command(name, *inputs, out=False):
        made = commands.add_parser(name)
        for each in inputs:
            made.add_argument(each)
        if out:
            made.add_argument("-o", "--out", required=True)
        return made

    command("health").add_argument("--no-model", action="store_true")
    command("probe").add_argument("files", nargs="+")
    hear = command("transcribe", "file", out=True)
    hear.add_argument("--model", default="small")
    hear.add_argument("--language")
    command("tighten", "transcript", out=True).add_argument("--pause", type=float, default=0.45)
    command("cut", "edit", out=True)
    command("voice", "file", out=True)
    print_words = command("captions", "film", out=True)
    print_words.add_argument("--words", default="work/captions.json")
    print_words.add_argument("--accent", default="#FFD34E")
    print_words.add_argument("--font", default="Arial")
    args = parser.parse_args()
    try:
        if args.command == "health":
            health(not args.no_model)
        elif args.command == "probe":
            for file in args.files:
                found = probe(file)
                print(json.dumps({"file": file, **found, "loudness": loudness(file) if found["sound"] else None}))
        elif args.command == "transcribe":
            transcribe(args.file, args.out, args.model, args.language)
        elif args.command == "tighten":
            tighten(args.transcript, args.out, args.pause)
        elif args.command == "cut":
            cut(args.edit, args.out)
        elif args.command == "voice":
            voice(args.file, args.out)
        else:
            captions(args.film, args.out, args.words, args.accent, args.font)
    except Problem as problem:
        sys.exit(str(problem))


if __name__ == "__main__":
    main()
