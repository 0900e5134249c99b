/** What the call and the three ways to carry it say to each other. */
import { msg } from '../i18n';
import type { Level } from './levels';

export interface Line {
  role: 'user' | 'assistant';
  text: string;
}

type Engine = 'simli' | 'openai' | 'gemini';

export interface TokenTotals {
  audioIn: number;
  textIn: number;
  audioOut: number;
  textOut: number;
}

export interface NetStats {
  lost?: number;
  received?: number;
  jitterMs?: number;
  rttMs?: number;
}

/** What is known once a connection has closed. */
export interface Closed {
  /** The vendor's own count. */
  seconds?: number;
  gemini?: TokenTotals;
  net?: NetStats;
}

/** A running call. */
export interface Session {
  engine: Engine;
  /** The service's id. */
  id: string;
  startedAt: number;
  close(): Promise<Closed | undefined>;
}

export interface Answer {
  ok: boolean;
  status: number;
  body: Record<string, unknown>;
}

/** A start, as its transport sees it. */
export interface CallLine {
  readonly mic: MediaStream;
  readonly audio: AudioContext;
  readonly conversationId: string | null;
  readonly voice: string;
  /** Another start has taken its place, or the screen has gone. */
  cancelled(): boolean;
  post(step: string, body: Record<string, unknown>): Promise<Answer>;
  /** Takes the time limit and the conversation from the service's answer. */
  accept(body: Answer['body']): void;
  /** From now on the call can be ended. */
  carry(session: Omit<Session, 'startedAt'>): Session;
  carries(session: Session): boolean;
  /** Tells the service of a session that never carried a call: it costs nothing and saves nothing. */
  abandon(sessionId: string, wallSeconds?: number): void;
  /** Drops the running call and closes it, as nobody has come. */
  giveUp(session: Session, wallSeconds: number): Promise<void>;
  live(session: Session): void;
  add(role: Line['role'], text: string): void;
  /** Has the service answer a question in writing; the voice then speaks it. */
  answer(session: Session, request?: string): Promise<string>;
  end(reason: string): void;
  /** Plays the far side, and follows how loud it is. */
  play(track: MediaStreamTrack): void;
  hear(level: Level): void;
}

export const NOT_STARTED = msg('The call could not start.');

export const textIn = (body: Answer['body'], field: string): string => (typeof body[field] === 'string' ? body[field] : '');

/** The named texts of an answer; one that lacks any of them is a refusal in the service's words. */
export function textsOf<const Field extends string>({ ok, body }: Answer, ...wanted: Field[]): Record<Field, string> {
  if (!ok || wanted.some((field) => !textIn(body, field))) throw new Error(textIn(body, 'error') || NOT_STARTED);
  return Object.fromEntries(wanted.map((field) => [field, textIn(body, field)])) as Record<Field, string>;
}

export const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms));
