import { isNetworkConnectionFailure, isOutdatedFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureCode, failureText, isDiskFullFailure } from "@corvane/client-sdk/errors/failures.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { EditConflict, editConflictText } from "./editConflict.ts";

/**
 * Messages by error code, or by "CODE:detail". `fallback` covers every error that has no sentence of its own.
 * The host and the control plane refuse the same things, the host with "DESKTOP_" in front: one entry serves both.
 */
export type ErrorTable = Readonly<Record<string, MessageKey>> & { readonly fallback?: MessageKey };

/** A table, or where the wording needs more than a code, a function. */
export type ErrorTexts = ErrorTable | ((error: unknown, translate: Translate) => string);

/** The sentence to show for an error. The error's own text is never shown. */
export function errorMessage(error: unknown, table: ErrorTexts | undefined, translate: Translate): string {
  if (error instanceof EditConflict) return editConflictText(error, translate);
  if (typeof table === "function") return table(error, translate);
  const code = failureCode(error) ?? "";
  const otherCode = code.startsWith("DESKTOP_") ? code.slice("DESKTOP_".length) : `DESKTOP_${code}`;
  const listed =
    code === "" ? undefined : (table?.[failureText(error)] ?? table?.[code] ?? table?.[otherCode]);
  if (listed) return translate(listed);
  if (isDiskFullFailure(error)) return translate("desktop.workbench.error.storageFull");
  if (isOutdatedFailure(error)) return translate("api.problem.CONTROL_PLANE_OUTDATED");
  if (isNetworkConnectionFailure(error)) return translate("common.error.networkConnection");
  return refusalText(error, translate) ?? translate(table?.fallback ?? "common.error.unknown");
}
