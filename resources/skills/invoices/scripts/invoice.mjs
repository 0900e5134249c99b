#!/usr/bin/env node
// Works out an invoice, quote, reminder or credit note to the cent and lays it out for printing:
//   node invoice.mjs INVOICE.json OUT.html
// Fields: see ../example.json. Money is counted in the currency's smallest unit; tax is worked out once for each rate, on the sum.
import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

/**
 * Marks mistakes in the input or the command line. The catch at the end prints only their message,
 * without a stack trace.
 */
class InvoiceError extends Error {}

/**
 * Each text is split at "|" and matched with KEYS by position, so every language needs the same 24
 * words in the same order. One left out would shift all that follow.
 */
const WORDS = {
  en: 'Invoice|Quote|Reminder|Credit note|Number|Date|Supplied|Due|Valid until|Description|Quantity|Price|Amount|Subtotal|Tax|of|Total|Page|Your tax number|Tax number|Pay to|Includes|Already paid|To pay',
  de: 'Rechnung|Angebot|Zahlungserinnerung|Gutschrift|Nummer|Datum|Leistung|Fällig am|Gültig bis|Beschreibung|Menge|Preis|Betrag|Zwischensumme|USt.|auf|Gesamtbetrag|Seite|Ihre USt-IdNr.|Steuernummer|Zahlbar an|Enthält|Bereits gezahlt|Zu zahlen',
  fr: 'Facture|Devis|Rappel|Avoir|Numéro|Date|Prestation|Échéance|Valable jusqu’au|Désignation|Quantité|Prix|Montant|Sous-total|TVA|sur|Total|Page|Votre n° de TVA|N° de TVA|À payer à|Dont|Déjà payé|Reste à payer',
  es: 'Factura|Presupuesto|Recordatorio de pago|Factura rectificativa|Número|Fecha|Prestación|Vencimiento|Válido hasta|Descripción|Cantidad|Precio|Importe|Subtotal|IVA|sobre|Total|Página|Su NIF-IVA|NIF|Pagar a|Incluye|Ya pagado|A pagar',
};
/**
 * The first four are also the permitted values of "kind"; layOut checks against that slice, so
 * they must stay in front.
 */
const KEYS =
  'invoice quote reminder credit number date supplied due valid description quantity price amount subtotal tax of total page customerTax taxId payTo includes paid open'.split(
    ' ',
  );

/**
 * Null and undefined become an empty text. Double quotes are replaced too, because results also
 * stand inside attributes in double quotes.
 */
