/** The agent's tools for brands: the colours of a project's logos and pictures, and the guidelines book. */
import { fileURLToPath } from 'node:url';
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import type { BrandAnalyzeResult } from '../../base/page-results';
import { makeBrandBook } from '../../brand-kit/brand-book';
import { answer, offerOnly, picture, text } from '../serving';

/**
 * Registers two tools on the server it is given: one reads colours out of pictures, the other
 * makes a guidelines book. The caller supplies the picture reading as a function, while the book
 * is made here from the project folder and a folder of typefaces. Both handlers run inside answer,
 * so a failure is thrown rather than returned. Both tools are registered first, and their handles
 * then go to offerOnly together with the offered names.
 */
export interface BrandToolParts {
  /** Pictures are read in the application's own page engine. */
  analyze: (request: { dir?: string; out?: string }) => Promise<BrandAnalyzeResult>;
  /** Where the build put the books' typefaces. */
  fonts?: string;
}

/** The agent gets only the tools in `offered`. */
export function registerBrandTools(server: McpServer, folder: string, offered: string[], { analyze, fonts }: BrandToolParts): void {
  const brandAnalyze = server.registerTool(
    'brand_analyze',
    {
      title: 'Read colours from logos and pictures',
      description:
        "Reads the logo and image files of one folder (PNG, JPG, WebP, SVG) and gives their colours, suggested brand colours with contrast figures, and which pictures are too small for a full page. You see the palette as a picture. Use it before you choose colours for a brand that has a logo or photos. A file counts as a logo when its name contains 'logo', 'mark' or 'symbol'.",
      inputSchema: {
        dir: z.string().max(4096).optional().describe('The folder to read, within the project. Default: assets'),
        out: z.string().max(4096).optional().describe('Where the analysis is written. Default: work/brand'),
      },
    },
    (request) =>
      answer(async () => {
        // The picture is taken out before the rest is turned into JSON, so its data goes to the
        // agent once, as a picture, and does not swell the text.
        const { previewImage, ...result } = await analyze(request);
        return [text(JSON.stringify(result)), ...picture(previewImage)];
      }),
  );

  const brandBook = server.registerTool(
    'brand_book',
    {
      title: 'Make brand guidelines',
      description:
        "Makes a designed brand guidelines book (A4 pages in one HTML file, for render_pdf) from the brand's file, brands/<name>.json: cover, story, logo rules, colours, typefaces, pictures, uses and voice, in a design direction of its own. Called while that file is missing, it answers with the form to write it in. Use preview first to show the person cover, one application and imagery before the whole book.",
      inputSchema: {
        brand: z.string().min(1).max(4096).describe('The brand file, e.g. brands/maison-levain.json'),
        out: z.string().max(4096).optional().describe('The HTML file to write. Default: work/brand/<name>/guidelines.html'),
        preview: z.boolean().optional().describe('Three pages only.'),
      },
    },
    (request) =>
      answer(async () => {
        // Without a given folder, the typefaces are looked up beside the parent folder's other
        // contents, relative to the running module and not to the project. The result's text is
        // renamed to book because text is already the imported helper.
        const { ok, text: book } = await makeBrandBook(request, folder, fonts ?? fileURLToPath(new URL('../brand-fonts', import.meta.url)));
        // makeBrandBook reports a failure as a value with its explanation in the text; throwing it
        // takes the same way out as any other error in this handler.
        if (!ok) throw new Error(book);
        return book;
      }),
  );

  offerOnly<Extract<ToolOf<'browser'>, `brand_${string}`>>({ brand_analyze: brandAnalyze, brand_book: brandBook }, offered);
}
