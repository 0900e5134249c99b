/** Pictures for the agent: found in the licensed library, made, put together, or handed to a connected app. */
import { extname } from 'node:path';
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import { resolveWrite, writeInProject } from '../../documents/paths';
import { askApplication } from '../door';
import { answerSlowly, offerOnly, picture, text } from '../serving';
import { pageOf } from './layout';
import { askPictures, type FoundPicture, type Pictures } from './relay';
import { upload } from './upload';

const ASPECT = z.enum(['square', 'landscape', 'portrait', 'wide', 'tall']).optional();
const SOURCE = z.string().min(1).max(8192);
/**
 * Stands in the description of media_pick and again in the answers that give addresses, where the
 * agent has just received something to save.
 */
const KEEP = 'Save a picture into the project with compose_image before a page or document uses it.';

/**
 * The wording that the service gives comes first. Without it the creator and license are joined,
 * whichever are there: creator "Ann" and license "CC BY" give "must be credited: Ann, CC BY".
 * Where no credit is due the license alone is returned, or an empty text that lines leaves out.
 */
const creditOf = ({ requiresAttribution, attribution, creator, license }: FoundPicture) =>
  requiresAttribution ? `must be credited: ${attribution?.text || [creator, license].filter(Boolean).join(', ')}` : (license ?? '');

/**
 * Drops undefined, false and empty parts, so that an absent note or credit leaves no blank line in
 * the answer.
 */
const lines = (...parts: (string | undefined | false)[]) => parts.filter(Boolean).join('\n');

/**
 * Registers every tool first and collects them in a record whose keys repeat the registered names;
 * the names in offered are applied to that record at the end. A new tool therefore needs the same
 * name in both places. Each handler does its work inside answerSlowly, and problems are raised as
 * errors there rather than returned as text.
 */
