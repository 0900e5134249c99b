// What Chromium wrote before it ended, as one sentence.

const KNOWN: [RegExp, (env: NodeJS.ProcessEnv) => string][] = [
  [
    /Missing X server|cannot open display|Unable to open X display/i,
    ({ DISPLAY }) => `The display ${DISPLAY} can't be reached; set DISPLAY to one that works.`,
  ],
  [/No usable sandbox/, () => "Chromium's sandbox is not allowed on this system; its administrator has to permit user namespaces."],
  [/No space left on device/, () => 'The disk is full.'],
];

export function explain(written: string, env: NodeJS.ProcessEnv): string {
  const known = KNOWN.find(([sign]) => sign.test(written));
  if (known) return known[1](env);
  const last = written.trim().split('\n').at(-1) ?? '';
  // Without its process numbers, time and source file.
  return last.replace(/^\[[^\]]*\]\s*/, '');
}
