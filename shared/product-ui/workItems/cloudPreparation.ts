import { useEffect, useRef } from "react";

const HEARTBEAT_MS = 30_000;

/** Warms a sandbox up while a task or a comment for it is being written. */
export type CloudPreparationPort = Readonly<
  Record<"prepare" | "heartbeat" | "release", (id: string) => Promise<unknown>>
>;

/** Has a sandbox made ready while `active`, under `id` or a new one. One that was used is not released. */
export function useCloudPreparation(cloudPreparation: CloudPreparationPort, active: boolean, id?: string) {
  const current = useRef<{ readonly id: string; isReady: boolean; isUsed: boolean }>(undefined);
  useEffect(() => {
    if (!active) return;
    const preparation = { id: id ?? crypto.randomUUID(), isReady: false, isUsed: false };
    current.current = preparation;
    // The run starts without it too, only more slowly.
    const fail = () => void (preparation.isReady = false);
    const prepared = cloudPreparation.prepare(preparation.id).then(() => (preparation.isReady = true), fail);
    const timer = setInterval(
      () => void cloudPreparation.heartbeat(preparation.id).catch(fail),
      HEARTBEAT_MS,
    );
    return () => {
      clearInterval(timer);
      current.current = undefined;
      if (!preparation.isUsed) void prepared.then(() => cloudPreparation.release(preparation.id)).catch(fail);
    };
  }, [active, cloudPreparation, id]);
  return {
    readyId: () => (current.current?.isReady ? current.current.id : undefined),
    markUsed() {
      if (current.current?.isReady) current.current.isUsed = true;
    },
  };
}
