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

export interface PrintReport {
  out: string;
  pages: number;
  sections: number;
  overflow: number[];
  missing: string[];
  previews: string[];
  /** All pages side by side, as a JPEG in Base64. */
  sheet: string | null;
  fails: string[];
}

export interface BrandAnalyzeResult {
  analysis: string;
  preview: string | null;
  /** The palette's picture as Base64 text of a JPEG. */
  previewImage: string | null;
  suggested: { primary: string; secondary: string[]; neutrals: string[] };
  files: { file: string; role: 'logo' | 'image'; size?: [number, number]; low_res?: boolean; colours: string[] }[];
  skipped: string[];
}
