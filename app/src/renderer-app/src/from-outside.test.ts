/** What begins in English outside the window is read in the person's language. */
import { toolName } from '@agent-vantle/contract';
import { engineToolNames, SERVER_TOOLS, type ToolServer } from '@agent-vantle/contract/agent-tools';
import { describeStep } from '@agent-vantle/ui/approval-words';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { hostErrorText, skillText } from './host-errors';
import { isTranslated, language, setLanguage } from './i18n';
import { stepTitle, toolLabel } from './step-words';

// The new language may not hold as soon as `setLanguage` returns, so the cases wait until
// `language()` reports it; before that they would be compared with English texts.
beforeAll(async () => {
  setLanguage('fr');
  await vi.waitFor(() => expect(language()).toBe('fr'), 20_000);
});
// The language belongs to the module and not to a test, so it is put back at the end.
afterAll(() => setLanguage('en'));

const connectors = [{ id: 'notion', name: 'Notion' }];

// Each row holds the arguments of `describeStep` and the French title. Steps without details must
// fall back to a general title, such as "Lire un fichier". The braces in `install {name}` come
// from the step itself and must survive as text instead of being filled in. The last row shows a
// tool that nothing knows: its underscore becomes a blank inside a general question.
it.each<[Parameters<typeof describeStep>, string]>([
  [['write', { filePath: 'a/bilan.md' }], 'Créer bilan.md'],
  [['edit', {}], 'Modifier un fichier'],
  [['read', {}], 'Lire un fichier'],
  [['shell', { description: 'install {name}' }], 'Install {name}'],
  [['shell', {}], 'Exécuter une commande dans le dossier du projet'],
  [['webfetch', { url: 'https://a.example/b' }], 'Lire a.example'],
  [['browser_click', { text: 'Payer' }], 'Cliquer sur « Payer » dans la page ouverte'],
  [['notion_delete_page', {}, [], { connectors }], 'Supprimer un élément dans Notion'],
  [['agent-vantle-documents_spreadsheet_create'], 'Créer un tableur'],
  [['odd_thing'], 'Autoriser l’outil odd thing pour cette étape'],
])('asks for %j with "%s"', (step, title) => {
  expect(stepTitle(describeStep(...step))).toBe(title);
});

it('has words for every built-in tool', () => {
  // Goes through every server listed in `SERVER_TOOLS`, so a tool added there without words fails
  // here. Each entry is a pair of the tool's name and its permission.
  const tools = (Object.keys(SERVER_TOOLS) as ToolServer[]).flatMap(engineToolNames);
  const labels = tools.map(([tool]) => toolLabel(toolName(tool)));
  // An underscore means that a raw tool name shows through, and "A utilisé" begins the general
  // label. The two endings let through, for the browser and for a skill, are proper labels that
  // begin the same way.
  expect(labels.filter((label) => /_|^A utilisé (?!le navigateur|une compétence)/.test(label))).toEqual([]);
  // The browser's tools ask by themselves.
  const asking = tools.filter(([, permission]) => permission !== 'allow').map(([tool]) => describeStep(tool).title);
  // Only tools that are not simply allowed need a title here, since the others do not ask.
  expect(asking.filter((title) => !isTranslated(title))).toEqual([]);
});

// The fourth case mixes a known sentence with an unknown one, which stays in English. The last is
// wholly unknown and must come back exactly as it came, with its outer blanks and its dash,
// although the lookup works on a changed copy.
it.each([
  ['That file no longer exists.', 'Ce fichier n’existe plus.'],
  [
    'notes.txt is not there any more. Remove it from the message or attach it again.',
    'notes.txt n’est plus là. Retirez-le du message ou joignez-le à nouveau.',
  ],
  [
    'The update could not be downloaded \u2014 Agent Vantle lost its connection to the update server. Check your internet connection. Agent Vantle will try again on its own.',
    'La mise à jour n’a pas pu être téléchargée : Agent Vantle a perdu la connexion au serveur de mises à jour. Vérifiez votre accès à Internet. Agent Vantle réessaiera tout seul.',
  ],
  ['The program ended before it answered. It said: Oops', 'Le programme s’est terminé avant de répondre. It said: Oops'],
  [' Odd \u2014 but true. ', ' Odd \u2014 but true. '],
])('says %j as %j', (message, text) => {
  expect(hostErrorText(message)).toBe(text);
});

it('describes a shipped skill to the person, and leaves other skills their own words', () => {
  // Only the beginning is compared: it must be the translation of the description's first
  // sentence.
  expect(skillText('Handles existing PDF files. For a new one use pdf-designer.')).toMatch(/^Travaille sur des PDF existants/);
  // Text without a translation keeps its words but loses its escapes: `\"` becomes a plain quote
  // and a doubled backslash a single one.
  expect(skillText('Mes \\"notes\\" de C:\\\\a.')).toBe('Mes "notes" de C:\\a.');
});
