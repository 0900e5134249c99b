/** The two remote-access pages. Each is one file, whose own script is the only thing that it may run. */
import { createHash } from 'node:crypto';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const here = import.meta.dirname;
const tokens = join(here, '../../../../packages/ui/src/tokens/tokens.css');

/**
 * The media part goes into the page's policy. Only the view page may play streams, while on the
 * host page media falls under default-src 'none'.
 */
const PAGES = [
  { folder: 'host', name: 'remote-host', media: '' },
  { folder: 'view', name: 'remote-view', media: ' media-src blob: mediastream:;' },
];

/**
 * Joins styles, script and policy into one HTML file per page. The shared styles are read once and
 * stand before the page's own, whose equally specific rules therefore win.
 */
export async function buildRemotePages(outdir, options) {
  await mkdir(outdir, { recursive: true });
  const common = await Promise.all([tokens, join(here, 'page.css')].map((file) => readFile(file, 'utf8')));
  await Promise.all(
    PAGES.map(async ({ folder, name, media }) => {
      const [template, style, bundle] = await Promise.all([
        readFile(join(here, folder, 'page.html'), 'utf8'),
        readFile(join(here, folder, 'page.css'), 'utf8'),
        build({ ...options, entryPoints: [join(here, folder, 'index.ts')], write: false }),
      ]);
      // A "</script" within the code would end the element too early. It is replaced before
      // hashing, because the browser hashes the text that stands in the page; the other order
      // would block the script.
      const script = bundle.outputFiles[0].text.replaceAll('</script', '<\\/script');
      const hash = createHash('sha256').update(script).digest('base64');
      const policy = `default-src 'none'; script-src 'sha256-${hash}'; style-src 'unsafe-inline';${media}`;
      const parts = {
        policy: `<meta http-equiv="content-security-policy" content="${policy}">`,
        style: `<style>${[...common, style].join('\n')}</style>`,
        script: `<script>${script}</script>`,
      };
      // Marks such as "<!-- policy -->" name the part that takes their place. The replacement is a
      // function, so a "$&" in the script is inserted as it stands and not read as a pattern.
      await writeFile(
        join(outdir, `${name}.html`),
        template.replace(/<!-- (\w+) -->/g, (_mark, part) => parts[part]),
      );
    }),
  );
}
