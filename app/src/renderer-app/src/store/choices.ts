/** Settings, and the model and work mode of each chat and of the next new one. */

import { isText } from '@agent-vantle/contract/reading';
import { recordOf, savedValue } from '../saved-value';
import type { ChoiceActions } from './actions';
import { without } from './entries';
import type { Page } from './page';

const NEXT_CHAT = 'new';

export type Choices = ReturnType<typeof createChoices>;

export function createChoices(page: Page) {
  const { getState, setState, ask, fail } = page;
  const models = savedValue('av-chat-model', recordOf(isText));
  const modes = savedValue('av-work-modes', recordOf(isText));
  // The pick under NEXT_CHAT stays, since just the deleted chat's id is taken out. A chat without
  // an entry gets its unchanged record back from `without`.
  page.onChatDeleted((chatId) => {
    for (const choice of [models, modes]) choice.set(without(choice.get(), chatId));
  });

  function rememberChatModel(chatId: string, model: string | null): void {
    // Automatic is stored as the word 'auto', not left out. chatModelFor can then tell a chat set
    // to automatic, which yields null, from one with no pick, which falls back to the settings.
    models.set({ ...models.get(), [chatId]: model ?? 'auto' });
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
      // Reads the settings afresh on each call, so undoing a failed save puts back the text size
      // alone and keeps other settings that changed meanwhile. Before the settings have loaded it
      // changes nothing.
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
      const picked = chatId ? models.get()[chatId] : undefined;
      if (picked) return picked === 'auto' ? null : picked;
      const { settings } = getState();
      return (settings?.mode === 'manual' && settings.model) || null;
    },
    async pickModel(model, chatId = getState().activeId) {
      // With no chat open the pick becomes the general setting, which chatModelFor reads for a
      // chat without a pick of its own.
      if (!chatId) return saveSettings(model ? { mode: 'manual', model } : { mode: 'auto' });
      rememberChatModel(chatId, model);
      setState({ workModeNonce: Date.now() });
      // For automatic the host isn't told: the chat's next prompts carry no model.
      if (model) await ask((engine) => engine.setModel(chatId, model)).catch(fail);
    },
    workRouted: (account) => account?.features?.includes('work_type_routing') ?? false,
    workModeFor(chatId) {
      const chosen = modes.get();
      // The chat's own mode wins, then the one picked for the next new chat, then 'auto'. With {
      // new: 'x', c1: 'y' }, c1 gets 'y' and c2 gets 'x'.
      return (chatId && chosen[chatId]) || chosen[NEXT_CHAT] || 'auto';
    },
    chooseWorkMode(chatId, mode) {
      modes.set({ ...modes.get(), [chatId ?? NEXT_CHAT]: mode });
      setState({ workModeNonce: Date.now() });
    },
  };

  return {
    ...actions,
    rememberChatModel,
    /** The pick made before the first message belongs to the chat from then on. */
    rememberMode(chatId: string, mode: string): void {
      // Written in one step: the entry for the next new chat goes and the chat's own comes, so the
      // pick doesn't carry over to later new chats.
      modes.set({ ...without(modes.get(), NEXT_CHAT), [chatId]: mode });
    },
  };
}
