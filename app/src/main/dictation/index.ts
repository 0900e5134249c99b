/** Dictation: what the person says becomes text on this computer, and the page has the microphone only when it has asked. */

import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { DictationFailure } from '@agent-vantle/contract';
import { messageOf } from '@agent-vantle/contract/reading';
import { findProgram, pathFolders } from '@agent-vantle/system/programs';
import type { BrowserWindow, SystemPreferences, WebContents } from 'electron';
import type { Orphans } from '../orphans';
import { testPlatformOrigin } from '../providers';
import type { Parts, Subsystem } from '../subsystem';
import { createMicrophone } from './microphone';
import { MODELS, type ModelProgress, type SpeechModel, type SpeechModels } from './models';
import { createDictationService, type Dictation, modelsFolder, programFolder } from './service';
import { settingsView, storable } from './settings';

export type DictationParts = Pick<Parts, 'app' | 'config' | 'getWindow' | 'requests' | 'resourcesDir'> & {
  orphans: Pick<Orphans, 'adopt'>;
  systemPreferences: Pick<SystemPreferences, 'askForMediaAccess'>;
};

export interface DictationSubsystem extends Subsystem {
  /** Holds the main window to the rules for the microphone. */
  bind(window: BrowserWindow): void;
}

const DONE = { ok: true } as const;
const NO_RECOGNISER =
  'Dictation needs a speech recogniser that is not part of this copy. Install the packages pocketsphinx and pocketsphinx-en-us, then try again.';

/**
 * Where a stand-in takes the recogniser's place it names the program that it needs, and brings a small model of its own, which the
 * development service hands out.
 */
function readStandIn(resources: string): { program: string; models: SpeechModels } | undefined {
  const service = testPlatformOrigin();
  if (!service) return undefined;
  try {
    const { program, ...model } = JSON.parse(readFileSync(join(programFolder(resources), 'model.json'), 'utf8')) as SpeechModel & { program: string };
    const own = { ...model, url: `${service}/speech-models/${model.file}` };
    // Each name in `MODELS` leads to the same small model, so whichever one the settings hold can
    // be prepared.
    return { program, models: Object.fromEntries(Object.keys(MODELS).map((name) => [name, own])) };
  } catch {
    return undefined; // the real program, with the published models
  }
}

function failed(error: unknown): DictationFailure {
  // A cancellation is told apart by name, because the page gets only this plain answer and not the
  // error. The optional chaining covers a thrown null.
  if ((error as Error | null)?.name === 'AbortError') return { error: 'Recording cancelled.', cancelled: true };
  return { error: messageOf(error), cancelled: false };
}

export function createDictation(parts: DictationParts): DictationSubsystem {
  const { app, config, getWindow, orphans, requests, resourcesDir, systemPreferences } = parts;
  const microphone = createMicrophone();
  const standIn = readStandIn(resourcesDir);
  // Made at the first prepare or transcribe. While it is null there is nothing to end, so
  // cancelling skips it and a quit is not held.
  let service: Dictation | null = null;
  let heldQuit = false;

  // Read anew at each call, so a saved model or language counts from the next request on.
  const settings = () => settingsView(config.read().dictation, modelsFolder(config.HOME));
  const dictation = () => {
    service ??= createDictationService({ home: config.HOME, resources: resourcesDir, adopt: orphans.adopt, models: standIn?.models });
    return service;
  };
  const tell = (page: WebContents) => (progress: ModelProgress) => requests.push('dictation:progress', progress, page);

  /** Nobody sees the page any more, so nothing of it may go on listening. */
  function cancel(): void {
    // The microphone is shut first and at once, while the service may still take a while to stop
    // its program; nobody waits for that here. The message goes out only if there is still a
    // window.
    microphone.refuse();
    void service?.cancel();
    if (getWindow()) requests.push('dictation:cancelled', undefined);
  }

  requests.handle('dictation:settings', settings, failed);
  requests.handle(
    'dictation:save',
    (given) => {
      // `storable` throws before `write` is reached, so settings that do not fit leave the stored
      // ones untouched.
      config.write({ dictation: storable(given) });
      return settings();
    },
    failed,
  );
  requests.handle(
    'dictation:prepare',
    (page) => {
      // Nothing that the person could install brings it.
      if (!existsSync(programFolder(resourcesDir))) throw new Error('Dictation is not available on this kind of computer yet.');
      if (standIn && !findProgram(standIn.program, pathFolders(process.env))) throw new Error(NO_RECOGNISER);
      return dictation().prepare(settings().model, tell(page));
    },
    failed,
  );
  requests.handle(
    'dictation:permission',
    async () => {
      // The 15 seconds of `allow` must not run while the person is still answering the system's
      // question, so the answer is awaited first. Other platforms go straight on.
      if (process.platform === 'darwin' && !(await systemPreferences.askForMediaAccess('microphone'))) {
        throw new Error('Microphone access denied. Enable Agent Vantle in System Settings → Privacy & Security → Microphone, then retry.');
      }
      microphone.allow();
      return DONE;
    },
    failed,
  );
  requests.handle(
    'dictation:transcribe',
    (audio, page) => {
      // The recording is complete by now, so the page needs no further stream; the rest of its 15
      // seconds lapses even when the transcription fails.
      microphone.refuse();
      const { model, language } = settings();
      return dictation().transcribe(audio, model, language, tell(page));
    },
    failed,
  );
  requests.handle(
    'dictation:cancel',
    async () => {
      microphone.refuse();
      // Awaited here, unlike in `cancel`, so the page hears back only when the service has
      // finished cancelling.
      await service?.cancel();
      return DONE;
    },
    failed,
  );

  app.on('before-quit', (event) => {
    cancel();
    if (!service || heldQuit) return;
    // `app.quit()` raises `before-quit` again. Set beforehand, the flag lets that second round
    // return early; without it each quit would be held and started anew.
    heldQuit = true;
    event.preventDefault();
    void service.cancel().then(() => app.quit());
  });

  return {
    bind(window) {
      microphone.guard(window);
      window.on('close', cancel);
      window.on('hide', cancel);
      // Moving within the same document keeps the page and its recording alive; only a new
      // document in the main frame ends them.
      window.webContents.on('did-start-navigation', ({ isMainFrame, isSameDocument }) => {
        if (isMainFrame && !isSameDocument) cancel();
      });
      window.webContents.on('render-process-gone', cancel);
    },
  };
}
