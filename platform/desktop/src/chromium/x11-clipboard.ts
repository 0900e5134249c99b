// Reads what is copied straight from the display. Asking Chromium would give a page the keyboard for a moment each time,
// and some programs look every other second.
import { openDisplay } from './x11-display';

const ANSWER_MS = 1000;
const MOST_WORDS = 1024 * 1024;

/** Undefined when the text comes in a way that only a browser understands. */
export async function readDisplayClipboard(address: string): Promise<string | undefined> {
  const { client, root, atoms } = await openDisplay(address);
  const owner = await new Promise<number>((resolve, reject) =>
    client.GetSelectionOwner(atoms.CLIPBOARD, (error, window) => (error ? reject(error) : resolve(window))),
  );
  if (!owner) return '';
  const asking = client.AllocID();
  client.CreateWindow(asking, root, -10, -10, 1, 1);
  try {
    const property = await new Promise<number | undefined>((resolve) => {
      const settle = (answer?: number) => {
        clearTimeout(impatient);
        client.off('event', hear);
        resolve(answer);
      };
      const hear = (event: { name: string; requestor?: number; property?: number }) => {
        if (event.name === 'SelectionNotify' && event.requestor === asking) settle(event.property);
      };
      const impatient = setTimeout(settle, ANSWER_MS);
      client.on('event', hear);
      client.ConvertSelection(asking, atoms.CLIPBOARD, atoms.UTF8_STRING, atoms.CLIPBOARD, 0);
    });
    if (property === undefined) return undefined;
    // What is copied has no text, as a picture has none.
    if (!property) return '';
    const { type, data } = await new Promise<{ type: number; data: Buffer }>((resolve, reject) =>
      client.GetProperty(0, asking, property, 0, 0, MOST_WORDS, (error, found) => (error ? reject(error) : resolve(found))),
    );
    return type === atoms.UTF8_STRING ? data.toString('utf8') : undefined;
  } finally {
    client.DestroyWindow(asking);
  }
}
