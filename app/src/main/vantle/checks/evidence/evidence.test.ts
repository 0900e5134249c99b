/*
 * Checks how claims are read, labelled, replaced and shown, and then how a conversation's evidence
 * is kept on disk. The first tests call plain functions and pass their own callback for opened
 * pages: it returns the address of a page that was read, or null. The last one feeds events to the
 * observer and looks for their effect through the tool server's function and the text prepared for
 * the next turn. Its steps build on each other through one store, so their order matters, and it
 * polls where saving happens in the background.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EngineEvent } from '@agent-vantle/contract';
import { afterAll, describe, expect, it } from 'vitest';
import { addClaims, formatValue, sourceKind, toDecimal } from '../../../../base/evidence/claims';
import { expandLedger, ledgerMarkdown, ledgerNote, ledgerSheet } from '../../../../base/evidence/tables';
import { recordEvidence } from '../../../../servers/tasks/evidence';
import type { CheckHost } from '../../host/options';
import { createEvidence } from '.';

/**
 * Entity and metric are fixed, so two of these are about the same thing and differ only in value
 * and page, as replacing and conflicts need.
 */
const price = (value: string, source_url: string) => ({ entity: 'Acme Corp', metric: 'Price', claim: 'It costs that.', value, source_url, quote: 'only that' });
const ACME = 'https://www.acme.com/pricing';
/**
 * The maker's name stands only in the path, which doesn't count: this source is secondary, while
 * the host of ACME makes it a vendor.
 */
const NEWS = 'https://news.example/acme';

describe('a claim', () => {
  // Null is expected where the text holds no single plain number, such as a range or a date. The
  // currency may come from a sign or a code, and thousands may be grouped in the Indian or the
  // Swiss way.
  it.each([
    ['US$1,250.5', '1250.50', 'USD'],
    ['€ 3 million', '3000000.00', 'EUR'],
    ['2 500 DA', '2500.00', 'DZD'],
    ['-4.5 bn', '-4500000000.00', ''],
    ['about ten', null, ''],
    ['3,1', '3.10', ''],
    ['₹12,34,567.89', '1234567.89', 'INR'],
    ["CHF 1'200.–", '1200.00', 'CHF'],
    ['0.004', '0.004', ''],
    ['24,000 to 32,000', null, ''],
    ['12.03.2024', null, ''],
    ['3 Mrd', null, ''],
    ['1.85 m', null, ''],
    ['A$24', null, ''],
  ])('has the value %j as %j in %j', (raw, value, currency) => expect(toDecimal(raw)).toEqual({ value, currency }));

  // The same "24.000 €" is 24000 in German and 24 in English. Without a language no value is
  // chosen, and the text is shown as it was written.
  it.each([
    ['', null, '24.000 € a year'],
    ['de', '24000.00', 'EUR 24,000 a year (written "24.000 €")'],
    ['en', '24.00', 'EUR 24 a year'],
  ])('is read by the language of its source: %j', (source_language, value, shown) => {
    const { ledger } = addClaims([], [{ ...price('24.000 €', ACME), unit: 'a year', source_language }], (url) => url);
    expect([ledger[0]?.value, formatValue(ledger[0]!)]).toEqual([value, shown]);
  });

  it('stays beside those of other pages, read or not, and of other subjects', () => {
    // The first two share subject and metric and differ only in their unread pages. The last two
    // share a page, and their names differ only in signs, which a key of letters and digits would
    // drop.
    const others = [
      price('9', 'https://a.example/'),
      price('8', 'https://b.example/'),
      { ...price('7', ACME), entity: 'C++' },
      { ...price('6', ACME), entity: 'C#' },
    ];
    expect(addClaims([], others, () => null).ledger.map(({ value }) => value)).toEqual(['9.00', '8.00', '7.00', '6.00']);
  });

  it.each([
    [ACME, 'vendor'],
    ['https://stats.gov.uk/x', 'official'],
    ['https://ec.europa.eu/x', 'official'],
    ['https://gov.example.com/x', 'secondary'],
    // "co" of the country's domain stands in the name of the company.
    ['https://bbc.co.uk/x', 'secondary'],
    ['no address', 'none'],
  ])('from %s rests on a source that is %s', (url, kind) => {
    expect(sourceKind(url, url.includes('bbc') ? 'Costco' : 'Acme Corp', (page) => page)).toBe(kind);
    // Even the official addresses of the table fall to "none" when the page wasn't opened.
    expect(sourceKind(url, 'Acme Corp', () => null)).toBe('none');
  });

  it('takes the place of an earlier one from the same page, and conflicts with those from others', () => {
    // The third claim has no entity and is skipped without using up an id, so the unread one
    // becomes C3.
    const first = addClaims(
      [],
      [price('$10', ACME), price('$12', NEWS), { entity: '', metric: 'x', claim: '' }, price('$9', 'https://unread.example/')],
      (url) => (url.includes('unread') ? null : url),
    );
    expect(first.ledger.map(({ id, label, source_url, note }) => [id, label, source_url, note])).toEqual([
      ['C1', 'FACT', ACME, ''],
      ['C2', 'ESTIMATE', NEWS, ''],
      ['C3', 'INFERENCE', '', 'The cited page was not opened, so it does not count as a source.'],
    ]);
    // A claim without a source still counts as a contradiction.
    expect(first.ledger[0]?.conflict).toBe('C2 says USD 12, C3 says USD 9');
    // The new $12 replaces C1 under its old id and now agrees with C2, so only C3 is left as a
    // conflict.
    const next = addClaims(first.ledger, [price('$12', ACME)], (url) => url);
    expect(next.added).toMatchObject([{ id: 'C1', value: '12.00', conflict: 'C3 says USD 9' }]);
    // The earlier ledger must not change when claims are added to it.
    expect(first.ledger[0]?.value).toBe('10.00');
    // Each metric is different, so none of the 61 replaces another and only the limit can bring
    // them to 60.
    expect(
      addClaims(
        [],
        Array(61)
          .fill(0)
          .map((_, index) => ({ ...price('1', ''), metric: `m${index}` })),
        (url) => url,
      ).ledger,
    ).toHaveLength(60);
    // Subjects in another script are not all the same.
    const cities = ['الدوحة', 'دبي'].map((entity, index) => ({ entity, metric: 'سكان', claim: 'x', value: String(index) }));
    // With one key for both cities their values 0 and 1 would show up as a conflict.
    expect(addClaims([], cities, (url) => url).ledger.map(({ conflict }) => conflict)).toEqual(['', '']);
  });
});

