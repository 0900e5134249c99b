// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { safeUrl, sanitise, setDirections } from './sanitise';

test('converted documents lose whatever could act or call home', () => {
  const base = 'file:///site/notes/';
  const html =
    '<blink onclick="a()"><img src="p.png" onerror="b()" style="x"></blink><a href=" javascript:c() ">x</a><script>d()</script><p dir="rtl" id="e">t</p>';
  // The unknown blink and script elements go while their contents stay, so "d()" remains as
  // harmless text. The script address is refused despite the spaces around it, and the link is
  // left without href. The paragraph keeps dir and loses id.
  expect(sanitise(html, base)).toBe('<img src="file:///site/notes/p.png"><a>x</a>d()<p dir="rtl">t</p>');
  expect(sanitise('<a href="b.md">b</a>', base)).toBe('<a href="file:///site/notes/b.md" target="_blank" rel="noreferrer">b</a>');
  const picture = (address: string) => safeUrl(address, { base, picture: true });
  // A picture may not name another computer, whether as a file address, with two slashes or with
  // two backslashes.
  expect(['file://host/share/x.png', '//host/x.png', '\\\\host\\x.png', 'vbscript:x'].map(picture)).toEqual([null, null, null, null]);
  expect(picture('data:image/png;base64,AA')).toBe('data:image/png;base64,AA');
  // The same data address that passes as a picture is refused as a link.
  expect(safeUrl('data:image/png;base64,AA', { base })).toBeNull();
});

test('each block runs the way of its first letter, and code to the right', () => {
  document.body.innerHTML = '<p>Note</p><p><code>npm</code> مرحبا</p><p>12 <code>x</code></p>';
  setDirections(document.body);
  // In document order: the second paragraph skips "npm", as it is code, and meets an Arabic letter
  // first. The third has only digits outside its code, hence "auto".
  expect([...document.querySelectorAll('p,code')].map((element) => (element as HTMLElement).dir)).toEqual(['ltr', 'rtl', 'ltr', 'auto', 'ltr']);
});
