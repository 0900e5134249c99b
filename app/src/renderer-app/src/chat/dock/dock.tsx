/** The foot of the chat screen: where the person writes, and what belongs to the next message. */
import { Composer, type ComposerHandle, Icon, IconButton, returnFocus, type SlashItem } from '@agent-vantle/ui';
import { readDraft, writeDraft } from '@agent-vantle/ui/drafts';
import { type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { host } from '../../bridge';
import { DictationButton, type DictationHandle, withSpoken } from '../../dictation';
import { skillText } from '../../host-errors';
import { t } from '../../i18n';
import { RunBar } from '../../panel/run-bar';
import { chatOf, chooseFolder, draftKey, getState, isWorking, setChat, setState, stop, useComposerSend, useStore, workRouted } from '../../store';
import { StyleChip } from '../../styles-screen';
import { ApprovalPicker } from './approval-picker';
import { useComposerHandlers } from './attachments';
import { ContextMeter } from './context-meter';
import { ModelPicker } from './model-picker';
import { AllowanceNotice, StartingLine } from './notices';
import { RunningPrograms } from './programs';
import { SendQueue } from './send-queue';
import { TeamHint, TeamToggle } from './team-toggle';
import { HeldTopic } from './topic-card';
import { WorkModePicker } from './work-mode-picker';

interface DockProps {
  composer: RefObject<ComposerHandle | null>;
  /** The form of the new-chat screen. */
  large?: boolean;
}

/** Each chat has a message box of its own, with its own draft and its own messages on their way. */
export function Dock(props: DockProps) {
  // The key gives each chat a newly mounted dock, so that refs and state, such as a running
  // dictation, do not carry over from one chat to another.
  const chatId = useStore((state) => state.activeId);
  return <ChatDock key={chatId ?? 'new'} {...props} />;
}

/** Skills come and go while the window is open: the list is read anew whenever the person begins to pick one. */
function useSkills(): [SlashItem[], () => void] {
  const [skills, setSkills] = useState<SlashItem[]>([]);
  // Disabled skills are left out. A failed read keeps the list from the last successful one.
  const read = () =>
    void host()
      .skillsList()
      .then((list) => setSkills(list.filter(({ enabled }) => enabled).map(({ name, description }) => ({ key: name, hint: skillText(description) }))))
      .catch(() => undefined); // without the list the composer offers no skills
  // Lets the effect below run once on mount and still call the current `read`, without listing it
  // as a dependency.
  const readFirst = useEffectEvent(read);
  useEffect(() => readFirst(), []);
  return [skills, read];
}

/** Words that come back from elsewhere, such as a waiting message taken up for editing. */
function useDraftRequests(composer: RefObject<ComposerHandle | null>): void {
  const waiting = useStore((state) => state.draft);
  useEffect(() => {
    // Read again from the store, because the value from the render may already have been taken by
    // the time the effect runs. Without a composer the request stays in the store.
    const { draft } = getState();
    if (!waiting || !draft || !composer.current) return;
    // Cleared before the words are handed over, so that one request cannot be put back twice.
    setState({ draft: null });
    if (draft.text || draft.files) composer.current.putBack(draft.text, draft.files);
    for (const { text, files } of draft.gone ?? []) composer.current.takeOut(text, files);
  }, [waiting, composer]);
}

/** Spoken words follow what was typed before them; the person can go on typing around them. */
function useDictation(composer: RefObject<ComposerHandle | null>, key: string) {
  const [dictating, setDictating] = useState(false);
  const handle = useRef<DictationHandle>(null);
  // The spoken words now in the box. Each new version of the dictation is given to `withSpoken`
  // together with them, so that it can replace them instead of being added after them.
  const shown = useRef('');
  const onScreen = useRef(false);
  useEffect(() => {
    onScreen.current = true;
    return () => {
      onScreen.current = false;
    };
  }, []);
  const show = (spoken: string, done: boolean) => {
    // Words can still arrive after this dock has gone. They then go into the stored draft under
    // its key, and the draft's own files are kept because the spread comes after the empty list.
    if (!onScreen.current) {
      const draft = readDraft(key);
      const text = withSpoken(draft?.text ?? '', shown.current, spoken);
      return writeDraft(key, { files: [], ...draft, text, cursor: text.length, at: Date.now() });
    }
    const box = document.querySelector<HTMLTextAreaElement>('#av-prompt');
    const text = box?.value ?? '';
    const next = withSpoken(text, shown.current, spoken);
    shown.current = spoken;
    // An unchanged interim text needs no update, but the final one goes through even when equal,
    // because the composer has to learn that dictation is done.
    if (next === text && !done) return;
    composer.current?.setDraft(next, !done);
    if (!box || done || document.activeElement !== box) return;
    // A changed text takes the caret to its end.
    const { selectionStart: caret } = box;
    // The caret stays put if the text before it is unchanged and it was not at the end. Otherwise
    // it keeps its distance from the end: with 'Hello' and the caret at 5, a new text of 11
    // characters puts it at 11 - (5 - 5) = 11.
    const place = text.slice(0, caret) === next.slice(0, caret) && caret < text.length ? caret : next.length - (text.length - caret);
    // Waits a frame, so that the box holds the new text before the caret is placed in it.
    requestAnimationFrame(() => box.setSelectionRange(place, place));
  };
  const button = (
    <DictationButton
      ref={handle}
      onDictating={(on) => {
        // A new dictation starts with nothing shown, or its first words would replace those of the
        // one before.
        if (on) shown.current = '';
        setDictating(on);
      }}
      onLive={show}
      onText={(spoken) => show(spoken, true)}
    />
  );
  // `finish` answers null when no dictation button is mounted, so callers need no check of their
  // own.
  return { dictating, button, finish: () => handle.current?.finish() ?? null };
}

/**
 * The order matters: without a chat or folder the box is disabled, so that hint comes before the
 * others, and a running task comes before the skills hint.
 */
function usePlaceholder(busy: boolean, hasPlace: boolean, hasSlashList: boolean): string {
  if (!hasPlace) return t('Open a project folder to start');
  if (busy) return t('Add to the task, or press Esc to stop');
  return hasSlashList ? t('Type / for quick access') : t('Ask Agent Vantle to work on your project');
}

function ChatDock({ composer, large = false }: DockProps) {
  const chatId = useStore((state) => state.activeId);
  // The new-chat form has no chat, and therefore no run bar, whatever the list of sessions holds.
  const chat = useStore(({ sessions }) => (large ? undefined : sessions.find(({ id }) => id === chatId)));
  const busy = useStore((state) => isWorking(chatOf(state, state.activeId)));
  const hasPlace = useStore((state) => Boolean(state.activeId ?? state.folder));
  const key = useStore((state) => draftKey(state, state.activeId));
  // A quote belongs to the chat it was taken from; in another chat it is neither shown nor sent,
  // but it stays in the store.
  const quote = useStore((state) => (state.quote && state.quote.sessionId === state.activeId ? state.quote : null));
  const routed = useStore((state) => workRouted(state.account));
  const engineReady = useStore((state) => state.health.state === 'ready');
  const handlers = useComposerHandlers();
  const [skills, readSkills] = useSkills();
  const sendMessage = useComposerSend(quote);
  // The chats that existed when the last message was sent, kept so that `keyAfterSend` can
  // recognise one created by that message.
  const knownChats = useRef(new Set<string>());
  useDraftRequests(composer);
  const dictation = useDictation(composer, key);

  // A first message replaces the box that the person may still be typing in; the typing goes on in this one.
  useLayoutEffect(returnFocus, []);

  return (
    <section
      className={`av-dock${large ? ' is-large' : ''}${dictation.dictating ? ' is-dictating' : ''}`}
      aria-label={t('Message text')}
      onInput={({ target }) => target instanceof HTMLTextAreaElement && target.value === '/' && readSkills()}
    >
      {chatId && <RunningPrograms chatId={chatId} />}
      <SendQueue />
      {!large && <AllowanceNotice />}
      {chat && <RunBar key={chat.id} chat={chat} />}
      <HeldTopic />
      <StyleChip />
      <Composer
        {...handlers}
        ref={composer}
        large={large}
        placeholder={usePlaceholder(busy, hasPlace, large && skills.length > 0)}
        busy={busy}
        queueWhileBusy
        disabled={!hasPlace}
        accept="*/*"
        readyLabel={t('Attached')}
        quote={quote}
        onQuoteRemove={() => setState({ quote: null })}
        complete={dictation.finish}
        onSend={(message) => {
          // Has to be taken before sending, because the send itself may add the new chat to the
          // list.
          knownChats.current = new Set(getState().sessions.map(({ id }) => id));
          return sendMessage(message);
        }}
        onStop={() => void stop()}
        picker={
          <>
            {!routed && !dictation.dictating && <ModelPicker disabled={!engineReady} />}
            {!dictation.dictating && <ApprovalPicker />}
            {!routed && !dictation.dictating && <WorkModePicker />}
            <TeamToggle />
          </>
        }
        extraControls={
          <>
            <ContextMeter />
            {dictation.button}
            <IconButton
              icon="waveform"
              label={t('Talk with Agent Vantle')}
              title={t('Voice mode: talk with Agent Vantle')}
              onClick={() => {
                // Behind the call nobody would see that it goes on.
                void dictation.finish();
                // On the new-chat screen the id is null, so the call starts without a chat.
                setState({ voiceCall: { sessionId: chatId } });
              }}
            />
          </>
        }
        menuItems={(close) => (
          <button
            type="button"
            role="menuitem"
            className="av-menu__item"
            onClick={() => {
              close();
              void chooseFolder();
            }}
          >
            <Icon name="folder" />
            {t('Open a project folder')}
          </button>
        )}
        slashItems={skills}
        draftKey={key}
        onDraft={(written, draft) => {
          // The last part of a draft key is the chat's id, or 'new' on the new-chat screen, where
          // there is no chat to mark as drafted.
          const place = written.split(':').at(-1)!;
          if (place !== 'new') setChat(place, { drafted: draft !== null });
        }}
        keyAfterSend={() => {
          const { activeId } = getState();
          // All three conditions are needed: the message left the new-chat screen, a chat is now
          // open, and that chat was unknown at sending. If the person has meanwhile opened an
          // older chat, its draft key is not handed over and what is being typed does not land
          // there.
          const isNew = chatId === null && activeId !== null && !knownChats.current.has(activeId);
          return isNew ? draftKey(getState(), activeId) : undefined;
        }}
      />
      <StartingLine />
      {large && <TeamHint />}
      {!large && <p className="av-dock__disclaimer av-hint">{t('Agent Vantle can make mistakes. Review changes before you keep them.')}</p>}
    </section>
  );
}
