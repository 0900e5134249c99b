#!/usr/bin/env python3
"""Makes a film from photos, clips and words.

film.py render STORYBOARD.json -o FILM.mp4 [--draft]    the whole film; --draft is small and quick
film.py sheet FILE... -o SHEET.jpg [--at 0.5,3,7.2]     photos side by side, or moments of a film, to look at
film.py page FOLDER -o FILM.mp4                         a moving page (FOLDER/index.html), without sound
film.py music FILE.wav --seconds 20 [--mood warm --tempo 96]
"""
import sys

# The skills' folders are compared with what was shipped.
sys.dont_write_bytecode = True

import argparse
import csv
import json
import math
import re
import shutil
import subprocess
import tempfile
from pathlib import Path

import pages
import score
from programs import Problem, ffmpeg, making, probe, program
from titles import Titles

LOOK = {"paper": "#F5EFE6", "ink": "#2B211B", "accent": "#B4552D", "display": "Fraunces", "text": "DMSans", "grade": "warm"}
GRADES = {
    "warm": "eq=contrast=1.05:saturation=1.06,colorbalance=rs=0.03:gs=0.005:bs=-0.035:rh=0.02:bh=-0.03",
    "clean": "eq=contrast=1.04:saturation=1.04",
    "cool": "eq=contrast=1.06:saturation=0.94,colorbalance=rs=-0.03:bs=0.035",
    "none": "null",
}
MOVES = {"in", "out", "left", "right", "up", "down", "still"}
GROUNDS = {"paper", "ink", "accent"}
# How many photos each takes.
PHOTOS = {"full": [1], "inset": [1], "pair": [2], "card": [0, 1]}
JOINS = {"cut": None, "fade": ("fade", 0.5), "push": ("smoothup", 0.4), "wipe": ("smoothleft", 0.4)}
FOOTAGE = {".mp4", ".mov", ".webm", ".mkv", ".m4v", ".avi"}
LOUDNESS = -14
PHOTO_FRAME = "scale=360:480:force_original_aspect_ratio=decrease,pad=368:488:(ow-iw)/2:(oh-ih)/2:white,setsar=1"


def even(value):
    return max(2, round(value / 2) * 2)


