#!/usr/bin/env node
// Makes a calendar file that every calendar program imports, and prints the dates with their weekdays:
//   node calendar.mjs EVENTS.json OUT.ics
// EVENTS.json: { "zone": "Europe/Berlin", "events": [{
//   "title": "Parents' evening", "start": "2026-03-05 19:00", "end": "2026-03-05 20:30"   ("2026-03-05" alone: whole days, the last one included)
//   "weekday": "Thursday" (checked), "place", "note", "remind": 60 (minutes before),
//   "repeat": "weekly" | "2 weekly" | "monthly" | "yearly" | "MO,WE", "until": "2026-07-01", "except": ["2026-04-02"] }] }
import { createHash, randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

class CalendarError extends Error {}

const DAYS = ['SU', 'MO', 'TU', 'WE', 'TH', 'FR', 'SA'];
const two = (value) => String(value).padStart(2, '0');

/** A moment without a zone, kept as if it were in UTC. */
function moment(text, title) {
  const [, date, time] = /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d))?$/.exec(text ?? '') ?? [];
  const value = new Date(`${date}T${time ?? '00:00'}:00Z`);
  if (!date || Number.isNaN(value.getTime()) || !value.toISOString().startsWith(date))
    throw new CalendarError(`"${title}": "${text}" is no date such as 2026-03-05 or 2026-03-05 19:00.`);
  return { value, whole: !time };
}
const stamp = (date) => date.toISOString().replace(/[-:]|\.\d+Z/g, '');
const day = (date) => stamp(date).slice(0, 8);
const plusDays = (date, days) => new Date(date.getTime() + days * 86_400_000);

/** Minutes that the zone is ahead of UTC at a moment. */
function offset(zone, at) {
  const parts = new Intl.DateTimeFormat('en-US', {
    timeZone: zone,
    hourCycle: 'h23',
    year: 'numeric',
    month: 'numeric',
    day: 'numeric',
    hour: 'numeric',
    minute: 'numeric',
  }).formatToParts(at);
  const { year, month, day: date, hour, minute } = Object.fromEntries(parts.map(({ type, value }) => [type, Number(value)]));
  return Math.round((Date.UTC(year, month - 1, date, hour, minute) - Math.floor(at.getTime() / 60_000) * 60_000) / 60_000);
}
const signed = (minutes) => `${minutes < 0 ? '-' : '+'}${two(Math.floor(Math.abs(minutes) / 60))}${two(Math.abs(minutes) % 60)}`;

/** The zone's own changes of the clock, for programs that don't know it by name. */
function zoneLines(zone, first, last) {
  const lines = [];
  const start = Date.UTC(first.getUTCFullYear(), 0, 1);
  const end = Date.UTC(last.getUTCFullYear() + 1, 0, 1);
  let before = offset(zone, new Date(start));
  const standard = Math.min(before, offset(zone, new Date(start + 182 * 86_400_000)));
  const add = (at, from, to) => {
    const kind = to > standard ? 'DAYLIGHT' : 'STANDARD';
    lines.push(`BEGIN:${kind}`, `DTSTART:${stamp(new Date(at + from * 60_000))}`, `TZOFFSETFROM:${signed(from)}`, `TZOFFSETTO:${signed(to)}`, `END:${kind}`);
  };
  add(start - before * 60_000, before, before);
  for (let at = start; at < end; at += 86_400_000) {
    const after = offset(zone, new Date(at + 86_400_000));
    if (after === before) continue;
    let [low, high] = [at, at + 86_400_000];
    while (high - low > 60_000) {
      const middle = low + Math.floor((high - low) / 120_000) * 60_000;
      if (offset(zone, new Date(middle)) === before) low = middle;
      else high = middle;
    }
    add(high, before, after);
    before = after;
  }
  return ['BEGIN:VTIMEZONE', `TZID:${zone}`, ...lines, 'END:VTIMEZONE'];
}

const words = (text) =>
  String(text)
    .replace(/[\\;,]/g, '\\$&')
    .replace(/\r?\n/g, '\\n');

/** Lines hold at most 75 bytes and go on after a blank. */
function fold(line) {
  const parts = [''];
  for (const sign of line) {
    if (Buffer.byteLength(parts.at(-1) + sign) > 73) parts.push('');
    parts[parts.length - 1] += sign;
  }
  return parts.join('\r\n ');
}

function rule({ title, start, repeat, until, except = [] }, whole, zone) {
  if (!repeat) return [];
  const [, every = '1', unit] = /^(?:(\d+) )?(daily|weekly|monthly|yearly)$/.exec(repeat) ?? [];
  const days = repeat.split(',').every((each) => DAYS.includes(each));
  if (!unit && !days) throw new CalendarError(`"${title}": "${repeat}" is no repetition such as weekly, 2 weekly or MO,WE.`);
  if (until?.slice(0, 10) < start.slice(0, 10)) throw new CalendarError(`"${title}" is repeated until ${until}, which is before it starts.`);
  // Calendar programs leave out dates that don't exist, and add ones that don't follow the rule, without a word.
  if ((unit === 'monthly' && start.slice(8, 10) > '28') || (unit === 'yearly' && start.slice(5, 10) === '02-29'))
    throw new CalendarError(`"${title}": not every ${unit.slice(0, -2)} has such a day as ${start}. Write the dates out, each as an event of its own.`);
  const weekdays = days ? repeat.split(',') : unit === 'weekly' ? [DAYS[moment(start, title).value.getUTCDay()]] : DAYS;
  for (const date of [start, ...except])
    if (!weekdays.includes(DAYS[moment(date, title).value.getUTCDay()]))
      throw new CalendarError(`"${title}": ${date} is no ${weekdays.join(' or ')}, as its repetition says.`);
  const last = until && plusDays(moment(until.slice(0, 10), title).value, 1);
  // The end counts in UTC, and the last day belongs to it. The clock may change between midnight in UTC and in the zone.
  const inUtc = (at) => new Date(last.getTime() - offset(zone, at) * 60_000);
  const end = last && (whole ? day(plusDays(last, -1)) : `${stamp(new Date(inUtc(inUtc(last)).getTime() - 1000))}Z`);
  return [
    `RRULE:${unit ? `FREQ=${unit.toUpperCase()}${every === '1' ? '' : `;INTERVAL=${every}`}` : `FREQ=WEEKLY;BYDAY=${repeat}`}${end ? `;UNTIL=${end}` : ''}`,
  ];
}

