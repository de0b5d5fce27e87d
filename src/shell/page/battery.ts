/** Knows of the mains, not only of the battery's charge: a full battery on the mains counts as charging. */
interface Battery extends EventTarget {
  charging: boolean;
}

const battery = (): Promise<Battery | undefined> | undefined =>
  (navigator as { getBattery?: () => Promise<Battery> }).getBattery?.().catch(() => undefined);

export async function isOnBattery(): Promise<boolean> {
  return (await battery())?.charging === false;
}

export function watchBattery(changed: (onBattery: boolean) => void): void {
  void battery()?.then((found) => found?.addEventListener('chargingchange', () => changed(!found.charging)));
}
