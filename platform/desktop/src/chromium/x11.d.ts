/**
 * Types the calls to the `x11` package that the window code makes, and no code runs from here.
 * `createClient` hands over a connected client with its screens; requests then go through that
 * client, and its `event` emissions bring what the server reports. Requests that read something
 * take a callback as their last argument, while those that change something return nothing, so a
 * caller can't tell from the call itself whether it worked.
 */
declare module 'x11' {
  import type { EventEmitter } from 'node:events';

  export interface Property {
    type: number;
    data: Buffer;
  }
  type Answer<T> = (error: Error | null, value: T) => void;

  export interface Client extends EventEmitter {
    /**
     * Only reserves a number; the window exists once `CreateWindow` is called with it.
     */
    AllocID(): number;
    InternAtom(onlyIfExists: boolean, name: string, done: Answer<number>): void;
    QueryTree(window: number, done: Answer<{ children: number[] }>): void;
    /**
     * `offset` and `length` count units of four bytes, not bytes, and a `type` of 0 accepts a
     * property of whatever type.
     */
    GetProperty(remove: number, window: number, name: number, type: number, offset: number, length: number, done: Answer<Property>): void;
    ChangeProperty(mode: number, window: number, name: number, type: number, format: number, data: Buffer): void;
    ChangeWindowAttributes(window: number, values: { eventMask?: number; overrideRedirect?: boolean }): void;
    CreateWindow(id: number, parent: number, x: number, y: number, width: number, height: number): void;
    DestroyWindow(window: number): void;
    GetSelectionOwner(selection: number, done: Answer<number>): void;
    ConvertSelection(requestor: number, selection: number, target: number, property: number, time: number): void;
    ReparentWindow(window: number, parent: number, x: number, y: number): void;
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void;
    SendClientMessage(destination: number, window: number, type: number, format: number, data: number[], eventMask: number): void;
    GetImage(format: number, window: number, x: number, y: number, width: number, height: number, planes: number, done: Answer<{ data: Buffer }>): void;
    MapWindow(window: number): void;
    UnmapWindow(window: number): void;
    RaiseWindow(window: number): void;
  }

  const x11: {
    eventMask: Record<string, number>;
    createClient(options: { display?: string }, ready: (error: Error | null, display: { client: Client; screen: { root: number }[] }) => void): void;
  };
  export default x11;
}
