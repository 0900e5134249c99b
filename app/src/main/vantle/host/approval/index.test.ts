/*
 * Runs createApprovals against a fake engine to pin down when a request becomes a card for the
 * person and when the host answers it alone; the last test covers onOwnChats instead. The asking
 * helpers wrap a request in an event and pass it to approvals.asked, where null means answered and
 * a returned event means a card. A card's event has to be emitted before a reply, because a
 * listener in createApprovals files it in state.recentApprovals, where reply and reconsider look.
 * What a chat was allowed stays in its memory, so the order of asks within a test matters.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { EventOf, PlaceUse } from '@agent-vantle/contract';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { expect, it, onTestFinished } from 'vitest';
import { createChildRouter } from '../../child-sessions';
import { onOwnChats } from '../chats/own-chats';
import { callKey } from '../state';
import { fakeParts } from '../testing/fake-engine';
import { createApprovals } from '.';

it('answers what waits once everything is allowed, but never the first step that can not be taken back', async () => {
  const parts = fakeParts({ settings: { approval: 'ask', mcpServers: [{ id: 'mail', command: ['mail'] }] } });
  const { state, events, calls, steps, sent } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  const ask = (requestId: string, action: string) => {
    const data = { requestId, sessionId: 'chat', action, resources: ['a'], save: [], title: '', metadata: {} };
    const shown = approvals.asked({ type: 'approval.requested', sessionId: 'chat', at: 0, data } as EventOf<'approval.requested'>);
    if (shown) events.emit(shown);
    return shown !== null;
  };
  expect([ask('p1', 'edit'), ask('p2', 'mail_send'), ask('p3', 'doom_loop')]).toEqual([true, true, true]);
  // Switching this on already reconsiders the chat: p1 is answered, while p2 and p3 keep their
  // cards. Answering takes p1 out of recentApprovals, so the plain reconsider that follows can not
  // send it a second time.
  approvals.setAcceptAll('chat', true);
  approvals.reconsider();
  expect(ask('p4', 'edit')).toBe(false);
  // The switch is on by now, and p4 was answered without a card, yet a first mail_send still gets
  // one. The next reconsider has to leave it standing as well.
  expect(ask('p5', 'mail_send')).toBe(true);
  approvals.reconsider();
  // The window answers the card that was clicked, too.
  await approvals.reply('chat', 'p1', 'once');
  // Only p1 and p4 reach the engine, once each. The late click on p1 adds no request, because
  // reconsider put its id into settled and reply returns early for a yes to such an id.
  expect(sent()).toEqual(['p1', 'p4'].map((id) => `POST /api/session/chat/permission/${id}/reply`));
});

it('asks once for a command that needs a folder outside, and again for what can not be undone', async () => {
  const parts = fakeParts({ settings: { approval: 'ask' } });
  const { state, events, calls, steps } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  const ask = (toolCallId: string, action: string, command: string, metadata = {}) => {
    // Stored under the key that the host builds from session and call id. The host compares the
    // whole input as JSON with what was allowed, so a later ask with the same id but another
    // command counts as a different step.
    state.toolCalls.set(callKey('chat', toolCallId), { tool: 'shell', input: { command } });
    // A command that begins with rm carries a second resource marked FOR_GOOD. That mark makes the
    // shell request ask again, although the folder request of the same call was allowed.
    const resources = action === 'shell' ? [command, ...(command.startsWith('rm') ? [FOR_GOOD + command] : [])] : [`/${toolCallId}/*`];
    const data = { requestId: `${action}-${toolCallId}`, sessionId: 'chat', toolCallId, action, resources, save: [], title: '', metadata };
    const shown = approvals.asked({ type: 'approval.requested', sessionId: 'chat', at: 0, data } as EventOf<'approval.requested'>);
    if (shown) events.emit(shown);
    return shown !== null;
  };
  // The flag says whether the shell request gets its own card after the folder's yes. For touch,
  // call c0 is asked about the folder only; for rm, call c1 is asked about both.
  const cards: [command: string, second: boolean][] = [
    ['touch /other/a', false],
    ['rm -r /other/a', true],
  ];
  for (const [index, [command, second]] of cards.entries()) {
    expect(ask(`c${index}`, 'external_directory', command)).toBe(true);
    await approvals.reply('chat', `external_directory-c${index}`, 'once');
    expect([command, ask(`c${index}`, 'shell', command)]).toEqual([command, second]);
  }
  // The engine goes on before it answers.
  let isAsked: boolean | undefined;
  // Asks for the shell step while the reply to the folder request is still being sent. This holds
  // reply to its order: it must note the step in seen before it sends, or the second request would
  // find nothing and show a card.
  parts.answer(({ path }) => {
    if (path.includes('external_directory-quick')) isAsked = ask('quick', 'shell', 'touch /other/b');
  });
  ask('quick', 'external_directory', 'touch /other/b');
  await approvals.reply('chat', 'external_directory-quick', 'once');
  // The variable stays undefined if the callback never ran, so false proves both that the engine
  // asked and that no card came.
  expect(isAsked).toBe(false);
  // The same words as in call c0, but under another call id: the yes to a folder is kept for the
  // one call that needed it.
  expect(ask('other', 'shell', 'touch /other/a')).toBe(true);
  const look = 'find /other | head';
  // With read as its use, the yes is kept in two ways: seen lets this very call go on to its shell
  // step, and memory.read holds the step's words for later calls to the same place.
  const reading = { places: ['/other'], uses: ['read'] };
  expect(ask('look', 'external_directory', look, reading)).toBe(true);
  await approvals.reply('chat', 'external_directory-look', 'once');
  expect(ask('look', 'shell', look)).toBe(false);
  // The place stays open to the same words. What runs there may have changed.
  expect([ask('again', 'external_directory', look, reading), ask('again', 'shell', look)]).toEqual([false, true]);
  // Another call may have the same number.
  expect(ask('c0', 'shell', 'touch b')).toBe(true);
});

it('takes no for an answer, and a yes for no more than it showed', async () => {
  const parts = fakeParts({ settings: { approval: 'edit' } });
  const [file, folder] = [join(parts.folder, 'a'), parts.folder];
  writeFileSync(file, '');
  const { state, events, calls, steps } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  let count = 0;
  /** Whether the person is asked, and what they answer. */
  const ask = async (tool: string, input: object, answer: 'once' | 'reject' = 'reject', place = file, use: PlaceUse = 'change') => {
    // A fresh id for each ask keeps seen out of play here. Whatever passes without a card does so
    // by what the chat's memory holds, not because the same call comes back.
    const toolCallId = `c${++count}`;
    state.toolCalls.set(callKey('chat', toolCallId), { tool, input: { ...input } });
    const data = { requestId: `p${count}`, sessionId: 'chat', toolCallId, action: 'external_directory', resources: [`${folder}/*`], save: [], title: '' };
    const shown = approvals.asked({
      type: 'approval.requested',
      sessionId: 'chat',
      at: 0,
      data: { ...data, metadata: { places: [place], uses: [use] } },
    } as EventOf<'approval.requested'>);
    if (!shown) return false;
    events.emit(shown);
    await approvals.reply('chat', data.requestId, answer);
    return true;
  };
  const [reading, removing] = [{ command: `cat ${file}` }, { command: `rm ${file}` }];
  // Refused twice: neither the place nor the command counts as allowed the next time.
  expect([await ask('shell', reading), await ask('shell', reading), await ask('read', { filePath: file })]).toEqual([true, true, true]);
  // The yes to `cat` stores the step and also the file, since the command matches showsFiles and
  // the place is a file. So the same command passes as call c5, and the read tool passes as c6
  // though it was never allowed itself.
  expect([await ask('shell', reading, 'once'), await ask('shell', reading), await ask('read', { filePath: file })]).toEqual([true, false, false]);
  // Each change asks, also one that was allowed before.
  expect([await ask('shell', removing, 'once'), await ask('shell', removing), await ask('write', { filePath: file })]).toEqual([true, true, true]);

  const other = join(folder, 'b');
  writeFileSync(other, '');
  // Whoever allowed to see how long a file is has not shown what stands in it.
  for (const command of [`ls -l ${other}`, `cat a.txt; wc -c ${other}`]) {
    // Neither command matches showsFiles: `ls` is not among its words, and the semicolon rules out
    // the second although it begins with `cat`. The yes therefore covers the look alone, and
    // reading the file still asks.
    expect([await ask('shell', { command }, 'once', other, 'read'), await ask('read', { filePath: other }, 'reject', other)]).toEqual([true, true]);
  }

  const search = { command: `find ${folder} -name 'inv*' | head` };
  expect([await ask('shell', search, 'once', folder, 'read'), await ask('shell', search, 'reject', folder, 'read')]).toEqual([true, false]);
  // The search above was allowed in this same folder, but only as that exact step. Another
  // command, a listing or a file in the folder has a different key and must ask.
  const others: [string, object, string][] = [
    ['shell', { command: `grep -r key ${folder}` }, folder],
    ['shell', { command: `cp .bashrc ${folder}` }, folder],
    ['list', { path: folder }, folder],
    ['read', { filePath: join(folder, 'id_rsa') }, join(folder, 'id_rsa')],
  ];
  // The input stands on both sides so that a failing comparison shows which case it was.
  for (const [tool, input, place] of others) expect([input, await ask(tool, input, 'reject', place)]).toEqual([input, true]);
});

