/** The operations of the run ledger, each built from what is known and cut to its limits. */
import { randomUUID } from 'node:crypto';
import { redact } from '../../../redact';
import type { createQueue } from './queue';
import { summary } from './summary';

/**
 * Caps in characters for the summaries of a step; an error shares the larger one with the output.
 */
export const INPUT_CAP = 500;
export const OUTPUT_CAP = 1000;
const JSON_CAP = 4000;
const MOST_AGENTS = 2000;

export interface StepFacts {
  agentId: string;
  kind: 'model' | 'tool';
  name?: string | null;
  inputSummary?: unknown;
  outputSummary?: unknown;
  status?: string;
  durationMs?: number | null;
  costUsd?: number | null;
  tokensIn?: number | null;
  tokensOut?: number | null;
  error?: unknown;
}

export interface ArtifactFacts {
  runId: string;
  agentId?: string | null;
  path: string;
  kind?: string;
  version?: number;
  size?: number;
  sha256?: string;
  storageUrl?: string;
  verified?: boolean;
}

/**
 * Trims before it cuts, and gives null for blank text, which lets callers fall back with `??`: a
 * blank role becomes `agent`.
 */
const short = (value: unknown, limit = 80): string | null => (typeof value === 'string' && value.trim() ? value.trim().slice(0, limit) : null);
/**
 * Keeps 0 as a real value; negative numbers, NaN and infinity become null.
 */
const num = (value: unknown): number | null => (typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : null);

function jsonOf(value: unknown): unknown {
  if (value === undefined || value === null) return null;
  try {
    // The text is redacted before it is measured. Too long a value is replaced whole, since a cut
    // would leave broken JSON. A value that cannot be serialised, such as a circular one, or no
    // longer parses after redaction gives null.
    const text = redact(JSON.stringify(value));
    return text.length <= JSON_CAP ? JSON.parse(text) : { truncated: true };
  } catch {
    return null;
  }
}

export function createOperations({ push }: Pick<ReturnType<typeof createQueue>, 'push'>) {
  // The last step number given to each open agent.
  const steps = new Map<string, number>();

  function nextStep(agentId: string): number {
    // Model and tool steps share one count for each agent, in the order in which they are written:
    // 1, 2, 3.
    const seq = (steps.get(agentId) ?? 0) + 1;
    steps.set(agentId, seq);
    // Agents that never end would otherwise pile up; the one that was numbered first goes.
    if (steps.size > MOST_AGENTS) steps.delete(steps.keys().next().value as string);
    return seq;
  }

  return {
    startRun({
      conversationId,
      surface,
      mode,
      outputType,
    }: {
      conversationId?: string;
      surface: 'cli' | 'desktop';
      mode?: string;
      outputType?: string;
    }): string {
      // The id is made here, so the caller can link agents to the run without waiting for the
      // service. It is returned even when the queue is off and drops the operation.
      const id = randomUUID();
      push({ op: 'startRun', id, conversationId: conversationId ?? null, surface, mode: short(mode, 40), outputType: short(outputType, 40) });
      return id;
    },
    // `parentAgentId` stays null for the agent that leads the run. The brief is summarised to 2000
    // characters, and an empty summary becomes null.
    startAgent(agent: { runId: string; parentAgentId?: string | null; role: string; model?: string | null; reasoning?: string; brief?: unknown }): string {
      const id = randomUUID();
      const { runId, parentAgentId = null, role, model, reasoning, brief } = agent;
      push({
        op: 'startAgent',
        id,
        runId,
        parentAgentId,
        role: short(role, 60) ?? 'agent',
        model: short(model),
        reasoning: short(reasoning, 20),
        brief: summary(brief, 2000) || null,
      });
      return id;
    },
    // Facts that the caller leaves out are written as null, so a step has the same fields whether
    // a model or a tool made it.
    step({ agentId, kind, name, inputSummary, outputSummary, status, durationMs, costUsd, tokensIn, tokensOut, error }: StepFacts): void {
      push({
        op: 'step',
        id: randomUUID(),
        agentId,
        seq: nextStep(agentId),
        kind,
        name: short(name),
        inputSummary: summary(inputSummary, INPUT_CAP),
        outputSummary: summary(outputSummary, OUTPUT_CAP),
        status: short(status, 20),
        durationMs: num(durationMs),
        costUsd: num(costUsd),
        tokensIn: num(tokensIn),
        tokensOut: num(tokensOut),
        error: error ? summary(error, OUTPUT_CAP) : null,
      });
    },
    // The path goes through `summary` as well, so it is shortened like other text, and `verified`
    // stays false unless the caller says otherwise.
    artifact({ runId, agentId = null, path, kind, version, size, sha256 = undefined, storageUrl, verified = false }: ArtifactFacts): void {
      push({
        op: 'artifact',
        id: randomUUID(),
        runId,
        agentId,
        path: summary(path, 300),
        kind: short(kind, 40),
        version: num(version),
        size: num(size),
        sha256: sha256 ?? null,
        storageUrl: short(storageUrl, 500),
        verified,
      });
    },
    endAgent({ agentId, status, result, totals }: { agentId: string; status: string; result?: unknown; totals?: object }): void {
      // Carries the id that `startAgent` returned, not a new one, which ties the end to its start.
      // `totals` goes in as given, while `result` is redacted and limited.
      push({ op: 'endAgent', id: agentId, status: short(status, 20) ?? 'done', result: jsonOf(result), totals: totals ?? null });
      // Its numbering is over, so the entry is freed; a step written after this would begin at 1
      // again.
      steps.delete(agentId);
    },
    endRun({ runId, status, verdict }: { runId: string; status: string; verdict?: string }): void {
      // The last argument marks it urgent: the queue is flushed without the usual delay, taking
      // along what was pushed before it.
      push({ op: 'endRun', id: runId, status, verdict: short(verdict) }, true);
    },
    event({ runId, type, payload }: { runId: string; type: string; payload?: unknown }): void {
      push({ op: 'event', id: randomUUID(), runId, type: short(type, 60) ?? 'note', payload: jsonOf(payload) });
    },
  };
}

export type Operations = ReturnType<typeof createOperations>;
