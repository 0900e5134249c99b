/**
 * What the agent engine and the application say to each other: stored records, stream frames and configuration.
 * Both sides import these types, so a field cannot drift.
 */

import type { ApprovalDetails } from './records';

export const ENGINE_USER = 'vantle';
export const PROVIDER_ID = 'agentvantle';
/** The engine names a command that takes away what nothing brings back a second time, with this before it: a rule asks for those. */
export const FOR_GOOD = '(for good) ';

// --- configuration (VANTLE_CONFIG_CONTENT) -------------------------------------------------

export type Effect = 'allow' | 'ask' | 'deny';
/** Key order is rule order; a later match wins. */
export type PermissionMap = Record<string, Effect | Record<string, Effect>>;
export interface PermissionRule {
  action: string;
  resource: string;
  effect: Effect;
}

export interface WireModelConfig {
  name?: string;
  limit?: { context: number; output: number };
  attachment?: boolean;
  modalities?: { input: string[]; output: string[] };
  reasoning?: boolean;
  tool_call?: boolean;
  interleaved?: { field: string };
}

export type WireMcpServer =
  | { type: 'local'; command: string[]; environment?: Record<string, string>; cwd?: string; codemode?: false; disabled?: boolean; timeout?: unknown }
  | { type: 'remote'; url: string; headers?: Record<string, string>; oauth?: false; codemode?: false; disabled?: boolean; timeout?: unknown };

export interface WireAgent {
  system?: string;
  mode?: 'primary' | 'subagent' | 'all';
  model?: { providerID: string; model: string };
  steps?: number;
  description?: string;
  permissions?: PermissionRule[];
  disabled?: boolean;
  hidden?: boolean;
}

export interface EngineConfig {
  provider: Record<
    string,
    { name?: string; npm?: string; options: { baseURL: string; apiKey: string; timeout?: number }; models: Record<string, WireModelConfig> }
  >;
  model?: string;
  small_model?: string;
  default_agent?: string;
  permission?: PermissionMap;
  compaction?: { auto?: boolean; prune?: boolean };
  shell?: string;
  skills?: { paths?: string[] };
  instructions?: string[];
  mcp?: { servers: Record<string, WireMcpServer> };
  agents?: Record<string, WireAgent>;
  /** Groups of tools that the model is only told about until it needs them; tools by their short names. */
  later_tools?: Record<string, { about: string; tools: readonly string[] }>;
  plugins?: string[];
  [extra: string]: unknown;
}

/** The stand-alone host's dialect of the document. */
export interface PackageConfig {
  model: { providerID: string; model: string };
  default_agent: string;
  update: 'disable';
  share: 'disabled';
  snapshots: boolean;
  providers: Record<
    string,
    {
      name: string;
      package: string;
      settings: { timeout: number; baseURL: string; apiKey: string };
      models: Record<
        string,
        {
          name: string;
          compatibility?: { reasoningField: string };
          capabilities: { tools: boolean; input: string[]; output: string[] };
          limit: { context: number; output: number };
        }
      >;
    }
  >;
  experimental: { policies: PermissionRule[] };
  permissions: PermissionRule[];
  agents: Record<string, WireAgent>;
  skills: string[];
  plugins: (string | { package: string; options: object })[];
  compaction: { auto: boolean };
  tool_output: { max_bytes: number; max_lines: number };
  mcp?: { servers: Record<string, WireMcpServer> };
  shell?: string;
}

// --- stored records ------------------------------------------------------------------------

export interface WireTokens {
  input: number;
  output: number;
  reasoning: number;
  cache: { read: number; write?: number };
}

export interface WireError {
  type: string;
  message: string;
  status?: number;
}

export interface WireSession {
  id: string;
  title: string;
  location: { directory: string };
  model?: { id: string; providerID?: string };
  agent?: string;
  parentID?: string;
  permissions?: PermissionRule[];
  time: { created: number; updated: number };
  revert?: { messageID: string };
}

export type WireToolContent = { type: 'text'; text: string } | { type: 'file'; uri: string; mime: string; name?: string };

export type WireToolState = {
  status: 'streaming' | 'running' | 'completed' | 'error';
  input: Record<string, unknown>;
  content?: WireToolContent[];
  error?: WireError;
  metadata?: { exit?: number; truncated?: boolean; [key: string]: unknown };
};

export type WireContent =
  | { type: 'text'; text: string }
  | { type: 'reasoning'; text: string; time?: { created: number; completed?: number } }
  | { type: 'tool'; id: string; name: string; state: WireToolState; time: { created: number; ran?: number; completed?: number } };

/** What the agent's reply means to the answer that it was asked about. With neither word the person reads both. */
export interface ReplyWords {
  /** All of a reply that leaves the answer as it is. */
  unchanged: string;
  /** Before a new answer that takes the place of the old one. */
  anew: string;
}

/**
 * The application's question about an answer, kept with the note that asks it. What comes of it is settled when the turn that
 * it began has ended, and is written with the messages concerned: whoever reads the chat only applies that.
 */
export interface WireQuestion extends ReplyWords {
  /** The messages that hold the answer. */
  about: string[];
  /** `failed`: the work that it led to broke off. A note that has the agent carry on may settle it yet. */
  outcome?: 'stands' | 'answered' | 'failed';
}

