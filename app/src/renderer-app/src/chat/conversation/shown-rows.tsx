/** The rows of a chat as the thread shows them, with the lines that the application wrote among the agent's steps. */
import { type Message, RELAY_SENTENCES, type Session, type StepLine } from '@agent-vantle/contract';
import type { ThreadRow, ToolRow, UiFile, UiRow } from '@agent-vantle/ui/rows';
import { type ReactNode, useMemo } from 'react';
import { knownApps } from '../../connect/connections';
import { basename } from '../../format';
import { t, useLanguage } from '../../i18n';
import { imageEta, useImageTiming } from '../../images';
import { useNewerVersion } from '../../newer-version';
import { DeckPanel } from '../../panel/deck-panel';
import { ImageGallery, parseGallery } from '../../panel/image-gallery';
import { parseSkill, SkillCard } from '../../panel/skill-card';
import { gatewayErrorText, withStepLines, withUpdate } from '../../step-words';
import { getState, openPreview, send, useChat, useStore } from '../../store';
import { createRowBuilder, isHarnessNote } from '../../thread';
import { relativePath } from './project-paths';
import { TakenBack } from './taken-back';

/** The failure that the turn which the person asked for last has ended in. */
function lastFailure(history: readonly Message[]): Message | undefined {
  const failed = history.findLastIndex((message) => message.role === 'system' && message.kind === 'failed');
  return failed > history.findLastIndex((message) => message.role === 'user' && !isHarnessNote(message.text)) ? history[failed] : undefined;
}

const sendAsPerson = (text: string) => void send(text);

/** What a step has for the person to look at and decide on; nothing for any other row. */
function cardOf(row: ThreadRow, chatId: string, folder: string): ReactNode {
  const seenFromFolder = (name: string | undefined) => name && relativePath(folder, name);
  if (row.kind === 'deck') {
    const files = { pptx: seenFromFolder(row.pptx), pdf: seenFromFolder(row.pdf) };
    return <DeckPanel row={{ ...row, ...files }} chatId={chatId} folder={folder} />;
  }
  if (row.kind === 'undone') return <TakenBack chatId={chatId} record={row} />;
  if (row.kind !== 'tool' || row.status !== 'ok' || !row.source) return null;
  if (row.name === 'show_images') {
    const list = parseGallery(row.source);
    const open = (name: string) => openPreview({ directory: folder, path: relativePath(folder, name), name: basename(name) });
    return list && <ImageGallery list={list} onSend={sendAsPerson} onOpen={open} />;
  }
  const skill = parseSkill(row.source);
  return skill && <SkillCard skill={skill} chatId={chatId} row={row.id} />;
}

/** The deck's card hands its files over; the list of the turn's results need not do it again. */
function withoutDeck(row: ToolRow, deckFiles: ReadonlySet<string>, folder: string): ToolRow {
  const isOnCard = ({ name }: UiFile) => deckFiles.has(relativePath(folder, name));
  return row.files.some(isOnCard) ? { ...row, files: row.files.map((file) => (isOnCard(file) ? { ...file, onCard: true } : file)) } : row;
}

/** Puts cards in the place of the steps that have one. A step that stays the same keeps its card, so that nothing is drawn again. */
function createCards(chatId: string, folder: string): (rows: readonly ThreadRow[]) => UiRow[] {
  const made = new WeakMap<ThreadRow, UiRow>();
  return (rows) => {
    const deckFiles = new Set<string>();
    return rows.map((row) => {
      if (row.kind === 'user') deckFiles.clear();
      if (row.kind === 'deck') for (const file of [row.pptx, row.pdf]) if (file) deckFiles.add(relativePath(folder, file));
      let shown = made.get(row);
      if (!shown) {
        const node = cardOf(row, chatId, folder);
        if (node || row.kind === 'deck' || row.kind === 'undone') shown = { kind: 'custom', id: row.id, node };
        else shown = row.kind === 'tool' ? withoutDeck(row, deckFiles, folder) : row;
        made.set(row, shown);
      }
      return shown;
    });
  };
}

/** That no app is connected is no news, nor that the agent may work where the person has it work. */
function isWorthTelling(line: StepLine): boolean {
  if (line.kind === 'connectors') return line.loaded.length + line.empty.length + line.failed.length > 0;
  if (line.kind !== 'approval') return true;
  // What they answered themselves for one step, the step says.
  return line.automatic ? line.decision === 'denied' || line.scope !== 'folder' : line.decision === 'allowed' && line.scope !== 'once';
}