class Film:
    def __init__(self, file, draft):
        self.file = Path(file).resolve()
        # Paths count from the project, which holds the work folder.
        self.root = self.file.parent.parent if self.file.parent.name == "work" else self.file.parent
        try:
            board = json.loads(self.file.read_text(encoding="utf-8"))
        except (OSError, ValueError) as error:
            raise Problem(f"{file} can't be read: {error}") from None
        self.board, self.shots = board, board.get("shots") or []
        self.look = {**LOOK, **board.get("look", {})}
        self.width, self.height = board.get("size", [1080, 1920])
        self.fps = board.get("fps", 30)
        if draft:
            self.width, self.height = even(self.width / 2.5), even(self.height / 2.5)
        self.check()
        ends, at = [], 0.0
        for shot in self.shots:
            at += float(shot["seconds"])
            ends.append(round(at * self.fps))
        self.starts, self.ends = [0, *ends[:-1]], ends
        self.seconds = ends[-1] / self.fps
        voice = board.get("voice") and probe(self.path(board["voice"]))["seconds"]
        if voice and voice > self.seconds + 0.1:
            raise Problem(f"voice: {board['voice']} lasts {voice:.1f} s and would be cut off, the shots last {self.seconds:.1f} s. Make them longer, or the recording shorter")

    def path(self, name):
        return self.root / str(name)

    def check(self):
        wrong = [] if self.shots else ["shots: there are none"]
        if self.look["grade"] not in GRADES:
            wrong.append(f"look.grade: use {', '.join(GRADES)}")
        for number, shot in enumerate(self.shots):
            at = f"shots[{number}]"
            photos, layout = shot.get("photos", []), shot.get("layout", "full")
            if not isinstance(shot.get("seconds"), (int, float)) or shot["seconds"] < 0.4:
                wrong.append(f"{at}.seconds: a number from 0.4")
            if layout not in PHOTOS:
                wrong.append(f"{at}.layout: use {', '.join(sorted(PHOTOS))}")
            elif len(photos) not in PHOTOS[layout]:
                wrong.append(f"{at}.photos: {layout} takes {' or '.join(map(str, PHOTOS[layout]))}")
            for key, known in (("move", MOVES), ("join", JOINS), ("ground", GROUNDS)):
                if key in shot and shot[key] not in known:
                    wrong.append(f"{at}.{key}: use {', '.join(sorted(known))}")
            wrong += [f"{at}: there is no file {name}" for name in [*photos, *filter(None, [shot.get("logo")])] if not self.path(name).is_file()]
        sounds = {"music.file": (self.board.get("music") or {}).get("file"), "voice": self.board.get("voice")}
        wrong += [f"{key}: there is no file {name}" for key, name in sounds.items() if name and not self.path(name).is_file()]
        if wrong:
            raise Problem("\n".join(wrong))

    # --- pictures
    def moving(self, source, label, name, box, frames, shot, order=0):
        """One photo or clip that fills its box and moves a little."""
        wide, high = box
        focus = shot.get("focus", [0.5, 0.5])
        x, y = focus[order] if isinstance(focus[0], list) else focus
        if self.path(name).suffix.lower() in FOOTAGE:
            fill = f"scale={wide}:{high}:force_original_aspect_ratio=increase,crop={wide}:{high}:(iw-ow)*{x}:(ih-oh)*{y}"
            return f"[{source}:v]fps={self.fps},{fill},setsar=1,{GRADES[self.look['grade']]},format=yuv444p[{label}]"
        # Enlarged first: the movement is counted in whole pixels.
        over = 3 if wide * high < 2_400_000 else 2
        move = shot.get("move", "in")
        if order:
            move = {"in": "out", "out": "in", "left": "right", "right": "left", "up": "down", "down": "up"}.get(move, move)
        seconds, size = frames / self.fps, (wide * over, high * over)
        room = self.room(name, box, move, seconds)
        if room:
            size = (even(size[0] * room), size[1]) if move in ("left", "right") else (size[0], even(size[1] * room))
        fill = f"scale={size[0]}:{size[1]}:force_original_aspect_ratio=increase:flags=lanczos,crop={size[0]}:{size[1]}:(iw-ow)*{x}:(ih-oh)*{y}"
        grade = GRADES[self.look["grade"]]
        if room:
            # The picture is larger than its box: the view travels over it.
            way = f"(n/{frames})" if move in ("left", "up") else f"(1-n/{frames})"
            travel = f"loop={frames}:1:0,setpts=N/{self.fps}/TB,crop={wide * over}:{high * over}:(iw-ow)*{way}:(ih-oh)*{way}"
            return f"[{source}:v]{fill},setsar=1,format=yuv444p,{travel},scale={wide}:{high}:flags=bicubic,fps={self.fps},{grade}[{label}]"
        way = f"(on/{frames})"
        reach = 0.05 + 0.02 * min(4, seconds)
        zoom = {"in": f"1+{reach}*{way}", "out": f"1+{reach}-{reach}*{way}", "still": "1"}.get(move, f"{1 + reach}")
        across = {"left": way, "right": f"(1-{way})"}.get(move, str(x))
        along = {"up": way, "down": f"(1-{way})"}.get(move, str(y))
        pan = f"zoompan=z='{zoom}':x='(iw-iw/zoom)*{across}':y='(ih-ih/zoom)*{along}':d={frames}:s={wide}x{high}:fps={self.fps}"
        return f"[{source}:v]{fill},setsar=1,format=yuv444p,{pan},{grade}[{label}]"

    def room(self, name, box, move, seconds):
        """How much larger than its box the picture may be along its movement; nothing when it has no more to show."""
        found = probe(self.path(name))
        if move not in ("left", "right", "up", "down") or not found["width"]:
            return None
        shape = found["width"] / found["height"] / (box[0] / box[1])
        more = min(shape if move in ("left", "right") else 1 / shape, 1 + 0.11 * seconds)
        return more if more > 1.08 else None

    def boxes(self, shot):
        """Where the pictures of a shot stand, and its text: left, top, width, height."""
        wide, high = self.width, self.height
        upright = high > wide
        safe = self.titles.safe
        side = even(safe["side"] * min(wide, high) * (1 if upright else 1.4))
        text = [side, safe["top"] * high, wide - 2 * side, high * (1 - safe["top"] - safe["bottom"])]
        layout = shot.get("layout", "full")
        if layout == "inset" and upright:
            picture = (side, even(high * 0.09), wide - 2 * side, even(high * 0.55))
            return [picture], [side, high * 0.67, wide - 2 * side, high * 0.17]
        if layout == "inset":
            half = even(wide * 0.46)
            return [(wide - half, 0, half, high)], [side, text[1], wide - half - 2 * side, text[3]]
        if layout == "pair":
            gap = even(min(wide, high) * 0.022)
            if upright:
                share = even((high - gap) / 2)
                return [(0, 0, wide, share), (0, high - share, wide, share)], text
            share = even((wide - gap) / 2)
            return [(0, 0, share, high), (wide - share, 0, share, high)], text
        return [(0, 0, wide, high)], text

    def shade(self, shot):
        """Darkens the picture behind the words, as little as needed: where they stand."""
        near = {"top": "(1-Y/H)", "middle": "(1-abs(Y/H-0.5)*1.3)"}.get(shot["text"].get("place"), "(Y/H)")
        red, green, blue = (int(self.look["ink"].lstrip("#")[i : i + 2], 16) for i in (0, 2, 4))
        # Drawn small: a gradient loses nothing when it grows.
        small = f"color=black:s=16x{even(self.height / 4)}:r={self.fps}:d=0.01,format=rgba"
        return f"{small},geq=r={red}:g={green}:b={blue}:a='225*pow(clip({near}\\,0\\,1)\\,1.7)',scale={self.width}:{self.height}:flags=bilinear,loop=-1:1:0[shade]"

    def build(self, number, folder):
        """One shot as a clip of its own, with room for the next one's transition."""
        shot = self.shots[number]
        following = JOINS[self.shots[number + 1].get("join", "cut")] if number + 1 < len(self.shots) else None
        frames = self.ends[number] - self.starts[number] + (round(following[1] * self.fps) if following else 0)
        boxes, text_box = self.boxes(shot)
        photos, inputs, chain = shot.get("photos", []), [], []
        for order, name in enumerate(photos):
            source = self.path(name)
            inputs += [*(["-ss", shot.get("from", 0)] if source.suffix.lower() in FOOTAGE else []), "-i", source]
            chain.append(self.moving(order, f"p{order}", name, boxes[order][2:], frames, shot, order))
        layout = shot.get("layout", "full")
        ground = self.look[shot.get("ground", "paper")]
        last = "p0"
        if layout == "card" and photos:
            # A picture that words stand on: out of focus, and mostly the colour of the ground.
            chain.append(f"color={ground}:s={self.width}x{self.height}:r={self.fps},format=yuva444p,colorchannelmixer=aa=0.55[tint]")
            chain.append(f"[p0]gblur=sigma={self.width / 90:.1f}[soft];[soft][tint]overlay=shortest=1:format=yuv444[ground]")
            last = "ground"
        elif layout != "full":
            chain.append(f"color={ground}:s={self.width}x{self.height}:r={self.fps},format=yuv444p[ground]")
            last = "ground"
            for order, (left, top, wide, high) in enumerate(boxes if photos else []):
                # The first of a pair is there at once; what follows comes in from the side and settles.
                way = "0" if layout == "pair" and not order else f"pow(1-min(max(t-{order * 0.35:.2f},0)/0.55,1),3)"
                upright = self.height > self.width
                x, y = str(left), str(top)
                if layout == "pair":
                    x, y = (f"{left}+{wide}*{way}", y) if upright else (x, f"{top}+{high}*{way}")
                else:
                    x, y = (x, f"{top}+{even(high * 0.12)}*{way}") if upright else (f"{left}+{even(wide * 0.2)}*{way}", y)
                chain.append(f"[{last}][p{order}]overlay=x='{x}':y='{y}':format=yuv444[o{order}]")
                last = f"o{order}"
        if shot.get("logo"):
            inputs += ["-loop", 1, "-framerate", self.fps, "-i", self.path(shot["logo"])]
            most = even(min(self.width, self.height) * 0.34)
            chain.append(f"[{len(photos)}:v]scale={most}:{most}:force_original_aspect_ratio=decrease,format=rgba,fade=in:st=0.1:d=0.4:alpha=1[logo]")
            chain.append(f"[{last}][logo]overlay=x=(W-w)/2:y={round(self.height * 0.16)}:shortest=0:format=yuv444[marked]")
            last = "marked"
        if shot.get("text") and layout in ("full", "pair"):
            chain += [self.shade(shot), f"[{last}][shade]overlay=format=yuv444[dark]"]
            last = "dark"
        out = folder / f"shot-{number:02}.mkv"
        chain.append(f"[{last}]settb=AVTB,setpts=PTS-STARTPTS,format=yuv420p[out]")
        encode = ["-frames:v", frames, "-r", self.fps, "-c:v", "libx264", "-preset", "ultrafast", "-crf", 10]
        ffmpeg([*inputs, "-filter_complex", ";".join(chain), "-map", "[out]", *encode, out])
        if round(probe(out)["seconds"] * self.fps) < frames - 1:
            raise Problem(f"shots[{number}]: the clip is shorter than its {shot['seconds']} seconds")
        if shot.get("text"):
            self.write_text(shot, text_box, number)
        return out

    def write_text(self, shot, box, number):
        look, on_paper = self.look, shot.get("layout", "full") in ("inset", "card") and shot.get("ground", "paper") == "paper"
        ink = look["ink"] if on_paper else look["paper"]
        colours = {"label": look["accent"] if on_paper else look["paper"], "title": ink, "line": ink}
        words = dict(shot["text"])
        if shot.get("layout") == "card":
            words = {"place": "middle", "align": "center", "size": "xl", "rule": True, **words}
            if shot.get("logo"):
                box = [box[0], self.height * 0.4, box[2], self.height * 0.4]
        elif shot.get("layout") == "inset":
            words = {"place": "top" if self.height > self.width else "middle", **words}
        join = JOINS[shot.get("join", "cut")]
        if join:
            # The words wait until their picture is there.
            words["at"] = float(words.get("at", 0.15)) + join[1] * 0.7
        self.titles.place(words, box, self.starts[number], self.ends[number], colours)

    # --- the whole
    def join(self, clips, folder, out, draft):
        """Cuts and transitions, titles over all of it."""
        chain, last = [f"[{i}:v]fps={self.fps},settb=AVTB,setpts=PTS-STARTPTS[c{i}]" for i in range(len(clips))], "c0"
        for number in range(1, len(clips)):
            join = JOINS[self.shots[number].get("join", "cut")]
            if join:
                kind, seconds = join
                chain.append(f"[{last}][c{number}]xfade={kind}:duration={seconds}:offset={self.starts[number] / self.fps:.4f}[j{number}]")
            else:
                chain.append(f"[{last}][c{number}]concat=n=2:v=1:a=0,settb=AVTB[j{number}]")
            last = f"j{number}"
        fonts = folder / "fonts"
        fonts.mkdir()
        for face in (self.titles.display, self.titles.text):
            shutil.copy(face.file, fonts / face.file.name)
        self.titles.write(folder / "titles.ass")
        chain.append(f"[{last}]ass=titles.ass:fontsdir=fonts,format=yuv420p[out]")
        inputs = [part for clip in clips for part in ("-i", clip.name)]
        quality = ["-preset", "veryfast", "-crf", 26] if draft else ["-preset", "medium", "-crf", 18]
        colours = ["-colorspace", "bt709", "-color_primaries", "bt709", "-color_trc", "bt709"]
        sound = ["-i", "sound.wav", "-map", "[out]", "-map", f"{len(clips)}:a", "-c:a", "aac", "-b:a", "192k"]
        encode = ["-c:v", "libx264", *quality, "-profile:v", "high", *colours, "-r", self.fps, "-t", f"{self.seconds:.4f}", "-movflags", "+faststart"]
        ffmpeg([*inputs, *sound[:2], "-filter_complex", ";".join(chain), *sound[2:], *encode, out], folder)

    def sound(self, folder):
        """Music and voice at the loudness that platforms play at."""
        music, voice = self.board.get("music", {"mood": "warm"}), self.board.get("voice")
        inputs, chain, parts = [], [], []
        if music:
            if music.get("file"):
                inputs += ["-ss", music.get("from", 0), "-i", self.path(music["file"])]
            else:
                score.compose(str(folder / "music.wav"), self.seconds, music.get("mood", "warm"), music.get("tempo", 96))
                inputs += ["-i", folder / "music.wav"]
            fade = f",afade=t=out:st={max(0, self.seconds - 1.2):.2f}:d=1.2" if music.get("file") else ""
            chain.append(f"[0:a]aresample=48000,aformat=channel_layouts=stereo,apad,atrim=0:{self.seconds}{fade}[music]")
            parts.append("[music]")
        if voice:
            chain.append(f"[{1 if music else 0}:a]aresample=48000,aformat=channel_layouts=stereo,highpass=f=80,apad,atrim=0:{self.seconds}[voice]")
            inputs += ["-i", self.path(voice)]
            if music:
                # The music steps back while somebody speaks.
                chain.append("[voice]asplit[voice][key];[music][key]sidechaincompress=threshold=0.02:ratio=8:attack=60:release=500[under]")
                parts = ["[under]"]
            parts.append("[voice]")
        if not parts:
            ffmpeg(["-f", "lavfi", "-i", "anullsrc=r=48000:cl=stereo", "-t", self.seconds, folder / "sound.wav"])
            return
        mix = f"{''.join(parts)}amix=inputs={len(parts)}:normalize=0[mix]"
        ffmpeg([*inputs, "-filter_complex", ";".join([*chain, mix]), "-map", "[mix]", folder / "mix.wav"])
        gain = LOUDNESS - loudness(folder / "mix.wav")
        level = f"volume={min(24, gain):.2f}dB,alimiter=limit=0.8:attack=4:release=80:level=disabled"
        ffmpeg(["-i", folder / "mix.wav", "-af", level, "-ar", "48000", folder / "sound.wav"])

    def scene_map(self):
        """Which words stand when on the screen, for the checks."""
        file = self.root / "work" / "scene-map.csv"
        with making(file) as draft, draft.open("w", newline="", encoding="utf-8") as out:
            rows = csv.writer(out)
            rows.writerow(["start", "end", "scene", "text"])
            for number, shot in enumerate(self.shots):
                words = shot.get("text") or {}
                text = " ".join(str(words[part]) for part in ("label", "title", "line") if words.get(part)).replace("\n", " ")
                rows.writerow([f"{self.starts[number] / self.fps:.3f}", f"{self.ends[number] / self.fps:.3f}", shot.get("id", f"shot-{number + 1}"), text])

    def off_beat(self):
        """Cuts that miss the music's beat are felt, even by people who can't name them."""
        tempo = (self.board.get("music") or {}).get("tempo")
        if not tempo:
            return []
        beat = 60 / tempo
        return [f"{start / self.fps:.2f}" for start in self.starts[1:] if abs(start / self.fps / beat - round(start / self.fps / beat)) * beat > 0.06]

    def sources(self):
        """Every file that the film is made from."""
        pictures = [name for shot in self.shots for name in [*shot.get("photos", []), shot.get("logo")]]
        sounds = [(self.board.get("music") or {}).get("file"), self.board.get("voice")]
        return [self.file, *(self.path(name) for name in [*pictures, *sounds] if name)]

    def render(self, out, draft):
        with making(out, *self.sources()) as made, tempfile.TemporaryDirectory(prefix="film-") as name:
            folder = Path(name)
            self.titles = Titles((self.width, self.height), self.fps, self.look, self.root)
            clips = []
            for number, shot in enumerate(self.shots):
                clips.append(self.build(number, folder))
                print(f"shot {number + 1}/{len(self.shots)} {shot.get('id', '')}", flush=True)
            self.sound(folder)
            self.join(clips, folder, made, draft)
        self.scene_map()
        print(f"{out}: {self.seconds:.2f} s, {self.width}x{self.height}")
        late = self.off_beat()
        if late:
            print(f"Cuts off the beat, at {', '.join(late)} s: a beat lasts {60 / self.board['music']['tempo']:.4f} s, so let shots last whole beats.")


