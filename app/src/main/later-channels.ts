/** Requests whose subsystem is not built yet. Each leaves this list when its handler is registered. */
import type { HostChannel, RuntimeChannel } from '@agent-vantle/contract';
import type { Requests } from './requests';

const UNAVAILABLE = 'This is not available yet.';

/**
 * Channels that read something answer with an empty value of their kind, such as an empty list,
 * null or false; most that act answer `ok: false` with a text. The type check demands that each
 * key is a known host channel, but neither that all are listed nor that an answer has the right
 * shape, so a changed contract must be compared with this table by hand.
 */
const REFUSED = {
  'announcements:feed': { items: [] },
  'dictation:settings': { model: '', language: 'auto', deviceId: '', shortcut: 'Shift+Space', hinted: false, platform: process.platform },
  'dictation:save': { ok: false, error: UNAVAILABLE },
  'dictation:prepare': { ok: false, error: UNAVAILABLE },
  'dictation:permission': { ok: false, error: UNAVAILABLE },
  'dictation:transcribe': { error: UNAVAILABLE },
  'dictation:cancel': { ok: false, error: UNAVAILABLE },
  'mcp:oauth:start': { ok: false, error: UNAVAILABLE },
  'mcp:oauth:status': { ok: false, error: UNAVAILABLE },
  'mcp:oauth:cancel': { ok: false },
  'mcp:oauth:disconnect': { ok: false, error: UNAVAILABLE },
  'mcp:test': { ok: false, error: UNAVAILABLE },
  'mcp:get': { ok: false, error: UNAVAILABLE },
  'mcp:save': { ok: false, error: UNAVAILABLE },
  'connect-banner': { ok: false, show: false },
  'github:status': { ok: false, error: UNAVAILABLE },
  'github:start': { ok: false, error: UNAVAILABLE },
  'github:cancel': { ok: false },
  'github:disconnect': { ok: false, error: UNAVAILABLE },
  'preview:open': { ok: false, error: UNAVAILABLE },
  'preview:close': { ok: false },
  'preview:pick': { ok: false, error: UNAVAILABLE },
  'preview:suspend': { ok: false },
  'preview:resume': { ok: false },
  'preview:supports': false,
  'file:image': null,
  'files:resolve': { files: [] },
  'skill:inspect': { ok: false, error: UNAVAILABLE },
  'skill:install': { ok: false, error: UNAVAILABLE },
  'skill:discard': { ok: false },
  'skills:setEnabled': { ok: false, error: UNAVAILABLE },
  'skills:remove': { ok: false, error: UNAVAILABLE },
  'skills:update': { ok: false, error: UNAVAILABLE },
  'skills:openFolder': { ok: false },
  'skills:installPickFolder': { ok: false, error: UNAVAILABLE },
  'skills:installPickFile': { ok: false, error: UNAVAILABLE },
  'skills:saveProposed': { ok: false, error: UNAVAILABLE },
  'catalog:view': { ok: false, error: UNAVAILABLE },
  'catalog:refresh': { ok: false, error: UNAVAILABLE },
  'catalog:change': { ok: false, error: UNAVAILABLE },
  'catalog:resolve': { ok: false, error: UNAVAILABLE },
  'catalog:authorize': { ok: false, error: UNAVAILABLE },
  'remote:settings': null,
  'remote:setSettings': null,
  'remote:wake': { ok: false, message: UNAVAILABLE },
  'remote:permission': false,
  'remote:devices': [],
  'remote:connect': null,
  'shell:appearanceSyncResolve': { ok: false, error: UNAVAILABLE },
  'shell:toolsFetch': { installed: false },
  'tools:status': null,
  'tools:install': null,
  'tools:ready': false,
  'shell:toolsStatus': { installed: false, home: '' },
  'shell:browserStatus': { connected: false, approved: false, extensionId: null, extension: null },
  'shell:browserForget': { ok: false, error: UNAVAILABLE },
  'shell:updateState': {
    phase: 'idle',
    version: null,
    percent: 0,
    checkedAt: null,
    interactive: false,
    error: null,
    errorKind: null,
    rollback: null,
    installFailed: null,
    minClient: null,
  },
  'shell:updateRestart': { ok: false, error: 'The update is not ready yet.' },
  'shell:updateCheck': { ok: false, error: UNAVAILABLE },
} as const satisfies { readonly [Channel in HostChannel]?: unknown };

/**
 * These have no refusing answer to give, so a call fails with an error instead. A misspelt name
 * does not compile, because each must be a `RuntimeChannel`.
 */
const FAILING = [
  'vantle:documents:fromMarkdown',
  'vantle:reverse:enable',
  'vantle:reverse:website',
  'vantle:app:start',
  'vantle:app:stop',
  'vantle:app:state',
  'vantle:run:thumbnail',
  'vantle:browser:install',
] as const satisfies RuntimeChannel[];

/**
 * Both lists are registered in one go. A channel that gets a real handler elsewhere has to be
 * taken out of its list, or it would be registered here as well.
 */
export function installLaterChannels({ handle, handleRuntime }: Requests): void {
  // `Object.entries` loses the link between a channel and its answer; typing the answer as `never`
  // lets it fit whatever `handle` expects for that channel. The one object serves both as the
  // second argument and as the handler's result, and it is shared by all calls, so nobody may
  // change it.
  for (const [channel, answer] of Object.entries(REFUSED) as [HostChannel, never][]) handle(channel, answer, () => answer);
  for (const channel of FAILING) {
    // The error is thrown when the channel is called, not while it is being registered, so the
    // loop reaches the whole list.
    handleRuntime(channel, () => {
      throw new Error(UNAVAILABLE);
    });
  }
}
