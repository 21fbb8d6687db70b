/*
 * Translates control-plane failures about model providers into an error that carries a code or an
 * encoded reference conflict, or into a conflict as an ordinary result.
 */
import { failureField } from "@corvane/client-sdk/errors/failures.ts";
import {
  encodeModelReferenceConflict,
  parseModelReferenceConflict,
} from "@corvane/client-sdk/modelProviders/references.ts";
import type { ModelProviderOutcome } from "../../shared/modelProviders/types.ts";

/**
 * Anchored at both ends, so a longer code that merely contains one of these does not match.
 */
const OWN_CODES = /^(?:MODEL_PURPOSE_[A-Z_]+|MODEL_PROVIDER_(?:VERSION|ACTIVE_EXECUTION)_CONFLICT)$/;

/** The error to throw for a control-plane failure, so that pages can read it. */
export function desktopModelReferenceError(failure: unknown): unknown {
  const code = failureField(failure, "code");
  if (typeof code === "string" && OWN_CODES.test(code)) return new Error(code);
  // Reached only without a code of our own. A failure that is no conflict either goes back as the
  // same object.
  const conflict = parseModelReferenceConflict(failure);
  return conflict ? new Error(encodeModelReferenceConflict(conflict)) : failure;
}

export function rethrowTranslated(failure: unknown): never {
  throw desktopModelReferenceError(failure);
}

/** For operations that report a reference conflict as their result. */
export async function outcomeOf<Success extends object | void>(
  call: Promise<Success>,
): Promise<ModelProviderOutcome<Success>> {
  try {
    // Spreading a void result adds nothing, which leaves just the kind.
    return { kind: "success", ...(await call) } as ModelProviderOutcome<Success>;
  } catch (failure) {
    const conflict = parseModelReferenceConflict(failure);
    return conflict ? { kind: "conflict", conflict } : rethrowTranslated(failure);
  }
}
