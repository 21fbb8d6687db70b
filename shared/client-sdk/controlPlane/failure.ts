import { failureChain, failureText } from "../errors/failures.ts";
import { isRecord } from "../validation/values.ts";

/** A failed control-plane call. The message is the code. */
export class ControlPlaneFailure extends Error {
  readonly code: string;
  /** The HTTP status, if there was a response. */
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

/** The local control plane is older than its data. */
const OUTDATED = "CONTROL_PLANE_OUTDATED";

const text = (value: unknown) => (typeof value === "string" && value !== "" ? value : undefined);

/** The failure that an error response reports. Proxies and gateways send no code of ours. */
export function responseFailure(status: number, body: unknown): ControlPlaneFailure {
  const problem = isRecord(body) ? body : {};
  // It refuses everybody, and has decided nothing: for the caller it is out of reach.
  if (problem["code"] === OUTDATED) return new ControlPlaneFailure(OUTDATED);
  const traceId = text(problem["traceId"]);
  return new ControlPlaneFailure(text(problem["code"]) ?? `CONTROL_PLANE_HTTP_${status}`, {
    status,
    details: problem["details"],
    ...(traceId !== undefined && { traceId }),
  });
}

/** The client's own codes, and the messages of a plain `fetch`. */
const UNREACHABLE =
  /\bCONTROL_PLANE_(?:UNREACHABLE|TIMEOUT|OUTDATED)\b|^fetch failed$|aborted due to timeout$/;

/** Whether this is a network error, also for a page that has only the error message. */
export const isNetworkConnectionFailure = (failure: unknown): boolean =>
  failureChain(failure).some((each) => UNREACHABLE.test(failureText(each)));

/** Whether only an update of the application brings the connection back. */
export const isOutdatedFailure = (failure: unknown): boolean =>
  failureChain(failure).some((each) => failureText(each).includes(OUTDATED));
