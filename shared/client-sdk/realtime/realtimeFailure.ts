import { isOutdatedFailure } from "../controlPlane/failure.ts";
import { failureField } from "../errors/failures.ts";
import {
  isRealtimeFailureDiagnostic,
  type RealtimeConnectionState,
  type RealtimeFailureDiagnostic,
  type RealtimeStage,
  type RealtimeTransport,
} from "./realtimeMessage.ts";

/** What the realtime client fails with when it can say more than a code. */
export class RealtimeFailureError extends Error {
  readonly diagnostic: RealtimeFailureDiagnostic;

  constructor(diagnostic: RealtimeFailureDiagnostic, cause?: unknown) {
    super(diagnostic.code, { cause });
    this.diagnostic = diagnostic;
  }
}

const CODE = /^(?:REALTIME_|RT_|DESKTOP_REALTIME_)[A-Z0-9_]{1,100}$/;
const OUTDATED = "REALTIME_SERVER_OUTDATED";
const STATUS_CODE = /^REALTIME_(?:STREAM|SSE|TICKET)_(\d{3})$/;

/** The reportable part of a realtime failure; `fallbackCode` is used when it has no code. */
export function realtimeFailureDiagnostic(
  failure: unknown,
  fallbackCode: string,
  stage: RealtimeStage,
  transport: RealtimeTransport,
): RealtimeFailureDiagnostic {
  if (failure instanceof RealtimeFailureError && isRealtimeFailureDiagnostic(failure.diagnostic)) {
    return { ...failure.diagnostic, transport };
  }
  if (isOutdatedFailure(failure)) return { code: OUTDATED, stage, transport };
  const code = failure instanceof Error && CODE.test(failure.message) ? failure.message : fallbackCode;
  const statusInCode = STATUS_CODE.exec(code)?.[1];
  const status = statusInCode === undefined ? failureField(failure, "status") : Number(statusInCode);
  const isStatus = Number.isInteger(status) && (status as number) >= 100 && (status as number) <= 599;
  return { code, stage, transport, ...(isStatus ? { httpStatus: status as number } : {}) };
}

/** The server refuses the connection because the membership or the login has ended. */
export const isRealtimeAccessLost = ({ reason }: Pick<RealtimeConnectionState, "reason">): boolean =>
  reason === "REALTIME_ACCESS_DENIED" || reason === "REALTIME_TICKET_DENIED";

/** Only an update of the application brings the connection back. */
export const isRealtimeOutdated = ({ reason }: Pick<RealtimeConnectionState, "reason">): boolean =>
  reason === OUTDATED;

/** Neither heartbeats nor an answer to a plain request arrive. */
export const isNetworkSilent = ({ kind, diagnostic }: RealtimeConnectionState): boolean =>
  kind !== "online" &&
  kind !== "fallback" &&
  diagnostic?.code === "REALTIME_TIMEOUT" &&
  (diagnostic.stage === "heartbeat" || diagnostic.stage === "ticket");
