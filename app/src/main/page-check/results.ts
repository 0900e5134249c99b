/** What a page check finds. */
export interface PageProblem {
  kind: string;
  message: string;
  count?: number;
  items?: { selector: string; detail: string }[];
}

export interface WidthResult {
  width: number;
  problems: PageProblem[];
  advice?: PageProblem[];
  /** How many controls were clicked. */
  tested?: number;
}

export interface PageCheckResult {
  widths: WidthResult[];
  /** JPEG pictures in Base64. */
  screenshots: { mobile?: string | null; desktop?: string | null };
}
