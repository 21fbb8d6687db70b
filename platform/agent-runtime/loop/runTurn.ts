import type { RunTurn } from "../sessions/turn.ts";

export const runTurn: RunTurn = () => Promise.reject(new Error("MODEL_GATEWAY_UNAVAILABLE"));
