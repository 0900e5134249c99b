/** Follows a long step: how far along it is goes to the chat's activity line, its begin and end to screen readers. */
import type { Session } from '@agent-vantle/contract';
import { useEffect, useRef, useState } from 'react';
import { call, host } from '../bridge';
import { t } from '../i18n';
import { currentRun, formatElapsed, parseProgress, RUN_LABELS, type RunKind, runKind } from '../run-progress';
import { type ChatState, setChat, useChat, useStore } from '../store';

const OUTPUT_MS = 1500;
const NOTED_AFTER_MS = 2000;

interface Step {
  key: string;
  kind: RunKind;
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

/** Says each step once: that it has begun, or else that the one before is done. */
function useSpoken(step: Step | null, key: string): string {
  const [spoken, setSpoken] = useState('');
  const told = useRef<Step | null>(null);
  const current = useRef(step);
  current.current = step;
  const isShown = step !== null;
  useEffect(() => {
    const before = told.current;
    const now = isShown ? current.current : null;
    if (now && now.key !== before?.key) setSpoken(t(RUN_LABELS[now.kind].running));
    else if (before && before.key !== key) setSpoken(t(RUN_LABELS[before.kind].finished, { time: formatElapsed(Date.now() - before.startedAt) }));
    told.current = now ?? (before?.key === key ? before : null);
  }, [key, isShown]);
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
  const startedAt = run.startedAt || firstSeen.current.at;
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
  const kind: RunKind = tool !== undefined ? runKind(tool, command) : phase === 'installing' ? 'install' : 'app';
  const output = useOutput(id, isShown && isCommand ? command : null, key);
  const percent = isShown && output ? parseProgress(output.head, output.tail).percent : null;
  useEffect(() => setChat(id, { runProgress: percent }), [id, percent]);
  useEffect(() => () => setChat(id, { runProgress: null }), [id]);
  const spoken = useSpoken(isShown ? { key, kind, startedAt } : null, key);
  // A command is there before the request to run it: nothing runs while the person is asked.
  return (
    <p aria-live="polite" className="av-hidden">
      {waits && key ? '' : spoken}
    </p>
  );
}
