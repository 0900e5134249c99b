"""Composes a short instrumental bed: plucked chords, bass and a soft beat, in time with the cuts and with a real ending."""
import math
import os
import random
import wave
from array import array

from programs import ffmpeg

RATE = 32000
# Degrees of the major scale, in semitones from the key; each chord lasts one bar.
MOODS = {
    "warm": {"key": 50, "chords": [(0, 4, 7, 14), (9, 12, 16, 19), (5, 9, 12, 19), (7, 11, 14, 19)], "pattern": (0, 2, 1, 3, 2, 1, 3, 2), "beat": 0.5},
    "calm": {"key": 48, "chords": [(0, 7, 11, 16), (5, 9, 12, 16), (9, 12, 16, 19), (5, 9, 12, 19)], "pattern": (0, None, 1, None, 2, None, 3, None), "beat": 0},
    "bright": {"key": 55, "chords": [(0, 4, 7, 12), (7, 11, 14, 19), (9, 12, 16, 21), (5, 9, 12, 17)], "pattern": (0, 1, 3, 1, 2, 1, 3, 1), "beat": 0.9},
    "drive": {"key": 45, "chords": [(0, 3, 7, 12), (8, 12, 15, 20), (3, 7, 10, 15), (10, 14, 17, 22)], "pattern": (0, 3, 2, 3, 1, 3, 2, 3), "beat": 1.2},
}


def pitch(note):
    return 440 * 2 ** ((note - 69) / 12)


def pluck(note, seconds, soft, dice):
    """A plucked string: a burst of noise that runs round a loop and grows duller each time."""
    size = max(2, round(RATE / pitch(note) - 0.5))
    loop = [dice.uniform(-1, 1) for _ in range(size)]
    for _ in range(soft):
        loop = [(loop[i - 1] + loop[i]) / 2 for i in range(size)]
    # What doesn't swing would only push the whole string aside.
    middle = sum(loop) / size
    loop = [value - middle for value in loop]
    loudest = max(map(abs, loop)) or 1
    loop = [value / loudest for value in loop]
    keep = 0.5 * (0.994 if note < 60 else 0.9965)
    out = array("f")
    for _ in range(int(seconds * RATE / size) + 1):
        out.extend(loop)
        previous = loop[-1]
        next_loop = []
        for value in loop:
            next_loop.append((previous + value) * keep)
            previous = value
        loop = next_loop
    # A loop of whole samples is a little out of tune; the string is replayed at the speed that puts it right.
    speed = pitch(note) * (size + 0.5) / RATE
    places = (i * speed for i in range(int((len(out) - 2) / speed)))
    return array("f", (out[int(at)] * (1 - at % 1) + out[int(at) + 1] * (at % 1) for at in places))


def bass(note, seconds):
    step = 2 * math.pi * pitch(note) / RATE
    return array("f", (math.sin(step * i) * math.exp(-2.2 * i / RATE) * min(1, i / 200) for i in range(int(seconds * RATE))))


def kick():
    out, phase = array("f"), 0.0
    for i in range(int(0.22 * RATE)):
        t = i / RATE
        phase += 2 * math.pi * (48 + 70 * math.exp(-t * 38)) / RATE
        out.append(math.sin(phase) * math.exp(-t * 17))
    return out


def brush(seconds, dice):
    out, last = array("f"), 0.0
    for i in range(int(seconds * RATE)):
        noise = dice.uniform(-1, 1)
        out.append((noise - last) * 0.5 * math.exp(-i / RATE * 5 / seconds) * min(1, i / 60))
        last = noise
    return out


def add(side, sound, at, gain):
    start = int(at * RATE)
    for i, value in enumerate(sound[: max(0, len(side) - start)], start):
        side[i] += value * gain


