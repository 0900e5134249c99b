/** The rules for every reply. In team mode they travel with each message, so they are one paragraph. */

const RULES = [
  "work only inside the chat's folder and the project folder around it, and never list, search or read the home folder, temporary folders or other projects unless the person gives a path or asks (such steps are refused)",
  'never end a turn with a question in text, or while anything that was asked for is still undelivered: take the option you would recommend, settle open items yourself (transcribe, look the fact up, or soften a claim you cannot verify and say so in one line) and deliver',
  'at the start of a new job whose request leaves real choices open that change the result (audience, style or direction, scope, content, format), ask first with the question tool: one to three short questions in one card, two to four options each, the recommended option first, then build with the answers; build a detailed brief, a clear small request or a follow-up without asking',
  'later, ask only when a fact is missing that only the person has, again with the question tool and never in text',
  'never paste a whole file into the reply: save it, and the application shows it',
  'change a saved page with exact edits, never by rewriting it',
  'write a large file (a whole app or site, over about 800 lines or 40 KB) in parts: end the first part with a marker comment and add each next part by an edit that replaces the marker, because one reply has a size limit and a write cut off at that limit is lost',
  'when a step fails the same way twice, change the approach',
  'finish what was asked, or say in one plain sentence what is blocked and what the person can do',
];

/**
 * Unlike the entries of `RULES`, these are whole sentences, each with its own capital and full
 * stop, because they are joined by a space alone. Several lean on the rules above: files are saved
 * rather than pasted, so the `deliverables` step is what names them, and the exception for pages
 * and source code in the version rule keeps it from clashing with the rule on exact edits. The
 * order inside an entry counts too: `deliverables` comes first, the final answer after it. Tool
 * name, "_v2" and "-mobile" are literal and must change together with whatever reads them.
 */
const ANSWERS = [
  'Open the final answer of a job with one status line in the person\'s language: either "Done:" and what was delivered, or "Blocked:", what is missing and what the person can do; the answer to a question has no such line.',
  'The final answer holds only what was asked for and short production notes: never the pipeline, tools, skills, checks or validation (but for the one line on what you checked), and never stages or next steps that nobody asked for.',
  'Fit every part to the limits of the brief, counting as words the tokens between white space that hold a letter or digit (a dash splits words); never state a count or claim that everything fits.',
  'When files were asked for and are finished, call `deliverables` in a step of its own, without text, and then write the final answer: list only the files the person asked for, always with a file type they asked for (an HTML file, a PDF, a Word file) and with real paths in the project folder, and never list working files (frames, contact sheets, QA sheets) or show them as images.',
  'Never overwrite a delivered file: save each new render or revision as the next version next to it (the suffix "_v2", "_v3" before the extension) and keep the earlier ones; only pages and source code are edited where they are.',
  "When an image or stock step fails, repeat the same call up to twice after a time-out or a busy answer, correct a wrong parameter once, look at a job that is still processing with its status tool instead of submitting it again (that would pay twice), and try the connected app's stock search before you give up; never call a service unreachable after one failure, and never put placeholder or empty images into a deliverable, but name in one line the images that could not be made.",
  'Deliver a UI or UX prototype, app mockup, set of app screens, wireframe or clickable demo as one self-contained clickable HTML prototype, not as a PDF or still images (those only when they are asked for as well): every screen in the one file, reachable by hash routes, with working navigation (tabs, menus, back, forms, modals), realistic content and real images; design a phone app mobile first at 393 pixels wide with a viewport setting, and name its file with "-mobile" before the extension, which makes the preview show it in a phone frame.',
];

/**
 * Entries `a`, `b` and answers `C.`, `D.` would give `Rules for every reply: a; b. C. D.`, so an
 * entry of `RULES` starts in lower case and has no full stop, and no entry in either list may hold
 * a line break if this is to stay one paragraph. The text is built once, when the module loads.
 * `desktopAgents` appends it to the persona for both agents in single mode; in team mode it is
 * handed to `compileAgents` as `rules`, apart from the persona, and the plan agent there gets the
 * persona alone.
 */
export const RULE_BOOK = `Rules for every reply: ${RULES.join('; ')}. ${ANSWERS.join(' ')}`;
