"""Sets titles: measures the type, breaks lines evenly, and lets each line rise into place."""
import struct
from pathlib import Path

from programs import Problem

FONTS = Path(__file__).parent.parent / "fonts"
RISE = 0.5
# A title's height, as part of the frame's shorter side.
SIZES = {"xl": 0.17, "l": 0.125, "m": 0.092, "s": 0.072}
# As parts of the frame's height. Platforms cover the edges of an upright film with their buttons.
UPRIGHT = {"side": 0.085, "top": 0.13, "bottom": 0.19}
WIDE = {"side": 0.07, "top": 0.1, "bottom": 0.11}


class Face:
    """A font file and what a line of it measures."""

    def __init__(self, file):
        data = Path(file).read_bytes()
        try:
            count = struct.unpack_from(">H", data, 4)[0]
            tables = {data[12 + i * 16 : 16 + i * 16]: struct.unpack_from(">II", data, 20 + i * 16) for i in range(count)}
            at = {name: start for name, (start, _size) in tables.items()}
            self.unit = struct.unpack_from(">H", data, at[b"head"] + 18)[0]
            self.up, self.down = struct.unpack_from(">HH", data, at[b"OS/2"] + 74)
            wide = struct.unpack_from(">H", data, at[b"hhea"] + 34)[0]
            self.widths = [struct.unpack_from(">H", data, at[b"hmtx"] + 4 * i)[0] for i in range(wide)]
            self.glyphs = self.read_map(data, at[b"cmap"])
            self.name = self.read_name(data, at[b"name"])
        except (struct.error, KeyError, IndexError):
            raise Problem(f"{file} is no TrueType or OpenType font that can be read.") from None
        self.file = Path(file)

    @staticmethod
    def read_map(data, at):
        for i in range(struct.unpack_from(">H", data, at + 2)[0]):
            table = at + struct.unpack_from(">I", data, at + 8 + i * 8)[0]
            if struct.unpack_from(">H", data, table)[0] != 4:
                continue
            count = struct.unpack_from(">H", data, table + 6)[0] // 2
            ends, starts, steps, offsets = (
                struct.unpack_from(f">{count}H", data, table + 14 + part * 2 * count + (2 if part else 0)) for part in range(4)
            )
            glyphs = {}
            for segment in range(count):
                for code in range(starts[segment], min(ends[segment], 0xFFFE) + 1):
                    glyph = code
                    if offsets[segment]:
                        place = table + 16 + 6 * count + 2 * segment + offsets[segment] + 2 * (code - starts[segment])
                        glyph = struct.unpack_from(">H", data, place)[0]
                        if not glyph:
                            continue
                    glyphs[code] = (glyph + steps[segment]) & 0xFFFF
            return glyphs
        return {}

    @staticmethod
    def read_name(data, at):
        count, texts = struct.unpack_from(">HH", data, at + 2)
        names = {}
        for i in range(count):
            platform, _encoding, _language, kind, size, offset = struct.unpack_from(">6H", data, at + 6 + i * 12)
            if platform == 3:
                names.setdefault(kind, data[at + texts + offset : at + texts + offset + size].decode("utf-16-be"))
        # The full name tells the weights of a family apart.
        return names.get(4) or names[1]

    def width(self, text):
        """In ems."""
        return sum(self.widths[min(self.glyphs.get(ord(sign), 0), len(self.widths) - 1)] for sign in text) / self.unit

    def lacks(self, text):
        return [sign for sign in text if not sign.isspace() and ord(sign) not in self.glyphs]


def find_face(name, folder):
    """A font file of the project, or one that ships with the skill, by its family."""
    own = folder / str(name)
    if own.is_file():
        return Face(own)
    wanted = str(name).lower().replace(" ", "")
    for file in sorted(FONTS.glob("*.ttf"), reverse=True):
        if file.stem.lower().startswith(wanted) or file.stem.lower().replace("-", "") == wanted:
            return Face(file)
    raise Problem(f'There is no font "{name}": name a font file of the project, or one of {", ".join(sorted(f.stem for f in FONTS.glob("*.ttf")))}.')


def broken(text, face, lines):
    """The words on at most so many lines, the longest as short as it can be."""
    words = text.split()
    if lines < 2 or len(words) < 2:
        return [" ".join(words)]
    best = [" ".join(words)]
    for cut in range(1, len(words)):
        split = [" ".join(words[:cut]), *broken(" ".join(words[cut:]), face, lines - 1)]
        if max(map(face.width, split)) < max(map(face.width, best)):
            best = split
    return best


def fitted(text, face, width, largest, smallest):
    """Lines and their size: as large as the width allows, on as few lines as keep it readable."""
    options = [text.split("\n")] if "\n" in text else [broken(text, face, lines) for lines in (1, 2, 3)]
    for lines in options:
        size = min(largest, width / max(map(face.width, lines)))
        if size >= largest * 0.85:
            return lines, size
    if size < smallest:
        raise Problem(f'"{text}" is too long to be read on a phone: say it in fewer words.')
    return lines, size


def colour(value):
    red, green, blue = (value.lstrip("#")[i : i + 2] for i in (0, 2, 4))
    return f"&H{blue}{green}{red}&".upper()


def clock(frame, fps):
    hundredths = int(frame * 100 / fps + 1e-6)
    return f"{hundredths // 360000}:{hundredths // 6000 % 60:02}:{hundredths // 100 % 60:02}.{hundredths % 100:02}"


