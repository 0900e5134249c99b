/** Where the private Node.js lies in the tools folder. */
import { join } from 'node:path';
import { NODE_VERSION, nodeSource, type Source } from './sources';

export interface NodeDist {
  name: string;
  ext: '.zip' | '.tar.gz';
  source: Source;
  dir: string;
  /** The folder of its programs. */
  bin: string;
  node: string;
  npxCli: string;
  npmCli: string;
}

/**
 * Node.js names its Windows builds win, not win32, and the target is also the key under which
 * nodeSource looks up the digest.
 */
export function nodeDist(platform: string, arch: string, toolsHome: string): NodeDist {
  const windows = platform === 'win32';
  // What is neither win32 nor darwin counts as linux, and what is not arm64 as x64, so freebsd on
  // ia32 gives linux-x64.
  const system = windows ? 'win' : platform === 'darwin' ? 'darwin' : 'linux';
  const target = `${system}-${arch === 'arm64' ? 'arm64' : 'x64'}`;
  const name = `node-v${NODE_VERSION}-${target}`;
  const ext = windows ? '.zip' : '.tar.gz';
  const dir = join(toolsHome, 'node', name);
  const bin = windows ? dir : join(dir, 'bin');
  // On Windows node_modules lies right beside node.exe; elsewhere it is under lib.
  const npm = join(dir, ...(windows ? [] : ['lib']), 'node_modules', 'npm', 'bin');
  return {
    name,
    ext,
    source: nodeSource(target, ext),
    dir,
    bin,
    node: join(bin, windows ? 'node.exe' : 'node'),
    npxCli: join(npm, 'npx-cli.js'),
    npmCli: join(npm, 'npm-cli.js'),
  };
}
