// @vitest-environment node
import { JSDOM, VirtualConsole } from 'jsdom';
import { expect, it, vi } from 'vitest';
import { readSources } from './make/source';
import { templatePage } from './make/template';

/**
 * Holds the finished page of each style that has a template, by id; styles without one are left
 * out.
 */
const pages = new Map(readSources().flatMap((style) => (style.template ? [[style.id, templatePage(style)] as const] : [])));

/** Opens a template as a visitor does, who may prefer no movement. */
function open(id: string, { still = true } = {}) {
  const faults: unknown[] = [];
  // An error in a page's own script doesn't throw here: jsdom reports it to the virtual console,
  // so it is collected for the test to look at.
  const virtualConsole = new VirtualConsole().on('jsdomError', (error) => faults.push(error.message));
  const { window } = new JSDOM(pages.get(id)!, {
    runScripts: 'dangerously',
    pretendToBeVisual: true,
    virtualConsole,
    // Has to be in place before the page's scripts run, as jsdom brings no `matchMedia` of its
    // own. With `still`, only a query that speaks of reduced motion matches.
    beforeParse: (page) => Object.assign(page, { matchMedia: (query: string) => ({ matches: still && query.includes('reduced-motion') }) }),
  });
  const { document } = window;
  const find = <T extends Element = HTMLElement>(selector: string) => document.querySelector<T>(selector)!;
  return {
    window,
    document,
    faults,
    find,
    all: (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)],
    fill: (name: string, value: string) => {
      find<HTMLInputElement>(`form [name=${name}]`).value = value;
    },
    // Goes straight to the page's submit handler, past the browser's own check of the fields. The
    // handler runs before this returns, so its answer can be read at once.
    submit: () => find('form').dispatchEvent(new window.Event('submit', { cancelable: true })),
  };
}

it.each([...pages.keys()])('opens %s with everything in view and a menu that closes', (id) => {
  const { window, document, faults, all, find } = open(id);
  expect(faults).toEqual([]);
  // Compared as a list, so that a failure names the elements still hidden. A page without
  // `.reveal` passes.
  expect(all('.reveal').filter((element) => !element.classList.contains('in'))).toEqual([]);
  const menu = find('.menu');
  menu.click();
  expect(menu.getAttribute('aria-expanded')).toBe('true');
  // One template's menu closes by its button and links only.
  if (id === 'signal-ai') menu.click();
  else document.dispatchEvent(new window.KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(menu.getAttribute('aria-expanded')).toBe('false');
});

it('answers a contact form only once name and address make sense', () => {
  const counsel = open('counsel');
  const answer = () => counsel.find('.form-done').textContent;
  // The rows run one after another on the same page. A name of one space counts as missing and is
  // asked for before the empty address; `ada@home` fails for want of a dot in its domain; the
  // thanks use the first name only.
  for (const [name, email, expected] of [
    [' ', '', 'Please add your name so the partner knows who to reply to.'],
    ['Ada Byron', 'ada@home', 'Please check the email address.'],
    ['Ada Byron', 'ada@home.example', 'Thank you, Ada. A partner will reply within two working days.'],
  ] as const) {
    counsel.fill('name', name);
    counsel.fill('email', email);
    counsel.submit();
    expect(answer()).toBe(expected);
  }
  // A form that was sent is emptied.
  expect(counsel.find<HTMLInputElement>('[name=name]').value).toBe('');

  const clinic = open('clinic-data');
  clinic.fill('name', 'Ada');
  clinic.submit();
  // With the name given, the focus goes to the next field that is still missing, and nothing is
  // sent.
  expect(clinic.document.activeElement?.getAttribute('name')).toBe('clinic');
  expect(clinic.find('form').classList.contains('sent')).toBe(false);
});

it('offers free days only, and asks for a new time after a new day', () => {
  const { all, find } = open('boutique-advisory');
  const days = all('.days button') as HTMLButtonElement[];
  const free = days.filter(({ disabled }) => !disabled);
  expect(free.map(({ textContent }) => textContent)).toEqual(['3', '8', '10', '15', '17', '22']);
  expect(free[0]!.getAttribute('aria-label')).toBe('Thursday 3 December, available');
  // The page opens with the first free day and a time already chosen.
  expect(find('.summary').textContent).toContain('Thursday 3 December, 11:00');
  free[1]!.click();
  // A new day drops the chosen time, so that no time is carried over to a day it wasn't picked
  // for.
  expect(all('.slots [aria-pressed=true]')).toEqual([]);
  expect(find('.summary').textContent).toBe('Tuesday 8 DecemberChoose a time on the right');
  all('.slots button')[2]!.click();
  expect(find('.summary').textContent).toContain('Tuesday 8 December, 14:00');
});

it('plays the console from its start, also while it plays', () => {
  // Set before the page is opened, so that timers its scripts start run on the fake clock too.
  vi.useFakeTimers();
  try {
    const { window, document, all, find } = open('signal-ai', { still: false });
    const press = (init: KeyboardEventInit) => document.dispatchEvent(new window.KeyboardEvent('keydown', { bubbles: true, ...init }));
    const shown = () => all('.steps .shown').length;
    press({ key: 'R' });
    vi.advanceTimersByTime(1300);
    expect([shown(), find('#live').textContent]).toEqual([2, 'Triaging']);
    // With Ctrl held the key belongs to the browser, so the two steps shown stay as they are.
    press({ key: 'r', ctrlKey: true });
    expect(shown()).toBe(2);
    // Starts again in mid-play. After 600 ms one step is shown, not three: the first run has to be
    // stopped, or its steps would add to those of the second.
    press({ key: 'r' });
    vi.advanceTimersByTime(600);
    expect(shown()).toBe(1);
    // Now 600 + 3650 = 4250 ms after the second start, by when all five steps are shown.
    vi.advanceTimersByTime(3650);
    expect([shown(), find('#live').textContent, find('#agent').textContent]).toEqual([5, 'Routed', 'Waiting on 2 approvals']);
  } finally {
    // Runs after a failed expectation as well; otherwise later tests would wait on a clock that
    // stands still.
    vi.useRealTimers();
  }
});

it('draws trend lines from their values', () => {
  const { find } = open('clinic-data');
  // The first point lies at the top left and the last at the right, lower down, since y grows
  // downwards in SVG.
  expect(find('.vital polyline').getAttribute('points')).toMatch(/^3\.0,3\.0 .* 61\.0,17\.0$/);
});
