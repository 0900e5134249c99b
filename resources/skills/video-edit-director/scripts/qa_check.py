#!/usr/bin/env python3
"""Measures a finished film and names what is wrong with it.

Each finding stands on a line of its own that begins with "x"; lines with "-" give what was measured, and the one with "="
the findings that anybody would notice, as JSON: a name from FAULTS, and from and to which second. Exits 0 when nothing is wrong.
"""
import argparse
import csv
import json
import os
import re
import shutil
import signal
import subprocess
import sys
from array import array
from pathlib import Path

USUAL = os.pathsep.join(["/opt/homebrew/bin", "/usr/local/bin", "/usr/bin"])
QUIETEST, LOUDEST = -20, -9
CEILING = -0.5

# A film may fade out and hold its last picture for a moment.
LONGEST_DARK_END, LONGEST_SILENT_END = 1.5, 2.5
FAULTS = {"unplayable", "black", "still", "bars", "empty", "small", "jerky", "mute", "silence", "level", "distorted", "cut-off", "unreadable", "captions"}

findings, faults = [], []


def wrong(text, fault=None, start=None, end=None):
    findings.append(text)
    print(f"x {text}", flush=True)
    if fault:
        assert fault in FAULTS
        faults.append([fault] if start is None else [fault, round(start, 1), round(end, 1)])


def measured(text):
    print(f"- {text}", flush=True)


def program(name):
    return os.environ.get(name.upper()) or shutil.which(name) or shutil.which(name, path=USUAL) or sys.exit(f"x {name} is not installed")


def run(name, *args):
    done = subprocess.run([program(name), *map(str, args)], capture_output=True, stdin=subprocess.DEVNULL)
    return done.returncode, done.stdout, done.stderr.decode("utf-8", "replace")


def probe(file):
    code, out, _errors = run("ffprobe", "-v", "error", "-show_streams", "-show_format", "-of", "json", file)
    return json.loads(out) if code == 0 and out else {}


def rate(text):
    over, under = (float(part) for part in (text or "0/1").split("/"))
    return over / under if under else 0


def check_file(file):
    """Whether it plays everywhere. Answers its length and whether it has sound."""
    found = probe(file)
    streams = found.get("streams", [])
    picture = next((s for s in streams if s.get("codec_type") == "video"), None)
    sound = next((s for s in streams if s.get("codec_type") == "audio"), None)
    if not picture:
        wrong(f"{file.name} holds no picture that can be played", "unplayable")
        return 0, False
    seconds = float(found["format"].get("duration") or 0)
    width, height, fps = picture["width"], picture["height"], rate(picture.get("avg_frame_rate"))
    measured(f"{width}x{height}, {fps:.2f} frames a second, {seconds:.2f} s, {picture.get('codec_name')}, {int(found['format'].get('size', 0)) / 1e6:.1f} MB")
    if file.suffix.lower() == ".mp4" and (picture.get("codec_name") not in ("h264", "hevc") or picture.get("pix_fmt") not in ("yuv420p", "yuvj420p", "yuv420p10le")):
        wrong(f"many players can't show {picture.get('codec_name')} with {picture.get('pix_fmt')}: encode H.264 with yuv420p")
    if min(width, height) < 720:
        wrong(f"{width}x{height} is a draft: render at least 720 pixels on the shorter side", "small")
    if fps < 23.5:
        wrong(f"{fps:.1f} frames a second stutters: use 24 or more", "jerky")
    lasts = float(picture.get("duration") or seconds)
    if lasts < seconds - 0.5:
        wrong(f"the picture ends at {lasts:.1f} s, the film at {seconds:.1f} s: fill the rest, or end both together", "still", lasts, seconds)
    if sound and abs(float(sound.get("duration") or seconds) - seconds) > 0.5:
        wrong(f"the sound lasts {float(sound['duration']):.1f} s, the picture {seconds:.1f} s")
    return seconds, bool(sound)


def check_picture(file, seconds):
    """Black, frozen and framed stretches, in one pass over the film."""
    filters = "blackdetect=d=0.3:pix_th=0.06:pic_th=0.985,freezedetect=n=0.0006:d=4,cropdetect=limit=20:round=2:skip=0"
    code, _out, text = run("ffmpeg", "-hide_banner", "-nostats", "-xerror", "-i", file, "-an", "-vf", filters, "-f", "null", "-")
    if code:
        wrong("the film breaks off while it plays: render it again", "unplayable")
    black = [(float(start), float(end)) for start, end in re.findall(r"black_start:([\d.]+) black_end:([\d.]+)", text)]
    for start, end in black:
        if start <= 0.1:
            wrong(f"the film opens with {end:.1f} s of black: begin with a picture", "black", 0, end)
        elif end < seconds - 0.4 or end - start > LONGEST_DARK_END:
            wrong(f"black picture from {start:.1f} to {end:.1f} s", "black", start, end)
    # A freeze that lasts to the end has no end of its own.
    starts, ends = re.findall(r"freeze_start: ([\d.]+)", text), re.findall(r"freeze_end: ([\d.]+)", text)
    for number, start in enumerate(map(float, starts)):
        end = float(ends[number]) if number < len(ends) else seconds
        # That nothing moves in the dark is no second fault.
        if not any(first < start + 1 and end < last + 1 for first, last in black):
            wrong(f"nothing moves from {start:.1f} to {end:.1f} s: let something happen, or make it shorter", "still", start, end)
    sizes = re.findall(r"crop=(\d+):(\d+):(\d+):(\d+)", text)
    # The last one named is the picture as shown: phones film upright with a lying picture that is turned.
    full = re.findall(r"Video: .*? (\d{2,5})x(\d{2,5})", text)
    if sizes and full:
        # The largest picture seen: a dark scene alone is no frame.
        wide, high = max(int(size[0]) for size in sizes), max(int(size[1]) for size in sizes)
        whole_wide, whole_high = map(int, full[-1])
        if wide < 0.95 * whole_wide or high < 0.95 * whole_high:
            wrong(f"black bars all the time: only {wide}x{high} of {whole_wide}x{whole_high} is used", "bars")


