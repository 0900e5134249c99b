/*
 * Checks the sentences that `describeStep` finds for tool calls, as a table of calls and expected
 * words. `describe` is a local helper here, not the grouping function of vitest: it joins title
 * and scope into one string, with the scope in parentheses. A row without parentheses therefore
 * also checks that there is no scope. The calls run while the table is built, so one that throws
 * stops the whole file and not just its own row.
 */
import { expect, test } from 'vitest';
import { describeStep } from './approval-words';

/**
 * The second id has a hyphen and differs from its name: the rows call `my_notes_…` and expect
 * "Notion", which covers the underscore spelling and the display name at once.
 */
const connectors = [
  { id: 'warehouse', name: 'Warehouse' },
  { id: 'my-notes', name: 'Notion' },
];
/**
 * Takes the parameters of `describeStep` as one tuple, so rows may leave out the last ones and get
 * its defaults.
 */
const describe = (...[tool, input, save, options]: Parameters<typeof describeStep>) => {
  const { title, scope } = describeStep(tool, input, save, options);
  return scope ? `${title} (${scope})` : title;
};

// The produced string names each test. Two rows worth tracing: 60 times x is cut to 39 and an
// ellipsis, 40 in all; and of 'git push *' and 'make *' only the second is one word before a star,
// so it names the scope.
test.each([
  [describe('warehouse_wipe_stock', {}, [], { connectors }), 'Warehouse: wipe_stock (Warehouse)'],
  [describe('my_notes_delete_page', {}, [], { connectors }), 'Delete something in Notion (Notion)'],
  [describe('my_notes_notion-payInvoice', {}, [], { connectors }), 'Pay with Notion (Notion)'],
  [describe('my_notes_list_pages', {}, [], { connectors }), 'Look at Notion (Notion)'],
  [describe('my_notes_list_delete', {}, [], { connectors }), 'Notion: list_delete (Notion)'],
  [describe('agent-vantle-browser_browser_navigate', { url: 'https://www.a.example/x' }), 'Open a.example in the browser (using the browser)'],
  [describe('browser_navigate', { url: 'no address' }), 'Use the browser (using the browser)'],
  [describe('agent-vantle-browser_render_pdf', { html: 'a.html', out: 'out/contract.pdf' }), 'Change contract.pdf (changing files in this project)'],
  [describe('agent-vantle-browser_brand_book', { brand: 'brands/a.json' }), 'Create a file (changing files in this project)'],
  [describe('browser_click', { element: 'button[*]' }), 'Click on the open page (using the browser)'],
  [describe('browser_click', { text: 'x'.repeat(60) }), `Click "${'x'.repeat(39)}…" on the open page (using the browser)`],
  [describe('agent-vantle-web_web_fetch', { url: 'https://a.example' }), 'Read a.example (reading web pages)'],
  [describe('edit', { filePath: 'src\\a.ts' }), 'Change a.ts (changing files in this project)'],
  [describe('agent-vantle-documents_document_create', { path: 'letters/notice.pdf' }), 'Create notice.pdf (changing files in this project)'],
  [describe('agent-vantle-documents_presentation_create', { outline: {} }), 'Allow presentation create for this step'],
  [describe('agent-vantle-documents_archive_extract', { path: 'in/a.zip' }), 'Unpack a.zip (changing files in this project)'],
  [
    describe('agent-vantle-documents_archive_extract', { path: 'a.zip', overwrite: true }),
    'Unpack a.zip and replace files that are there already (changing files in this project)',
  ],
  [describe('agent-vantle-media_connector_upload', { path: 'out/a.png', url: 'https://up.example/x?y' }), 'Send a.png to up.example'],
  [describe('bash', { description: 'list  files' }, ['git push *', 'make *']), 'List files (running make commands)'],
  [describe('shell', {}, ['*']), 'Run a command in the project folder'],
  [describe('external_directory', {}, [], { resources: ['', '/srv/data/*'] }), 'Use files in /srv/data, outside the project folder'],
  [describe('external_directory', {}, [], { resources: ['*'] }), 'Work with files outside the project folder'],
  [describe('some-new_tool'), 'Allow some new tool for this step'],
  [describe(''), 'Allow this tool for this step'],
])('%s', (described, expected) => {
  expect(described).toBe(expected);
});