export function registerMedia(server: McpServer, offered: string[]): void {
  const tools = {
    media_search: server.registerTool(
      'media_search',
      {
        title: 'Search photos',
        description:
          'Searches a library of licensed photos and gives their ids, titles and sizes. Describe what the photo shows in a few plain English words. Then take the best one with media_pick.',
        inputSchema: {
          query: z.string().min(1).max(300),
          aspect: ASPECT,
          count: z.number().int().min(1).max(20).optional().describe('8 unless you say otherwise.'),
        },
      },
      ({ query, aspect = 'landscape', count = 8 }, extra) =>
        answerSlowly(extra, async () => {
          // The license is fixed here and is not something the agent can choose. A search without
          // an aspect asks for landscape, while media_generate passes a missing aspect on as
          // missing.
          const { items, note } = await askPictures<Pictures>('search', { query: { q: query, size: count, aspect, license: 'commercial' } });
          // The note is given with an empty result too, since it may be all that the service has
          // to say about it.
          if (items.length === 0) return lines('No photo was found. Try other or fewer words.', note);
          // Id and provider are written out because media_pick takes them back; the number in
          // front only helps to talk about a row, and no tool accepts it.
          const rows = items.map(
            (item, index) => `${index + 1}. ${item.title ?? 'Untitled'} (${item.width} x ${item.height})\n   id: ${item.id}, provider: ${item.provider}`,
          );
          return lines(...rows, note);
        }),
    ),

    media_pick: server.registerTool(
      'media_pick',
      {
        title: 'Pick a photo',
        description: `Takes one photo of a search and gives its address, and the credit where one is due. ${KEEP}`,
        inputSchema: {
          id: z.string().min(1).max(300),
          provider: z.string().max(100).optional(),
          use: z.string().max(300).optional().describe('What it is for, in a few words.'),
        },
      },
      ({ id, provider, use }, extra) =>
        answerSlowly(extra, async () => {
          // What the tool calls use travels as context. An undefined provider or use disappears
          // when the body is made into JSON, so the service sees only what was given.
          const picked = await askPictures<FoundPicture>('select', { body: { id, provider, context: use } });
          return lines(picked.imageUrl, `${picked.width} x ${picked.height}`, creditOf(picked), KEEP);
        }),
    ),

    media_generate: server.registerTool(
      'media_generate',
      {
        title: 'Generate pictures',
        description:
          "Makes pictures from a description and gives their addresses; the application shows them in the conversation. It uses the person's image allowance, so make one unless they ask for more.",
        inputSchema: {
          prompt: z.string().min(1).max(2000).describe("The person's own words, made complete: subject, setting, style, light."),
          aspect: ASPECT,
          count: z.number().int().min(1).max(4).optional(),
          intent: z.string().max(40).optional(),
        },
      },
      ({ prompt, aspect, count = 1, intent }, extra) =>
        answerSlowly(extra, async () => {
          // This goes as a POST because it has a body. Here count is 1 unless given, against 8 for
          // a search, as each picture draws on the person's allowance.
          const { items, note } = await askPictures<Pictures>('generate', { body: { prompt, aspect, count, intent } });
          return lines(...items.map(({ imageUrl }, index) => `${index + 1}. ${imageUrl}`), note, KEEP);
        }),
    ),

    media_quota: server.registerTool(
      'media_quota',
      { title: 'Image allowance', description: 'Says how many pictures can still be generated, and until when.', inputSchema: {} },
      (_asked, extra) =>
        answerSlowly(extra, async () => {
          // With neither query nor body this is a plain GET.
          const { used, limit, resetsAt } = await askPictures<{ used: number; limit: number; resetsAt?: string }>('quota');
          // The subtraction is held at zero, so 12 used of a limit of 10 reads "0 of 10" and not
          // "-2 of 10". Of an ISO time the first ten characters are the date; without resetsAt the
          // whole clause is left out.
          return `${Math.max(0, limit - used)} of ${limit} pictures are left${resetsAt ? `; the allowance renews on ${resetsAt.slice(0, 10)}` : ''}.`;
        }),
    ),

    compose_image: server.registerTool(
      'compose_image',
      {
        title: 'Compose a picture',
        description:
          'Saves a picture in the project: a photo or generated picture as it is, cut to a size, or with texts and further pictures on it. All measures are in pixels of the finished picture. Sources are files of the project or https addresses. You see the result.',
        inputSchema: {
          save_as: z.string().min(1).max(4096).describe('Path that ends in .png or .jpg.'),
          picture: SOURCE.optional().describe('Fills the whole picture.'),
          width: z.number().int().min(16).max(4096).optional().describe("The picture's own size unless you say otherwise."),
          height: z.number().int().min(16).max(4096).optional(),
          background: z.string().max(200).optional().describe('Any CSS background, where no picture covers it.'),
          pictures: z
            .array(
              z.object({
                source: SOURCE,
                x: z.number(),
                y: z.number(),
                width: z.number().positive(),
                height: z.number().positive(),
                fit: z.enum(['cover', 'contain']).optional(),
                corner: z.number().min(0).optional(),
              }),
            )
            .max(20)
            .optional(),
          texts: z
            .array(
              z.object({
                text: z.string().min(1).max(2000),
                x: z.number(),
                y: z.number(),
                width: z.number().positive().optional().describe('Longer lines wrap here.'),
                size: z.number().min(4).max(1000).describe('Height of the letters.'),
                color: z.string().max(60).optional(),
                weight: z.number().int().min(100).max(900).optional(),
                align: z.enum(['left', 'center', 'right']).optional(),
                font: z.string().max(120).optional(),
              }),
            )
            .max(40)
            .optional(),
        },
      },
      ({ save_as, ...composition }, extra) =>
        answerSlowly(extra, async () => {
          // The path and its ending are settled before pageOf loads anything, so a wrong save_as
          // costs no download and no drawing. The rest of the arguments, without save_as, already
          // have the shape of a Composition.
          const file = resolveWrite(save_as);
          // Lower case lets an ending such as .PNG through, and the comparisons further down rely
          // on it.
          const extension = extname(file).toLowerCase();
          if (!['.png', '.jpg', '.jpeg'].includes(extension)) throw new Error('save_as must end in .png or .jpg.');
          const page = await pageOf(composition);
          // The spread hands over html, width and height together, so the application draws at the
          // size that the page was laid out for. Both .jpg and .jpeg ask for jpeg. The drawing
          // comes back as base64 text.
          const drawn = await askApplication<string>('draw', { ...page, type: extension === '.png' ? 'png' : 'jpeg' });
          // The file gets the decoded bytes, while the answer below reuses the same base64 text,
          // so the agent sees the very picture that was saved.
          writeInProject(file, Buffer.from(drawn, 'base64'));
          // The size is that of the page, not of the request: it tells the agent which side was
          // derived, or that a very large picture was scaled down.
          return [text(`Saved: ${file}\n${page.width} x ${page.height} pixels`), ...picture(drawn, extension === '.png' ? 'image/png' : 'image/jpeg')];
        }),
    ),

    connector_upload: server.registerTool(
      'connector_upload',
      {
        title: 'Upload a file to a connected app',
        description: "Sends a file of the project to the upload address that a connected app's own tool gave for it.",
        inputSchema: {
          path: z.string().min(1).max(4096),
          url: z.string().min(1).max(8192).describe('The upload address, exactly as given.'),
          method: z.enum(['PUT', 'POST']).optional().describe('PUT unless the app says otherwise.'),
        },
      },
      ({ path, url, method = 'PUT' }, extra) => answerSlowly(extra, async () => lines('The file was uploaded.', await upload(path, url, method))),
    ),
  };
  // Has to come after all registrations, since it works on the finished record. The type argument
  // ties the names to the media tools of the contract.
  offerOnly<ToolOf<'media'>>(tools, offered);
}
