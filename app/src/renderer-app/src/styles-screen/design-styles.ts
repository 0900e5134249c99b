/** The catalog of design styles that a person can choose for the agent's work. */
import { CATALOG } from './catalog';

export interface DesignStyle {
  id: string;
  name: string;
  category: string;
  summary: string;
  bg: string;
  fg: string;
  accent: string;
  surface: string;
  /** The web fonts that the style's pages load, the display family first. */
  fonts: readonly string[];
  fontDisplay: string;
  fontBody: string;
  radius: string;
  border: string;
  muted: string;
  accentOn: string;
  samples: readonly string[];
  dark: boolean;
  palette: readonly (readonly [name: string, colour: string])[];
  displaySize: string;
  displayWeight: number | string;
  radiusButton: string;
  do: readonly string[];
  dont: readonly string[];
}

/** Design systems modelled on the public design of well-known companies. */
export const DESIGN_STYLES: readonly DesignStyle[] = CATALOG.filter(({ category }) => category !== 'Top features');
