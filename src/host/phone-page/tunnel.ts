// Lends the phone's page a secure public address, without which a phone's browser doesn't listen to speech.

import { spawn, type ChildProcess } from 'node:child_process';
import { createInterface } from 'node:readline';
import { tunnelTool, type Progress, type ToolOptions } from './tunnel-tool';

export interface Tunnel {
  /** The public address while there is one, without a path. */
  address(): string | null;
  /** One start serves all who ask. Null when there is no tunnel to be had. */
  readonly _startCloudflaredTunnel: (port: number, progress: Progress) => Promise<string | null>;
  stop(): void;
}

export interface TunnelOptions extends ToolOptions {
  /** How long the program may take to name its address. */
  patience?: number;
}

export function createTunnel({ patience = 15_000, ...options }: TunnelOptions): Tunnel {
  const domain = options.settings.tunnelTool.domain.replaceAll('.', '\\.');
  // An address with a path is another one of the service, which the program names when it couldn't reach it.
  const ownAddress = new RegExp(`https://[a-z0-9-]+\\.${domain}(?![\\w./-])`);
  let running: ChildProcess | null = null;
  let address: string | null = null;
  let starting: Promise<string | null> | null = null;
  let isOver = false;

  function end(): void {
    running?.kill();
    running = null;
    address = null;
  }

  async function start(port: number, progress: Progress): Promise<string | null> {
    const tool = await tunnelTool(options, progress);
    if (!tool || isOver) return null;
    const child = spawn(tool, ['tunnel', '--url', `http://localhost:${port}`], {
      stdio: ['ignore', 'pipe', 'pipe'],
      windowsHide: true,
    });
    running = child;
    // A restored backup ends the app without a quit.
    const endWithApp = (): void => void child.kill();
    process.once('exit', endWithApp);
    child.once('close', () => process.off('exit', endWithApp));
    return new Promise((resolve) => {
      const giveUp = (): void => {
        clearTimeout(timer);
        if (running === child) end();
        resolve(null);
      };
      const timer = setTimeout(giveUp, patience);
      child.on('error', giveUp);
      child.on('exit', giveUp);
      for (const output of [child.stdout, child.stderr])
        createInterface({ input: output }).on('line', (line) => {
          const [found] = ownAddress.exec(line) ?? [];
          if (!found || address || running !== child) return;
          clearTimeout(timer);
          resolve((address = found));
        });
    });
  }

  return {
    address: () => address,
    _startCloudflaredTunnel(port, progress) {
      if (address) return Promise.resolve(address);
      starting ??= start(port, progress).finally(() => (starting = null));
      return starting;
    },
    stop() {
      isOver = true;
      end();
    },
  };
}
