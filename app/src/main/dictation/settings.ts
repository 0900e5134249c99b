/** The dictation settings: what is stored over the defaults, and what may be stored. */
import type { AppConfig, DictationSettings } from '@agent-vantle/contract';
import { defaultModel, MODELS } from './models';
import { LANGUAGES } from './recogniser';

type Stored = NonNullable<AppConfig['dictation']>;

/** Goes with Ctrl or Cmd. The application uses some of these itself. */
const SHORTCUT = /^Shift\+(?:Space|Key(?![PNTWIJC])[A-Z]|F(?:[1-9]|1[0-2]))$/;
const LONGEST_DEVICE = 512;

export function settingsView(stored: Partial<Stored> | undefined, modelsFolder: string): DictationSettings {
  const defaults: Stored = { model: defaultModel(modelsFolder), language: 'auto', deviceId: '', shortcut: 'Shift+Space', hinted: false };
  return { ...defaults, ...stored, platform: process.platform };
}

export function storable({ model, language, deviceId, shortcut, hinted }: Partial<DictationSettings>): Stored {
  const fits =
    model !== undefined &&
    Object.hasOwn(MODELS, model) &&
    language !== undefined &&
    LANGUAGES.includes(language) &&
    typeof deviceId === 'string' &&
    deviceId.length <= LONGEST_DEVICE &&
    shortcut !== undefined &&
    SHORTCUT.test(shortcut);
  if (!fits) throw new Error('Choose Ctrl/Cmd + Shift + Space, a letter or F1–F12. This shortcut may already be reserved by the app.');
  return { model, language, deviceId, shortcut, hinted: hinted === true };
}
