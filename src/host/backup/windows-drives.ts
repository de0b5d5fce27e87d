// The drives of a Windows computer. What they are called and of which kind they are takes the system seconds to tell, so it
// is asked in the background, and whoever wants the drives has them at once with what is known by then.

import { execFile } from 'node:child_process';
import { statSync } from 'node:fs';
import { promisify } from 'node:util';
import type { Host } from '../core/host';

export interface WinDrive {
  /** "E:" */
  letter: string;
  /** "E:\" */
  root: string;
  /** Empty when unknown. */
  label: string;
  /** As the system numbers them: 2 removable, 3 fixed, 4 network, 5 CD-ROM, 6 RAM disk. */
  type: number;
  googleDrive: boolean;
}

export interface WinDrives {
  readonly _winDrives: () => WinDrive[];
  /** Answers what the system told, null when it told nothing. One question at a time. */
  readonly _winDriveInfoRefresh: () => Promise<DriveInfo[] | null>;
}

/** Named in the same way in every language of Windows. */
interface DriveInfo {
  Name?: string;
  DeviceID?: string;
  DriveType?: number | string;
  VolumeLabel?: string | null;
  VolumeName?: string | null;
}

export interface WinDrivesOptions extends Pick<Host, 'now'> {
  env?: Readonly<Record<string, string | undefined>>;
  /** Answers JSON. */
  ask?: () => Promise<string>;
  isThere?: (root: string) => boolean;
}

const STALE_MS = 60_000;
const PATIENCE_MS = 30_000;
/** A disk inside the computer, and most of those that are plugged in. */
export const FIXED = 3;
const NEVER_OFFERED = new Set([5, 6]);
const LETTERS = Array.from('CDEFGHIJKLMNOPQRSTUVWXYZ', (letter) => `${letter}:`);
const SCRIPT = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
  [IO.DriveInfo]::GetDrives() | Where-Object { $_.IsReady } |
    Select-Object Name, @{ n = 'DriveType'; e = { [int]$_.DriveType } }, VolumeLabel | ConvertTo-Json -Compress`;

export function createWinDrives({
  now,
  env = process.env,
  ask = askSystem,
  isThere = canBeRead,
}: WinDrivesOptions): WinDrives {
  const _winDriveInfo: { at: number; rows: DriveInfo[]; pending: Promise<DriveInfo[] | null> | null } = {
    at: 0,
    rows: [],
    pending: null,
  };

  async function refresh(): Promise<DriveInfo[] | null> {
    try {
      const told = JSON.parse((await ask()).trim()) as DriveInfo | DriveInfo[];
      const rows = [told].flat();
      Object.assign(_winDriveInfo, { rows, at: now() });
      return rows;
    } catch {
      return null;
    }
  }

  const _winDriveInfoRefresh = () =>
    (_winDriveInfo.pending ??= refresh().finally(() => (_winDriveInfo.pending = null)));

  return {
    _winDriveInfoRefresh,
    _winDrives() {
      if (now() - _winDriveInfo.at > STALE_MS) void _winDriveInfoRefresh();
      const known = new Map(_winDriveInfo.rows.map((row) => [letterOf(row), row]));
      const system = (env.SystemDrive || 'C:').toUpperCase();
      return LETTERS.filter((letter) => letter !== system && isThere(`${letter}\\`)).flatMap((letter) => {
        const row = known.get(letter);
        const type = row ? Number(row.DriveType) : FIXED;
        if (NEVER_OFFERED.has(type)) return [];
        const label = (row?.VolumeLabel || row?.VolumeName || '').trim();
        return { letter, root: `${letter}\\`, label, type, googleDrive: /google drive/i.test(label) };
      });
    },
  };
}

function letterOf(row: DriveInfo | null): string {
  return String(row?.Name || row?.DeviceID || '')
    .slice(0, 2)
    .toUpperCase();
}

async function askSystem(): Promise<string> {
  const flags = ['-NoProfile', '-NonInteractive', '-ExecutionPolicy', 'Bypass'];
  const { stdout } = await promisify(execFile)('powershell.exe', [...flags, '-Command', SCRIPT], {
    timeout: PATIENCE_MS,
    windowsHide: true,
  });
  return stdout;
}

/** An empty card reader has a letter too. */
function canBeRead(root: string): boolean {
  try {
    statSync(root);
    return true;
  } catch {
    return false;
  }
}