/** What the words of a message are to the person: the answer that they have, whatever work follows it, or nothing that they read. */
export type Standing = 'stands' | 'withheld';

/** One record per person's message, per model step, per summary and per turn that ended badly. */
export type WireMessage =
  | { id: string; type: 'user'; text: string; files?: { uri?: string; name: string; mime: string }[]; question?: WireQuestion; time: { created: number } }
  | {
      id: string;
      type: 'assistant';
      model: { id: string };
      agent: string;
      finish?: string;
      content: WireContent[];
      /** Tokens of this step alone; `input` leaves out what came from the cache. */
      tokens?: WireTokens;
      snapshot?: { files?: string[] };
      standing?: Standing;
      continues?: true;
      time: { created: number; completed?: number };
    }
  | { id: string; type: 'compaction'; summary?: string; time: { created: number } }
  /** Stands where turns were taken back: their first words, and when they began. */
  | { id: string; type: 'undone'; text: string; since: number; removed?: number; time: { created: number } }
  | { id: string; type: 'idle'; outcome: 'failed' | 'interrupted'; error?: WireError; time: { created: number } };

export interface WireDiff {
  file: string;
  status: 'added' | 'modified' | 'deleted' | 'moved';
  /** Where a moved file was. */
  from?: string;
  additions: number;
  deletions: number;
  patch: string;
}

export interface WirePermissionRequest {
  id: string;
  sessionID: string;
  action: string;
  resources: string[];
  /** Patterns an "always" answer remembers. */
  save: string[];
  message?: string;
  metadata?: Omit<ApprovalDetails, 'input' | 'file'> & { input?: Record<string, unknown> };
  toolCallID?: string;
}

export interface WireFormField {
  key: string;
  type: 'string' | 'multiselect';
  title?: string;
  description?: string;
  required?: boolean;
  custom?: boolean;
  options?: { value?: string; label: string; description?: string; recommended?: boolean; harmless?: boolean }[];
}

export interface WireForm {
  id: string;
  sessionID: string;
  title?: string;
  metadata: { kind: 'question' };
  fields: WireFormField[];
  toolCallID?: string;
}

export type WireMcpStatus = { name: string; status: { status: 'pending' | 'connected' | 'failed' | 'disabled'; error?: string } };
export interface WireShell {
  id: string;
  command: string;
  metadata: { sessionID: string };
  time: { started: number };
  /** The command itself has ended; what it left running, such as a server, goes on until somebody stops it. */
  lasting?: true;
}
export interface WirePty {
  id: string;
  pid?: number;
  status: 'running' | 'exited';
  cwd: string;
  title: string;
}
export interface WireSkill {
  id: string;
  name: string;
  description: string;
}

// --- event stream --------------------------------------------------------------------------

type Of<T extends string, D> = { type: T; created: number; data: { sessionID: string } & D };
type Step = { assistantMessageID: string };
type Ordinal = Step & { ordinal: number };
type Call = Step & { id: string };

/**
 * Order within a turn: execution.started, then for each model step step.started, text and reasoning (deltas, then ended),
 * tool.input.started, tool.called, permission.asked/replied, tool.success or tool.failed, step.ended, usage.updated;
 * exactly one execution end frame last, sent after the stored messages are complete.
 */
export type EngineFrame =
  | Of<'session.created', { location: { directory: string }; model?: { id: string }; agent?: string; parentID?: string; title: string }>
  | Of<'session.renamed', { title: string }>
  | Of<'session.model.selected', { model: { id: string } }>
  | Of<'session.agent.selected', { agent: string }>
  | Of<'session.deleted', object>
  | Of<'session.execution.started', object>
  | Of<'session.execution.succeeded', object>
  | Of<'session.execution.failed', { error: WireError }>
  | Of<'session.execution.interrupted', { reason: string }>
  | Of<'session.step.started', Step & { model: { id: string }; standing?: Standing; continues?: true }>
  | Of<'session.step.ended', Step & { files?: string[] }>
  | Of<'session.step.failed', Step & { error: WireError }>
  | Of<'session.retry.scheduled', { attempt: number; at: number; delay: number; error: WireError }>
  | Of<'session.text.delta' | 'session.reasoning.delta', Ordinal & { delta: string }>
  | Of<'session.text.ended' | 'session.reasoning.ended', Ordinal & { text: string }>
  | Of<'session.tool.input.started', Call & { name: string }>
  | Of<'session.tool.called', Call & { name: string; input: Record<string, unknown> }>
  | Of<'session.tool.success', Call & { content: WireToolContent[]; metadata?: WireToolState['metadata'] }>
  | Of<'session.tool.failed', Call & { error: WireError; content?: WireToolContent[]; metadata?: WireToolState['metadata'] }>
  /** Running total of the chat. */
  | Of<'session.usage.updated', { tokens: WireTokens }>
  | Of<'session.compaction.started', { reason: string }>
  | Of<'session.compaction.ended', object>
  | Of<'session.compaction.failed', { error: WireError }>
  | Of<'session.revert.committed', object>
  | Of<'permission.asked', Omit<WirePermissionRequest, 'sessionID'>>
  | Of<'permission.replied', { requestID: string; reply: string; decision: string }>
  | Of<'form.created', { form: WireForm }>
  | Of<'form.replied' | 'form.cancelled', { id: string; formID: string }>
  | { type: 'mcp.tools.changed'; created: number; data: { directory?: string; server?: string } };
