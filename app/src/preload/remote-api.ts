/** The remote-access windows' bridge object: it decides nothing, and passes on what the main process pushes without the event around it. */
import { HOST_CHANNELS, REMOTE_MEMBERS, type RemoteApi, type SignalMessage } from '@agent-vantle/contract';
import { type ChannelClient, requestsOf } from './api';

export function buildRemoteApi(client: ChannelClient): RemoteApi {
  return {
    ...requestsOf(client, REMOTE_MEMBERS, HOST_CHANNELS),
    onSignal: (handler: (message: SignalMessage) => void) => void client.on('remote:signal', (_event, message) => handler(message as SignalMessage)),
    onLocked: (handler: (locked: boolean) => void) => void client.on('remote:locked', (_event, locked) => handler(locked === true)),
  } as RemoteApi;
}
