/** Takes the agent's talk about its own tools, limits and internal names out of what a person reads. */

const ANYWHERE = ['system note', 'told to stop', 'stop calling tools'];
const WHOLE_WORDS = [
  '(?:omitted|missing|required|empty|invalid) (?:(?:its|the|a) )?`?[\\w-]+`? (?:field|parameter|argument)s?',
  'tool (?:calls?|results?|outputs?|errors?)',
  'delivery phase',
  'research share',
  '(?:my|the) (?:step|round|tool) (?:budget|limit)',
  'per (?:the|my) (?:system|instructions)',
  '(?:from|in|of) (?:other|older|previous) (?:sessions|conversations|chats)',
  'check limit',
  '(?:step|round|turn) limit',
  'not re-?verified',
];
const WORD_STARTS = [
  "(?:i['’]?ve|i have|i was|i['’]?m|i am) (?:now )?(?:been )?(?:told|instructed|asked|forced|required) to (?:stop|finish|deliver|not)",
  "(?:the|this|that) (?:[\\w'`-]+ ){0,2}tool (?:is|was|keeps|returned|returns|returning|failed|did not|didn['’]?t|only)",
  '(?:field|parameter|argument) `?[\\w-]+`? (?:was|is) (?:missing|required|empty|invalid)',
  '(?:escalated|escalating|escalation) to (?:vantle|a stronger|a bigger|the pro)',
  'the (?:harness|app|system) (?:told|asked|instructed|forced|is forcing|wants) me',
  'chunk boundar',
  'fragmented (?:my|the) prompt',
  'same step was requested',
  '(?:ran|run) out of (?:steps|rounds|turns)',
  '(?:my|this) turn was cut off',
  'tool loop',
];
const HARNESS_TALK = new RegExp(`${ANYWHERE.join('|')}|\\b(?:(?:${WHOLE_WORDS.join('|')})\\b|${WORD_STARTS.join('|')})`.replaceAll(' ', '\\s+'), 'i');

const TOOL_WORDS: Record<string, string> = {
  render_design: 'render',
  package_files: 'packaging',
  workspace_read: 'reading the file',
  workspace_write: 'saving',
  workspace_list: 'the file list',
  site_snapshot: 'the site check',
  media_generate: 'image generation',
  media_search: 'the photo search',
  media_pick: 'picking the photo',
  file_create: 'the document',
  text_check: 'the text check',
  page_check: 'the layout check',
  compose_image: 'composing the image',
  assets_list: 'your files',
  show_assets: 'the gallery',
  web_fetch: 'reading the page',
  web_search: 'the web search',
  load_skill: 'the skill',
  ask_user: 'the question card',
  presentation_create: 'the presentation',
  presentation_update: 'the presentation',
  evidence_record: 'the evidence table',
  request_images: 'the images',
  select_images: 'the images',
  validate_code: 'the code check',
  connector_call: 'the connected app',
  media_quota: 'the image allowance',
  skill_find: 'the skill search',
  skill_enable: 'the skill',
  skill_import: 'the skill',
  skill_propose: 'the skill',
};

const UUID = '[0-9a-f]{8}-(?:[0-9a-f]{4}-){3}[0-9a-f]{12}';
/** A web address is kept whole: without an id in it, it would lead nowhere. */
const ADDRESS = 'https?:\\/\\/\\S+';
/** Eight digits alone are a date. */
const SHORT_ID = '(?=\\d*[a-f])[0-9a-f]{8}';
const ID_FOLDER = new RegExp(`${ADDRESS}|(?<![\\w.-])(?:${UUID}|${SHORT_ID}(?:…|\\.{3})?)\\/`, 'gi');
const BARE_ID = new RegExp(`${ADDRESS}|(?<![ \\t])[ \\t]*\\(?(?:\\bid )?\\b${UUID}\\b\\)?`, 'gi');
const TOOL_NAME = new RegExp(`\`?\\b(${Object.keys(TOOL_WORDS).join('|')})\\b\`?`, 'g');
/** Stands where something was taken out, until the blanks around it are settled. */
const GAP = '\ufffc';
/** A dot that begins a name or path (".env", "../") is no punctuation. French has a blank of its own before colons and semicolons. */
const SPACE_BEFORE_MARK = /(?<![ \t])(?:[ \t]+(?=[.,]+(?![\w.,;:/\\*-]))|[ \t]*\ufffc[ \t\ufffc]*(?=[.,;:]+(?![\w.,;:/\\*-])))|\ufffc/g;

const unlessAddress = (found: string) => (/^https?:/i.test(found) ? found : GAP);

function dropHarnessTalk(text: string): string {
  return text
    .split('\n')
    .map((line) => {
      if (!HARNESS_TALK.test(line) || /^\s*[|#]/.test(line)) return line;
      const kept = line
        .split(/(?<=[.!?…])\s+/)
        .filter((sentence) => !HARNESS_TALK.test(sentence))
        .join(' ');
      return /^\s*(?:[-*]|\d+[.)])?\s*$/.test(kept) ? '' : kept;
    })
    .join('\n')
    .replace(/\n{3,}/g, '\n\n');
}

export function cleanAssistantText(text: string): string {
  return text
    .split(/(```[\s\S]*?(?:```|$))/)
    .map((stretch, index) => {
      const isCode = index % 2 === 1;
      if (isCode) return stretch;
      return dropHarnessTalk(stretch)
        .replace(/`?file:[0-9a-f-]{36}`?/gi, GAP)
        .replace(ID_FOLDER, unlessAddress)
        .replace(BARE_ID, unlessAddress)
        .replace(TOOL_NAME, (_, name: string) => TOOL_WORDS[name]!)
        .replace(SPACE_BEFORE_MARK, '');
    })
    .join('');
}
