import { beforeAll, expect, it } from 'vitest';
import { capRange } from './contents/network';
import { fromStandIn, headerToStandIn, registerSchemes, toStandIn } from './schemes';
import { urlMatcher } from './session';

beforeAll(() => registerSchemes([{ scheme: 'my-app' }, { scheme: 'preview' }]));

it.each([
  ['my-app://app/a?b=c#d', 'https://app.my-app/a?b=c#d'],
  ['my-app://app', 'https://app.my-app'],
  ['preview://1f2e/p/', 'https://1f2e.preview/p/'],
])('stands %s in by %s, both ways', (known, standIn) => {
  expect(toStandIn(known)).toBe(standIn);
  expect(fromStandIn(standIn)).toBe(known);
});

it.each(['https://example.com/my-app', 'other://app/', 'see my-app://app/', 'my-app:app', 'https://my-app/', 'https://app.my-app.example.com/'])(
  'leaves %s alone',
  (url) => {
    expect([toStandIn(url), fromStandIn(url)]).toEqual([url, url]);
  },
);

it('translates the origins that a header names', () => {
  expect(headerToStandIn("img-src 'self' my-app://app data:; frame-src preview://x")).toBe(
    "img-src 'self' https://app.my-app data:; frame-src https://x.preview",
  );
});

// Only the open range gets an end: 0 to 2097151 makes 2097152 bytes.
it.each([
  ['bytes=0-', 'bytes=0-2097151'],
  ['bytes=5-9', 'bytes=5-9'],
  ['bytes=-5', 'bytes=-5'],
])('turns the range %s into %s', (range, capped) => {
  expect(capRange(range)).toBe(capped);
});

it('matches request filters as a whole address', () => {
  const matches = urlMatcher(['http://127.0.0.1:80/*']);
  expect(matches('http://127.0.0.1:80/a')).toBe(true);
  // Another port, a dot that stands for some other character, and an address inside a query must
  // all fail.
  for (const url of ['http://127.0.0.1:8080/a', 'http://127x0.0.1:80/a', 'https://evil/?http://127.0.0.1:80/']) expect(matches(url)).toBe(false);
  expect(urlMatcher(['<all_urls>'])('file:///a')).toBe(true);
});
