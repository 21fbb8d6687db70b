import { failureChain, failureText } from "../errors/failures.ts";
import { isRecord } from "../validation/values.ts";

/** Why the control plane did not do what it was asked; the message is the code. */
export class ControlPlaneFailure extends Error {
  readonly code: string;
  /** Of the answer, where there was one. */
  readonly status: number | undefined;
  readonly details: unknown;
  readonly traceId: string | undefined;

  constructor(
    code: string,
    rest: { status?: number; details?: unknown; traceId?: string; cause?: unknown } = {},
  ) {
    super(code, { cause: rest.cause });
    this.name = "ControlPlaneFailure";
    this.code = code;
    this.status = rest.status;
    this.details = rest.details;
    this.traceId = rest.traceId;
  }
}

const text = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

/** The failure that an answer tells of. What stands between us and the control plane answers in its own way. */
export function refusal(status: number, answer: unknown): ControlPlaneFailure {
  const told = isRecord(answer) ? answer : {};
  const traceId = text(told["traceId"]);
  return new ControlPlaneFailure(text(told["code"]) ?? `CONTROL_PLANE_HTTP_${status}`, {
    status,
    details: told["details"],
    ...(traceId !== undefined && { traceId }),
  });
}

/** In the words of the clients here, and of the platform's own for requests that take no client. */
const UNREACHABLE = /\bCONTROL_PLANE_(?:UNREACHABLE|TIMEOUT)\b|^fetch failed$|aborted due to timeout$/;

/** Whether the network is at fault, also for a page that has only the failure's text. */
export const isNetworkConnectionFailure = (failure: unknown): boolean =>
  failureChain(failure).some((each) => UNREACHABLE.test(failureText(each)));