def loudness(file):
    done = subprocess.run([program("ffmpeg"), "-hide_banner", "-nostats", "-i", str(Path(file).absolute()), "-af", "ebur128", "-f", "null", "-"], capture_output=True)
    found = re.findall(rb"I:\s+(-?[\d.]+) LUFS", done.stderr)
    return float(found[-1]) if found else LOUDNESS


def sheet(files, out, moments):
    """Pictures side by side, each 360 wide, in the order given."""
    with making(out, *files) as draft, tempfile.TemporaryDirectory(prefix="sheet-") as name:
        folder, shown = Path(name), []
        for file in map(Path, files):
            film = file.suffix.lower() in FOOTAGE
            length = probe(file)["seconds"] if film else 0
            if film and max(moments, default=0) >= length:
                raise Problem(f"{file} lasts {length:.2f} s: there is no picture at {max(moments):.2f} s")
            for moment in (moments or [length * (i + 0.5) / 12 for i in range(12)]) if film else [None]:
                place = ["-ss", f"{moment:.3f}"] if film else []
                # Moments of one film have one size; anything else is given a common frame.
                fit = "scale=-2:480,pad=iw+8:ih+8:4:4:white,setsar=1" if film and len(files) == 1 else PHOTO_FRAME
                ffmpeg([*place, "-i", file.absolute(), "-vf", fit, "-frames:v", 1, folder / f"{len(shown):03}.png"])
                shown.append(" ".join([*([file.name] if len(files) > 1 or not film else []), *([f"{moment:.2f} s"] if film else [])]))
        first = probe(folder / "000.png")
        across = min(len(shown), 6 if first["height"] > first["width"] else 4)
        tiles = f"tile={across}x{math.ceil(len(shown) / across)}:color=white"
        ffmpeg(["-framerate", 1, "-i", folder / "%03d.png", "-vf", tiles, "-frames:v", 1, "-q:v", 3, draft])
    print(f"{out}: {', '.join(shown)}")


