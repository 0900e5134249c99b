/*
 * Checks the two sources of answers that need no model: scripts, which are parsed into turns and
 * handed out chat by chat, and the demonstration, which reads tasks from plain sentences and works
 * through them. The script tests go from source text to steps, then to which chat gets which turn.
 * The demonstration tests build a request, ask for a turn, append the tool's result to the same
 * messages and ask again. Within such a test the order of the calls matters, because each one
 * depends on what the earlier ones used up or added.
 */
import { describe, expect, it } from 'vitest';
import type { ChatRequest } from './chat-request';
import { demoTurn, readTasks } from './demo';
import { createScripts, parseScript } from './script';

describe('the script language', () => {
  it('reads turns, continued text and tool input', () => {
    // The input loses the space after its colon because it is parsed and written again. A lone "|"
    // adds an empty line, repeat puts a space after its text, and the "---" at the end leaves no
    // empty turn behind.
    expect(parseScript('# first\nthink hm\nsay a\n| b\n|\n| c\ncall write {"path": "x"}\n---\npace 5\nrepeat 2 w\ncut\n---\n')).toEqual([
      [
        { do: 'think', text: 'hm' },
        { do: 'say', text: 'a\nb\n\nc' },
        { do: 'call', tool: 'write', input: '{"path":"x"}' },
      ],
      [{ do: 'pace', ms: 5 }, { do: 'repeat', times: 2, text: 'w ' }, { do: 'cut' }],
    ]);
  });

  // Three ways to fail: "shout" fits no form, the call fits its form but holds broken JSON, and
  // "soon" is not a three-digit status.
  it.each(['shout hello', 'call write {"path": }', 'fail soon'])('names the line that it can not read: %s', (line) => {
    expect(() => parseScript(`say a\n${line}`)).toThrow(/^Line 2/);
  });

  it('keeps parallel chats apart and leaves title requests alone', () => {
    const scripts = createScripts();
    // This script names no chat, so the first chat whose request contains "red" takes it over.
    scripts.add('say red 1\n---\nsay red 2', { match: 'red' });
    scripts.add('say blue', { chat: 'ses_blue' });
    const next = (chat: string, request: string, purpose: string | null = null) => {
      // Each call uses up a turn when a script fits, so the expectations below can't be reordered.
      const step = scripts.next({ chat, purpose, request })?.[0];
      return step && 'text' in step ? step.text : null;
    };
    // A request with a purpose gets nothing and uses nothing: "red 1" is still there for the next
    // line.
    expect(next('ses_a', 'a red car', 'session-title')).toBeNull();
    expect(next('ses_a', 'a red car')).toBe('red 1');
    // The text fits, but the script already belongs to ses_a.
    expect(next('ses_b', 'a red car too')).toBeNull();
    // With only a chat in its target, the script answers any text from that chat.
    expect(next('ses_blue', 'anything')).toBe('blue');
    expect(next('ses_a', 'a red car')).toBe('red 2');
    // The second turn emptied the script, which removed it.
    expect(next('ses_a', 'a red car')).toBeNull();
  });
});

describe('the demonstration', () => {
  it("keeps the person's requests when a chat is summarised", () => {
    const content = '<conversation>\n[Person]\nlist the files\n\n[Agent]\nHere\n\n[Person]\nread a.txt\n</conversation>\n\nWrite the summary now.';
    const turn = demoTurn({ model: 'vantle-flash', stream: true, tools: [], messages: [{ role: 'user', content }] }, 'summary');
    // The pattern is tied to the end of the text, so the two requests must come last, in order,
    // with nothing of the agent's answer between or after them.
    expect(turn).toEqual([{ do: 'say', text: expect.stringMatching(/- list the files\n- read a\.txt$/) }]);
  });

  it.each([
    ['write hello.txt with Hello there', ['write {"path":"hello.txt","content":"Hello there"}']],
    ['Please create a file called notes/a.md containing "one, then two".', ['write {"path":"notes/a.md","content":"one, then two"}']],
    ['List the files, then read hello.txt and run `npm test`', ['list {"path":"."}', 'read {"path":"hello.txt"}', 'shell {"command":"npm test"}']],
    ['write a.txt with x, then read it', ['write {"path":"a.txt","content":"x"}', 'read {"path":"a.txt"}']],
    ['Replace "Hello there" with Bye in hello.txt', ['edit {"path":"hello.txt","oldString":"Hello there","newString":"Bye"}']],
    ['Run `wc -c a.txt`. Also dance', ['shell {"command":"wc -c a.txt"}']],
    ['Write me a poem about the sea', []],
  ])('understands %s', (request, calls) => {
    // Compares only the first tool that each task names, as its name and input. Words that make no
    // task, such as "Also dance", must add no entry.
    expect(readTasks(request).tasks.map((task) => `${task.tools[0]![0]} ${JSON.stringify(task.tools[0]![1])}`)).toEqual(calls);
  });

  it('does one step an answer with the tools it is offered, then reports what they said', () => {
    const request: ChatRequest = {
      model: 'vantle-flash',
      stream: true,
      tools: [
        { name: 'write', properties: ['filePath', 'content'] },
        { name: 'shell', properties: ['command', 'description'] },
      ],
      messages: [{ role: 'user', content: 'write a.txt with x, then list the files\n\n<work_mode>\nread secret.txt\n</work_mode>' }],
    };
    // Only the last step is compared, so text may come before the call. The path goes under
    // filePath because the offered tool has that property, and the work_mode block must not become
    // a task.
    expect(demoTurn(request, null).at(-1)).toEqual({ do: 'call', tool: 'write', input: '{"filePath":"a.txt","content":"x"}' });
    request.messages.push({ role: 'assistant' }, { role: 'tool', content: 'The disk is full.' });
    // No list tool is offered, so the listing has to go through the shell. The failed write is not
    // tried again.
    expect(demoTurn(request, null).at(-1)).toEqual({ do: 'call', tool: 'shell', input: '{"command":"ls","description":"List the files"}' });
    request.messages.push({ role: 'assistant' }, { role: 'tool', content: [{ type: 'text', text: 'b.txt' }] });
    const last = demoTurn(request, null).at(-1);
    // Both results must appear in the order they came, whether the tool's content was a string or
    // a list of parts.
    expect(last).toMatchObject({ do: 'say', text: expect.stringMatching(/The disk is full\.[\s\S]*b\.txt/) });
  });

  it('looks at the pages that a note of the application names, once', () => {
    const note = '<harness_note>Not looked at: site/index.html. Reply with STANDS or look.</harness_note>';
    const request: Parameters<typeof demoTurn>[0] = {
      model: 'vantle-flash',
      stream: true,
      tools: [{ name: 'agent-vantle-browser_page_check', properties: ['path'] }],
      messages: [
        { role: 'user', content: 'write site/index.html with x' },
        { role: 'assistant', content: 'It is saved.' },
        { role: 'user', content: note },
      ],
    };
    expect(demoTurn(request, null)).toEqual([{ do: 'call', tool: 'agent-vantle-browser_page_check', input: '{"path":"site/index.html"}' }]);
    request.messages.push({ role: 'assistant' }, { role: 'tool', content: 'Passed.' });
    // The same note is still in the messages, but a tool result now follows it, so the page is not
    // checked a second time.
    expect(demoTurn(request, null)).toEqual([{ do: 'say', text: 'STANDS' }]);
  });
});