it('shows a change outside the folder once, and a link in the folder opens nothing though its name was said', async () => {
  const parts = fakeParts({ settings: { approval: 'ask' } });
  const { state, events, calls, steps } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  const project = join(parts.folder, 'project');
  const [key, plans] = [join(parts.folder, 'key'), join(parts.folder, 'plans')];
  mkdirSync(project);
  for (const file of [key, plans]) writeFileSync(file, '');
  // The link lies inside the project but leads to the key file outside it. Following it because a
  // message named it would open a file that the person never named.
  symlinkSync(key, join(project, 'readme.txt'));
  state.folders.set('chat', project);
  let count = 0;
  const ask = async (toolCallId: string, tool: string, action: string, place: string) => {
    state.toolCalls.set(callKey('chat', toolCallId), { tool, input: { filePath: place } });
    const data = { requestId: `p${++count}`, sessionId: 'chat', toolCallId, action, resources: [`${parts.folder}/*`], save: [], title: '' };
    const event = { type: 'approval.requested', sessionId: 'chat', at: 0, data: { ...data, metadata: { places: [place] } } };
    const shown = approvals.asked(event as EventOf<'approval.requested'>);
    if (!shown) return false;
    events.emit(shown);
    await approvals.reply('chat', data.requestId, 'once');
    return true;
  };
  approvals.noteMessage('chat', `Compare ${join(project, 'readme.txt')} with ${plans}`);
  // Readable places inside the chat's own folder are dropped before links are followed, so
  // readme.txt does not bring in key. The plans file lies outside the project and was named
  // itself, so it opens.
  expect([await ask('a', 'read', 'external_directory', plans), await ask('b', 'read', 'external_directory', key)]).toEqual([false, true]);
  expect([await ask('c', 'write', 'external_directory', key), await ask('c', 'write', 'edit', key)]).toEqual([true, false]);
  // Call c again, now with another path. The input no longer equals the one stored in seen, so the
  // earlier yes does not carry over.
  expect(await ask('c', 'write', 'edit', join(project, 'a'))).toBe(true);
  // With the edit tool the second request asks too, though call and input are the same as in the
  // first: a yes to the folder does not settle this change.
  expect([await ask('d', 'edit', 'external_directory', key), await ask('d', 'edit', 'edit', key)]).toEqual([true, true]);
});

