/** Holds every sentence of the window's sources against the keys of the translation catalogs. */
import { readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { engineToolNames, NATIVE_WORDS, SERVER_TOOLS, type ToolServer } from '@agent-vantle/contract';
import { describeStep } from '@agent-vantle/ui/approval-words';
import { parseSync } from 'vite';
import { expect, it } from 'vitest';
import { DESIGN_STYLES } from '../styles-screen/design-styles';
import { FEATURED_STYLES } from '../styles-screen/featured-styles';
import fr from './languages/fr';

/**
 * Five steps up from i18n lead through src, renderer-app, src and app to the root of the
 * repository. The number of steps has to change when this test moves to another depth.
 */
const ROOT = join(import.meta.dirname, '../../../../..');
const SOURCES = ['app/src/renderer-app/src', 'packages/ui/src'];
/** What only development and tests see. */
const UNSEEN = /\.test\.tsx?$|\.page\.tsx$|[\\/]dev[\\/]|[\\/]i18n[\\/]languages/;

/** Drawn as they stand, in every language. An ellipsis is where a value stands. */
const FIXED = [
  'Agent Vantle',
  'All pictures',
  'Download all',
  'Aa',
  'build a landing page',
  '&gt;',
  'Agent Vantle: …',
  'npx -y @modelcontextprotocol/server-memory',
  'https://example.com/mcp',
];

/**
 * A syntax tree node, typed only as far as the walk needs. The other fields stay unknown, so each
 * reader narrows or casts what it takes out.
 */
interface Node {
  type: string;
  [field: string]: unknown;
}

/**
 * The optional chaining lets null and undefined through as "no node". Strings and numbers fail as
 * well, since they have no type field.
 */
const isNode = (value: unknown): value is Node => typeof (value as Node | null)?.type === 'string';
/**
 * One level of flattening spreads lists such as arguments or children, and the filter then drops
 * positions, names and empty slots. Children come in the order of the node's fields, which decides
 * the order of the sentences found.
 */
const childrenOf = (node: Node) => Object.values(node).flat().filter(isNode);

/** The texts that an expression may give, as far as they are written there. */
function written(node: unknown): string[] {
  // A call without arguments or an attribute without a value ends up here and gives nothing.
  if (!isNode(node)) return [];
  if (node.type === 'Literal') return typeof node.value === 'string' ? [node.value] : [];
  // Each inserted value becomes one ellipsis, so `Agent Vantle: ${name}` is read as "Agent Vantle:
  // …" and can be compared with the entry in FIXED.
  if (node.type === 'TemplateLiteral') return [(node.quasis as { value: { cooked: string } }[]).map(({ value }) => value.cooked).join('…')];
  // Both outcomes count, as either may be drawn. The condition itself is left out.
  if (node.type === 'ConditionalExpression') return [node.consequent, node.alternate].flatMap(written);
  // In x && 'Quiet' the left side is a mere name and gives nothing, while the right side gives
  // "Quiet". A default after || or ?? is found the same way.
  if (node.type === 'LogicalExpression') return [node.left, node.right].flatMap(written);
  if (node.type === 'JSXExpressionContainer') return written(node.expression);
  // A call gives nothing here, so {t('Five')} inside an element is not taken for plain text. The
  // walk reaches that call by itself and counts it as looked up.
  return [];
}

/**
 * Anchored at both ends, so that a function whose name merely contains one of these words does not
 * count as a lookup.
 */
const TRANSLATES = /^(?:t|msg|label)$/;
/**
 * Attributes whose text reaches a person by sight or by a screen reader. Those outside this list,
 * such as className, are not read as sentences.
 */
const SPOKEN = /^(?:aria-label|aria-description|placeholder|title|alt)$/;
/**
 * A plain name answers for itself, and a member such as lookup.t answers with its last part, "t",
 * so both ways of calling are recognised. Whatever has neither gives an empty string, which
 * matches none of the patterns.
 */
const nameOf = (node: unknown) => (isNode(node) ? String(node.name ?? (isNode(node.property) ? node.property.name : '')) : '');

/** Sentences that go through the lookup, and words that are drawn as they stand. */
function sentencesIn(code: string, file: string): { looked: string[]; plain: string[] } {
  // Filled in the order of the walk and not freed of duplicates: a template inside msg() is added
  // once for the call and once for the literal. The caller puts both lists through a Set.
  const looked: string[] = [];
  const plain: string[] = [];
  const visit = (node: Node): void => {
    // Only the first argument is the sentence; the second holds the values for its placeholders.
    if (node.type === 'CallExpression' && TRANSLATES.test(nameOf(node.callee))) looked.push(...written((node.arguments as unknown[])[0]));
    else if (node.type === 'VariableDeclarator' && nameOf(node.id) === 'TEXTS') {
      // The UI package's table, which is looked up as a whole.
      const table = node.init as { expression?: { properties: Node[] }; properties?: Node[] };
      // With "as const" the object sits one level deeper, in the expression field of the node
      // around it. Without it, the initial value is the object itself.
      looked.push(...(table.expression ?? table).properties!.flatMap(({ value }) => written(value)));
    } else if (node.type === 'JSXAttribute' && SPOKEN.test(nameOf(node.name))) plain.push(...written(node.value));
    else if (node.type === 'JSXText') plain.push(String(node.value).trim());
    else if (node.type === 'JSXElement') plain.push(...(node.children as Node[]).filter(({ type }) => type === 'JSXExpressionContainer').flatMap(written));
    // A template that is handed to the lookup somewhere else
    else if (node.type === 'Literal' && /\{[a-z]+\}.| .*\{[a-z]+\}/.test(String(node.value)) && !('regex' in node)) looked.push(String(node.value));
    // Runs whichever branch matched, because a matched node may hold more: an aria-label with a
    // plain word in one outcome may have a t() call in the other.
    for (const child of childrenOf(node)) visit(child);
  };
  // The file's name goes along because its ending tells the parser whether to expect JSX.
  const { program, errors } = parseSync(file, code);
  // A source that did not parse could give an empty or partial tree, and its sentences would pass
  // unseen. The file name is the message of the failure.
  expect(errors, file).toEqual([]);
  visit(program as unknown as Node);
  // Two letters in a row make a word. This drops separators such as "·", blank text between tags
  // and single letters, which need no translation.
  return { looked, plain: plain.filter((text) => /\p{L}{2}/u.test(text)) };
}

/**
 * Collected once, when this module loads, as full paths. The search goes through all subfolders,
 * and UNSEEN is tested against the whole path, so a folder name can exclude a file too.
 */
const files = SOURCES.flatMap((folder) =>
  readdirSync(join(ROOT, folder), { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile() && /\.tsx?$/.test(entry.name))
    .map((entry) => join(entry.parentPath, entry.name))
    .filter((file) => !UNSEEN.test(file)),
);

// Tries the walk on a small source first. If a kind of node were no longer recognised, the check
// of the real sources would find fewer sentences and still pass.
it('finds sentences wherever a source may hold them', () => {
  const code = `const TEXTS = { a: 'One' } as const;
    const rows = [msg('Two'), 'Use {name}'];
    const view = <a title="Three" aria-label={x ? 'Four' : t('Five')}>Six {x && 'Quiet'} {t(x ? 'Seven' : 'Eight', { n })} ·</a>;`;
  // The order follows the walk: "Quiet" is read at the element itself, before its attributes give
  // "Three" and "Four" and its text child gives "Six". The "·" is gone, as it holds no letters.
  expect(sentencesIn(code, 'a.tsx')).toEqual({ looked: ['One', 'Two', 'Use {name}', 'Five', 'Seven', 'Eight'], plain: ['Quiet', 'Three', 'Four', 'Six'] });
});

it('knows every sentence that the window looks up, and draws none past the lookup', () => {
  // Complaints are gathered over all files and compared once at the end, so one run names every
  // missing sentence instead of stopping at the first.
  const unknown: string[] = [];
  for (const file of files) {
    const { looked, plain } = sentencesIn(readFileSync(file, 'utf8'), file);
    // Relative to the root, which keeps the messages short and the same on every computer.
    const where = relative(ROOT, file);
    for (const text of new Set(looked))
      if (!Object.hasOwn(fr, text)) unknown.push(`${where}: "${text}" is not in languages/fr.ts. Add it there and to the other languages.`);
    // The whole text has to equal an entry of FIXED. A word that merely occurs within an entry is
    // still reported.
    for (const text of new Set(plain)) if (!FIXED.includes(text)) unknown.push(`${where}: "${text}" never reaches the lookup.`);
  }
  expect(unknown).toEqual([]);
});

it('translates the words of the menus and notices of the system', () => {
  // Object.hasOwn looks at the catalog's own keys only, so a word like "constructor" does not pass
  // by being inherited.
  expect(NATIVE_WORDS.filter((word) => !Object.hasOwn(fr, word))).toEqual([]);
});

it('asks about every tool of the agent in words that each language has', () => {
  // Each entry is a pair of tool name and permission. Tools with the permission "allow" are left
  // out, which leaves those whose question a person may have to read.
  const asking = (Object.keys(SERVER_TOOLS) as ToolServer[]).flatMap(engineToolNames).filter(([, permission]) => permission !== 'allow');
  const unknown = asking.flatMap(([tool]) => {
    // A step without a template of its own takes its title as the template.
    const { title, template = title, fallback } = describeStep(tool);
    // The fallback is looked up by its title, any other step by its template, where placeholders
    // still stand in place of values.
    const key = fallback ? title : template;
    // flatMap turns the empty list into no entry and the text into one, so only tools without a
    // known key remain.
    return Object.hasOwn(fr, key) ? [] : `${tool}: "${key}" is not in languages/fr.ts. Add it there and to the other languages.`;
  });
  expect(unknown).toEqual([]);
});

it('translates what is said of every design style', () => {
  // An empty category or summary is passed over, since there is nothing to translate. The catalog
  // is asked for the full text, so changing one word of a summary calls for a new key.
  expect(
    [...FEATURED_STYLES, ...DESIGN_STYLES].flatMap(({ category, summary }) => [category, summary]).filter((text) => text && !Object.hasOwn(fr, text)),
  ).toEqual([]);
});

/** The keys below a heading of the French catalog. */
const keysUnder = (heading: string): string[] => {
  // Reads the catalog as text, because the headings are comments and do not exist in the imported
  // object. The heading has to match to the letter, with two spaces before it and a line break
  // right after; otherwise the section is empty. The section ends at the next comment indented by
  // two spaces, so one placed between its entries cuts it short there.
  const [, section = ''] = readFileSync(join(import.meta.dirname, 'languages/fr.ts'), 'utf8').split(`  // ${heading}\n`);
  const texts = section.split(/^ {2}\/\/ /m)[0]!;
  // Searches for the key as it is written in the source, in single quotes with its apostrophes
  // escaped or in double quotes, and with the colon, so that a translation with the same words is
  // not taken for a key.
  return Object.keys(fr).filter((key) => texts.includes(`  '${key.replaceAll("'", "\\'")}':`) || texts.includes(`  "${key}":`));
};

it('translates what the main process and the skills really say', () => {
  // All sources become one long text, in which dashes between words turn into colons and escaped
  // apostrophes into bare ones. Sentences of the catalog can then be found in it by a plain
  // search.
  const code = ['app/src/main', 'packages/contract/src']
    .flatMap((folder) => readdirSync(join(ROOT, folder), { recursive: true, encoding: 'utf8' }).map((file) => join(ROOT, folder, file)))
    .filter((file) => /(?<!\.test)\.ts$/.test(file))
    .map((file) => readFileSync(file, 'utf8'))
    .join('\n')
    .replaceAll(' \u2014 ', ': ')
    .replaceAll("\\'", "'");
  // Cuts a sentence where the program may put it together from pieces. "Could not open {name}: try
  // again." loses its full stop and gives "Could not open " and "try again"; the empty piece
  // between the placeholder and the colon is dropped.
  const parts = (sentence: string) =>
    sentence
      .replace(/\.$/, '')
      .split(/\{\w+\}|: /)
      .filter((part) => /\p{L}{2}/u.test(part));
  const said = keysUnder('From the main process and the account');
  // Without this, a renamed heading would give an empty list, and the check below would pass
  // without having compared anything.
  expect(said.length).toBeGreaterThan(0);
  // Goes from the catalog to the code: a sentence that the program has stopped saying is reported.
  // Its parts are searched for one by one and may stand in different files.
  expect(said.filter((sentence) => !parts(sentence).every((part) => code.includes(part)))).toEqual([]);

  const skills = join(ROOT, 'resources/skills');
  // Needs no check for emptiness, as every skill would then be reported as unknown.
  const known = keysUnder('Shipped skills');
  const unknown = readdirSync(skills, { withFileTypes: true }).flatMap((entry) => {
    // Files that lie beside the skill folders are no skills.
    if (!entry.isDirectory()) return [];
    // Takes the description from its one line in SKILL.md. Where that line is missing the
    // description is empty, begins with no sentence and is reported.
    const [, description = ''] = readFileSync(join(skills, entry.name, 'SKILL.md'), 'utf8').match(/^description: (.*)$/m) ?? [];
    // Only the beginning has to be known, so a description may go on after its translated
    // sentence.
    return known.some((sentence) => description.startsWith(sentence)) ? [] : `${entry.name}: "${description}" begins with no known sentence.`;
  });
  expect(unknown).toEqual([]);
});
