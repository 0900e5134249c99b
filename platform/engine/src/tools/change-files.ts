/*
 * Builds the write and edit tools, which differ mainly in the callback that makes the new text.
 * Both run it through one shared routine, which resolves the path, loads the file, has the
 * callback make the result, asks for consent with the difference, and saves only if the file still
 * holds what that difference was made from. Turns are taken twice: by chat and path around the
 * whole change, and by path alone around the last check and the save. The record of seen content
 * decides whether a write may replace a file, and is updated after saving.
 */
import { openInOffice, versionOf } from '@agent-vantle/system/files';
import { type Tool, type ToolContext, ToolError, type ToolResult } from '../tool';
import { fileChange } from './file-change';
import { FILE, FILE_NAMES, schema, text } from './input';
import { reach } from './places';
import { replaceText } from './replace-text';
import type { Seen } from './seen';
import { contentOf, createTurns, decode, encode, readable, replaceFile, type TextFile, unfitting } from './text-file';

/** Writing and editing share the way from a path to a saved file: consent with the change in view, then all or nothing. */
export function changeTools(skills: readonly string[], seen: Seen): Tool[] {
  const inTurn = createTurns();

  async function change(
    context: ToolContext,
    path: string,
    wanted: { from: string | null; to: string },
    make: (before: TextFile | null, name: string, exists: boolean) => { after: TextFile; said: string },
  ): Promise<ToolResult> {
    // Null alone marks a whole write. An edit passes its oldString even when that is empty, so a
    // test for falsiness would mistake it for one.
    const isWhole = wanted.from === null;
    const place = await reach(context, path, { skills, change: wanted });
    // Another chat's unanswered question must not hold up this one: only its saving does.
    return inTurn(`${context.sessionID} ${place.path}`, async () => {
      context.signal.throwIfAborted();
      const load = () =>
        contentOf(place.path).catch((error) => {
          throw readable(error, place.name);
        });
      const data = await load();
      const isOpen = data && openInOffice(place.path);
      if (isOpen) throw new ToolError(isOpen, 'file_open');
      // A missing or an empty file counts as known, since a write can destroy nothing there.
      const isKnown = !data?.length || seen.isCurrent(context.sessionID, place.path, data, context.began);
      if (isWhole && !isKnown) {
        throw new ToolError(
          `${place.name} is there already, and you have not seen it as it is now, so nothing was saved. Read it, and keep what is new in it.`,
          'file_changed',
        );
      }
      // Null stands for a missing file as well as for bytes that do not decode as text. That is
      // why make also gets the exists flag: write can then say "Replaced", while edit refuses
      // both.
      const before = data && decode(data);
      const { after, said } = make(before, place.name, data !== null);
      const shown = fileChange(place.name, data && (before?.text ?? ''), after.text);
      // The result is not looked at, so a refusal stops the change only by throwing. It is awaited
      // outside the turn for the path alone.
      await context.permit({ action: 'edit', resources: [place.name], save: ['*'], metadata: { files: [shown] } });

      context.signal.throwIfAborted();
      await inTurn(place.path, async () => {
        // The person may have taken minutes to agree, and agreed to this change of that content.
        const version = versionOf(place.path);
        // Read after the version is taken. In the other order, a change landing between the two
        // would leave equal content and a fresh version, and would be overwritten.
        const now = await load();
        // Two absences are the same. A file that appeared or vanished during the question counts
        // as changed.
        const isSame = data === null ? now === null : now?.equals(data);
        // Runs once here and is handed to replaceFile too, so that it can be repeated closer to
        // the replacement.
        const check = () => {
          if (isSame && versionOf(place.path) === version) return;
          throw new ToolError(
            `${place.name} was changed by someone else meanwhile, so nothing was saved. Read it again and repeat the change.`,
            'file_changed',
          );
        };
        check();
        const saved = encode(after);
        await replaceFile(place.path, saved, check).catch((error) => {
          throw readable(error, place.name);
        });
        // An edit shows the chat nothing of what others wrote beside it.
        if (isKnown) seen.note(context.sessionID, place.path, saved);
        await context.wrote([place.path]);
      });
      return { content: [{ type: 'text', text: `${said} (+${shown.additions} -${shown.deletions} lines)` }] };
    });
  }

  return [
    {
      name: 'write',
      otherNames: { filePath: FILE_NAMES, content: ['text', 'contents', 'file_text'] },
      action: 'edit',
      description: `Writes a whole file: creates it, with the folders it needs, or replaces all it held.

- To change part of a file use edit. Read an existing file before you replace it.
- One answer has a size limit, and a write cut off there is lost. Write more than about 800 lines in parts: end the first with a marker line, then put each next part in the marker's place with edit.`,
      parameters: schema({ filePath: FILE, content: { type: 'string' } }, ['filePath', 'content']),
      async run(input, context) {
        const content = text(input, 'content');
        const make = (before: TextFile | null, name: string, exists: boolean) => {
          const after: TextFile = { text: content, encoding: before?.encoding ?? 'utf8' };
          // Keeps the encoding of the old file where the new text fits it, else turns to UTF-8. An
          // edit throws in that case instead of converting.
          return { after: unfitting(after) ? { text: content, encoding: 'utf8' as const } : after, said: exists ? `Replaced ${name}` : `Wrote ${name}` };
        };
        return change(context, text(input, 'filePath'), { from: null, to: content }, make);
      },
    },
    {
      name: 'edit',
      otherNames: { filePath: FILE_NAMES, oldString: ['old_str', 'old_text'], newString: ['new_str', 'new_text'] },
      action: 'edit',
      description: `Replaces an exact piece of text in a file.

- Read the file first. Copy "oldString" from it exactly, with indentation, but without the line numbers that read puts before each line.
- It must be in the file exactly once: take in lines around it until it is, or set "replaceAll".
- Several changes of one file can go in one step, one call each, in order.`,
      parameters: schema(
        {
          filePath: FILE,
          oldString: { type: 'string' },
          newString: { type: 'string', description: 'Empty to delete.' },
          replaceAll: { type: 'boolean', description: 'Change every occurrence.' },
        },
        ['filePath', 'oldString', 'newString'],
      ),
      async run(input, context) {
        const from = text(input, 'oldString');
        const to = text(input, 'newString');
        const all = input.replaceAll === true;
        return change(context, text(input, 'filePath'), { from, to }, (before, name) => {
          if (!before) throw new ToolError(`${name} does not exist or is no text file: edit changes existing text. Use write to create a file.`, 'not_found');
          const { text: changed, lines } = replaceText(before.text, { from, to, all, name });
          // The spread carries the old encoding over, so an edit does not convert the file.
          const after = { ...before, text: changed };
          const stranger = unfitting(after);
          if (stranger) {
            throw new ToolError(
              `${name} is saved in an older encoding (Windows-1252) that has no "${stranger}", so nothing was changed. Use other characters, or save the whole file anew with write.`,
              'encoding',
            );
          }
          return {
            after,
            said: lines.length === 1 ? `Changed ${name} at line ${lines[0]}` : `Changed ${name} in ${lines.length} places`,
          };
        });
      },
    },
  ];
}
