import { useEffect } from "react";
import { GATE_TIMEOUT_MS } from "./quietGates.ts";

/** Gives up on a question that a network which drops packets would otherwise hold for half a minute. */
export function useGateTimeout(waiting: boolean, onTimeout: (() => void) | undefined): void {
  useEffect(() => {
    const timer = waiting && onTimeout ? setTimeout(onTimeout, GATE_TIMEOUT_MS) : undefined;
    return () => clearTimeout(timer);
  }, [waiting, onTimeout]);
}
