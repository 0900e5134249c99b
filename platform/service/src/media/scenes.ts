/** Scenes drawn from a seed: the same seed gives the same picture. Coordinates run from 0 to the picture's own width and height. */

export interface Canvas {
  /**
   * Has to be above 0: `ridge` and `city` cross the picture in fractions of it, and with steps of
   * 0 their loops would not end.
   */
  width: number;
  height: number;
  /** From 0 up to 1, the next of the picture's own row. */
  random(): number;
}

export interface Scene {
  title: string;
  /** What somebody might ask for when this picture would do. */
  words: string;
  /**
   * Gives SVG elements without the root element, which `svgOf` adds. Drawing takes numbers from
   * `random` in a fixed order, so adding, dropping or moving a call changes what comes after it
   * for the same seed.
   */
  draw(canvas: Canvas): string;
}

type Colours = readonly string[];

const round = (value: number) => Math.round(value * 10) / 10;
/**
 * Takes one random number and needs a list that isn't empty. As the number stays below 1, the
 * index stays in range: 0.99 with three entries gives 2.97, floored to 2. `random` is taken off
 * the canvas here, so it has to work without `this`.
 */
const pick = <T>({ random }: Canvas, from: readonly T[]): T => from[Math.floor(random() * from.length)]!;
const between = ({ random }: Canvas, low: number, high: number) => low + random() * (high - low);

/**
 * Spreads the colours evenly from top to bottom, three of them at 0, 0.5 and 1. It needs at least
 * two, since a single one would divide 0 by 0. The rectangle covers the whole picture, so it has
 * to be painted first.
 */
function sky({ width, height }: Canvas, colours: Colours): string {
  const stops = colours.map((colour, index) => `<stop offset="${index / (colours.length - 1)}" stop-color="${colour}"/>`).join('');
  return `<linearGradient id="sky" x2="0" y2="1">${stops}</linearGradient><rect width="${width}" height="${height}" fill="url(#sky)"/>`;
}

/** A bright disc with a soft halo. */
const glow = (x: number, y: number, radius: number, colour: string, halo = 6) =>
  `<radialGradient id="glow"><stop stop-color="${colour}" stop-opacity=".7"/><stop offset=".4" stop-color="${colour}" stop-opacity=".22"/><stop offset="1" stop-color="${colour}" stop-opacity="0"/></radialGradient>
  <circle cx="${x}" cy="${y}" r="${radius * halo}" fill="url(#glow)"/><circle cx="${x}" cy="${y}" r="${radius}" fill="${colour}"/>`;

/** The outline of hills: a few waves of falling size laid over each other; `rough` adds crags. */
function ridge(canvas: Canvas, base: number, swing: number, rough: number, fill: string): string {
  const { width, height } = canvas;
  // Sizes fall by a factor of 1.9: a swing of 100 gives waves of 100, 52.6, 27.7 and 14.6. The
  // phase runs up to 7, a little over a full turn, so a wave can start anywhere on its curve.
  const waves = [1.3, 2.9, 6.1, 13].map((count, index) => ({ count, size: swing / 1.9 ** index, phase: canvas.random() * 7 }));
  const points: string[] = [];
  for (let x = 0; x <= width; x += width / 160) {
    // `count` times 2 is an angle in radians across the width, not a number of turns: 1.3 sweeps
    // 2.6, less than half a turn, and 13 sweeps 26, about four turns.
    const wave = waves.reduce((sum, { count, size, phase }) => sum + Math.sin((x / width) * count * 2 + phase) * size, 0);
    // y grows downwards, so subtracting the wave lifts the outline, and the crags lift it further
    // by less than `rough`. A random number is taken even when `rough` is 0, so smooth and craggy
    // ridges use up equally many.
    points.push(`${round(x)},${round(base - wave - canvas.random() * rough)}`);
  }
  return `<polygon points="0,${height} ${points.join(' ')} ${width},${height}" fill="${fill}"/>`;
}

