/** What waits for the person: the approvals between thread and message box, and the cards at the thread's end. */
import { type Approval, exactWords, legible, type ToolPart } from '@agent-vantle/contract';
import { FOR_GOOD } from '@agent-vantle/contract/wire';
import { ActionCard, ApprovalCard, ApprovalLine, type BegunAnswer, clock, connectorFor, describeStep, ImageChoiceCard, QuestionCard } from '@agent-vantle/ui';
import type { CustomRow, ThreadRow } from '@agent-vantle/ui/rows';
import { type CSSProperties, useEffect, useMemo, useRef, useState } from 'react';
import { useConnectCards } from '../../connect/connect-cards';
import { knownApps, serviceName, signInFromChat } from '../../connect/connections';
import { t } from '../../i18n';
import { stepTitle } from '../../step-words';
import {
  answerQuestion,
  chatOf,
  chooseImage,
  dismissQuestion,
  getState,
  isImageApproval,
  replyApproval,
  setAcceptAll,
  setChat,
  setState,
  useChat,
  useStore,
} from '../../store';

/**
 * The input of a step is untyped, so a missing value and one that isn't text both give an empty
 * string.
 */
const textIn = (input: Record<string, unknown> | undefined, key: string) => (typeof input?.[key] === 'string' ? input[key] : '');

type AskingStep = Pick<ToolPart, 'tool' | 'input'>;

/** The step that an approval is for. An image approval without a call id means the first picture asked for. */
export function stepOf(approval: Approval): AskingStep | undefined {
  const { sessionId, toolCallId } = approval;
  // A helper's step is not among this chat's messages.
  if (approval.step) return approval.step;
  // Reads the store once without subscribing, so it can be called outside a component. Live
  // messages are searched before the settled ones.
  const { live, messages } = chatOf(getState(), sessionId);
  const parts = [...live, ...messages].flatMap((message) => message.parts);
  return parts.find((part): part is ToolPart => {
    if (part.kind !== 'tool') return false;
    // With a call id only that very step will do. Without one, a request that isn't about an image
    // finds no step, and the callers word it from its action instead.
    return toolCallId ? part.id === toolCallId : isImageApproval(approval) && part.tool.endsWith('media_generate');
  });
}

/** Requests about more than their step: the step's own words would hide what is asked for. */
const OWN_WORDS = new Set(['external_directory', 'doom_loop']);

/** What the request is worded from. */
function askedAs({ action, metadata }: Approval, step: AskingStep | undefined): string {
  // A connector's tool goes before the step: id `mail` and tool `send` give `mail_send`. Otherwise
  // the step's tool names the request, and the action does so where there is no step or the action
  // is one of `OWN_WORDS`.
  const connector = metadata.tool && connectorFor(action, knownApps(getState().connectors));
  if (connector) return `${connector.id}_${metadata.tool}`;
  return step && !OWN_WORDS.has(action) ? step.tool : action;
}

function wordsOf(approval: Approval) {
  const { action, save, resources, metadata } = approval;
  const step = stepOf(approval);
  // The file is passed on only where a step was found and the action isn't in `OWN_WORDS`;
  // spreading `false` or `undefined` adds nothing.
  return describeStep(askedAs(approval, step), step?.input ?? {}, save, {
    connectors: knownApps(getState().connectors),
    resources,
    ...(step && !OWN_WORDS.has(action) && { file: metadata.file }),
  });
}

export const approvalTitle = (approval: Approval): string => legible(stepTitle(wordsOf(approval)));

interface WaitingProps {
  approval: Approval;
  place?: { index: number; total: number };
  /** Given for one that waits behind another. */
  onOpen?: () => void;
}