class Titles:
    """Collects the events of the whole film."""

    def __init__(self, size, fps, look, folder):
        self.width, self.height = size
        self.fps, self.look = fps, look
        self.display, self.text = (find_face(look[part], folder) for part in ("display", "text"))
        self.safe = UPRIGHT if self.height > self.width else WIDE
        self.events = []

    def stack(self, words, wide, size):
        """The lines of a text from top to bottom, and how high they stand together."""
        unit = min(self.width, self.height)
        scale = SIZES.get(size, SIZES["l"])
        rows = []
        for part, face, largest, smallest, gap in (
            ("label", self.text, 0.037, 0.032, 0.022),
            ("title", self.display, scale, 0.05, 0.026),
            ("line", self.text, 0.05, 0.038, 0),
        ):
            if not words.get(part):
                continue
            text = str(words[part]).upper() if part == "label" else str(words[part])
            if 0x2019 in face.glyphs:
                text = text.replace("'", "\u2019")
            missing = face.lacks(text)
            if missing:
                raise Problem(f'The font {face.name} has no "{missing[0]}" for "{text}": choose another in look.{"display" if part == "title" else "text"}.')
            spread = 0.12 if part == "label" else 0
            lines, points = fitted(text, face, wide / (1 + spread * 1.8), largest * unit, smallest * unit)
            leading = 1.06 if part == "title" else 1.35
            for number, line in enumerate(lines):
                last = number == len(lines) - 1
                rows.append({"part": part, "face": face, "line": line, "size": points, "high": points * leading, "after": gap * unit if last else 0, "spread": spread})
        if rows:
            rows[-1]["after"] = 0
        return rows, sum(row["high"] + row["after"] for row in rows)

    def place(self, words, box, start, end, colours):
        """Sets the text into the box (left, top, width, height) between two frames."""
        left, top, wide, high = box
        sizes = list(SIZES)
        for size in sizes[sizes.index(words["size"]) if words.get("size") in sizes else 1 :]:
            rows, total = self.stack(words, wide, size)
            if total <= high:
                break
        else:
            raise Problem(f'The text "{words.get("title") or words.get("line")}" is higher than its place: say it in fewer words.')
        room = high - total
        y = top + {"top": 0, "middle": room / 2}.get(words.get("place"), room)
        centred = words.get("align") == "center"
        # The very first picture already says what the film is about: it is what people see before they press play.
        first = start + round(float(words.get("at", 0.15)) * self.fps) if start else -self.fps
        for order, row in enumerate(rows):
            x = left + wide / 2 if centred else left
            begin = first + round(order * 0.09 * self.fps)
            self.rise(row, x, y, 8 if centred else 7, begin, end, colours[row["part"]])
            if row["part"] == "label" and words.get("rule"):
                span = 0.09 * self.width
                self.rule(x - (span / 2 if centred else 0), y + row["high"] * 1.3, span, max(2, self.height * 0.0022), begin, end, colours["label"])
                y += row["high"] * 0.9
            y += row["high"] + row["after"]

    def rise(self, row, x, y, anchor, start, end, ink):
        face, size = row["face"], row["size"]
        points = size * (face.up + face.down) / face.unit
        # The renderer sets the line's top at the font's highest sign; capitals begin lower.
        top = y - (face.up / face.unit - 0.86) * size
        hidden = row["high"]
        look = f"\\an{anchor}\\fn{face.name}\\fs{points:.1f}\\fsp{row['spread'] * size:.1f}\\c{colour(ink)}\\bord0\\shad0"
        text = row["line"].replace("\\", "/").replace("{", "(").replace("}", ")")
        frames = max(1, round(RISE * self.fps))
        for frame in range(max(0, start), min(end, start + frames)):
            gone = (1 - (frame - start + 1) / frames) ** 3
            window = f"\\clip(0,{y - 0.1 * size:.0f},{self.width},{y + row['high'] + 0.12 * size:.0f})"
            self.event(frame, frame + 1, f"{look}{window}\\pos({x:.1f},{top + gone * hidden:.2f})", text)
        self.event(max(0, start + frames), end, f"{look}\\pos({x:.1f},{top:.2f})", text)

    def rule(self, x, y, wide, high, start, end, ink):
        """A line that draws itself."""
        shape = f"m 0 0 l {wide:.0f} 0 {wide:.0f} {high:.0f} 0 {high:.0f}"
        self.event(start, end, f"\\an7\\pos({x:.0f},{y:.0f})\\bord0\\shad0\\c{colour(ink)}\\fscx0\\t(0,600,0.4,\\fscx100)\\p1", shape)

    def event(self, start, end, tags, text):
        if end > start:
            self.events.append(f"Dialogue: 0,{clock(start, self.fps)},{clock(end, self.fps)},Default,,0,0,0,,{{{tags}}}{text}")

    def write(self, file):
        head = [
            "[Script Info]",
            "ScriptType: v4.00+",
            f"PlayResX: {self.width}",
            f"PlayResY: {self.height}",
            "WrapStyle: 2",
            "ScaledBorderAndShadow: yes",
            "[V4+ Styles]",
            "Format: Name, Fontname, Fontsize, PrimaryColour, Bold, Alignment, Encoding",
            f"Style: Default,{self.text.name},40,&H00FFFFFF,0,7,1",
            "[Events]",
            "Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text",
        ]
        Path(file).write_text("\n".join([*head, *self.events]) + "\n", encoding="utf-8")