/**
 * Paints the ridges back to front, the later ones lower and covering the foot of those before.
 * Base lines start at `from` and stop short of 0.96 of the height: 0.42 with five colours gives
 * 0.42, 0.528, 0.636, 0.744 and 0.852. `swing` is a share of the height too, but `rough` is in
 * picture units.
 */
function layers(canvas: Canvas, colours: Colours, from: number, swing: number, rough: number): string {
  const { height } = canvas;
  return colours.map((colour, index) => ridge(canvas, height * (from + index * ((0.96 - from) / colours.length)), height * swing, rough, colour)).join('');
}

/**
 * Builds a tree upwards from `foot` with `x` as its middle. A size of 70 puts the six tops from 70
 * down to 20 above the foot, 10 apart; as a tier is about 15 high, neighbours overlap. The lowest
 * ends about 5 above the foot, and the trunk, 14 high, closes that gap.
 */
function tree(canvas: Canvas, x: number, foot: number, size: number, fill: string): string {
  const tiers = Array.from({ length: 6 }, (_, index) => {
    const top = foot - size + (size / 7) * index;
    const half = size * (0.05 + index * 0.034) * between(canvas, 0.85, 1.15);
    return `${round(x - half)},${round(top + size / 4.6)} ${round(x)},${round(top)} ${round(x + half)},${round(top + size / 4.6)}`;
  });
  return `<g fill="${fill}">${tiers.map((points) => `<polygon points="${points}"/>`).join('')}<rect x="${round(x - size * 0.012)}" y="${round(foot - size * 0.2)}" width="${round(size * 0.024)}" height="${round(size * 0.2)}"/></g>`;
}

function mountains(canvas: Canvas): string {
  const { width, height } = canvas;
  const [air, hills] = pick(canvas, [
    [
      ['#f6d7b8', '#efb59a', '#b9a3b8'],
      ['#a497b3', '#7f7ca0', '#5a6288', '#3b466a', '#232c49'],
    ],
    [
      ['#cfe3ee', '#e9eee6', '#f7eede'],
      ['#b3c9cf', '#8cacb4', '#5f8891', '#3c646c', '#1f4047'],
    ],
  ] as const);
  return (
    sky(canvas, air) + glow(width * between(canvas, 0.2, 0.8), height * 0.27, height * 0.045, '#fff4dc') + layers(canvas, hills, 0.42, 0.085, height * 0.012)
  );
}

function sea(canvas: Canvas): string {
  const { width, height } = canvas;
  const horizon = height * 0.55;
  const sun = width * between(canvas, 0.3, 0.7);
  const [air, deep, light] = pick(canvas, [
    [['#2d4a73', '#e58f6b', '#fbd59b'], '#1e3a5a', '#ffdca8'],
    [['#7fb7cf', '#c4e1e4', '#f8efd9'], '#1f6f83', '#ffffff'],
  ] as const);
  const waves = Array.from({ length: 240 }, () => {
    // The power draws the strips towards the horizon, where 0 lies: a random 0.5 becomes about
    // 0.33.
    const depth = canvas.random() ** 1.6;
    const y = horizon + depth * (height - horizon);
    const length = width * (0.01 + depth * 0.09);
    // Some 45% of the strips gather under the sun, in a band that widens from 5% of the width at
    // the horizon to 27% at the bottom. Both branches take one random number, so the sequence
    // stays in step.
    const x = canvas.random() < 0.45 ? sun + (canvas.random() - 0.5) * width * (0.05 + depth * 0.22) : canvas.random() * width;
    return `<rect x="${round(x - length / 2)}" y="${round(y)}" width="${round(length)}" height="${round(1 + depth * 5)}" rx="3" opacity="${round(0.1 + canvas.random() * 0.4)}"/>`;
  });
  return `${sky(canvas, air)}${glow(sun, horizon - height * 0.09, height * 0.05, light)}
    <linearGradient id="sea" x2="0" y2="1"><stop stop-color="${air[1]}"/><stop offset=".2" stop-color="${deep}"/><stop offset="1" stop-color="#0e2233"/></linearGradient>
    <rect y="${horizon}" width="${width}" height="${height - horizon}" fill="url(#sea)"/><g fill="${light}">${waves.join('')}</g>`;
}

