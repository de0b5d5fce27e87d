// Keeps the computer awake, and tells when it slept or changed between battery and mains.

import { spawn } from 'node:child_process';
import type { PowerChange, Shell } from './index';
import { connectBus, SYSTEM_BUS, type Bus } from './linux/bus';
import { powerShell } from './run';

type Power = Shell['power'];
type What = Parameters<Power['keepAwake']>[0];
type Command = [program: string, args: string[]];

/** Starts a program that lasts until the answer is called or this process ends. */
export type Hold = (...command: Command) => () => void;

export interface PowerOptions {
  platform?: NodeJS.Platform;
  /** Asks the window; fails when there is none. */
  isOnBattery: () => Promise<boolean>;
  hold?: Hold;
  systemBus?: () => Promise<Bus>;
  sessionBus?: () => Promise<Bus>;
  now?: () => number;
}

/** A clock that is looked at this often and has gone on by more than that stood still with the computer. */
const LOOK = 10_000;
const JUMP = 60_000;

export function createPower({
  platform = process.platform,
  isOnBattery,
  hold = holdProgram,
  systemBus = () => connectBus(SYSTEM_BUS),
  sessionBus = connectBus,
  now = Date.now,
}: PowerOptions): Power & { readonly tell: (change: PowerChange) => void } {
  const listeners: ((change: PowerChange) => void)[] = [];
  const tell = (change: PowerChange): void => listeners.forEach((heard) => heard(change));

  async function watchSleep(): Promise<void> {
    if (platform === 'linux')
      try {
        const bus = await systemBus();
        await bus.listen('org.freedesktop.login1.Manager.PrepareForSleep', (falling) =>
          tell(falling ? 'sleep' : 'wake'),
        );
        await bus.closed;
      } catch {
        // A desktop without it is watched by the clock.
      }
    let last = now();
    setInterval(() => {
      if (now() - last > JUMP) tell('wake');
      last = now();
    }, LOOK).unref();
  }

  return {
    tell,
    isOnBattery: () => isOnBattery().catch(() => false),
    keepAwake(what) {
      const release = hold(...awake(what, platform));
      // The system's own hold doesn't keep a Linux desktop from switching the screen off.
      const screen = platform === 'linux' && what === 'display' ? sessionBus().then(keepLit) : null;
      screen?.catch(() => undefined);
      return () => {
        release();
        screen?.then((bus) => bus.close()).catch(() => undefined);
      };
    },
    onChange(callback) {
      if (listeners.push(callback) === 1) void watchSleep();
    },
  };
}

/** The screen stays lit until the connection closes. */
async function keepLit(bus: Bus): Promise<Bus> {
  const name = 'org.freedesktop.ScreenSaver';
  const why = 'Working on your family’s archive';
  try {
    await bus.call(name, '/org/freedesktop/ScreenSaver', `${name}.Inhibit`, 'ss', 'Kinhaven', why);
    return bus;
  } catch (error) {
    bus.close();
    throw error;
  }
}

function awake(what: What, platform: NodeJS.Platform): Command {
  if (platform === 'darwin')
    return ['caffeinate', [what === 'display' ? '-di' : '-i', '-w', String(process.pid)]];
  if (platform === 'win32')
    return powerShell(`
      $state = Add-Type -Name State -Namespace Kinhaven -PassThru -MemberDefinition '
        [DllImport("kernel32.dll")] public static extern uint SetThreadExecutionState(uint flags);'
      [void]$state::SetThreadExecutionState(${what === 'display' ? '2147483651' : '2147483649'})
      [void][Console]::In.ReadLine()`);
  const why = ['--who=Kinhaven', '--why=Working on your family’s archive'];
  return ['systemd-inhibit', ['--what=idle:sleep', '--mode=block', ...why, 'cat']];
}

const holdProgram: Hold = (program, args) => {
  // The programs end when their input does: with this process, however that ends.
  const child = spawn(program, args, { stdio: ['pipe', 'ignore', 'ignore'], windowsHide: true });
  child.on('error', (error) => console.error('The computer can’t be kept awake:', error.message));
  child.stdin.on('error', () => undefined);
  child.unref();
  return () => {
    child.stdin.end();
    child.kill();
  };
};
