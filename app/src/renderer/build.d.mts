/** Writes `pages`, `preview` and the bridge scripts of the preview below `outdir`; `node` are the bundler's options for programs. */
export function buildPages(outdir: string, node: object): Promise<void>;
