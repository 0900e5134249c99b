/** The words by which a request shows what kind of work it is. */
import type { ModeId } from './table';

/** Whole words, each with an optional plural "s", or else parts of words in languages where word boundaries don't help. */
const words = (whole: string[], anywhere: string[]) => new RegExp(`\\b(?:${whole.join('|')})s?\\b|${anywhere.join('|')}`, 'gi');

export interface ModeWords {
  mode: Exclude<ModeId, 'general'>;
  words: RegExp;
  /** A sure sign, which outweighs several words. */
  sign?: RegExp;
}

/** In order of precedence: the first of equals wins. */
export const MODE_WORDS: readonly ModeWords[] = [
  {
    mode: 'video',
    words: words(
      ['video', 'animation', 'animate', 'motion graphic', 'explainer', 'reel', 'tiktok clip', 'youtube short', 'storyboard'],
      ['فيديو', 'انيميشن', 'رسوم متحركة', 'vidéo', 'animation'],
    ),
  },
  {
    mode: 'development',
    words: words(
      [
        ...['code', 'function', 'bug', 'error', 'stack trace', 'sql', 'api', 'script', 'repo', 'refactor', 'debug', 'deploy'],
        ...['html', 'css', 'javascript', 'typescript', 'python', 'website', 'landing page', 'web page', 'one-page'],
        ...['sticky header', 'navbar', 'dark mode', 'contact form', 'responsive'],
      ],
      ['```', 'كود', 'برمجة', 'موقع', 'صفحة هبوط', 'site web', 'déboguer'],
    ),
    sign: /\b(?:build|make|create) (?:an? |the )?(?:complete |full |simple |new )?(?:one-page |single-page |landing )?(?:website|landing page|web page|site)\b|موقع|site web/i,
  },
  {
    mode: 'design',
    words: words(
      [
        ...['poster', 'logo', 'flyer', 'banner', 'design', 'mockup', 'brand', 'thumbnail', 'illustration', 'image', 'picture', 'photo'],
        ...['graphic', 'visual', 'instagram post', 'instagram feed post', 'instagram stor(?:y|ie)', 'carousel'],
      ],
      ['ملصق', 'شعار', 'تصميم', 'صورة', 'affiche', 'logo', 'visuel'],
    ),
    // A picture size.
    sign: /\b\d{3,4} *[x×] *\d{3,4}\b/,
  },
  {
    mode: 'research',
    words: words(
      ['research', 'compare', 'source', 'latest', 'news', 'market', 'statistics', 'study', 'evidence', 'what is the current', 'who is'],
      ['ابحث', 'بحث', 'مصادر', 'قارن', 'recherche', 'sources', 'comparer'],
    ),
  },
  {
    mode: 'content',
    words: words(
      ['post', 'caption', 'article', 'blog', 'newsletter', 'email', 'copy', 'script for', 'tweet', 'linkedin', 'slogan', 'tagline', 'rewrite'],
      ['منشور', 'مقال', 'نص', 'تعليق', 'article', 'légende', 'rédige'],
    ),
  },
];

export const OUTCOMES = ['write_copy', 'storyboard_text', 'design_spec', 'generate_media', 'edit_artifact'] as const;
export type Outcome = (typeof OUTCOMES)[number];

/** At most so many characters of the same sentence; with `without`, none of those words begins among them. */
export const within = (most: number, without = '', ends = '.?!\\n') => `(?:${without && `(?!${without})`}[^${ends}]){0,${most}}`;

const EDITING = '\\b(?:edit|cut|trim|re-?render|recut|(?<!\\b(?:an?|the|some)\\s)(?:caption|subtitle))\\b';
const FOOTAGE = '\\b(?:videos?|clips?|footage|reels?|recordings?)\\b';

/** What is written about a video or a picture: "make a video script" asks for words. */
export const WRITING =
  '\\b(?:(?:script|caption|title|description|idea|hook|outline|plan|brief|storyboard|concept|transcript|translation|text|name|thumbnail)s?|summar(?:y|ies)|copy)\\b';
const MEDIA =
  '\\b(?:explainer video|video|reel|clip|short|animation|montage|trailer|image|picture|photo|poster|thumbnail|graphic|logo|banner|illustration)s?\\b';

/** To make a film, said in other languages. */
export const MAKING_ABROAD = [
  '(?:اصنع|اعمل|سوي|سوّي|أنشئ|انشئ|أنتج|انتج|حضر|حضّر|ولد|ولّد|ركب|ركّب|حرر|حرّر|عدل|عدّل|صمم|صمّم|مونتاج|منتج)' +
    `${within(40, '(?:سكريبت|سيناريو|نص|عنوان|وصف|فكر|تعليق|كابشن|ترجم|ملخص)', '.?!\\n؟')}فيديو`,
  '(?:^|\\s)(?:fais|faire|crée|créer|génère|générer|monte|réalise|édite|éditer|produis|produire)' +
    `${within(60, '(?:script|scénario|légende|titre|description|idée|texte|résumé|traduction)')}vidéo`,
];

const MAKING = [`\\b(?:make|create|render|produce|generate|animate|assemble|turn)\\b${within(60, WRITING)}${MEDIA}(?!\\s+${WRITING})`, ...MAKING_ABROAD];

/** The first that matches decides; a request that matches none asks for words. */
export const OUTCOME_WORDS: readonly { outcome: Outcome; words: RegExp }[] = [
  { outcome: 'edit_artifact', words: new RegExp(`${EDITING}${within(40)}\\b(?:this|my|the|these)\\b${within(30)}${FOOTAGE}`, 'i') },
  { outcome: 'generate_media', words: new RegExp(MAKING.join('|'), 'i') },
  { outcome: 'storyboard_text', words: /\b(?:storyboard|shot list|scene by scene)\b/i },
  { outcome: 'design_spec', words: /\b(?:design (?:brief|spec|system)|style guide|brand guide|wireframe)\b/i },
];