def compose(file, seconds, mood="warm", tempo=96, seed=7):
    """Writes a stereo WAV of exactly `seconds`. Its last chord falls on a beat and rings out."""
    plan, dice = MOODS.get(mood, MOODS["warm"]), random.Random(seed)
    beat = 60 / tempo
    end = max(beat, math.floor((seconds - 1.4) / beat + 0.01) * beat)
    sides = tuple(array("f", bytes(4 * int((seconds + 0.01) * RATE))) for _ in range(2))

    pluck_chords(sides, plan, beat, end, dice)
    wet = [room(*sides, delays) for delays in ((0.0297, 0.0371, 0.0411, 0.0437), (0.0307, 0.0353, 0.0419, 0.0461))]
    for side, echo in zip(sides, wet):
        for i, value in enumerate(echo):
            side[i] += value * 0.22
    keep_time(sides, plan, beat, end, dice)

    dry = f"{file}.dry.wav"
    write(dry, *sides)
    shape = f"highpass=f=38,treble=g=-2:f=7000,atrim=0:{seconds},afade=t=out:st={max(0, seconds - 0.9)}:d=0.9"
    try:
        ffmpeg(["-i", dry, "-af", shape, "-ar", "48000", file])
    finally:
        os.remove(dry)


def bars(plan, beat, end):
    """Each bar's start and the notes of its chord."""
    for number in range(math.ceil(end / beat / 4 - 0.01)):
        yield number * 4 * beat, [plan["key"] + 12 + degree for degree in plan["chords"][number % 4]]


def pluck_chords(sides, plan, beat, end, dice):
    strings = {}

    def play(note, at, gain, place):
        if note not in strings:
            strings[note] = pluck(note, 3.2, 3 if note < 60 else 2, dice)
        for side, share in zip(sides, (1 - place, place)):
            add(side, strings[note], at, gain * share**0.5)

    for start, chord in bars(plan, beat, end):
        for eighth, index in enumerate(plan["pattern"]):
            at = start + eighth * beat / 2
            if index is not None and at < end - 0.01:
                strength = (0.5 if eighth % 4 == 0 else 0.36) * dice.uniform(0.88, 1)
                play(chord[index], at + dice.uniform(0, 0.008), strength, 0.3 + 0.13 * index)
    home = plan["chords"][0]
    for order, degree in enumerate((home[0] - 12, *home, home[0] + 24)):
        play(plan["key"] + 12 + degree, end + order * 0.035, 0.5, 0.25 + order * 0.1)


def keep_time(sides, plan, beat, end, dice):
    """Bass and a soft beat; a longer piece begins without them."""
    thump, hush, tap = kick(), brush(0.16, dice), brush(0.07, dice)
    alone = end > 12 * beat
    for start, chord in bars(plan, beat, end):
        if alone and start == 0:
            continue
        root = chord[0] - 24 if chord[0] > 57 else chord[0] - 12
        low = bass(root, min(end - start, 4 * beat))
        for side in sides:
            add(side, low, start, 0.2)
            for eighth in range(8):
                at = start + eighth * beat / 2
                if not plan["beat"] or at > end - 0.01:
                    continue
                if eighth in (0, 4):
                    add(side, thump, at, 0.3 * plan["beat"])
                elif eighth in (2, 6):
                    add(side, hush, at, 0.16 * plan["beat"])
                elif eighth % 2:
                    add(side, tap, at, 0.05 * plan["beat"])


def room(left, right, delays):
    """A small wooden room: echoes that return duller each time."""
    out = array("f", bytes(4 * len(left)))
    source = [one + other for one, other in zip(left, right)]
    for delay in delays:
        size = round(delay * RATE)
        last = [0.0] * size
        for start in range(0, len(source), size):
            keep = 10 ** (-3 * delay / 1.1) / 2
            echo = [(last[i - 1] + last[i]) * keep for i in range(size)]
            for i, value in enumerate(echo[: len(out) - start], start):
                out[i] += value
            last = [value + back for value, back in zip(source[start : start + size], echo)]
            last += [0.0] * (size - len(last))
    return out


def write(file, left, right):
    scale = 24000 / max(max(map(abs, left)), max(map(abs, right)), 1e-6)
    both = array("h", bytes(4 * len(left)))
    both[0::2] = array("h", (int(value * scale) for value in left))
    both[1::2] = array("h", (int(value * scale) for value in right))
    with wave.open(file, "wb") as out:
        out.setnchannels(2)
        out.setsampwidth(2)
        out.setframerate(RATE)
        out.writeframes(both.tobytes())