it('lets a chat use what it made in a temporary folder, and nothing else there', async () => {
  const parts = fakeParts({ settings: { approval: 'edit' } });
  const { state, events, calls, steps } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  const temporary = mkdtempSync(join(tmpdir(), 'nobodys-'));
  onTestFinished(() => rmSync(temporary, { recursive: true }));
  writeFileSync(join(temporary, 'theirs'), '');
  state.folders.set('chat', join(parts.folder, 'project'));
  state.folders.set('other', join(parts.folder, 'project'));
  let count = 0;
  const asks = (place: string, use: PlaceUse, sessionId = 'chat') => {
    // There is no toolCallId, so callOf finds no step and nothing is kept in seen. What is open
    // follows from the place, its use and the chat's memory.
    const data = { requestId: `p${++count}`, sessionId, action: 'external_directory', resources: [`${tmpdir()}/*`], save: [], title: '' };
    const metadata = { places: [place], uses: [use] };
    const shown = approvals.asked({ type: 'approval.requested', sessionId, at: 0, data: { ...data, metadata } } as EventOf<'approval.requested'>);
    if (shown) events.emit(shown);
    return shown !== null;
  };
  const log = join(tmpdir(), `new-${process.pid}.log`);
  onTestFinished(() => rmSync(log, { force: true }));
  // A read of a name that does not exist yet claims nothing and asks. The change then puts the
  // name into memory.made before the decision is taken, and so passes at once.
  expect([asks(log, 'read'), asks(log, 'change')]).toEqual([true, false]);
  writeFileSync(log, '');
  // The file exists now, but its name was claimed while it was still free. The other chat shares
  // the project folder, not the memory, and has to ask.
  expect([asks(log, 'read'), asks(log, 'change'), asks(log, 'read', 'other')]).toEqual([false, false, true]);
  // A new name in somebody's folder, all files of a kind, the folder itself.
  for (const place of [join(temporary, 'theirs'), join(temporary, 'new'), `${tmpdir()}/new-*`, tmpdir()])
    expect([place, asks(place, 'change')]).toEqual([place, true]);
  // Where the agent only reads, the person's yes makes it the chat's: what was refused may be made by others.
  state.settings = { ...state.settings, approval: 'ask' };
  for (const answer of ['reject', 'once'] as const) {
    const later = join(tmpdir(), `${answer}-${process.pid}`);
    onTestFinished(() => rmSync(later, { force: true }));
    expect(asks(later, 'change')).toBe(true);
    // The count still gives the id of the request just shown. On a yes, reply claims the name only
    // while nothing is there, so the file must be written after this line.
    await approvals.reply('chat', `p${count}`, answer);
    writeFileSync(later, '');
    expect([answer, asks(later, 'read')]).toEqual([answer, answer === 'reject']);
  }
});