function city(canvas: Canvas): string {
  const { width, height } = canvas;
  const rows = [
    ['#3a3f66', 0.36, 0.5],
    ['#262a4a', 0.22, 0.45],
    ['#14172c', 0.1, 0.34],
  ] as const;
  const houses = rows.map(([fill, low, high], row) => {
    let drawn = '';
    // The step stands at the end of the body, because it depends on the width drawn for this
    // house.
    for (let x = -20; x < width; ) {
      const wide = width * between(canvas, 0.035, 0.085);
      const top = height * (1 - between(canvas, low, high));
      drawn += `<rect x="${round(x)}" y="${round(top)}" width="${round(wide)}" height="${round(height - top)}" fill="${fill}"/>`;
      const step = width / 95;
      // The farthest row gets no windows. The limit keeps the last column inside the wall: with a
      // step of 10 and a house 50 wide, columns start at 5, 15, 25 and 35, and the last, 4.5 wide,
      // ends at 39.5.
      for (let wx = x + step / 2; row > 0 && wx < x + wide - step * 0.7; wx += step) {
        for (let wy = top + step; wy < height; wy += step * 1.5) {
          if (canvas.random() < 0.32)
            drawn += `<rect x="${round(wx)}" y="${round(wy)}" width="${round(step * 0.45)}" height="${round(step * 0.75)}" fill="${pick(canvas, ['#ffd98a', '#ffeec4', '#f7b267'])}" opacity="${round(between(canvas, 0.35, 0.95))}"/>`;
        }
      }
      // Leaves anything from a small overlap to a small gap. A house is at least 3.5% of the width
      // and the overlap at most 0.4%, so x moves on and the loop ends.
      x += wide + width * between(canvas, -0.004, 0.012);
    }
    return drawn;
  });
  return `${sky(canvas, ['#1b1f45', '#5b4677', '#d9827c', '#f4b98b'])}${glow(width * 0.72, height * 0.3, height * 0.035, '#ffe9cf', 7)}${houses.join('')}`;
}

function forest(canvas: Canvas): string {
  const { width, height } = canvas;
  const rows = ['#a9c3b6', '#7fa393', '#557c6d', '#31584b', '#16352d'];
  const trees = rows.map((fill, row) => {
    const foot = height * (0.5 + row * 0.13);
    const count = 34 - row * 5;
    // A tree gets a slot of its own and stands anywhere within it, which avoids wide bare
    // stretches. Its foot lies 5% of the height below the row's ground line, and the ground
    // painted afterwards covers the end of the trunk.
    const trunks = Array.from({ length: count }, (_, index) =>
      tree(canvas, (width / count) * (index + canvas.random()), foot + height * 0.05, height * (0.16 + row * 0.075) * between(canvas, 0.7, 1.15), fill),
    );
    return `${trunks.join('')}<rect y="${round(foot)}" width="${width}" height="${height}" fill="${fill}"/>`;
  });
  return sky(canvas, ['#e4eee6', '#f5f0dd', '#cfdccf']) + glow(width * 0.3, height * 0.24, height * 0.04, '#fffdf0', 8) + trees.join('');
}

function dunes(canvas: Canvas): string {
  const { height, width } = canvas;
  return `${sky(canvas, ['#7db0c4', '#f3d6a6', '#f0b27c'])}${glow(width * 0.68, height * 0.28, height * 0.05, '#fff6df')}${layers(canvas, ['#e8a56c', '#d98a52', '#bf6c3d', '#96492b', '#6b2f20'], 0.5, 0.06, 0)}`;
}

