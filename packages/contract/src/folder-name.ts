/** A folder's name from the first words of a task: what the window suggests is what the main process creates. */
export function suggestedFolderName(text: string): string {
  return (
    text
      .replace(/[\\/:*?"<>|\u0000-\u001f]+/g, ' ')
      .split(/\s+/)
      .filter(Boolean)
      .slice(0, 6)
      .join(' ')
      .slice(0, 48)
      // The cut may fall into a character of two units.
      .replace(/[\ud800-\udbff]$/, '')
      // A name that begins with a full stop is hidden, one that ends with a comma looks cut off.
      .replace(/^[. ]+|[\s.,;!…(–—-]+$/g, '')
  );
}
