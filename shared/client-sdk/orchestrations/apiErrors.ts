import * as z from "zod/mini";
import { ControlPlaneFailure } from "../controlPlane/failure.ts";
import { failureField } from "../errors/failures.ts";
import { tryParse } from "../validation/parse.ts";
import { CODE_PATTERN, isRecord, isString, parseJson } from "../validation/values.ts";

const KIND = "ORCHESTRATION_API_ERROR";
/** Of a failure only the message reaches a page, so the whole record travels in it, after this. */
const MARKER = `${KIND}:`;

const recordSchema = z.lazy(() =>
  z.object({
    kind: z.literal(KIND),
    code: z.string().check(z.regex(CODE_PATTERN)),
    message: z.string(),
    status: z.int(),
    details: z.optional(z.record(z.string(), z.unknown())),
  }),
);
type ErrorRecord = z.infer<typeof recordSchema>;

export class OrchestrationApiError extends Error implements ErrorRecord {
  readonly kind = KIND;
  readonly code: string;
  readonly status: number;
  readonly details?: Record<string, unknown>;

  constructor({ code, message, status, details }: Omit<ErrorRecord, "kind">) {
    super(message);
    this.name = "OrchestrationApiError";
    this.code = code;
    this.status = status;
    if (details) this.details = details;
  }
}

function recordOf(failure: unknown): ErrorRecord | undefined {
  // Without a status there was no response.
  const isRefusal =
    failure instanceof OrchestrationApiError ||
    (failure instanceof ControlPlaneFailure && failure.status !== undefined);
  if (!isRefusal) return undefined;
  const { code, message, status, details } = failure;
  return tryParse(recordSchema, { kind: KIND, code, message, status, ...(isRecord(details) && { details }) });
}

/** The message under which the control plane's refusal crosses to a page; undefined for any other failure. */
export function encodeOrchestrationApiError(failure: unknown): string | undefined {
  const record = recordOf(failure);
  return record && MARKER + JSON.stringify(record);
}

/** Rejects with the refusal itself, whose code callers can read. */
export const rejectWithRefusal = (failure: unknown): Promise<never> =>
  Promise.reject(deserializeOrchestrationApiError(failure) ?? (failure as Error));

/** The counterpart for pages, where the bridge may have put something in front of the message. */
export function deserializeOrchestrationApiError(failure: unknown): OrchestrationApiError | undefined {
  if (failure instanceof OrchestrationApiError) return failure;
  const message = isString(failure) ? failure : failureField(failure, "message");
  const [, encoded] = isString(message) ? (/ORCHESTRATION_API_ERROR:(.*)$/s.exec(message) ?? []) : [];
  const record = tryParse(recordSchema, failure) ?? tryParse(recordSchema, parseJson(encoded ?? ""));
  return record && new OrchestrationApiError(record);
}
