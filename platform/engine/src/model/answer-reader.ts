/*
 * Takes the parsed chunks of one model answer in order and hands reasoning, text and tool call
 * input to the listener as they arrive. The finish reason and token counts are held back until
 * `end`, which is meant to follow the last `read`. Errors sent by the service, unreadable data and
 * endless repetition are thrown out of `read`.
 */
import type { WireTokens } from '@agent-vantle/contract/wire';
import { type CallPiece, createCallSorter } from './call-pieces';
import type { ModelEnd, ModelListener } from './client';
import { broken, failureFrom, ModelFailure } from './failure';
import { createRepetitionWatch } from './repetition';

type Piece = { type?: string; text?: string | null; thinking?: string | { text?: string }[]; summary?: string };

interface Delta {
  content?: string | Piece[] | null;
  reasoning_content?: string | null;
  reasoning?: string | null;
  reasoning_details?: Piece[] | null;
  tool_calls?: CallPiece[] | null;
}

interface Chunk {
  object?: string;
  error?: unknown;
  usage?: {
    prompt_tokens?: number;
    completion_tokens?: number;
    prompt_tokens_details?: { cached_tokens?: number } | null;
    completion_tokens_details?: { reasoning_tokens?: number } | null;
  } | null;
  /** A service that does not stream sends the whole answer as `message`. */
  choices?: { finish_reason?: string | null; error?: unknown; delta?: Delta | null; message?: Delta | null }[];
}

const WORDS_LIMIT = 6000;
const INPUT_LIMIT = 24_000;

/**
 * Cached tokens are taken out of the input: 1000 prompt tokens with 800 cached give 200 input and
 * 800 read. A service that reports more cached than prompt tokens gets 0, not a negative count.
 * Reasoning tokens are not subtracted from the output.
 */
function tokensFrom(usage: NonNullable<Chunk['usage']>): WireTokens {
  const read = usage.prompt_tokens_details?.cached_tokens ?? 0;
  return {
    input: Math.max(0, (usage.prompt_tokens ?? 0) - read),
    output: usage.completion_tokens ?? 0,
    reasoning: usage.completion_tokens_details?.reasoning_tokens ?? 0,
    cache: { read },
  };
}

/** Services name the model's reasoning differently, and some send it under two names at once. */
function wordsOf({ content, reasoning_content, reasoning, reasoning_details }: Delta): { text: string; reasoning: string } {
  const pieces = Array.isArray(content) ? content : [];
  const thoughts = pieces.flatMap(({ thinking }) => (Array.isArray(thinking) ? thinking.map((each) => each.text ?? '') : (thinking ?? '')));
  const details = (reasoning_details ?? []).map((each) => each.text ?? each.summary ?? '');
  // Thinking pieces are left out of the text, as they count as reasoning. The first reasoning
  // source that isn't empty wins; joining them would repeat the thoughts of services that send
  // them twice.
  return {
    text: typeof content === 'string' ? content : pieces.map((each) => (each.type === 'thinking' ? '' : (each.text ?? ''))).join(''),
    reasoning: reasoning_content || reasoning || details.join('') || thoughts.join(''),
  };
}

/** Makes one sense of the many ways in which services send an answer. */
export function createAnswerReader(listener: ModelListener): { read(data: unknown): void; end(): Partial<ModelEnd> } {
  // The sorter and the watches remember earlier pieces, so each answer needs a reader of its own.
  const sort = createCallSorter();
  const repeats = { text: createRepetitionWatch(WORDS_LIMIT), reasoning: createRepetitionWatch(WORDS_LIMIT), input: createRepetitionWatch(INPUT_LIMIT) };
  let finish: string | undefined;
  let tokens: WireTokens | undefined;

  // Called before the listener, which therefore never gets the piece that trips the watch.
  const watch = (kind: keyof typeof repeats, text: string) => {
    if (repeats[kind](text)) throw broken('The model repeated itself without end.', 'model_repetition');
  };

  return {
    read(data) {
      if (!data || typeof data !== 'object') throw broken('The model sent an answer that cannot be read.', 'model_stream');
      const chunk = data as Chunk;
      const choice = chunk.choices?.[0];
      if (chunk.error || choice?.error || chunk.object === 'error') throw failureFrom(choice?.error ? choice : chunk);
      // Later counts replace earlier ones and are not added up. Usage without prompt tokens, or
      // with 0, leaves the last count standing.
      if (chunk.usage?.prompt_tokens) tokens = tokensFrom(chunk.usage);
      const delta = choice?.delta ?? choice?.message;
      if (delta) {
        const { text, reasoning } = wordsOf(delta);
        if (reasoning) {
          watch('reasoning', reasoning);
          listener.reasoning(reasoning);
        }
        if (text) {
          watch('text', text);
          listener.text(text);
        }
        // The position within this chunk helps the sorter where a service sends no index: a named
        // piece at position 1 then begins a new call.
        delta.tool_calls?.forEach((piece, position) => {
          const { call, input } = sort(piece, position);
          watch('input', input);
          listener.call(call, { id: piece.id ?? undefined, name: piece.function?.name ?? undefined, input });
        });
      }
      // Chunks without a reason don't erase one that came before.
      if (choice?.finish_reason) finish = choice.finish_reason;
    },
    end() {
      // Thrown only here, so the listener has already received whatever text came before the
      // refusal.
      if (finish === 'content_filter') throw new ModelFailure({ type: 'content_filter', message: 'The model service declined to answer this.' }, 'stop');
      return { finish, tokens };
    },
  };
}
