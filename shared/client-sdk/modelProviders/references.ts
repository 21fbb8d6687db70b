import { failureField, failureText } from "../errors/failures.ts";
import { isRecord, isString, parseJson } from "../validation/values.ts";

export const MODEL_REFERENCE_CONFLICT = "MODEL_REFERENCE_CONFLICT";

export type ModelReferenceConflictType =
  | "PROVIDER_DELETE"
  | "PROVIDER_DISABLE"
  | "CONNECTION_DELETE"
  | "CONNECTION_DISABLE"
  | "MODEL_DELETE"
  | "MODEL_DISABLE"
  | "MODEL_SYNC"
  | "USAGE_PERMISSION";

/** Something in the workspace that uses a model. */
export interface ModelReferenceSummary {
  readonly id: string;
  /** Such as "AGENT". For "PURPOSE" the name is a `ModelPurpose`. */
  readonly type: string;
  readonly name: string;
  readonly model: string;
}

/** A change was refused because it would take a model from those who use it. */
export interface ModelReferenceConflict {
  readonly code: string;
  readonly conflictType: string;
  readonly sourceConfigurationId?: string;
  readonly provider?: string;
  readonly capability?: string;
  /** The models that the change would take away; none of them can be the replacement. */
  readonly models?: readonly string[];
  /** For a usage permission, one page of `total`. */
  readonly references?: readonly ModelReferenceSummary[];
  readonly total?: number;
}

const ENCODED_PREFIX = `${MODEL_REFERENCE_CONFLICT}:`;

/** Only an error's message reaches a page, so the conflict travels in it. */
export const encodeModelReferenceConflict = ({ code, ...details }: ModelReferenceConflict): string =>
  ENCODED_PREFIX + encodeURIComponent(JSON.stringify({ code, details }));

function decode(text: string): unknown {
  try {
    return parseJson(decodeURIComponent(text.slice(ENCODED_PREFIX.length)));
  } catch {
    return undefined;
  }
}

/** Reads a control-plane failure and the encoded form alike. */
export function parseModelReferenceConflict(failure: unknown): ModelReferenceConflict | undefined {
  const text = failureText(failure);
  const source = text.startsWith(ENCODED_PREFIX) ? decode(text) : failure;
  const code = failureField(source, "code");
  const details = failureField(source, "details");
  if (code !== MODEL_REFERENCE_CONFLICT || !isRecord(details) || !isString(details["conflictType"]))
    return undefined;
  return { ...details, code, conflictType: details["conflictType"] };
}
