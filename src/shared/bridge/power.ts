import { area, request } from './table';

export interface BusinessHours {
  enabled?: boolean;
  /** `HH:MM` in local time; without them from 08:00 to 18:00. */
  start?: string;
  end?: string;
}

export interface PowerArea {
  /** False also when the system can't tell. */
  batteryStatus(): Promise<{ isOnBattery: boolean }>;
  /** Keeps the display awake every day within these hours, in place of what was set before. */
  setBusinessHours(hours?: BusinessHours): Promise<{ ok: true }>;
}

export const power = area<PowerArea>()({
  batteryStatus: request('power:battery'),
  setBusinessHours: request('power:business-hours'),
});