function fields(canvas: Canvas): string {
  const { width, height } = canvas;
  // y is the ground line of the house, whose paths are drawn upwards from 0. The scale is a tenth
  // of `size`: a picture 600 high gives 30, so a scale of 3, and the house of 22 by 16 units
  // becomes 66 by 48.
  const house = { x: width * between(canvas, 0.25, 0.7), y: height * 0.585, size: height * 0.05 };
  return `${sky(canvas, ['#8fc3dd', '#d6ebee', '#fbf3dd'])}
    ${Array.from({ length: 5 }, () => {
      const [x, y] = [canvas.random() * width, height * between(canvas, 0.08, 0.3)];
      return `<g fill="#fff" opacity=".75">${Array.from({ length: 6 }, () => `<ellipse cx="${round(x + between(canvas, -0.07, 0.07) * width)}" cy="${round(y + between(canvas, -0.01, 0.01) * height)}" rx="${round(width * between(canvas, 0.03, 0.06))}" ry="${round(height * 0.018)}"/>`).join('')}</g>`;
    }).join('')}
    ${layers(canvas, ['#b9cf8d', '#9abb69', '#d9b94f', '#7a9c43', '#4c7333'], 0.52, 0.035, 0)}
    <g transform="translate(${round(house.x)} ${round(house.y)}) scale(${round(house.size) / 10})"><path d="M-9 0V-8H9V0Z" fill="#f7efe0"/><path d="M-11-7 0-16 11-7Z" fill="#a6402f"/><path d="M-2 0V-5H2V0Z" fill="#5b3a29"/></g>`;
}

function night(canvas: Canvas): string {
  const { width, height } = canvas;
  const stars = Array.from(
    { length: 420 },
    () =>
      `<circle cx="${round(canvas.random() * width)}" cy="${round(canvas.random() * height * 0.85)}" r="${round(between(canvas, 0.4, 2.2))}" opacity="${round(between(canvas, 0.3, 1))}"/>`,
  );
  const veils = Array.from({ length: 5 }, (_, index) => {
    // Drawn once per veil, so that the four points of its curve move up or down together.
    const shift = between(canvas, -0.1, 0.1) * height;
    const at = (x: number, y: number) => `${round(width * x)} ${round(height * y + shift)}`;
    return `<path d="M${at(-0.1, 0.5)}C${at(0.2, 0.1 + index * 0.04)} ${at(0.5, 0.65)} ${at(1.1, 0.15)}" stroke="${pick(canvas, ['#5ff0b5', '#38c6c9', '#8d7bf0'])}" stroke-width="${round(height * between(canvas, 0.05, 0.14))}" fill="none" opacity=".22"/>`;
  });
  return `${sky(canvas, ['#070b1d', '#12234a', '#1f4a63'])}<filter id="soft" x="0" y="0" width="1" height="1"><feGaussianBlur stdDeviation="${height * 0.035}"/></filter>
    <g fill="#fff">${stars.join('')}</g><g filter="url(#soft)">${veils.join('')}</g>${layers(canvas, ['#0c1c2c', '#060d17'], 0.82, 0.04, height * 0.01)}`;
}