def main():
    parser = argparse.ArgumentParser(description=__doc__, formatter_class=argparse.RawDescriptionHelpFormatter)
    commands = parser.add_subparsers(dest="command", required=True)
    make = commands.add_parser("render")
    make.add_argument("storyboard")
    make.add_argument("-o", "--out", required=True)
    make.add_argument("--draft", action="store_true")
    look = commands.add_parser("sheet")
    look.add_argument("files", nargs="+")
    look.add_argument("-o", "--out", required=True)
    look.add_argument("--at", default="")
    page = commands.add_parser("page")
    page.add_argument("folder")
    page.add_argument("-o", "--out", required=True)
    page.add_argument("--fps", type=int, default=30)
    music = commands.add_parser("music")
    music.add_argument("out")
    music.add_argument("--seconds", type=float, required=True)
    music.add_argument("--mood", default="warm", choices=sorted(score.MOODS))
    music.add_argument("--tempo", type=float, default=96)
    args = parser.parse_args()
    try:
        if args.command == "render":
            Film(args.storyboard, args.draft).render(Path(args.out).resolve(), args.draft)
        elif args.command == "sheet":
            sheet(args.files, args.out, [float(moment) for moment in args.at.split(",") if moment])
        elif args.command == "page":
            pages.render(args.folder, args.out, args.fps)
        else:
            with making(args.out) as draft:
                score.compose(str(draft), args.seconds, args.mood, args.tempo)
            print(args.out)
    except Problem as problem:
        sys.exit(str(problem))


if __name__ == "__main__":
    main()
