/** The agent looks at what it made: web pages as people will meet them, and printed documents page by page. */
import type { ToolOf } from '@agent-vantle/contract/agent-tools';
import type { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { z } from 'zod';
import type { PageCheckResult, PageProblem, PrintReport } from '../../base/page-results';
import { askApplication } from '../door';
import { answerSlowly, offerOnly, picture, text } from '../serving';

/**
 * Turns the application's reports on web pages and printed documents into short texts, with
 * pictures beside them. For a page check, the results of the single widths are first merged by
 * kind of fault, then written as lines with a limited number of examples. A print report is
 * already one list and is written out directly. The tool handlers only pass on the request, wait
 * for the application and put text and pictures together.
 */
const SHOWN_ITEMS = 5;
const SHOWN_ADVICE = 3;

/** One entry for each fault, with the widths at which it shows. */
function gather(widths: PageCheckResult['widths'], of: (result: PageCheckResult['widths'][number]) => PageProblem[] | undefined) {
  // Keyed by kind, in the order in which the kinds first appear. The message comes from the first
  // problem of a kind; later ones add only their width and items. As items are a set, an element
  // at fault on all four widths is listed once.
  const found = new Map<string, { problem: PageProblem; widths: Set<number>; items: Set<string> }>();
  for (const result of widths) {
    for (const problem of of(result) ?? []) {
      const entry = found.get(problem.kind) ?? { problem, widths: new Set<number>(), items: new Set<string>() };
      entry.widths.add(result.width);
      // Console entries have no element to point at, so their detail stands alone.
      for (const { selector, detail } of problem.items ?? []) entry.items.add(selector === 'console' ? detail : `${selector}: ${detail}`);
      found.set(problem.kind, entry);
    }
  }
  return [...found.values()];
}

/**
 * `all` is the number of widths checked and `most` the number of items shown for each entry. With
 * most = 5 and 7 distinct items, five are listed, followed by "and 2 more".
 */
function describe(entries: ReturnType<typeof gather>, all: number, most: number): string[] {
  return entries.flatMap(({ problem, widths, items }) => {
    // Widths are named only when they tell something: a fault on 2 of 4 widths gets "(at 390, 768
    // px)", one on all 4 gets nothing. A check that was not made carries no widths either.
    const where = widths.size === all || problem.kind === 'not-checked' ? '' : ` (at ${[...widths].join(', ')} px)`;
    const more = items.size - most;
    return [`- ${problem.message}${where}`, ...[...items].slice(0, most).map((item) => `  - ${item}`), ...(more > 0 ? [`  - and ${more} more`] : [])];
  });
}

/**
 * Faults alone decide between "found" and "passed"; advice is added below either heading, so a
 * page can pass and still have advice.
 */
export function checkText({ widths }: PageCheckResult): string {
  const problems = gather(widths, (result) => result.problems);
  const advice = gather(widths, (result) => result.advice);
  // Adds up the controls over all widths, so one button clicked at three widths counts as three.
  // Widths without a figure count as none.
  const tested = widths.reduce((sum, result) => sum + (result.tested ?? 0), 0);
  const seen = `${widths.map(({ width }) => width).join(', ')} px wide${tested > 0 ? `, ${tested} ${tested === 1 ? 'control' : 'controls'} clicked` : ''}`;
  const lines =
    problems.length > 0
      ? [`${problems.length} ${problems.length === 1 ? 'fault' : 'faults'} found (${seen}):`, ...describe(problems, widths.length, SHOWN_ITEMS)]
      : [`Page check passed (${seen}).`];
  if (advice.length > 0) lines.push('', 'Worth knowing, no need to check again for it:', ...describe(advice, widths.length, SHOWN_ADVICE));
  return lines.join('\n');
}

/**
 * The folder of the previews is the first preview's path without its last part:
 * work/pdf-preview/1.png gives work/pdf-preview. The `!` holds because the length is tested just
 * before.
 */
function printText({ out, pages, previews, fails }: PrintReport): string {
  return [
    `Saved: ${out}`,
    `${pages} ${pages === 1 ? 'page' : 'pages'}${previews.length > 0 ? `; each is drawn in ${previews[0]!.replace(/\/[^/]*$/, '')}` : ''}.`,
    ...(fails.length > 0
      ? ['Mend these and print again:', ...fails.map((fail) => `- ${fail}`)]
      : ['No layout faults were found. Look at the pages before you hand them over.']),
  ].join('\n');
}

export function registerPageTools(server: McpServer, folder: string, offered: string[]): void {
  const tools = {
    page_check: server.registerTool(
      'page_check',
      {
        title: 'Check a page',
        description:
          'Opens a web page that you made the way people will: on a phone, a tablet and two desktop widths, in its dark theme, with reduced motion, and clicks its controls. Gives every fault with its element, and a phone and a desktop picture: look at them for what no check can see. Pass the HTML file, or the address of a running app.',
        inputSchema: {
          path: z.string().max(4096).optional().describe('An HTML file of the project.'),
          url: z.string().max(2048).optional().describe('A page of an app that runs on this computer: http://localhost:PORT/...'),
        },
      },
      ({ path, url }, extra) =>
        answerSlowly(extra, async () => {
          // The schema leaves both fields optional, so the rule that one of them is needed is kept
          // here, before the application is asked.
          if (!path && !url) throw new Error('Give the path of an HTML file, or the url of a running app.');
          const result = await askApplication<PageCheckResult>('page-check', { folder, path, url });
          const { mobile, desktop } = result.screenshots;
          return [text(checkText(result)), ...picture(mobile), ...picture(desktop)];
        }),
    ),

    render_pdf: server.registerTool(
      'render_pdf',
      {
        title: 'Print a document to PDF',
        description:
          'Prints a designed HTML document to a PDF: one <section class="page"> for each page, with the paper size in @page. Checks that nothing spills over and no picture is missing, and shows all pages side by side.',
        inputSchema: {
          html: z.string().min(1).max(4096).describe('The HTML file.'),
          out: z.string().min(1).max(4096).describe('The PDF to write.'),
          brand: z.string().max(4096).optional().describe("A brand file whose colours take the place of the document's own."),
          preview_dir: z.string().max(4096).optional().describe('Where the pictures of the pages go. Default: work/pdf-preview'),
        },
      },
      ({ html, out, brand, preview_dir: previewDir }, extra) =>
        answerSlowly(extra, async () => {
          // The agent's preview_dir becomes previewDir, the name that is sent to the application.
          const report = await askApplication<PrintReport>('render-pdf', { folder, html, out, brand, previewDir });
          return [text(printText(report)), ...picture(report.sheet)];
        }),
    ),
  };
  // Leaves the brand_ and browser_ names out of the type, because the other two modules of this
  // server register those.
  offerOnly<Exclude<ToolOf<'browser'>, `${'brand' | 'browser'}_${string}`>>(tools, offered);
}
