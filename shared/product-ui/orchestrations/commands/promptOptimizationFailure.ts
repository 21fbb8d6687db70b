import { deserializeOrchestrationApiError } from "@corvane/client-sdk/orchestrations/apiErrors.ts";
import type { Translate } from "@corvane/localization";
import { failureSentence } from "./mutationError.ts";

/** What an administrator can mend in the settings of the models. */
const MODEL_MISSING = [
  "MODEL_PROVIDER_NOT_CONFIGURED",
  "MODEL_PURPOSE_NOT_AVAILABLE",
  "MODEL_PROVIDER_DISABLED",
  "MODEL_NOT_AVAILABLE",
];

/** Why a model has not worded a prompt better. */
export const promptOptimizationFailure = (failure: unknown, t: Translate): string =>
  MODEL_MISSING.includes(deserializeOrchestrationApiError(failure)?.code ?? "")
    ? t("orchestration.llm.modelConfigurationRequired")
    : failureSentence(failure, t, t("orchestration.llm.promptOptimizationFailed"));
