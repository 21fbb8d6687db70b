import { desensitizationErrorMessage } from "@corvane/client-sdk/desensitization/errorMessage.ts";
import type { DesensitizationStatus } from "@corvane/client-sdk/desensitization/status.ts";
import type { MessageKey, Translate } from "@corvane/localization";
import { productToast } from "../components/feedback/ProductToaster.tsx";

/** "unavailable" stands for a page whose host has no redaction service. */
export type ShownStatus = Partial<Omit<DesensitizationStatus, "stage">> & {
  readonly stage: DesensitizationStatus["stage"] | "unavailable";
};

/** The first reason why files can't be redacted on this computer; nothing when they can. */
export function desensitizationReadinessCode(status: ShownStatus | undefined): string | undefined {
  if (!status) return "DESENSITIZATION_SERVICE_UNAVAILABLE";
  const { stage, errorCode, engineVersion, rulesErrorCode, platformVersion, tenantVersion } = status;
  if (stage === "unavailable") return "DESENSITIZATION_NATIVE_REQUIRED";
  if (errorCode) return errorCode;
  if (stage !== "ready" || !engineVersion) return "DESENSITIZATION_NOT_READY";
  if (rulesErrorCode) return rulesErrorCode;
  const hasRules = platformVersion !== undefined && tenantVersion !== undefined;
  return hasRules ? undefined : "DESENSITIZATION_SYNC_INVALID";
}

const STAGES: { readonly [Stage in ShownStatus["stage"]]?: MessageKey } = {
  unavailable: "desensitization.nativeRequired",
  missing: "desensitization.activation.installRequired",
  failed: "desensitization.activation.installFailed",
  ready: "desensitization.activation.unavailable",
};

/** Says why redaction can't be switched on, and leads to where that is mended. */
export function showDesensitizationActivationWarning(
  status: ShownStatus,
  t: Translate,
  action: () => void,
): void {
  const { stage, errorCode } = status;
  const reason = errorCode && desensitizationErrorMessage(errorCode, t);
  productToast.warning(reason || t(STAGES[stage] ?? "desensitization.activation.installing"), {
    id: "desensitization-activation",
    action: { label: t("desensitization.file.settings"), onClick: action },
  });
}
