import { connectBus, type Bus } from './bus';

/** One connection for everybody, made when it is first asked for and anew after the bus has gone. */
export function shareBus(connect: () => Promise<Bus> = connectBus): () => Promise<Bus> {
  let current: Promise<Bus> | null = null;
  const forget = (): void => void (current = null);
  return () => {
    if (!current) {
      current = connect();
      current.then((bus) => bus.closed.then(forget), forget);
    }
    return current;
  };
}
