/** Has a rendered page judged by the visual audit; where a text stands on a picture, the picture is taken and shown to it. */
import { setTimeout as wait } from 'node:timers/promises';
import type { PageProblem } from '../../base/page-results';
import type { HiddenPage } from './hidden-page';

/**
 * Runs the audit script inside a hidden page and returns the findings that the page itself sorts
 * out. With `motionOnly` a single call does everything. Otherwise the audit runs first, uncertain
 * items are settled with pictures, focus issues may be added, and the whole list goes back to the
 * page for sorting. The later calls name functions without sending `script` again, so the first
 * run has to come before them.
 */
const MOST_UNCERTAIN = 12;

interface Uncertain {
  id: number;
}
interface Audit {
  issues: unknown[];
  uncertain: Uncertain[];
  meta: unknown;
}
export interface Findings {
  problems: PageProblem[];
  advice: PageProblem[];
}

export interface AuditOptions {
  script: string;
  dark?: boolean;
  focus?: boolean;
  motionOnly?: boolean;
}

/**
 * Builds source text for the page: each argument becomes a JSON literal and undefined becomes
 * null, so `call('f', 3, undefined)` gives `f(3, null)`.
 */
const call = (name: string, ...args: unknown[]) => `${name}(${args.map((arg) => JSON.stringify(arg ?? null)).join(', ')})`;

export async function visualAudit(page: HiddenPage, { script, dark = false, focus = false, motionOnly = false }: AuditOptions): Promise<Findings | null> {
  const sortOut = (issues: string, meta: unknown) => `__vantleVisualProblems(${issues}, ${JSON.stringify(meta ?? null)}, ${dark})`;
  if (motionOnly) return page.run<Findings>(`${script}\n;${sortOut('__vantleVisualMotion()', null)}`, 20_000);

  const audit = await page.run<Audit>(`${script}\n;${call('__vantleVisualAudit', { digits: 'western' })}`, 25_000);
  if (!audit) return null;
  const issues = [...audit.issues];
  for (const item of audit.uncertain.slice(0, MOST_UNCERTAIN)) {
    const box = await page.run<{ x: number; y: number; width: number; height: number }>(call('__vantleVisualBox', item.id), 3000);
    if (!box) continue;
    await page.run(call('__vantleVisualHide', item.id), 3000);
    await wait(80);
    // A failed capture becomes null instead of throwing, so the call below that passes null to
    // `__vantleVisualHide` still runs and the other items get their turn.
    const picture = await page.capture(box).catch(() => null);
    await page.run(call('__vantleVisualHide', null), 3000);
    const issue = picture && (await page.run(call('__vantleSampleBehind', `data:image/png;base64,${picture}`, item), 5000));
    if (issue) issues.push(issue);
  }
  if (focus) issues.push(...((await page.run<unknown[]>('__vantleVisualFocus()', 5000)) ?? []));
  return page.run<Findings>(sortOut(JSON.stringify(issues), audit.meta), 5000);
}
