/** A window's first, empty document, which stands until the application loads something into it. */
export const isBlank = (url: string) => /^data:text\/html;window=\d+/.test(url);
