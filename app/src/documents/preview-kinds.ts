/** Which documents the window can show, and as what. Kept apart so that asking costs nothing. */
import { kindOfFile } from '@agent-vantle/contract/file-kinds';

/** The window draws these from the file itself. */
const AS_THEY_ARE = ['picture', 'drawing', 'video', 'sound', 'page'] as const;
type View = NonNullable<ReturnType<typeof kindOfFile>['view']>;
type Drawn = (typeof AS_THEY_ARE)[number];

export function kindOf(path: string): Exclude<View, Drawn> | undefined {
  const { view } = kindOfFile(path);
  return AS_THEY_ARE.some((kind) => kind === view) ? undefined : (view as Exclude<View, Drawn>);
}