/** Without the lines about work that was taken back. */
function standing(steps: readonly StepLine[], history: readonly Message[]): readonly StepLine[] {
  const gone = history.flatMap((message) => (message.role === 'system' && message.kind === 'undone' ? [message] : []));
  return gone.length === 0 ? steps : steps.filter(({ at }) => !gone.some(({ since = 0, createdAt }) => at >= since && at <= createdAt));
}

/** What a message took the place of shows below it: a new message stands at the top of the view. */
function belowMessages(rows: ThreadRow[]): ThreadRow[] {
  if (!rows.some(({ kind }) => kind === 'undone')) return rows;
  const isReplacing = (at: number) => rows[at]?.kind === 'undone' && rows[at + 1]?.kind === 'user';
  return rows.map((row, at) => (isReplacing(at) ? rows[at + 1]! : isReplacing(at - 1) ? rows[at - 1]! : row));
}

/** A question's step ends right after the host has noted the answer that it gave by itself. */
const SAME_MOMENT_MS = 5_000;

/** Answers that the host gave in the person's place are marked, so that nobody is said to have chosen them. */
export function withAutomatic<Row extends ThreadRow>(rows: Row[], steps: readonly StepLine[]): Row[] {
  const given = steps.filter((line) => line.kind === 'answered');
  if (given.length === 0) return rows;
  return rows.map((row) => {
    if (row.kind !== 'user' || !row.answer?.at) return row;
    const { at } = row.answer;
    return given.some((line) => Math.abs(line.at - at) < SAME_MOMENT_MS) ? { ...row, answer: { ...row.answer, automatic: true } } : row;
  });
}

/** `error` is the chat's failure where no row tells it yet. */
export function useShownRows({ id, directory }: Session): { built: ThreadRow[]; rows: UiRow[]; error: string | null } {
  const { answered, history, live, answers, steps, heard } = useChat(id, (chat) => ({
    answered: chat.answered,
    history: chat.messages,
    live: chat.live,
    answers: chat.answers,
    steps: chat.steps,
    heard: chat.error,
  }));
  const showReasoning = useStore((state) => state.settings?.showReasoning !== false);
  const parallelAgents = useStore((state) => state.settings?.parallelAgents === true);
  const newer = useNewerVersion();
  const language = useLanguage();

  const failure = useMemo(() => lastFailure(history), [history]);
  const isTold = failure !== undefined;
  // After a restart only the history knows the cause.
  const message = heard ?? (failure?.role === 'system' ? failure.text : '');
  const unreachable = useStore((state) => state.account?.stale === true) && message === RELAY_SENTENCES.temporary;
  const error = unreachable
    ? t('Could not reach Agent Vantle. Check your connection, then send your message again.')
    : message
      ? withUpdate(gatewayErrorText(message), newer)
      : null;
  const buildRows = useMemo(createRowBuilder, []);
  const hasError = heard !== null;
  // `language` because the labels are in the page's.
  const labels = useMemo(
    () => ({
      stopped: t('Stopped.'),
      // The chat's own failure says it already.
      cutOff: hasError ? t('Stopped.') : t('The engine stopped while working and restarted. What was done is kept: send "continue" to carry on.'),
      failed: withUpdate(t('This step could not finish. Send your message again to carry on.'), newer),
      resumed: t('The app restarted here. Agent Vantle carried on from where it stopped.'),
    }),
    [newer, language, hasError],
  );
  const built = useMemo(() => {
    const rows = buildRows(history, live, { showReasoning, parallelAgents, errorMessage: isTold ? error : null, answers, directory, imageEta, labels });
    if (!answered) return rows;
    return rows.map((row) => (row.kind === 'assistant' && !row.stands && row.id.startsWith(`${answered}:`) ? { ...row, stands: true as const } : row));
  }, [buildRows, history, live, answered, showReasoning, parallelAgents, isTold, error, answers, directory, labels]);
  useImageTiming(built);
  // Again with the language, whose words stand on the cards.
  const withCards = useMemo(() => createCards(id, directory), [id, directory, language]);
  const lines = useMemo(() => standing(steps, history).filter(isWorthTelling), [steps, history]);
  const rows = useMemo(
    () => withCards(belowMessages(withStepLines(withAutomatic(built, steps), lines, knownApps(getState().connectors)))),
    [built, steps, lines, withCards],
  );
  return { built, rows, error: isTold ? null : error };
}