/** The same event keeps its number, so that a second import changes it and adds none; events that are alike are counted. */
function numbers() {
  const seen = new Map();
  return (title, start) => {
    const event = `${title}\n${start}`;
    const count = (seen.get(event) ?? 0) + 1;
    seen.set(event, count);
    return createHash('sha256')
      .update(count === 1 ? event : `${event}\n${count}`)
      .digest('hex')
      .slice(0, 32);
  };
}

function eventLines(event, zone, numberOf) {
  const { title, place, note, remind, except = [] } = event;
  if (!title) throw new CalendarError('Every event needs a title.');
  const start = moment(event.start, title);
  const weekday = start.value.toLocaleDateString('en', { weekday: 'long', timeZone: 'UTC' });
  if (event.weekday && event.weekday.toLowerCase() !== weekday.toLowerCase())
    throw new CalendarError(`"${title}": ${event.start} is a ${weekday}, not a ${event.weekday}.`);
  const end = event.end ? moment(event.end, title) : { value: start.whole ? start.value : new Date(start.value.getTime() + 3_600_000), whole: start.whole };
  if (end.whole !== start.whole) throw new CalendarError(`"${title}": give both start and end a time, or neither.`);
  if (end.value < start.value) throw new CalendarError(`"${title}" ends before it starts.`);
  const time = (name, { value }) => (start.whole ? `${name};VALUE=DATE:${day(value)}` : `${name};TZID=${zone}:${stamp(value)}`);
  const left = except.map((date) => {
    const { value } = moment(date.slice(0, 10), title);
    return time('EXDATE', { value: start.whole ? value : new Date(value.getTime() + (start.value.getTime() % 86_400_000)) });
  });
  console.log(
    `${weekday.slice(0, 3)} ${event.start}${event.end ? ` to ${event.end}` : ''}  ${title}${event.repeat ? ` (${event.repeat}${event.until ? ` until ${event.until}` : ''})` : ''}`,
  );
  return [
    'BEGIN:VEVENT',
    `UID:${numberOf(title, event.start)}`,
    `DTSTAMP:${stamp(new Date())}Z`,
    time('DTSTART', start),
    time('DTEND', start.whole ? { value: plusDays(end.value, 1) } : end),
    ...rule(event, start.whole, zone),
    ...left,
    `SUMMARY:${words(title)}`,
    ...(place ? [`LOCATION:${words(place)}`] : []),
    ...(note ? [`DESCRIPTION:${words(note)}`] : []),
    ...(remind === undefined ? [] : ['BEGIN:VALARM', 'ACTION:DISPLAY', `DESCRIPTION:${words(title)}`, `TRIGGER:-PT${Number(remind)}M`, 'END:VALARM']),
    'END:VEVENT',
  ];
}

/** Beside its place first, then renamed: a failure leaves what was there before as it was. */
function put(file, text) {
  if (existsSync(file)) accessSync(file, constants.W_OK);
  const draft = join(dirname(file), `.${randomUUID()}`);
  try {
    writeFileSync(draft, text, { flag: 'wx' });
    renameSync(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
}

try {
  const [from, to] = process.argv.slice(2);
  if (!from || !to?.endsWith('.ics')) throw new CalendarError('Usage: calendar.mjs EVENTS.json OUT.ics');
  const { zone = Intl.DateTimeFormat().resolvedOptions().timeZone, events = [] } = JSON.parse(readFileSync(from, 'utf8'));
  if (events.length === 0) throw new CalendarError('There are no events.');
  const sorted = [...events].sort((a, b) => (a.start < b.start ? -1 : Number(a.start > b.start)));
  const numberOf = numbers();
  const lines = sorted.flatMap((event) => eventLines(event, zone, numberOf));
  const ends = sorted
    .flatMap(({ title, start, end, until }) => [start, end, until].filter(Boolean).map((date) => moment(date, title).value))
    .sort((a, b) => a - b);
  // A repetition without end goes on over many changes of the clock.
  const last = events.some(({ repeat, until }) => repeat && !until) ? plusDays(ends.at(-1), 3653) : ends.at(-1);
  const all = [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'PRODID:-//Agent Vantle//Calendar//EN',
    'CALSCALE:GREGORIAN',
    ...zoneLines(zone, ends[0], last),
    ...lines,
    'END:VCALENDAR',
  ];
  put(to, `${all.map(fold).join('\r\n')}\r\n`);
  console.log(`${to}: ${events.length} events, times in ${zone}`);
} catch (error) {
  if (!(error instanceof CalendarError) && !(error instanceof SyntaxError) && !(error instanceof RangeError) && !error.code) throw error;
  console.error(error.message);
  process.exitCode = 1;
}
