import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { errorMessage } from "../data/errorMessage.ts";

/** The knowledge centre's codes are the keys of their texts. Use it as a query's or a write's `errors`. */
export function knowledgeErrors(error: unknown, t: Translate): string {
  const key = `knowledgeCenter.${/^[a-z][A-Za-z]+/.exec(failureText(error))?.[0] ?? ""}`;
  const text = t(key as MessageKey);
  return text === key ? (desensitizationErrorMessage(error, t) ?? errorMessage(error, undefined, t)) : text;
}
