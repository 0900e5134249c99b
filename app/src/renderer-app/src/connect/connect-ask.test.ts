/*
 * Pins down which messages count as asking to connect an app, using the real catalog. Each row
 * holds a message, the ids it should yield and whether it asks for a connector of the person's
 * own, which is false when left out. Many rows are near misses that share an app's name or a verb
 * with a real request but must yield nothing.
 */
import { CONNECTOR_CATALOG } from '@agent-vantle/contract/connector-catalog';
import { expect, it } from 'vitest';
import { askedToConnect, connectAsks } from './connect-ask';

// Naming an app is not enough: putting a report in "my Notion workspace" asks for it, a question
// about its pricing does not. In the row that copies from Trello, only the two destinations count,
// and the ids are not in the message's order.
it.each<[string, string[], boolean?]>([
  ['connect my Notion', ['notion']],
  ['Notion MCP', ['notion']],
  ['connecte Notion', ['notion']],
  ['اربط Notion', ['notion']],
  ["What is Notion's pricing?", []],
  ['put the report in my Notion workspace', ['notion']],
  ['How much does Canva cost if I design in Canva?', []],
  ['design it in my Canva account and compare prices', ['canva']],
  ['generate it with Freepik', ['magnific']],
  ['copy it from Trello to Notion and into Canva', ['canva', 'notion']],
  ['post it on Adobe', []],
  ['write it notionally', []],
  ['save to my Notion2', []],
  ['connect my company Notion', []],
  ['add an MCP server', [], true],
  ['ajoute un connecteur', [], true],
  ['أضف خادم mcp', [], true],
  ['connect Slack', []],
  ['add the Notion connector and an MCP server', ['notion']],
  ['  ', []],
  ['I got charged twice on PayPal', []],
  ['my code is on github, how do i make it private', []],
  ["what's on my Todoist today?", ['todoist']],
  ['can you open an issue on GitHub about the login bug', ['github']],
  ['write a paragraph on Trello', []],
  ['add a login with GitHub to my site', []],
  ['connect PayPal to my shop', []],
  ['fit it with linear regression', []],
  ['crop the photo to square', []],
  ['schedule it in Buffer', ['buffer']],
  ['add a buffer between the meetings', []],
  ['why does my Notion integration fail?', []],
  ['what is an MCP server?', []],
  ['add an integration test', []],
])('%s', (message, ids, custom = false) => {
  const asks = connectAsks(message, CONNECTOR_CATALOG);
  // Compared as one pair, so a row also fails when the ids are right but the custom flag is not.
  expect([asks.apps.map(({ id }) => id), asks.custom]).toEqual([ids, custom]);
});

it('takes a name literally', () => {
  // The dot must match only itself: used as a bare pattern, `monday.com` would accept `mondayXcom`
  // too.
  expect([askedToConnect('add monday.com', 'monday.com'), askedToConnect('add mondayXcom', 'monday.com')]).toEqual([true, false]);
});
