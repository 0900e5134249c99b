/** Settings, and the model and work mode of each chat and of the next new one. */
import type { ChoiceActions } from './actions';
import { type Page, withoutChat } from './page';

const MODELS = 'av-chat-model';
const MODES = 'av-work-modes';
const NEXT_CHAT = 'new';

export type Choices = ReturnType<typeof createChoices>;

export function createChoices(page: Page) {
  const { getState, setState, ask, fail, saved } = page;

  function rememberChatModel(chatId: string, model: string | null): void {
    saved.write(MODELS, { ...saved.readRecord<string>(MODELS), [chatId]: model ?? 'auto' });
  }

  async function saveSettings(patch: Parameters<ChoiceActions['saveSettings']>[0]): Promise<void> {
    try {
      setState({ settings: await ask((engine) => engine.saveSettings(patch)) });
    } catch (error) {
      fail(error);
    }
  }

  const actions: ChoiceActions = {
    saveSettings,
    async setTextSize(textSize) {
      const before = getState().settings?.textSize;
      const apply = (size: typeof textSize) => setState(({ settings }) => (settings ? { settings: { ...settings, textSize: size } } : {}));
      apply(textSize);
      try {
        setState({ settings: await ask((engine) => engine.saveSettings({ textSize })) });
      } catch (error) {
        if (before) apply(before);
        fail(error);
      }
    },
    chatModelFor(chatId) {
      const picked = chatId ? saved.readRecord<string>(MODELS)[chatId] : undefined;
      if (typeof picked === 'string' && picked) return picked === 'auto' ? null : picked;
      const { settings } = getState();
      return (settings?.mode === 'manual' && settings.model) || null;
    },
    async pickModel(model) {
      const { activeId } = getState();
      if (!activeId) return saveSettings(model ? { mode: 'manual', model } : { mode: 'auto' });
      rememberChatModel(activeId, model);
      setState({ workModeNonce: Date.now() });
      // For automatic the host isn't told: the chat's next prompts carry no model.
      if (model) await ask((engine) => engine.setModel(activeId, model)).catch(fail);
    },
    workRouted: (account) => account?.features?.includes('work_type_routing') ?? false,
    workModeFor(chatId) {
      const modes = saved.readRecord<string>(MODES);
      return (chatId && modes[chatId]) || modes[NEXT_CHAT] || 'auto';
    },
    chooseWorkMode(chatId, mode) {
      saved.write(MODES, { ...saved.readRecord<string>(MODES), [chatId ?? NEXT_CHAT]: mode });
      setState({ workModeNonce: Date.now() });
    },
  };

  return {
    ...actions,
    rememberChatModel,
    /** The pick made before the first message belongs to the chat from then on. */
    rememberMode(chatId: string, mode: string): void {
      saved.write(MODES, { ...withoutChat(saved.readRecord<string>(MODES), NEXT_CHAT), [chatId]: mode });
    },
  };
}