function WaitingApproval({ approval, place, onOpen }: WaitingProps) {
  const { sessionId, requestId, action, metadata, resources } = approval;
  // Worked out again when the approval object is a new one, not on each render, although both
  // parts look through the chat's messages.
  const { words, command } = useMemo(() => ({ words: wordsOf(approval), command: legible(exactWords(approval, stepOf(approval)?.input)) }), [approval]);
  // Kept in an effect so that a missing description is logged when it first shows, and not with
  // each render.
  useEffect(() => {
    if (words.fallback) console.warn('[approval] no description for', action);
  }, [words.fallback, action]);

  const reply: Parameters<typeof ApprovalCard>[0]['onReply'] = (decision, scope) => {
    // In this order: what then waits is answered by the host, and this one must not be answered twice.
    void replyApproval(sessionId, requestId, decision === 'reject' ? 'reject' : 'once').then(() => scope === 'all' && setAcceptAll(sessionId, true));
  };
  // Optional fields are left out rather than set to `undefined`. One resource that starts with
  // `FOR_GOOD` is enough for `mayLast`. In patches, Windows line ends are turned into plain ones
  // before `legible` gets the text.
  const request = {
    action,
    title: legible(stepTitle(words)),
    ...(command ? { command } : {}),
    ...(resources.some((resource) => resource.startsWith(FOR_GOOD)) ? { mayLast: true } : {}),
    ...(words.connector ? { connector: words.connector } : {}),
    ...(metadata.file && action !== 'doom_loop' ? { file: metadata.file } : {}),
    files: metadata.files?.map((change) => ({
      ...change,
      patch: legible(change.patch.replaceAll('\r\n', '\n')),
    })) as Parameters<typeof ApprovalCard>[0]['request']['files'],
  };
  return onOpen ? <ApprovalLine request={request} onOpen={onOpen} /> : <ApprovalCard request={request} place={place} onReply={reply} />;
}

/** One request is open at a time, the others stand as lines: all of them are in sight, and none is answered unread. */
export function ApprovalDock({ chatId }: { chatId: string }) {
  const approvals = useChat(chatId, (chat) => chat.approvals);
  const [chosen, setChosen] = useState<string>();
  const dock = useRef<HTMLDivElement>(null);
  // Brings the card just chosen to the top of the dock: with the card at 340 and the dock at 100,
  // it scrolls on by 240. Nothing moves before the person has chosen, so the dock stays put when
  // the first request arrives.
  useEffect(() => {
    const card = chosen && dock.current?.querySelector('section');
    if (card) dock.current!.scrollTop += card.getBoundingClientRect().top - dock.current!.getBoundingClientRect().top;
  }, [chosen]);
  // Image requests are shown at the end of the thread by `useCardRows`, so they don't count here.
  const shown = approvals.filter((approval) => !isImageApproval(approval));
  if (shown.length === 0) return null;
  // The choice may name a request that has been answered since; the first one left is then open,
  // so there is never a dock of closed lines only.
  const open = shown.find(({ requestId }) => requestId === chosen) ?? shown[0];
  // `--lines` is the number of closed requests, so three that wait give 2.
  return (
    <div ref={dock} className="av-approvals" style={{ '--lines': shown.length - 1 } as CSSProperties}>
      {shown.map((approval, index) => (
        <WaitingApproval
          key={approval.requestId}
          approval={approval}
          place={shown.length > 1 ? { index, total: shown.length } : undefined}
          onOpen={approval === open ? undefined : () => setChosen(approval.requestId)}
        />
      ))}
    </div>
  );
}

function ImageChoice({ approval }: { approval: Approval }) {
  const allowance = useStore((state) => state.account?.images);
  const { sessionId, requestId } = approval;
  // The prompt as the agent wrote it. It goes to `chooseImage` beside the person's text, so that
  // the two can be told apart.
  const description = useMemo(() => textIn(stepOf(approval)?.input, 'prompt'), [approval]);
  // Both numbers stop at zero, so a remainder of −1 reads as 0. Without an allowance the label is
  // left out.
  const left = allowance && t('{left} of {limit} AI images left', { left: Math.max(0, allowance.remaining), limit: Math.max(0, allowance.limit) });
  // The person's wording is kept in the chat under the request's id, so it outlives the card. With
  // `??`, a description that was emptied stays empty and doesn't fall back to the prompt.
  return (
    <ImageChoiceCard
      description={chatOf(getState(), sessionId).described[requestId] ?? description}
      onDescribe={(text) => setChat(sessionId, ({ described }) => ({ described: { ...described, [requestId]: text } }))}
      labels={{
        title: t('How would you like the image?'),
        describe: t('Describe exactly the image you want'),
        search: t('Search licensed photos'),
        generate: t('Generate with AI'),
        ...(left ? { left } : {}),
      }}
      onChoose={(choice, text) => void chooseImage(sessionId, requestId, choice, text, description)}
    />
  );
}

function keepBegun(chatId: string, questionId: string, answer: BegunAnswer | null): void {
  // The chat itself may be what has gone.
  if (!getState().chats[chatId]) return;
  // Takes the old entry out first; an answer of `null` therefore just removes it.
  setChat(chatId, ({ begun: { [questionId]: _before, ...others } }) => ({ begun: answer ? { ...others, [questionId]: answer } : others }));
}

