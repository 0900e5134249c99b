/** Steps of the agent that cost the person money. */

const PAID = new RegExp(
  [
    '(?:^|_)(?:images_(?:generate|upscale|remove_background|expand|relight|restyle|variations)',
    'video_(?:generate|upscale|speak|extend|music|soundfx|dubbing)|audio_(?:tts|music_generate|sfx_generate)|models3d_generate)$',
  ].join('|'),
);

/** Paid operations that came before their cost was looked up, each once. */
export function uncostedSpends(tools: string[]): string[] {
  const own = tools.filter((tool) => tool.startsWith('magnific_')).map((tool) => tool.slice('magnific_'.length));
  const simulated = own.findIndex((name) => name.endsWith('simulate_cost'));
  return [...new Set(own.slice(0, simulated < 0 ? undefined : simulated).filter((name) => PAID.test(name)))];
}
