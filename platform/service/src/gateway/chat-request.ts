/** The parts of a chat request that the scripted model looks at. */

export interface ChatMessage {
  role: string;
  content?: unknown;
  tool_call_id?: string;
  tool_calls?: { id: string; function: { name: string; arguments: string } }[];
}

export interface ToolSpec {
  name: string;
  properties: string[];
}

export interface ChatRequest {
  model: string;
  stream: boolean;
  messages: ChatMessage[];
  tools: ToolSpec[];
}

export function contentText(content: unknown): string {
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content
    .map((part) => part?.text)
    .filter((text) => typeof text === 'string')
    .join('\n');
}

export function readChatRequest(body: unknown): ChatRequest | null {
  const raw = body as {
    model?: unknown;
    stream?: unknown;
    messages?: unknown;
    tools?: { function?: { name?: string; parameters?: { properties?: object } } }[];
  };
  if (!raw || typeof raw.model !== 'string' || !Array.isArray(raw.messages) || raw.messages.length === 0) return null;
  const tools = Array.isArray(raw.tools) ? raw.tools : [];
  return {
    model: raw.model,
    stream: raw.stream === true,
    messages: raw.messages.filter((message) => message && typeof message.role === 'string'),
    tools: tools.flatMap((tool) =>
      tool.function?.name ? [{ name: tool.function.name, properties: Object.keys(tool.function.parameters?.properties ?? {}) }] : [],
    ),
  };
}

/** Notes that the application adds for the model. */
export const HIDDEN = /<(work_mode|harness_note|system-reminder)>[\s\S]*?(?:<\/\1>|$)/g;

/** What the person asked last, without such notes. */
export function personsRequest(messages: ChatMessage[]): { text: string; index: number } {
  for (let index = messages.length - 1; index >= 0; index -= 1) {
    const message = messages[index]!;
    if (message.role !== 'user') continue;
    const text = contentText(message.content).replace(HIDDEN, '').split('\n\nAttached private workspace files (')[0]!.trim();
    // Pictures of tools come in a message of their own, right after the tools' answers.
    const picture = messages[index - 1]?.role === 'tool' && /^Pictures? .*\bfrom \S+.*:$/m.test(text);
    if (text && !picture) return { text, index };
  }
  return { text: '', index: -1 };
}
