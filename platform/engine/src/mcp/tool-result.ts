/*
 * Turns a tool server's answer into content for the chat, part by part, under one budget for text
 * and another for inline file data. The helpers share these counters. Text beyond its budget waits
 * until the loop is over and is then fitted as one piece, so it stands after the files. Failed
 * answers take the same path and end as a thrown error that carries the content.
 */
import type { WireToolContent } from '@agent-vantle/contract/wire';
import type { CallToolResult } from '@modelcontextprotocol/sdk/types.js';
import { partName, partsForModel, pictureType } from '../pictures';
import { ToolError, type ToolResult } from '../tool';
import { type ChatOutput, LIMIT } from '../tools/output';

/** One frame of the event stream must hold the result. */
const INLINE = 3_700_000;
/** The application's own tools limit their texts themselves: a document comes in parts of 100,000 characters. */
const OWN_LIMIT = 110_000;

/** A server's answer in the engine's terms; texts too long for the conversation go into a file. */
export async function toolResult(answer: CallToolResult, name: string, output: ChatOutput): Promise<ToolResult> {
  const content: WireToolContent[] = [];
  const limit = name.startsWith('agent-vantle-') ? OWN_LIMIT : LIMIT;
  let truncated = false;
  let inline = 0;
  let said = 0;
  /** Texts for which there is no room: together they are shortened like a single one. */
  const rest: string[] = [];
  const addText = (text: string) => {
    if (!text) return;
    // Once one text waits, all later ones do too, which keeps them in order. With a limit of
    // 110,000, texts of 100,000, 20,000 and 5,000 leave the last two waiting, though the third
    // alone would fit.
    if (rest.length || said + text.length > limit) return void rest.push(text);
    said += text.length;
    content.push({ type: 'text', text });
  };
  const addRest = async () => {
    if (!rest.length) return;
    const fitted = await output.fit(rest.join('\n\n'), name, limit);
    truncated ||= fitted.truncated;
    content.push({ type: 'text', text: fitted.text });
  };

  const addFile = async (given: string, type: string, title?: string) => {
    const bytes = Buffer.from(given, 'base64');
    // The bytes decide whether this is a picture, not the declared type; whatever yields no parts
    // goes on unchanged under that type.
    const kind = pictureType(bytes);
    const parts = kind ? await partsForModel(bytes, kind) : [];
    for (const [index, part] of parts.entries()) await addData(part.bytes.toString('base64'), part.mime, partName(title, index, parts.length));
    if (!parts.length) await addData(given, type, title);
  };

  const addData = async (data: string, mime: string, title?: string) => {
    // Counts base64 characters, four for every three bytes. A file that is saved instead adds
    // nothing, so a smaller one after it may still go inline.
    if (inline + data.length > INLINE) {
      // The ending comes from the subtype up to its first non-word character: `image/svg+xml`
      // gives `.svg`.
      const file = await output.keep(Buffer.from(data, 'base64'), name, `.${mime.split('/')[1]?.replace(/\W.*/, '') || 'bin'}`);
      content.push({ type: 'text', text: `${title ?? 'A file'} (${mime}) is too large to show here. It is saved at ${file}.` });
    } else {
      inline += data.length;
      content.push({ type: 'file', uri: `data:${mime};base64,${data}`, mime, ...(title && { name: title }) });
    }
  };

  for (const part of answer.content) {
    if (part.type === 'text') addText(part.text);
    else if (part.type === 'image' || part.type === 'audio') {
      await addFile(part.data, part.mimeType);
    } else if (part.type === 'resource_link') {
      addText(`${part.title ?? part.name}: ${part.uri}`);
    } else if ('text' in part.resource) addText(part.resource.text);
    else await addFile(part.resource.blob, part.resource.mimeType ?? 'application/octet-stream', part.resource.uri.split('/').pop());
  }
  // Must come before `addRest`, since long JSON may have to wait there as well.
  if (!content.length && !rest.length && answer.structuredContent) addText(JSON.stringify(answer.structuredContent, null, 2));
  await addRest();

  const metadata = truncated ? { truncated } : undefined;
  if (answer.isError) {
    const text = content.flatMap((part) => (part.type === 'text' ? [part.text] : [])).join('\n');
    throw new ToolError(text || 'The tool reported a failure without saying why.', 'tool_error', content, metadata);
  }
  if (!content.length) content.push({ type: 'text', text: 'Done.' });
  return { content, ...(metadata && { metadata }) };
}