def check_sound(file, seconds):
    """A sound track that ends early counts as silent from there."""
    code, _out, text = run("ffmpeg", "-hide_banner", "-nostats", "-i", file, "-vn", "-af", f"apad=whole_dur={seconds},silencedetect=noise=-50dB:d=1.5,ebur128=peak=true", "-f", "null", "-")
    loudness = re.findall(r"I:\s+(-?[\d.]+|-?inf|nan) LUFS", text)
    peaks = re.findall(r"Peak:\s+(-?[\d.]+|-?inf) dBFS", text)
    if code or not loudness:
        wrong("the sound can't be decoded", "mute")
        return
    level, peak = float(loudness[-1]), float(peaks[-1]) if peaks else 0
    measured(f"loudness {level:.1f} LUFS, true peak {peak:.1f} dB")
    if level <= -60:
        wrong("the film has a sound track, but it is silent", "mute")
        return
    if not QUIETEST <= level <= LOUDEST:
        wrong(f"loudness is {level:.1f} LUFS: bring it to about -14", "level")
    if peak > CEILING:
        wrong(f"the sound clips (true peak {peak:.1f} dB): limit it to -1", "distorted")
    ends = iter(re.findall(r"silence_end: ([\d.]+)", text))
    for start in map(float, re.findall(r"silence_start: (-?[\d.]+)", text)):
        end = float(next(ends, seconds))
        if end < seconds - 0.3 or end - start > LONGEST_SILENT_END:
            wrong(f"no sound at all from {max(0, start):.1f} to {end:.1f} s", "silence", max(0, start), end)


def numbers_in(text):
    return [found.replace(",", ".").rstrip(".") for found in re.findall(r"\d+(?:[.,]\d+)?", text)]


def check_numbers(texts, allowed):
    """Numbers on the screen are claims: each must come from the person."""
    for place, text in texts:
        for number in numbers_in(text):
            if number not in allowed:
                wrong(f'"{number}" on the screen ({place}: "{text.strip()[:60]}") is not in plan.allow_numbers: take it from what the person gave, or leave it out')


def check_scenes(file, seconds, allowed):
    with open(file, newline="", encoding="utf-8") as source:
        rows = list(csv.DictReader(source))
    try:
        scenes = [(float(row["start"]), float(row["end"]), row.get("scene") or "", row.get("text") or "") for row in rows]
    except (KeyError, TypeError, ValueError):
        wrong(f"{Path(file).name} needs the columns start, end, scene and text")
        return
    if not scenes:
        wrong(f"{Path(file).name} names no scene")
        return
    measured(f"{len(scenes)} scenes, the longest {max(end - start for start, end, *_ in scenes):.1f} s")
    if abs(scenes[-1][1] - seconds) > 0.5:
        wrong(f"the scenes end at {scenes[-1][1]:.1f} s, the film at {seconds:.1f} s: the scene map belongs to another render")
    for before, after in zip(scenes, scenes[1:]):
        if abs(before[1] - after[0]) > 0.1:
            wrong(f"between the scenes {before[2]} and {after[2]} is a hole or an overlap")
    for start, end, scene, text in scenes:
        words = len(text.split())
        # A person reads about three words a second, and must first see that there are any.
        if words and end - start < 0.5 + words / 3.6:
            wrong(f'"{text[:50]}" ({scene}) stands {end - start:.1f} s: too short to read {words} words', "unreadable", start, end)
    check_numbers([(scene or f"{start:.1f} s", text) for start, _end, scene, text in scenes], allowed)


def check_source(folder, allowed):
    """Films built with code: words in the markup, and what makes two renders differ."""
    for file in sorted(Path(folder).rglob("*.[tj]sx")):
        if "node_modules" in file.parts:
            continue
        code = file.read_text(encoding="utf-8", errors="replace")
        for call in re.findall(r"Math\.random\(|Date\.now\(|new Date\(\)|performance\.now\(", code):
            wrong(f"{file.name} uses {call.rstrip('(')}: each frame would be drawn differently; compute from the frame number")
        if re.search(r"\btransition:\s*['\"`]|@keyframes", code):
            wrong(f"{file.name} uses CSS transitions or animations, which don't follow the frames: interpolate from the frame number")
        check_numbers([(file.name, text) for text in re.findall(r">([^<>{}=;()]*\d[^<>{}=;()]*)</", code)], allowed)