it('the ledger is shown alike everywhere', () => {
  // The texts are chosen to break a format: "|" would split a Markdown cell, and "=1+1" would
  // start a formula in a spreadsheet.
  const { ledger } = addClaims([], [{ ...price('1234567.89', ACME), unit: 'a|b', source_date: '2025', note: '=1+1' }, price('60 €', NEWS)], (url) => url);
  expect(formatValue({ value: '60.00', currency: 'USD', unit: 'per month' })).toBe('USD 60 per month');
  expect(ledgerMarkdown(ledger).split('\n')[2]).toBe(
    `| C1 | Acme Corp | Price | 1,234,567.89 a\\|b | FACT | [acme.com (2025)](${ACME}) | conflict: C2 says EUR 60`,
  );
  expect(ledgerSheet(ledger)).toMatchObject({ name: 'Evidence', columns: expect.arrayContaining(['Value (EUR)', 'Value (other)']) });
  // These two cells are the value columns: an amount without a currency goes under "other", and
  // the euros have their own.
  expect(ledgerSheet(ledger).rows.map((row) => row.slice(3, 5))).toEqual([
    ['', 1234567.89],
    [60, ''],
  ]);
  // The space in front keeps the note a text.
  expect(ledgerSheet(ledger).rows[0]?.at(-1)).toMatch(/^ =1/);
  const spec = { title: 'T', blocks: [{ type: 'ledger' }, { type: 'text' }], sheets: [{ ledger: true, name: 'Sources' }] };
  expect(expandLedger(spec, ledger)).toMatchObject({ title: 'T', blocks: [{ type: 'table' }, { type: 'text' }], sheets: [{ name: 'Sources' }] });
  // Without claims the document is left as it was and there is nothing to tell the agent.
  expect([expandLedger(spec, []), ledgerNote([])]).toEqual([spec, '']);
});

it('a conversation keeps its pages and claims, which the tool server finds', async () => {
  // The temporary folder can itself be a link, as on macOS; its real path keeps both sides on the
  // same folder name.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'evidence-')));
  afterAll(() => rmSync(root, { recursive: true, force: true }));
  const store = join(root, 'store');
  // The helper's root is ses_a, so its steps must end up there. The observer logs errors instead
  // of throwing them, and the failing log brings them to light.
  const host = {
    folder: async () => root,
    rootOf: (chat: string) => (chat === 'ses_helper' ? 'ses_a' : chat),
    log: (line: string) => expect.fail(line),
  } as unknown as CheckHost;
  const { observe, prepare } = createEvidence(store)(host);
  observe?.({ type: 'turn.started', sessionId: 'ses_helper', at: 1, data: {} } as EngineEvent, null);
  const step = (tool: string, input: object, output = '') =>
    observe?.(
      {
        type: 'turn.part',
        sessionId: 'ses_helper',
        at: 1,
        data: { messageId: 'm', part: { kind: 'tool', id: 'c', tool, status: 'completed', input, output } },
      } as EngineEvent,
      null,
    );
  const told = () => prepare?.({ chat: 'ses_a', folder: root, text: '', files: [], mode: 'general', model: null });

  step('agent-vantle-web_web_fetch', { url: 'https://acme.com/pricing/#plans' });
  // Observing returns nothing to wait for, so the call is repeated until the page has been saved
  // and the claim becomes a fact.
  await expect.poll(() => recordEvidence([price('$10', ACME)], { store, folder: root })).toContain('| FACT |');
  step('agent-vantle-tasks_evidence_record', { claims: [price('$10', ACME)] });
  await expect.poll(told).toContain('| C1 | Acme Corp | Price | USD 10 | FACT |');
  expect(recordEvidence([price('$12', NEWS)], { store, folder: root, chat: 'ses_a' })).toContain('| C2 |');
  // A helper goes on with the ledger of the chat it works for.
  expect(recordEvidence([price('$12', NEWS)], { store, folder: root, chat: 'ses_helper' })).toContain('| C2 |');
  // The address under the title is where the fetch ended, so this one step must make NEWS count as
  // opened.
  step('agent-vantle-web_web_fetch', { url: 'https://short.example/x' }, `# Prices\n${NEWS}\n\nThe price is $12.`);
  await expect.poll(() => recordEvidence([price('$12', NEWS)], { store, folder: root, chat: 'ses_a' })).toContain('| ESTIMATE |');
  // Its label and its name follow from where the short address led.
  expect(recordEvidence([price('$12', 'https://short.example/x')], { store, folder: root, chat: 'ses_a' })).toContain(`](${NEWS})`);
  // Another conversation in the same folder starts its own ledger, again at C1.
  expect(recordEvidence([price('$12', NEWS)], { store, folder: root, chat: 'ses_other' })).toContain('| C1 |');
  observe?.({ type: 'session.deleted', sessionId: 'ses_a', at: 1, data: {} }, null);
  // No polling here: the evidence must be gone as soon as the deletion was observed.
  expect(await told()).toBe('');
});