function desk(canvas: Canvas): string {
  const { width, height } = canvas;
  // The objects have fixed sizes in units based on the shorter side, so the desk fits wide and
  // tall pictures alike.
  const unit = Math.min(width, height) / 100;
  const [top, paper, accent] = pick(canvas, [
    ['#d9c3a5', '#fffdf8', '#2b6b5c'],
    ['#c9d2d0', '#ffffff', '#c65d3b'],
  ] as const);
  const shade = 'filter="url(#shade)"';
  const bars = [34, 52, 43, 66, 78].map(
    (size, index) => `<rect x="${6 + index * 8}" y="${56 - size * 0.5}" width="5" height="${size * 0.5}" fill="${accent}" opacity="${0.45 + index * 0.13}"/>`,
  );
  // `sky` needs two colours, so a plain table top passes the same one twice. Transforms work from
  // the last to the first: the objects are turned, shifted, scaled and then moved to the middle.
  // Counted from 0, key 23 lands in column 3 of row 2, at x 24.8 and y 15.
  return `${sky(canvas, [top, top])}<filter id="shade" x="-.2" y="-.2" width="1.5" height="1.5"><feDropShadow dx="1" dy="1.6" stdDeviation="1.4" flood-opacity=".28"/></filter>
    <g transform="translate(${width / 2} ${height / 2}) scale(${unit * 0.86}) translate(-4 -10) rotate(${round(between(canvas, -9, 9))})">
      <g ${shade}><rect x="-58" y="-30" width="54" height="70" rx="1" fill="${paper}"/></g>
      <g transform="translate(-58 -30)">${bars.join('')}<rect x="6" y="8" width="26" height="3" fill="#333"/>${[62, 66, 70].map((y) => `<rect x="6" y="${y - 1}" width="40" height="1.4" fill="#bbb"/>`).join('')}</g>
      <g ${shade}><rect x="6" y="-36" width="60" height="40" rx="2.5" fill="#3a3f44"/><rect x="8" y="-34" width="56" height="36" rx="1" fill="#e9f0ee"/><rect x="4" y="4" width="64" height="30" rx="2.5" fill="#aeb4b8"/></g>
      ${Array.from({ length: 40 }, (_, index) => `<rect x="${8 + (index % 10) * 5.6}" y="${7 + Math.floor(index / 10) * 4}" width="4.8" height="3.2" rx=".6" fill="#6c7378"/>`).join('')}
      <path d="M14-6 26-16 36-11 58-28" fill="none" stroke="${accent}" stroke-width="1.6"/>
      <g ${shade}><circle cx="20" cy="52" r="10" fill="${paper}"/></g><circle cx="20" cy="52" r="8" fill="#5b3826"/><path d="M14 49q5-4 10 0t3 6" stroke="#a8764f" fill="none" stroke-width="1.3"/>
      <g ${shade}><rect x="-30" y="46" width="40" height="2.4" rx="1" fill="${accent}" transform="rotate(-14)"/></g>
    </g>`;
}

function leaves(canvas: Canvas): string {
  const { width, height } = canvas;
  const greens = ['#163f34', '#22594a', '#2f7a61', '#57a07d', '#8fc39a'];
  const drawn = greens.flatMap((fill) =>
    Array.from({ length: 16 }, () => {
      const size = (Math.min(width, height) / 100) * between(canvas, 0.7, 1.5);
      // Multiplying by 10 around `round` keeps two decimals, so 1.234 becomes 1.23; one decimal
      // would be coarse for a factor applied to a leaf 42 units long.
      const place = `translate(${round(canvas.random() * width)} ${round(canvas.random() * height)}) rotate(${round(canvas.random() * 360)}) scale(${round(size * 10) / 10})`;
      return `<g transform="${place}"><path d="M1 2C10-6 13-23 1-41-12-23-9-6 1 2Z" opacity=".22"/><path d="M0 0C9-7 12-24 0-42-12-24-9-7 0 0Z" fill="${fill}"/><path d="M0 0V-38M0-10l5-5M0-18l6-6M0-26l4-5M0-10l-5-5M0-18l-6-6M0-26l-4-5" stroke="#fff" stroke-opacity=".2" stroke-width=".5" fill="none"/></g>`;
    }),
  );
  return `${sky(canvas, ['#0d2a22', '#1c4a3b'])}${drawn.join('')}`;
}

function flow(canvas: Canvas): string {
  const { width, height } = canvas;
  const colours = pick(canvas, [
    ['#0f2b33', '#1d5c63', '#2f8f83', '#8fd0b4', '#f2e9c9'],
    ['#1f1c3a', '#4a3a7d', '#a0559a', '#ef8f7a', '#fbd9a0'],
  ]);
  const bands = colours.slice(1).flatMap((colour, index) =>
    [0, 1].map((half) => {
      // Half steps give a colour two bands, the first fainter: index 2 with half 1 lies at 0.2 +
      // 2.5 × 0.19 = 0.675 of the height.
      const y = (part: number) => round(height * (0.2 + (index + half / 2) * 0.19 + part));
      const bend = between(canvas, 0.12, 0.3);
      return `<path d="M0 ${y(0)}C${round(width * 0.3)} ${y(-bend)} ${round(width * 0.6)} ${y(bend)} ${width} ${y(-0.05)}V${height}H0Z" fill="${colour}" opacity="${half ? 0.85 : 0.45}"/>`;
    }),
  );
  return sky(canvas, [colours[0]!, colours[1]!]) + bands.join('');
}

