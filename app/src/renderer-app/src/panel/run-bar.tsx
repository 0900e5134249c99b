/** Follows a chat's turn for screen readers, and tells its activity line how far along a long step is. */
import type { Session } from '@agent-vantle/contract';
import { useEffect, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { approvalTitle } from '../chat/conversation/cards';
import { t } from '../i18n';
import { currentRun, formatElapsed, parseProgress, RUN_LABELS, runKind } from '../run-progress';
import { stepLabel } from '../step-words';
import { type ChatState, chatOf, getState, isImageApproval, setChat, useChat, useStore } from '../store';

const OUTPUT_MS = 1500;
const NOTED_AFTER_MS = 2000;
const SPOKEN_MS = 5000;

interface Step {
  key: string;
  running: string;
  /** With the place for its time. */
  finished: string;
  startedAt: number;
}

/** Reads a command's output for as long as it is shown and the window can be seen. */
function useOutput(chatId: string, command: string | null, key: string): { head: string; tail: string } | null {
  const [output, setOutput] = useState<{ key: string; head: string; tail: string } | null>(null);
  useEffect(() => {
    if (!command) return;
    let wanted = true;
    const read = async () => {
      if (document.visibilityState !== 'visible') return;
      const answer = await call(host().engine.runOutput(chatId, command)).catch(() => null); // the next look may have more luck
      if (wanted && answer) setOutput({ key, head: answer.head, tail: answer.tail });
    };
    void read();
    const timer = setInterval(() => void read(), OUTPUT_MS);
    return () => {
      wanted = false;
      clearInterval(timer);
    };
  }, [chatId, command, key]);
  return output?.key === key ? output : null;
}

/** What the chat waits for, as its card says it. */
function askedOf({ approvals: [approval], questions: [question] }: ChatState): string {
  if (approval) return `${t('Needs your approval')}${t(': ')}${isImageApproval(approval) ? t('How would you like the image?') : approvalTitle(approval)}`;
  return question ? `${t('Needs your input')}${t(': ')}${question.questions.map((one) => one.question).join(' ')}` : '';
}

const hasAnswer = ({ live }: ChatState) => live.at(-1)?.parts.some((part) => part.kind === 'text' && part.text.trim() !== '') ?? false;

/** Says once that the agent is at work, what waits for the person, that a step has begun or is done, and that the answer is there. */
function useSpoken(id: string, step: Step | null, key: string): { text: string; count: number } {
  const [spoken, setSpoken] = useState({ text: '', count: 0 });
  const asked = useChat(id, askedOf);
  const busy = useChat(id, (chat) => chat.busy);
  const told = useRef<Step | null>(null);
  const wasBusy = useRef(false);
  const current = useRef(step);
  current.current = step;
  const isShown = step !== null;
  useEffect(() => {
    const say = (text: string) => setSpoken((before) => (text || before.text ? { text, count: before.count + 1 } : before));
    const before = told.current;
    const now = isShown && !asked ? current.current : null;
    const hasBegun = !wasBusy.current && busy;
    const hasEnded = wasBusy.current && !busy;
    wasBusy.current = busy;
    told.current = now ?? (before?.key === key && !asked ? before : null);
    if (asked) say(asked);
    else if (hasEnded) say(hasAnswer(chatOf(getState(), id)) ? t('The answer is there.') : '');
    else if (now && now.key !== before?.key) say(now.running);
    else if (before && before.key !== key) say(t(before.finished, { time: formatElapsed(Date.now() - before.startedAt) }));
    else if (!before) say(hasBegun ? t('Working') : '');
  }, [id, asked, busy, key, isShown]);
  // Whoever reads through the window later must not meet it as if it were still so.
  useEffect(() => {
    const timer = setTimeout(() => setSpoken(({ count }) => ({ text: '', count })), SPOKEN_MS);
    return () => clearTimeout(timer);
  }, [spoken.count]);
  return spoken;
}

/** Little of a turn that streams: only what changes with its steps. */
function runOf({ live, approvals, questions }: ChatState) {
  const starts = live.flatMap(({ parts }) => parts).flatMap((part) => (part.kind === 'tool' && part.startedAt) || []);
  const { run } = currentRun(live);
  return {
    id: run?.id,
    tool: run?.tool,
    command: run?.command,
    startedAt: starts.length > 0 ? Math.min(...starts) : run?.startedAt,
    waits: approvals.length + questions.length > 0,
  };
}

export function RunBar({ chat: { id } }: { chat: Session }) {
  const run = useChat(id, runOf);
  const phase = useStore(({ app }) => (app?.phase === 'installing' || app?.phase === 'starting' ? app.phase : null));
  const { tool, command = '', waits } = run;
  const isApp = tool === undefined && phase !== null;
  const key = run.id || (isApp ? `app:${phase}` : '');
  const firstSeen = useRef({ key: '', at: 0 });
  if (firstSeen.current.key !== key) firstSeen.current = { key, at: Date.now() };
  // What the person took to answer is not the step's time.
  const waiting = useRef({ waits, changedAt: 0 });
  if (waiting.current.waits !== waits) waiting.current = { waits, changedAt: Date.now() };
  const startedAt = Math.max(run.startedAt || firstSeen.current.at, waiting.current.changedAt);
  const isCommand = tool === 'shell' || tool === 'bash';
  const isNotedAtOnce = isCommand || isApp;
  // Its words come after the step itself; until then nobody knows what kind of job it is.
  const isKnown = isApp || (key !== '' && (!isCommand || command !== ''));

  const [, redraw] = useState(0);
  useEffect(() => {
    // Until a short step has lasted long enough to be worth a word.
    if (!key || isNotedAtOnce) return;
    const timer = setTimeout(() => redraw((count) => count + 1), Math.max(0, startedAt + NOTED_AFTER_MS - Date.now()));
    return () => clearTimeout(timer);
  }, [key, isNotedAtOnce, startedAt]);

  const isShown = !waits && isKnown && (isNotedAtOnce || Date.now() - startedAt >= NOTED_AFTER_MS);
  const words = RUN_LABELS[tool !== undefined ? runKind(tool, command) : phase === 'installing' ? 'install' : 'app'];
  const running = (tool && stepLabel(tool, command)) || t(isCommand || isApp ? words.running : 'Working');
  const output = useOutput(id, isShown && isCommand ? command : null, key);
  const percent = isShown && output ? parseProgress(output.head, output.tail).percent : null;
  useEffect(() => setChat(id, { runProgress: percent }), [id, percent]);
  useEffect(() => () => setChat(id, { runProgress: null }), [id]);
  const spoken = useSpoken(id, isShown ? { key, running, finished: words.finished, startedAt } : null, key);
  return (
    <p aria-live="polite" className="av-hidden">
      <span key={spoken.count}>{spoken.text}</span>
    </p>
  );
}
