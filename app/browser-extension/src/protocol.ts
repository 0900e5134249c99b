/** What the application and the extension say to each other. The application decides; the extension does, and holds to the limits sent along. */

/** Something to do in a page. `ref` names an element by its number in the page's outline; with `final` the person is asked in any case. */
export type Step =
  | { kind: 'click'; ref: string; final?: boolean }
  | { kind: 'type'; ref: string; text: string; enter?: boolean; final?: boolean }
  | { kind: 'choose'; ref: string; option: string; final?: boolean }
  | { kind: 'scroll'; to: 'down' | 'up' | 'end' | 'top'; ref?: string };

/** Limits of everything that touches a page: it happens only on these sites, and what can't be undone only when `agreed` names it, with what it is about. */
export interface Leave {
  sites: string[];
  agreed?: string;
  about?: string;
}

export type Command =
  | { do: 'tabs' }
  | { do: 'open'; url: string; tab?: number }
  | ({ do: 'take'; tab: number } & Leave)
  | ({ do: 'look'; tab: number } & Leave)
  | ({ do: 'step'; tab: number; step: Step } & Leave)
  | ({ do: 'download'; tab: number; ref: string } & Leave)
  | ({ do: 'back'; tab: number } & Leave)
  | ({ do: 'picture'; tab: number } & Leave)
  | { do: 'release'; tab: number };

/** A page as the agent reads it. */
export interface View {
  tab: number;
  url: string;
  title: string;
  lines: string[];
  /** Sites of embedded parts that were left out. */
  closed: string[];
}

export interface OpenTab {
  tab: number;
  url: string;
  title: string;
  /** The agent works in it. */
  held: boolean;
}

export interface Answers {
  tabs: OpenTab[];
  open: { tab: number };
  take: { tab: number };
  look: View;
  /** The tab to go on in: the step may have opened another. */
  step: { tab: number; note?: string };
  back: null;
  download: { file: string };
  /** Base64 text of a JPEG. */
  picture: { jpeg: string };
  release: null;
}

/** Instead of an answer: nothing was done, and the person has to be asked first. `about` is what a press concerns, where its name doesn't tell. */
export type Needs = { site: string } | { yes: string; about?: string; mayHold: boolean };

export interface Hello {
  /** Made by the extension when it was installed; the application keeps its fingerprint once the person has approved it. */
  secret: string;
  version: string;
  unpacked: boolean;
  /** The person pressed the extension's button just now. */
  pressed: boolean;
}

/** A fault of the extension itself, for its makers. */
export interface Failure {
  kind: 'extension_error' | 'extension_exception';
  message: string;
  detail: string;
}

export type FromExtension = { hello: Hello } | { id: number; value?: unknown; needs?: Needs; error?: string } | { released: number } | { failure: Failure };

export type FromApplication = { welcome: true } | { refused: true } | { id: number; command: Command };

/** The name under which browsers start the program that leads to the application. */
export const BRIDGE_NAME = 'com.orlenk.agent_vantle';
