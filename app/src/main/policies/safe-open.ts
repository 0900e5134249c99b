/** Which local files may be handed to the operating system: nothing that would run. */
import { realpathSync, statSync } from 'node:fs';

const DANGEROUS = new Set(
  (
    'exe com scr pif cpl msi msp mst msix appx gadget sys drv bat cmd lnk inf ins inx reg scf url hta chm vbs vbe js jse ws wsf wsc wsh ' +
    'ps1 ps1xml ps2 ps2xml psc1 psc2 msh msh1 msh2 mshxml msh1xml msh2xml jar sh bash zsh csh ksh command run bin appimage desktop app ' +
    'scpt scptd workflow action terminal dll so dylib'
  ).split(' '),
);

/** Scripts that Windows runs at a double click and other systems show in an editor, and installers of its own. */
const DANGEROUS_ON_WINDOWS = new Set('py pyw pyz pyzw application appref-ms msixbundle appxbundle settingcontent-ms xll jnlp'.split(' '));

/** A program needs no extension: a Mac runs such a file in a terminal. */
const isPlainProgram = (path: string) => {
  const found = statSync(path, { throwIfNoEntry: false });
  return Boolean(found?.isFile() && found.mode & 0o111);
};

function isSafeName(path: string, platform: NodeJS.Platform): boolean {
  let name = path.split(/[\\/]/).pop() ?? '';
  // Windows drops trailing dots and blanks when it opens a file: "tool.exe." runs tool.exe.
  if (platform === 'win32') name = name.replace(/[. ]+$/, '');
  const dot = name.lastIndexOf('.');
  if (dot <= 0 || dot === name.length - 1) return platform !== 'darwin' || !isPlainProgram(path);
  const extension = name.slice(dot + 1).toLowerCase();
  return !DANGEROUS.has(extension) && !(platform === 'win32' && DANGEROUS_ON_WINDOWS.has(extension));
}

function targetOf(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    // Nothing is there to be opened.
    return path;
  }
}

/** A link named like a document may lead to a program, so both names count. */
export function isSafeToOpenExternally(path: unknown, platform: NodeJS.Platform = process.platform): boolean {
  if (typeof path !== 'string' || !path.trim()) return false;
  return isSafeName(path, platform) && isSafeName(targetOf(path), platform);
}