/** Where a question was settled before the person had finished their answer, the words go on in the message box. */
function returnWords(chatId: string): void {
  const { begun, questions } = chatOf(getState(), chatId);
  const open = new Set(questions.map(({ questionId }) => questionId));
  const settled = Object.keys(begun).filter((id) => !open.has(id));
  // This also ends the effect in `useCardRows`, which runs when `begun` changes: writing a new
  // object each time would set it off again without end.
  if (!settled.length) return;
  // The settled entries go before the draft is set, so their words are handed over only once.
  setChat(chatId, { begun: Object.fromEntries(Object.entries(begun).filter(([id]) => open.has(id))) });
  const text = settled.flatMap((id) => begun[id]!.typed.filter((words) => words?.trim())).join('\n');
  // The nonce makes this a new draft even when the text is the same as that of the last one. Blank
  // answers are dropped above, and with nothing else typed the message box is left alone.
  if (text) setState({ draft: { text, nonce: Date.now() } });
}

/** How long the task had run when it asked its question. */
function timeToQuestion(rows: readonly ThreadRow[]): string {
  const at = rows.findIndex((row) => row.kind === 'tool' && row.name === 'question' && row.status === 'running');
  // The turn runs from just after the last message of the person up to and including the question.
  // For user, tool, user, tool, question, `at` is 4, the last user row is 2, and rows 3 and 4 are
  // taken. With no question running, `at` is −1 and the turn is empty.
  const turn = rows.slice(rows.slice(0, Math.max(0, at)).findLastIndex(({ kind }) => kind === 'user') + 1, at + 1);
  const starts = turn.flatMap((row) => (row.kind === 'tool' && row.startedAt) || []);
  // From the earliest start to the last one in the turn: starts at 10 000, 25 000 and 70 000 ms
  // give 60 000 ms. Rows without a start don't count, and with none left the text is empty.
  return starts.length > 0 ? clock(starts.at(-1)! - Math.min(...starts)) : '';
}

const forget = (id: string) => setState(({ reconnect }) => ({ reconnect: reconnect.filter((other) => other !== id) }));

function ReconnectCard({ id }: { id: string }) {
  const name = serviceName(id);
  // The card goes after a sign-in that worked or a "Not now"; a sign-in that fails leaves it for
  // another try.
  return (
    <ActionCard
      icon="shield"
      title={t('Reconnect {name}', { name })}
      message={t('The {name} sign-in expired or was revoked, so its tools cannot run. Reconnect to keep using your own {name} account.', { name })}
      primary={{ label: t('Reconnect'), onClick: () => void signInFromChat(id).then((connected) => connected && forget(id)) }}
      secondary={{ label: t('Not now'), onClick: () => forget(id) }}
    />
  );
}

/** The cards that stand after the rows, in their order. */
export function useCardRows(chatId: string, rows: readonly ThreadRow[]): CustomRow[] {
  const { approvals, questions, begun } = useChat(chatId, ({ approvals, questions, begun }) => ({ approvals, questions, begun }));
  // The cards that went with this change have handed over by now.
  useEffect(() => returnWords(chatId), [chatId, questions, begun]);
  const reconnect = useStore((state) => state.reconnect);
  const connect = useConnectCards(chatId);
  const elapsed = timeToQuestion(rows);
  // The list stays the same object until one of its parts changes. The prefix in each id keeps an
  // approval and a question with equal ids apart.
  return useMemo(
    () => [
      ...approvals
        .filter(isImageApproval)
        .map((approval): CustomRow => ({ kind: 'custom', id: `approval:${approval.requestId}`, node: <ImageChoice approval={approval} /> })),
      ...reconnect.map((id): CustomRow => ({ kind: 'custom', id: `reconnect:${id}`, node: <ReconnectCard id={id} /> })),
      ...connect,
      ...questions.map((question): CustomRow => {
        const { questionId } = question;
        const node = (
          <QuestionCard
            request={question}
            onAnswer={(answers) => answerQuestion(chatId, questionId, answers)}
            begun={begun[questionId]}
            onLeave={(answer) => keepBegun(chatId, questionId, answer)}
            onDismiss={() => void dismissQuestion(chatId, questionId)}
            elapsed={elapsed}
          />
        );
        return { kind: 'custom', id: `question:${questionId}`, node };
      }),
    ],
    [chatId, approvals, reconnect, connect, questions, begun, elapsed],
  );
}
