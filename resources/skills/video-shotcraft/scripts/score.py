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
    return out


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
    """Writes a stereo WAV of exactly `seconds`. The last chord rings out at the end."""
    plan, dice = MOODS.get(mood, MOODS["warm"]), random.Random(seed)
    beat = 60 / tempo
    bar = 4 * beat
    # The final chord falls on a bar of its own, with time to fade.
    end = max(bar, math.floor((seconds - 1.4) / beat + 0.01) * beat)
    left, right = (array("f", bytes(4 * int((seconds + 0.01) * RATE))) for _ in range(2))
    strings = {}

    def play(note, at, gain, place):
        if note not in strings:
            strings[note] = pluck(note, 3.2, 3 if note < 60 else 2, dice)
        add(left, strings[note], at, gain * (1 - place) ** 0.5)
        add(right, strings[note], at + 0.0004, gain * place ** 0.5)

    thump, hush, tap = kick(), brush(0.16, dice), brush(0.07, dice)
    bars = math.ceil(end / bar - 0.01)
    for number in range(bars):
        chord = [plan["key"] + 12 + degree for degree in plan["chords"][number % 4]]
        start = number * bar
        opening = number == 0 and bars > 3
        for eighth in range(8):
            at = start + eighth * beat / 2
            if at >= end - 0.01:
                break
            index = plan["pattern"][eighth]
            if index is not None:
                human = dice.uniform(0, 0.008)
                play(chord[index], at + human, (0.5 if eighth % 4 == 0 else 0.36) * dice.uniform(0.88, 1), 0.3 + 0.13 * index)
            if plan["beat"] and not opening:
                if eighth in (0, 4):
                    for side in (left, right):
                        add(side, thump, at, 0.5 * plan["beat"])
                if eighth in (2, 6):
                    for side in (left, right):
                        add(side, hush, at, 0.16 * plan["beat"])
                if eighth % 2:
                    add(right, tap, at, 0.07 * plan["beat"])
        if not opening:
            low = bass(chord[0] - 24 if chord[0] > 57 else chord[0] - 12, bar)
            for side in (left, right):
                add(side, low[: int((min(end, start + bar) - start) * RATE)], start, 0.4)
    for order, degree in enumerate((0, 7, 12, 16 if mood != "drive" else 15, 19)):
        play(plan["key"] + degree + (12 if order else 0), end + order * 0.035, 0.5, 0.25 + order * 0.12)

    dry, room = f"{file}.dry.wav", f"{file}.room.wav"
    write(dry, left, right)
    # A small wooden room, as noise that dies away.
    tail = [array("f", (dice.gauss(0, 0.3) * math.exp(-i / RATE * 5.5) for i in range(int(1.3 * RATE)))) for _ in range(2)]
    # As loud as what it echoes.
    energy = math.sqrt(sum(value * value for value in tail[0]))
    write(room, *(array("f", (value / energy for value in side)) for side in tail), loudest=1)
    shape = (
        "[0:a]asplit[d][w];[1:a]lowpass=f=4200,highpass=f=220[r];[w][r]afir=gtype=none[wet];"
        "[d][wet]amix=inputs=2:weights=1 0.35:normalize=0,highpass=f=35,treble=g=-1.5:f=7000,"
        f"atrim=0:{seconds},afade=t=out:st={max(0, seconds - 0.9)}:d=0.9,alimiter=limit=0.9"
    )
    ffmpeg(["-i", dry, "-i", room, "-filter_complex", shape, "-ar", "48000", "-t", seconds, file])
    os.remove(dry)
    os.remove(room)


def write(file, left, right, loudest=None):
    scale = (32000 if loudest else 22000) / (loudest or max(max(map(abs, left)), max(map(abs, right)), 1e-6))
    both = array("h", bytes(4 * len(left)))
    both[0::2] = array("h", (int(value * scale) for value in left))
    both[1::2] = array("h", (int(value * scale) for value in right))
    with wave.open(file, "wb") as out:
        out.setnchannels(2)
        out.setsampwidth(2)
        out.setframerate(RATE)
        out.writeframes(both.tobytes())
