/** Studying a program or a website before building an own version: the analysis tools join the agent, and a site opens in a window of its own. */
import type { ChildProcess } from 'node:child_process';
import type { Orphans } from './orphans';
import type { Tools } from './programs';
import { type AnalysisBrowser, createAnalysisBrowser } from './skills/analysis-browser';
import type { Parts, Subsystem } from './subsystem';
import type { McpServerEntry } from './vantle/host/options';

const SERVER = 'agent-vantle-reverse';

export interface Study extends Subsystem {
  /** The agent's tool servers for it; none until a study is started. */
  servers(): McpServerEntry[];
  /** Called when they have changed, before the study goes on. */
  onChange(listener: () => Promise<void>): void;
}

type StudyParts = Pick<Parts, 'config' | 'requests' | 'log'> & {
  tools: Pick<Tools, 'analysisServer' | 'hasAnalysis'> & { engines: Pick<Tools['engines'], 'ensureNode'> };
  orphans: Pick<Orphans, 'adopt'>;
  browser?: AnalysisBrowser;
};

function publicPage(address: string): string | null {
  if (!URL.canParse(address)) return null;
  const { protocol, username, password, href } = new URL(address);
  return ['http:', 'https:'].includes(protocol) && !username && !password ? href : null;
}

export function createStudy({ config, requests, log, tools, orphans, browser }: StudyParts): Study {
  const adopt = (child: ChildProcess) => void orphans.adopt(child, 'browser');
  const { openForAnalysis, closeAnalysisBrowser } = browser ?? createAnalysisBrowser({ home: config.HOME, adopt });
  let changed = async () => {};

  // They are worth their place among the agent's tools only while somebody studies something.
  if (config.read().reverseEngineer === true) {
    config.write({ reverseEngineer: false });
    log('Reverse engineer tools off until a study is started.');
  }

  async function enable(): Promise<void> {
    // Without tools of its own, the skill studies what is public with those that the agent has anyway.
    if (!tools.hasAnalysis) return;
    await tools.engines.ensureNode(log);
    config.write({ reverseEngineer: true });
    await changed();
  }

  requests.handleRuntime('vantle:reverse:enable', async () => {
    await enable();
    return true;
  });
  requests.handleRuntime('vantle:reverse:website', async (address) => {
    const page = publicPage(address);
    if (!page) return { error: 'bad-url' as const };
    await enable();
    const opened = await openForAnalysis(page);
    // Only the analysis tools can use its address; without them the window is for the person to watch along.
    return 'browser' in opened && !tools.hasAnalysis ? { browser: opened.browser } : opened;
  });

  return {
    servers() {
      const server = config.read().reverseEngineer === true ? tools.analysisServer(SERVER) : null;
      return server ? [server] : [];
    },
    onChange(listener) {
      changed = listener;
    },
    stop: closeAnalysisBrowser,
  };
}