def envelope(file):
    """How loud each twentieth of a second is, between 0 and 1."""
    code, out, _errors = run("ffmpeg", "-v", "error", "-i", file, "-vn", "-ac", "1", "-ar", "8000", "-af", "highpass=f=150", "-f", "s16le", "-")
    samples = array("h", out[: len(out) // 2 * 2])
    return [] if code else [(sum(v * v for v in samples[i : i + 400]) / 400) ** 0.5 / 32768 for i in range(0, len(samples) - 399, 400)]


def check_captions(file, seconds, voice):
    try:
        words = [(float(start), float(end), str(word)) for start, end, word, *_more in json.loads(Path(file).read_text(encoding="utf-8"))]
    except (TypeError, ValueError):
        wrong("captions.json must be [[start, end, word], ...]")
        return
    measured(f"{len(words)} caption words")
    for (start, end, word), following in zip(words, [*words[1:], None]):
        if end <= start or end > seconds + 0.2:
            wrong(f'the caption "{word}" at {start:.2f} s ends before it starts, or after the film')
        if following and following[0] < start:
            wrong(f'the caption "{following[2]}" at {following[0]:.2f} s comes before the word it follows')
    levels = envelope(voice) if voice else []
    if levels and words:
        floor = sorted(levels)[len(levels) // 10] * 2 + 0.003
        silent = [word for start, end, word in words if max(levels[int(start * 20) : int(end * 20) + 2] or [0]) < floor]
        if len(silent) > max(1, len(words) * 0.1):
            wrong(f"{len(silent)} of {len(words)} captions stand where nobody speaks, the first is \"{silent[0]}\": the captions are out of step", "captions")


def check_speech(film, original, seconds):
    """What people say must survive the edit: heard above the music, and not cut off by the end."""
    source, final = envelope(original), envelope(film)
    if not source or not final:
        wrong("there is speech in the recording, but no sound can be read from the recording or the film")
        return
    floor = sorted(source)[len(source) // 5] * 2 + 0.004
    spoken = sum(level > floor for level in source) / 20
    measured(f"the recording lasts {len(source) / 20:.1f} s with {spoken:.1f} s of voice; the film lasts {seconds:.1f} s")
    if spoken > 2 and final[-1] > 0.03 and max(final[-8:]) > 0.5 * max(final):
        wrong("the film ends in the middle of a word: give the last one 0.3 s to ring out", "cut-off")


def check_frames(film, seconds):
    """Moments that are empty or washed out, from two small pictures a second."""
    code, out, _errors = run("ffmpeg", "-v", "error", "-i", film, "-vf", "fps=2,scale=32:32,format=gray", "-f", "rawvideo", "-")
    pictures = [out[i : i + 1024] for i in range(0, len(out) - 1023, 1024)]
    if code or not pictures:
        return
    empty = [i / 2 for i, picture in enumerate(pictures) if max(picture) - min(picture) < 10]
    if len(empty) > 1 or (empty and seconds < 4):
        wrong(f"an empty picture at {', '.join(f'{at:.1f}' for at in empty[:5])} s", "empty")
    changes = sum(sum(abs(a - b) for a, b in zip(one, other)) / 1024 > 12 for one, other in zip(pictures, pictures[1:]))
    measured(f"{changes} clear changes of the picture, one every {seconds / max(1, changes):.1f} s")


def main():
    # Whoever stops the check stops the program that it waits for, too.
    signal.signal(signal.SIGTERM, lambda *_: sys.exit(143))
    parser = argparse.ArgumentParser(description=__doc__)
    # A full path is never taken for an option or an address.
    full_path = lambda name: Path(name).absolute()
    parser.add_argument("--final", required=True, type=full_path)
    for name in ("--original", "--scene-map", "--src", "--voice", "--captions"):
        parser.add_argument(name, type=full_path)
    parser.add_argument("--speech", action="store_true")
    parser.add_argument("--frames", action="store_true")
    parser.add_argument("--allow-numbers", default="")
    args = parser.parse_args()
    allowed = set(filter(None, args.allow_numbers.split(",")))

    seconds, sound = check_file(args.final)
    if seconds:
        check_picture(args.final, seconds)
        if sound:
            check_sound(args.final, seconds)
        else:
            wrong("the film has no sound: give it music, a voice or the sound of the place", "mute")
        if args.frames:
            check_frames(args.final, seconds)
        if args.scene_map:
            check_scenes(args.scene_map, seconds, allowed)
        if args.src:
            check_source(args.src, allowed)
        voice = args.voice or (args.final if args.speech else None)
        if args.captions:
            check_captions(args.captions, seconds, voice)
        if args.speech and args.original:
            check_speech(args.final, args.original, seconds)
    if faults:
        print(f"= {json.dumps(faults)}")
    print(f"qa_check: {len(findings)} finding(s)" if findings else "qa_check: all checks passed")
    sys.exit(1 if findings else 0)


if __name__ == "__main__":
    main()
