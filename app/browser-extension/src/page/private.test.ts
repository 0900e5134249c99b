// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { isSecret, watchPasswords } from './private';

/**
 * The first match in document order counts, and a disabled text input is passed over: the split
 * card number below is tested by its second, empty piece.
 */
const field = (html: string) => {
  document.body.innerHTML = html;
  return document.querySelector('input:not([type=checkbox], [disabled]), textarea, [type=checkbox]')!;
};

// Without a label, the text before the field is sought up to two parents above it. "Access token"
// is found at the last of these steps, beside the outer div.
test.each([
  '<input type="password">',
  '<label for="k">API key</label><input id="k">',
  '<label>Recovery codes: <textarea></textarea></label>',
  '<b id="t">Card number</b><input aria-labelledby="t x">',
  '<table><tr><td>Client secret</td><td><input readonly></td></tr></table>',
  '<div><span>Access token</span></div><div><div><input></div></div>',
  '<input name="stripeSecretKey">',
  '<input id="user_api_token">',
  '<input autocomplete="cc-number">',
  '<input placeholder="Clé secrète">',
  '<input aria-label="Contraseña">',
  '<input aria-label="رمز التحقق">',
  '<input title="비밀번호">',
  '<div>カード番号</div><div><input value="5555" disabled><input></div>',
])('the agent sees nothing of %s', (html) => expect(isSecret(field(html))).toBe(true));

// The sentence about the changed password has 77 characters, over the 60 a label may have. "City"
// is a label, so the heading before it isn't looked at.
test.each([
  '<input type="checkbox" aria-label="Show password">',
  '<input name="q" placeholder="Search">',
  '<label>PIN code <input></label>',
  '<label>Discount code <input></label>',
  '<label>Keyboard <input></label>',
  '<p>Your password was changed on 3 March, and every other session was signed out.</p><input>',
  '<h2>Password</h2><label>City <input></label>',
])('the agent may read %s', (html) => expect(isSecret(field(html))).toBe(false));

test('a password stays one when the page shows it', async () => {
  const shown = field('<form><input type="password" name="f1"><input name="f2"></form>') as HTMLInputElement;
  watchPasswords(document);
  shown.type = 'text';
  expect(isSecret(shown)).toBe(true);
  const late = document.createElement('input');
  // Set before the field joins the page, so only the old value in the later change tells that it
  // was a password.
  late.type = 'password';
  document.body.append(late);
  late.type = 'text';
  // The observer is called only after the running code has ended.
  await new Promise((done) => setTimeout(done));
  expect(isSecret(late)).toBe(true);
  // Put in the place of the first by a page that draws itself anew.
  shown.outerHTML = '<input type="text" name="f1">';
  // In page order: the new field known by the name f1, the untouched f2, and the late one.
  expect([...document.querySelectorAll('input')].map(isSecret)).toEqual([true, false, true]);
});
