import { isNetworkConnectionFailure } from "@corvane/client-sdk/controlPlane/failure.ts";
import { failureCode, failureText } from "@corvane/client-sdk/errors/failures.ts";
import { refusalText } from "@corvane/client-sdk/errors/refusals.ts";
import type { MessageKey, Translate } from "@corvane/localization";

/** Messages by error code, or by "CODE:detail". `fallback` covers every error that has no sentence of its own. */
export type ErrorTable = Readonly<Record<string, MessageKey>> & { readonly fallback?: MessageKey };

/** A table, or where the wording needs more than a code, a function. */
export type ErrorTexts = ErrorTable | ((error: unknown, translate: Translate) => string);

const COMMON_ERRORS: readonly (readonly [RegExp, MessageKey])[] = [
  [/^DESKTOP_AUTH_(?:REQUIRED|EXPIRED)$/, "common.error.sessionExpired"],
  [/VERSION_CONFLICT$/, "common.error.versionConflict"],
  [/_(?:DENIED|FORBIDDEN)$/, "common.error.denied"],
  [/_NOT_FOUND$/, "common.error.notFound"],
];

/** The sentence to show for an error. The error's own text is never shown. */
export function errorMessage(error: unknown, table: ErrorTexts | undefined, translate: Translate): string {
  if (typeof table === "function") return table(error, translate);
  const code = failureCode(error) ?? "";
  const listed = code === "" ? undefined : (table?.[failureText(error)] ?? table?.[code]);
  if (listed) return translate(listed);
  if (isNetworkConnectionFailure(error)) return translate("common.error.networkConnection");
  const refusal = refusalText(error, translate);
  if (refusal) return refusal;
  const common = COMMON_ERRORS.find(([pattern]) => pattern.test(code))?.[1];
  return translate(table?.fallback ?? common ?? "common.error.unknown");
}
