/** What a window shows until its first real page loads. */
export const blankPage = (title: string, color: string) =>
  `data:text/html,${encodeURIComponent(`<title>${title.replace(/[<&]/g, '')}</title><body style="background:${color.replace(/[^#\w(),.% ]/g, '')}">`)}`;
