/** The root view: which screen shows, and everything that lies over it. */
import { NATIVE_WORDS, RELAY_SENTENCES } from '@agent-vantle/contract';
import { keepClicks, keepFocus, returnFocus, Toast, UiStringsProvider } from '@agent-vantle/ui';
import { lazy, type RefObject, Suspense, useEffect, useLayoutEffect, useMemo, useRef } from 'react';
import { host } from '../bridge';
import { ChatLayout } from '../chat';
import { detectLanguage, isTranslated, setLanguage, t, uiStrings, useLanguage } from '../i18n';
import { SettingsView } from '../settings';
import { gatewayErrorText } from '../step-words';
import { getState, setState, type Theme, useStore } from '../store';
import { DesignView } from '../styles-screen';
import { ErrorBoundary } from './error-boundary';
import { FolderChoice } from './folder-choice';
import { NotifyBubbles } from './notify-bubbles';
import { handleShortcut } from './shortcuts';
import { SignIn } from './sign-in';
import { Splash } from './splash';
import { ToolInstall } from './tool-install';
import { UpdateBanner } from './update-banner';
import { WhatsNewBar } from './whats-new';

/**
 * `lazy` expects a default export, so the named one is wrapped. The voice code is fetched when a
 * call is first rendered.
 */
const VoiceCall = lazy(() => import('../voice').then((module) => ({ default: module.VoiceCall })));

function useTheme(theme: Theme): void {
  // Only "system" listens for changes of the platform's color scheme. Choosing a fixed theme runs
  // the cleanup first, so a later change there can't overwrite the choice.
  useEffect(() => {
    const dark = matchMedia('(prefers-color-scheme: dark)');
    const apply = () => {
      document.documentElement.dataset.theme = theme === 'system' ? (dark.matches ? 'dark' : 'light') : theme;
    };
    apply();
    if (theme !== 'system') return;
    dark.addEventListener('change', apply);
    return () => dark.removeEventListener('change', apply);
  }, [theme]);
}

function useShortcuts(search: RefObject<HTMLInputElement | null>): void {
  useEffect(() => {
    // The field is looked up at each key press, because the ref is filled only while the screen
    // with the search field is mounted.
    const onKeyDown = (event: KeyboardEvent) => handleShortcut(event, () => search.current);
    window.addEventListener('keydown', onKeyDown);
    return () => window.removeEventListener('keydown', onKeyDown);
  }, [search]);
}

export function App() {
  const ready = useStore((state) => state.ready);
  // Compared with false so that an account not yet known doesn't bring up the sign-in screen.
  const signedOut = useStore((state) => state.account?.signedIn === false);
  const view = useStore((state) => state.view);
  const toast = useStore((state) => state.toast);
  const toolNeed = useStore((state) => state.toolNeed);
  const voiceCall = useStore((state) => state.voiceCall);
  const textSize = useStore((state) => state.settings?.textSize);
  const savedLanguage = useStore((state) => state.settings?.language ?? null);
  const language = useLanguage();
  const search = useRef<HTMLInputElement>(null);

  useTheme(useStore((state) => state.theme));
  useShortcuts(search);
  // A need that arrives while another is open is dropped, so the open dialog isn't replaced.
  // `getState` is asked on arrival, since this effect runs once and the `toolNeed` it closes over
  // would stay that of the first render.
  useEffect(() => host().onToolBackground((need) => !getState().toolNeed && setState({ toolNeed: { ...need, background: true } })), []);
  useEffect(() => {
    if (textSize) document.documentElement.dataset.textSize = textSize;
  }, [textSize]);
  useEffect(() => setLanguage(detectLanguage(savedLanguage, navigator.languages)), [savedLanguage]);
  useEffect(() => {
    document.documentElement.dataset.appReady = ready ? '1' : '0';
  }, [ready]);
  useEffect(() => {
    // The catalogs are this page's alone.
    const refusals = language === 'en' ? [] : Object.values(RELAY_SENTENCES).map((sentence) => [sentence, gatewayErrorText(sentence)]);
    // Words without a translation are left out instead of being sent paired with themselves.
    // Should a sentence occur in both lists, the later pair wins in `Object.fromEntries`.
    const words = [...refusals, ...NATIVE_WORDS.filter(isTranslated).map((word) => [word, t(word)])];
    host()
      .nativeWords(Object.fromEntries(words))
      .catch(() => undefined); // they stay as they were
  }, [language]);
  // `uiStrings` takes no argument, so the language has to be named here: without it the components
  // would keep the labels of the earlier language.
  const strings = useMemo(uiStrings, [language]);

  // Functions, so that only the screen in view creates its elements.
  const screens = {
    chat: () => <ChatLayout search={search} />,
    settings: () => <SettingsView page={view.name === 'settings' ? view.page : ''} />,
    design: () => <DesignView />,
  };
  // Readiness is asked first, then the account, and only then the chosen view; signing out
  // therefore covers the view without changing it in the store.
  const screen = !ready ? <Splash /> : signedOut ? <SignIn /> : screens[view.name]();
  // Names the same choice as the line above, and the two must stay in step, because a change of
  // this name is what returns the focus. Moving between settings pages leaves it at "settings", so
  // the focus isn't touched.
  const shown = !ready ? 'start' : signedOut ? 'sign-in' : view.name;
  useEffect(keepFocus, []);
  useEffect(keepClicks, []);
  // Another screen has taken away what had the focus.
  useLayoutEffect(returnFocus, [shown]);
  return (
    <UiStringsProvider strings={strings}>
      {ready && <UpdateBanner />}
      {ready && <WhatsNewBar />}
      {ready && toolNeed && <ToolInstall key={`${toolNeed.sessionId}:${toolNeed.id}`} need={toolNeed} onClose={() => setState({ toolNeed: null })} />}
      <ErrorBoundary>{screen}</ErrorBoundary>
      <FolderChoice />
      {ready && <NotifyBubbles />}
      {ready && voiceCall && (
        <Suspense>
          <VoiceCall sessionId={voiceCall.sessionId} />
        </Suspense>
      )}
      <Toast
        message={toast?.message}
        action={toast?.action}
        onAction={() => {
          // The action runs before the toast is cleared, so a toast it sets at once is cleared
          // with the old one; one set later stays.
          toast?.onAction?.();
          setState({ toast: null });
        }}
      />
    </UiStringsProvider>
  );
}
