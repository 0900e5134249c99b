/** Tells the agent which design system the person chose for a chat: in full once, then as a reminder. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HostState } from '../state';
import { abilitiesOf } from './abilities';

/**
 * The style becomes a folder name in a path. A value with a dot, a slash or a capital letter fits
 * no style and gives an empty text before any path is built.
 */
const STYLE_ID = /^[a-z0-9-]{2,40}$/;
const SKILL = 'design-styles';

const INSTRUCTION =
  'Paste tokens.css as the first :root rules of the first <style> element. Use only its variables for colour, type, radius and spacing, ' +
  'and load only the web fonts named in its --font-display and --font-body. Follow DESIGN.md exactly, not your own taste. ' +
  "Use the person's own content and brand name, never another company's logo, name or text, and never mention the style package.";

const TEMPLATE =
  'For a website or landing page start from the template given below: keep its layout, sections, tokens and motion, replace the sample brand, ' +
  "copy and numbers with the person's, put real images where it marks data-slot, and drop or repeat sections only as the content needs.";

export type DesignStyle = (chat: string, style: string | undefined) => Promise<string>;

export function createDesignStyle(state: HostState): DesignStyle {
  const { appResources, resourcesDir } = state.options;
  // Holds the last style given in full per chat, in memory only. After a restart the next message
  // carries the full text again.
  const given = new Map<string, string>();

  return async (chat, style) => {
    if (!style || !STYLE_ID.test(style)) return '';
    const folder = join(appResources ?? resourcesDir ?? '', 'skills', SKILL, 'styles', style);
    // A file that cannot be read gives `null` instead of an error, so one missing file does not
    // lose the other two.
    const read = (name: string) => readFile(join(folder, name), 'utf8').catch(() => null);
    const [design, tokens, template] = await Promise.all([read('DESIGN.md'), read('tokens.css'), read('template.html')]);
    // The template may be absent; the other two files may not. Neither answer in this branch is
    // noted in `given`, so the files are looked for again with the next message.
    if (design === null || tokens === null) {
      // The application's resources are not where the agent finds its skills.
      if (!abilitiesOf(state)(SKILL)) {
        return `The person chose the design style "${style}" for this chat, but its files are missing on this computer. Tell them so in one sentence and work without it.`;
      }
      return (
        `The person chose the design style "${style}" for this chat. Before you build, load the ${SKILL} skill ` +
        `and read DESIGN.md and tokens.css of that style. ${INSTRUCTION}`
      );
    }
    // Only the latest style counts: after A, then B, a return to A sends A in full again.
    if (given.get(chat) === style) {
      return (
        'Keep building exactly on the design system given earlier in this chat. When its DESIGN.md and tokens.css are no longer in view, ' +
        `read them again in ${folder}. ${INSTRUCTION}`
      );
    }
    given.set(chat, style);
    // The files are cut to 24,000, 12,000 and 120,000 characters, which bounds what one message
    // can carry. Without a template, both its instruction and its section are left out.
    return [
      `The person chose this design system for the chat: build every page, slide and visual exactly on it. For slides, give "${style}" as the theme. ${INSTRUCTION}${template ? ` ${TEMPLATE}` : ''}`,
      '<design_md>',
      design.slice(0, 24_000),
      '</design_md>',
      '<tokens_css>',
      tokens.slice(0, 12_000),
      '</tokens_css>',
      ...(template ? ['<template_html>', template.slice(0, 120_000), '</template_html>'] : []),
    ].join('\n');
  };
}
