import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import type { Translate } from "@corvane/localization";
import { errorMessage } from "../../data/errorMessage.ts";

const ownErrors = {
  DESENSITIZATION_RULE_EXISTS: "desensitization.rules.exists",
  DESENSITIZATION_IMPORT_CONFLICT: "desensitization.import.rowConflict",
} as const;

export const redactionErrors = (error: unknown, t: Translate): string =>
  desensitizationErrorMessage(error, t) ?? errorMessage(error, ownErrors, t);