function network(canvas: Canvas): string {
  const { width, height } = canvas;
  const points = Array.from({ length: 46 }, () => ({ x: canvas.random() * width, y: canvas.random() * height, size: between(canvas, 3, 11) }));
  const reach = Math.min(width, height) * 0.3;
  // Looks just at later points, so a pair is joined once and not again from its other end: 46
  // points make 1035 pairs.
  const lines = points.flatMap((from, index) =>
    points.slice(index + 1).flatMap((to) => {
      const far = Math.hypot(from.x - to.x, from.y - to.y);
      // Nearer pairs get stronger lines: at a quarter of the reach, 0.75 × 0.7 is 0.525, rounded
      // to 0.5. The empty list makes `flatMap` drop a pair too far apart.
      return far < reach ? [`<path d="M${round(from.x)} ${round(from.y)}L${round(to.x)} ${round(to.y)}" opacity="${round((1 - far / reach) * 0.7)}"/>`] : [];
    }),
  );
  const dots = points.map(
    ({ x, y, size }) => `<circle cx="${round(x)}" cy="${round(y)}" r="${round(size)}" fill="${pick(canvas, ['#7fe3cf', '#ffffff', '#ffb86b'])}"/>`,
  );
  return `${sky(canvas, ['#0b1f33', '#15425a', '#1f6b70'])}<g stroke="#9fe8dc" stroke-width="1.6" fill="none">${lines.join('')}</g>${dots.join('')}`;
}

export const SCENES: Readonly<Record<string, Scene>> = {
  mountains: {
    title: 'Mountain ridges in the haze',
    words: 'mountain hill alps peak nature landscape hiking travel adventure climb summit goal achievement outdoor switzerland',
    draw: mountains,
  },
  sea: {
    title: 'The sea at the horizon',
    words: 'sea ocean beach water sunset sunrise wave coast lake river island summer holiday vacation sail ship boat lighthouse fish harbour',
    draw: sea,
  },
  city: {
    title: 'A city at nightfall',
    words:
      'city town skyline building street urban night architecture office tower business real estate market company london york berlin apartment house traffic',
    draw: city,
  },
  forest: {
    title: 'A forest in the morning mist',
    words: 'forest tree wood pine fog mist park green nature environment sustainable climate animal fox bear winter',
    draw: forest,
  },
  dunes: { title: 'Dunes in the evening light', words: 'desert dune sand sahara arabia dubai warm heat dry camel oasis egypt', draw: dunes },
  fields: {
    title: 'A house among the fields',
    words: 'field farm country village food agriculture grain wheat bread bakery spring garden barn harvest wine organic home family',
    draw: fields,
  },
  night: { title: 'Northern lights', words: 'night sky star aurora space universe galaxy moon dark dream planet astronomy north science', draw: night },
  desk: {
    title: 'A desk with charts and coffee',
    words:
      'desk office work laptop computer coffee meeting team people report chart finance money study school student learning customer product plan strategy cafe teacher',
    draw: desk,
  },
  leaves: {
    title: 'Green leaves',
    words: 'leaf plant flower green eco health spa jungle tropical botanical tea fresh natural wellness garden growth',
    draw: leaves,
  },
  flow: { title: 'Flowing colours', words: 'abstract background colour color wave pattern texture design art modern gradient music', draw: flow },
  network: {
    title: 'A web of points',
    words: 'technology network data internet digital software ai artificial intelligence connection cloud cyber security innovation future code robot global',
    draw: network,
  },
};

/**
 * `random` moves on while drawing, so a second call with the same canvas gives a different
 * picture; repeating one takes a canvas whose numbers start again from the seed. The viewBox
 * equals the size, so drawing units are the picture's own.
 */
export function svgOf(scene: Scene, canvas: Canvas): string {
  const { width, height } = canvas;
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}" viewBox="0 0 ${width} ${height}">${scene.draw(canvas)}</svg>`;
}