it('asks before it lists the pictures, or reads the skill, of a folder outside the chat', async () => {
  const parts = fakeParts({ settings: { approval: 'full' } });
  const { state, events, calls, steps } = parts;
  const approvals = createApprovals({ state, events, calls, steps, steer: async () => {}, router: createChildRouter() });
  const project = join(parts.folder, 'project');
  mkdirSync(join(project, 'photos'), { recursive: true });
  // Leads from inside the project to its parent, so a check of the written path alone would take
  // it for a place of the chat.
  symlinkSync(parts.folder, join(project, 'link'));
  state.folders.set('chat', project);
  const asked = (action: string, input: object, index: number) => {
    const toolCallId = `c${index}`;
    state.toolCalls.set(callKey('chat', toolCallId), { tool: action, input: { ...input } });
    const data = { requestId: `p${index}`, sessionId: 'chat', toolCallId, action, resources: ['*'], save: [], title: '', metadata: {} };
    return approvals.asked({ type: 'approval.requested', sessionId: 'chat', at: 0, data }) !== null;
  };
  // Of a long input only the beginning is known.
  const places = [undefined, 'photos', '..', 'link', '/', 'http:/../..', './'.repeat(1000)];
  // No folder means the project itself. `http:/../..` resolves as a path: the first step up
  // cancels `http:`, the second leaves the project. The last entry would resolve to the project
  // too, but a cut input gives no place to check, so it asks.
  expect(places.map((folder, index) => asked('agent-vantle-tasks_show_images', { folder }, index))).toEqual([false, false, true, true, true, true, true]);
  const skills = ['photos', '../SKILL.md', 'link', 'http://a b/../../../SKILL.md', 'https://github.com/a/b'];
  // In the fourth entry three steps up undo `a b`, `http:` and the project, which ends beside it.
  // The last address has no such steps, so as a path it stays inside and passes.
  expect(skills.map((from, index) => asked('agent-vantle-tasks_skill_import', { from }, index))).toEqual([false, true, true, true, false]);
});

it('lets nobody at the chats of another account, whatever the operation', async () => {
  const { state } = fakeParts();
  state.options.owners.set('theirs', 'acct:0');
  const operations = onOwnChats(state, { read: (chat: string) => `steps of ${chat}`, write: (_chat: string, on: boolean) => on });
  // A chat without an entry in owners is let through, and further arguments reach the operation
  // unchanged.
  expect([await operations.read('mine'), await operations.write('mine', true)]).toEqual(['steps of mine', true]);
  // Both calls are made while the list is built, so a refusal has to come as a rejected promise; a
  // direct throw would end the test before expect sees it.
  for (const refused of [operations.read('theirs'), operations.write('theirs', true)]) await expect(refused).rejects.toMatchObject({ code: 'forbidden' });
  await expect(operations.read('../x')).rejects.toMatchObject({ code: 'invalid_argument' });
});