const escapeHtml = (text) => String(text ?? '').replace(/[<>&"]/g, (sign) => ({ '<': '&lt;', '>': '&gt;', '&': '&amp;', '"': '&quot;' })[sign]);
/**
 * Takes one text, a list of texts or nothing, and puts a line break between the entries.
 */
const linesOf = (text) => [text ?? []].flat().map(escapeHtml).join('<br>');

/** A decimal number as whole ten-thousandths, exactly. */
function exact(value, what) {
  // Without a match, whole stays undefined and the value is refused. That also happens to numbers
  // that JavaScript writes with an exponent, such as 1e21.
  const [, sign, whole, part = ''] = /^(-?)(\d+)(?:\.(\d{1,4}))?$/.exec(String(value)) ?? [];
  if (whole === undefined) throw new InvoiceError(`${what} must be a number with a point and at most 4 decimals, not "${value}".`);
  // The digits are joined as text, so no binary fraction comes in: "12.5" becomes "12" + "5000",
  // which is 125000n.
  return BigInt(sign + whole + part.padEnd(4, '0'));
}
/** Halves go away from zero. */
function divide(value, by) {
  // BigInt division cuts towards zero, so half the divisor is added first with the sign of the
  // value: 5 by 2 gives 6 / 2 = 3, and -5 by 2 gives -3. The divisor may be negative too, as when
  // a discount is spread over a negative subtotal.
  const half = (by < 0n ? -by : by) / 2n;
  return (value < 0n ? value - half : value + half) / by;
}
/** Euros have hundredths, yen nothing smaller, and dinars thousandths. */
const decimalsOf = (currency) => new Intl.NumberFormat('en', { style: 'currency', currency }).resolvedOptions().maximumFractionDigits;

/**
 * Rounds each row, adds the rows up by tax rate, takes the discount off those sums and only then
 * works out the tax. The order matters, as tax is due on what the discount leaves. All amounts
 * returned are BigInt in the smallest unit.
 */
export function workOut({ items = [], currency = 'EUR', prices = 'net', discount, paid = 0 }) {
  // How many ten-thousandths make one smallest unit: 100 for euros, 10,000 for yen. Intl throws a
  // RangeError for a malformed currency code, which the catch at the end reports.
  const finer = 10n ** BigInt(4 - decimalsOf(currency));
  const units = (value, what) => divide(exact(value, what), finer);
  if (items.length === 0) throw new InvoiceError('There are no items.');
  const rows = items.map((item, index) => {
    const what = `Item ${index + 1}`;
    if (!item.description) throw new InvoiceError(`${what} has no description.`);
    // Both factors carry 10,000, so the product is divided by it once more. 1.5 at 19.99 euros:
    // 15000 × 199900 = 2998500000, by 1000000 is 2998.5, rounded to 2999 cents.
    const amount = divide(exact(item.quantity ?? 1, `${what}: the quantity`) * exact(item.price, `${what}: the price`), finer * 10_000n);
    // Brings 19, "19" and "19.00" to the same text "19", so that they share one entry in the sums
    // by rate.
    return { ...item, amount, rate: String(Number(exact(item.tax ?? 0, `${what}: the tax rate`)) / 10_000) };
  });
  const subtotal = rows.reduce((sum, { amount }) => sum + amount, 0n);
  const sums = new Map();
  for (const { rate, amount } of rows) sums.set(rate, (sums.get(rate) ?? 0n) + amount);

  let off = 0n;
  if (discount) {
    // The percentage is in ten-thousandths, hence 100 × 10,000 as divisor: 10 % of 2999 cents is
    // 299.9, rounded to 300.
    off = discount.percent === undefined ? units(discount.amount, 'The discount') : divide(subtotal * exact(discount.percent, 'The discount'), 1_000_000n);
    // Each rate bears its part; the last takes what rounding leaves.
    let left = off;
    // 100 off three equal rates gives 33, 33 and 34, so the parts always add up to the discount.
    // With a subtotal of zero the first rate takes it all, which avoids a division by zero.
    [...sums].forEach(([rate, sum], index) => {
      const part = index === sums.size - 1 || subtotal === 0n ? left : divide(off * sum, subtotal);
      left -= part;
      sums.set(rate, sum - part);
    });
  }
  const taxes = [...sums]
    .filter(([rate]) => Number(rate) !== 0)
    .map(([rate, base]) => {
      const percent = exact(rate, 'The tax rate');
      // A gross base holds the tax already, so its share is percent / (100 + percent). At 19 %,
      // both 10000 net and 11900 gross give 1900.
      return { rate, base, tax: divide(base * percent, prices === 'gross' ? 1_000_000n + percent : 1_000_000n) };
    });
  // Gross prices include the tax, so adding it here would count it twice.
  const total = subtotal - off + (prices === 'gross' ? 0n : taxes.reduce((sum, { tax }) => sum + tax, 0n));
  const done = units(paid, 'The part already paid');
  return { rows, subtotal, off, taxes, several: sums.size > 1, total, paid: done, open: total - done };
}

/** What tax offices and customers miss first. */
function missing({ kind = 'invoice', number, date, supplied, due, seller = {}, customer = {}, items, taxNote }) {
  // Relies on layOut having run before: workOut refuses an invoice without items, so the list is
  // there and not empty.
  const untaxed = items.every(({ tax }) => !Number(tax ?? 0));
  return [
    [!number, 'number'],
    [!date, 'date'],
    [kind === 'invoice' && !supplied, 'supplied (day or period of the work or delivery)'],
    [kind !== 'credit' && !due, kind === 'quote' ? 'due (until when the quote holds)' : 'due'],
    [!seller.name || !seller.address, 'seller.name and seller.address'],
    [!seller.taxId, 'seller.taxId'],
    [!customer.name || !customer.address, 'customer.name and customer.address'],
    [kind === 'invoice' && !seller.payTo, 'seller.payTo (bank and account)'],
    [untaxed && !taxNote, 'taxNote (why no tax is charged)'],
  ].flatMap(([lacks, what]) => (lacks ? [what] : []));
}

/**
 * A page has a fixed height and hides what runs over. Changed sizes, fonts or margins therefore
 * need new figures in pagesOf and in the room that layOut gives it. The colour --accent is set in
 * front of these rules by layOut.
 */
const CSS = `@page{size:A4;margin:0}
*{box-sizing:border-box;margin:0}
body{font:10pt/1.45 Inter,'Segoe UI','Helvetica Neue',Arial,'Noto Sans',sans-serif;color:#1f2328;font-variant-numeric:tabular-nums}
.page{position:relative;width:210mm;height:297mm;padding:20mm 20mm 30mm 25mm;break-after:page;overflow:hidden}
.page:last-child{break-after:auto}
header{display:flex;justify-content:space-between;height:25mm;gap:10mm}
header b{font-size:14pt}
header img{max-height:18mm;max-width:60mm}
header address{text-align:end}
address{font-style:normal}
.sender{font-size:7pt;color:#5d656e;margin-bottom:2mm}
.top{display:grid;grid-template-columns:85mm 1fr;gap:10mm;min-height:45mm}
dl{display:grid;grid-template-columns:auto auto;gap:.5mm 5mm;align-content:start;justify-content:end}
dt{color:#5d656e}
dd{text-align:end}
h1{font-size:18pt;line-height:1.2;margin:6mm 0 3mm;color:var(--accent)}
table{width:100%;border-collapse:collapse;margin-top:5mm}
th{font-weight:600;text-align:start;border-bottom:1.2pt solid var(--accent);padding:1.5mm 0}
td{padding:2mm 0;border-bottom:.5pt solid #dfe2e5;vertical-align:top}
:is(th,td):nth-child(n+2){text-align:end;white-space:nowrap;padding-inline-start:6mm}
td small{display:block;color:#5d656e;font-size:8.5pt}
.sums{margin-inline-start:auto;width:80mm;margin-top:4mm}
.sums p{display:flex;justify-content:space-between;padding:.8mm 0}
.sums .total{font-weight:700;font-size:13pt;border-top:1.2pt solid var(--accent);margin-top:1.5mm;padding-top:2mm}
.notes{margin-top:8mm;max-width:130mm}
.notes p+p{margin-top:2mm}
footer{position:absolute;inset-inline:25mm 20mm;bottom:10mm;display:flex;justify-content:space-between;gap:8mm;font-size:7.5pt;color:#5d656e;border-top:.5pt solid #dfe2e5;padding-top:2mm}`;

/** Cuts the items so that no page runs over; the first holds the addresses, the last the sums. */
function pagesOf(rows, room) {
  // An estimate in millimetres from the number of characters, as nothing is measured. A
  // description of 60 characters with a detail of 30 takes 2 × 5.2 + 4.4 + 4.2 = 19.
  const height = ({ description, detail }) => Math.ceil(description.length / 48) * 5.2 + (detail ? Math.ceil(detail.length / 62) * 4.4 : 0) + 4.2;
  const pages = [[]];
  let left = room.first;
  for (const row of rows) {
    // A row breaks the page at most once, even if it is too tall for a whole one. If the very
    // first row doesn't fit, the first page stays without items and gets no table.
    if (height(row) > left) {
      pages.push([]);
      left = room.next;
    }
    pages.at(-1).push(row);
    left -= height(row);
  }
  // The last item moves along so that the sums don't stand alone. A page's only item stays where
  // it is, and the sums then get a page without a table.
  if (left < room.sums) pages.push(pages.at(-1).length > 1 ? [pages.at(-1).pop()] : []);
  return pages;
}

/**
 * Builds the whole document as text and writes nothing, so an error in the invoice comes up before
 * the output file is touched.
 */
function layOut(invoice) {
  const {
    kind = 'invoice',
    language = 'en',
    currency = 'EUR',
    prices = 'net',
    seller = {},
    customer = {},
    intro,
    notes,
    taxNote,
    discount,
    paid,
    accent = '#1f4f46',
  } = invoice;
  if (!KEYS.slice(0, 4).includes(kind)) throw new InvoiceError('"kind" must be invoice, quote, reminder or credit.');
  // Only the first two letters choose the words, so "de-AT" gets the German ones, and an unknown
  // language the English. Numbers and dates still follow the full tag.
  const known = (WORDS[language.slice(0, 2)] ?? WORDS.en).split('|');
  const word = { ...Object.fromEntries(KEYS.map((key, index) => [key, known[index]])), ...invoice.words };
  const result = workOut(invoice);
  const format = new Intl.NumberFormat(language, { style: 'currency', currency });
  const whole = 10 ** decimalsOf(currency);
  // The exact amount becomes a floating number only here, for display; all adding is done by then.
  const amount = (value) => format.format(Number(value) / whole);
  const money = (value) => escapeHtml(amount(value));
  const number = (value) => new Intl.NumberFormat(language, { maximumFractionDigits: 4 }).format(value);
  // Formats the price as given, not rounded to the smallest unit, so 0.0825 keeps its four
  // decimals.
  const price = (value) => new Intl.NumberFormat(language, { style: 'currency', currency, maximumFractionDigits: 4 }).format(value);
  // Such a date is read as midnight UTC and must be shown in UTC, else it would slip to the day
  // before west of Greenwich. Other text, such as a period, passes unchanged; a month 13 throws a
  // RangeError.
  const day = (value) =>
    /^\d{4}-\d\d-\d\d$/.test(value ?? '') ? new Intl.DateTimeFormat(language, { dateStyle: 'long', timeZone: 'UTC' }).format(new Date(value)) : value;

  const facts = [
    [word.number, invoice.number],
    [word.date, day(invoice.date)],
    [word.supplied, day(invoice.supplied)],
    [kind === 'quote' ? word.valid : word.due, day(invoice.due)],
    [word.customerTax, customer.taxId],
  ];
  // The value goes in as it is, so callers must hand over escaped text, as money does; the name is
  // escaped here.
  const sum = (name, value, style = '') => `<p class="${style}"><span>${escapeHtml(name)}</span><span>${value}</span></p>`;
  // Many countries want the sum without tax on the paper, also where prices include it.
  const taxes = result.taxes.map(({ rate, base, tax }) => {
    const gross = prices === 'gross';
    const on = gross || result.several ? ` ${word.of} ${amount(gross ? base - tax : base)}` : '';
    return sum(`${gross ? `${word.includes} ` : ''}${number(rate)} % ${word.tax}${on}`, money(tax));
  });
  const total = sum(word.total, money(result.total), 'total');
  // The subtotal is left out where it would only repeat the total. With gross prices the total
  // comes before the taxes, since they are a part of it and not added.
  const sums = [
    ...(result.off || (prices === 'net' && taxes.length > 0) ? [sum(word.subtotal, money(result.subtotal))] : []),
    ...(result.off ? [sum(discount.name ?? '', `−${money(result.off)}`)] : []),
    ...(prices === 'gross' ? [total, ...taxes] : [...taxes, total]),
    ...(paid ? [sum(word.paid, `−${money(result.paid)}`), sum(word.open, money(result.open), 'total')] : []),
  ];
  const head = `<tr><th>${word.description}</th><th>${word.quantity}</th><th>${word.price}</th><th>${word.amount}</th></tr>`;
  // The new names for price and amount keep the formatter price within reach; sum means the row's
  // amount here, not the function above.
  const row = ({ description, detail, quantity = 1, unit = '', price: each, amount: sum }) =>
    `<tr><td>${escapeHtml(description)}${detail ? `<small>${escapeHtml(detail)}</small>` : ''}</td><td>${number(quantity)} ${escapeHtml(unit)}</td><td>${price(each)}</td><td>${money(sum)}</td></tr>`;
  const closing = [taxNote, ...[notes ?? []].flat()].filter(Boolean).map((text) => `<p>${escapeHtml(text)}</p>`);
  // Room for rows in millimetres. An intro of 200 characters counts as 3 lines and takes 3 + 15 =
  // 18 from the first page, leaving 134.
  const pages = pagesOf(result.rows, {
    first: 152 - (intro ? 3 + Math.ceil(intro.length / 95) * 5 : 0),
    next: 228,
    sums: 4 + sums.length * 8.2 + (closing.length > 0 ? 8 : 0) + closing.length * 6.6,
  });
  const logo = seller.logo ? `<img src="${escapeHtml(seller.logo)}" alt="${escapeHtml(seller.name)}">` : `<b>${escapeHtml(seller.name)}</b>`;
  const title = `${word[kind]} ${escapeHtml(invoice.number)}`;

  const sections = pages.map((items, index) => {
    const top = `<header>${logo}<address>${linesOf(seller.contact)}</address></header>
<div class="top"><address><p class="sender">${escapeHtml([seller.name, ...[seller.address ?? []].flat()].join(' · '))}</p>${escapeHtml(customer.name)}<br>${linesOf(customer.address)}</address>
<dl>${facts.map(([name, value]) => (value ? `<dt>${name}</dt><dd>${escapeHtml(value)}</dd>` : '')).join('')}</dl></div>
<h1>${title}</h1>${intro ? `<p>${escapeHtml(intro)}</p>` : ''}`;
    const end = index === pages.length - 1 ? `<div class="sums">${sums.join('')}</div><div class="notes">${closing.join('')}</div>` : '';
    const bank = seller.payTo ? `<span>${word.payTo}<br>${linesOf(seller.payTo)}</span>` : '';
    const tax = seller.taxId ? `<span>${word.taxId}<br>${escapeHtml(seller.taxId)}</span>` : '';
    const page = pages.length > 1 ? `<span>${word.page} ${index + 1}/${pages.length}</span>` : '';
    return `<section class="page">${index === 0 ? top : `<p class="sender">${title}</p>`}
${items.length > 0 ? `<table>${head}${items.map(row).join('')}</table>` : ''}${end}
<footer>${bank}${tax}${page}</footer></section>`;
  });
  // Turns the layout round for these languages; the style sheet's start and end rules follow the
  // direction.
  const direction = /^(ar|he|fa|ur)/.test(language) ? ' dir="rtl"' : '';
  const html = `<!doctype html>\n<html lang="${escapeHtml(language)}"${direction}><meta charset="utf-8"><title>${title}</title><style>:root{--accent:${escapeHtml(accent)}}${CSS}</style>\n${sections.join('\n')}</html>\n`;
  return { html, total: amount(result.total), pages: pages.length };
}

/** Beside its place first, then renamed: a failure leaves what was there before as it was. */
function put(file, text) {
  // Renaming can replace a write-protected file, as it may need rights to the folder only, so the
  // file's own protection is asked first.
  if (existsSync(file)) accessSync(file, constants.W_OK);
  // The draft lies in the same folder because a rename doesn't work across file systems.
  const draft = join(dirname(file), `.${randomUUID()}`);
  try {
    writeFileSync(draft, text, { flag: 'wx' });
    renameSync(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
}

const [from, to] = process.argv.slice(2);
try {
  if (!from || !to?.endsWith('.html')) throw new InvoiceError('Usage: invoice.mjs INVOICE.json OUT.html');
  const invoice = JSON.parse(readFileSync(from, 'utf8'));
  const { html, total, pages } = layOut(invoice);
  put(to, html);
  console.log(`${to}: total ${total}, ${pages} page${pages > 1 ? 's' : ''}`);
  // Gaps are only reported: the file is written by then, and the exit code stays 0.
  for (const field of missing(invoice)) console.log(`! missing: ${field}`);
} catch (error) {
  // Wrong input, broken JSON, a currency, language or date that Intl refuses, and file errors,
  // which carry a code, end with a short message. Anything else is thrown on with its stack trace.
  if (!(error instanceof InvoiceError) && !(error instanceof SyntaxError) && !(error instanceof RangeError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
