import type { ValueFlowRouteState } from "@corvane/client-sdk/valueFlows/routeState.ts";
import type { MessageKey } from "@corvane/localization";
import { createContext, use } from "react";
import type { InWorkspace } from "../../../src/shared/ipc/contract.ts";
import type { valueFlowsRequests } from "../../../src/shared/valueFlows/requests.ts";
import type { ErrorTable } from "../data/errorMessage.ts";
import { useTranslate } from "../i18n/useTranslate.ts";

/** The first part of every query key of these screens. */
export const VALUE_FLOWS = "valueFlows";

export const loadErrors: ErrorTable = { fallback: "valueFlow.route.serviceUnavailable" };

export interface ValueFlowsScreen {
  readonly api: InWorkspace<typeof valueFlowsRequests>;
  /** Whose drafts are shown. */
  readonly actorId: string;
  readonly workspaceId: string;
  readonly state: ValueFlowRouteState;
  readonly change: (state: Partial<ValueFlowRouteState>) => void;
}

export const ProductValueFlowProvider = createContext<ValueFlowsScreen | undefined>(undefined);

export function useValueFlows(): ValueFlowsScreen {
  const screen = use(ProductValueFlowProvider);
  if (!screen) throw new Error("VALUE_FLOWS_PROVIDER_MISSING");
  return screen;
}

const notices = {
  GOVERNANCE_ACTION_DENIED: "automation.failure.GOVERNANCE_ACTION_DENIED",
  VERSION_CONFLICT: "valueFlow.notice.versionConflict",
  VALUE_FLOW_EVIDENCE_PAIR_REQUIRED: "valueFlow.notice.evidencePairRequired",
  VALUE_FLOW_NAME_REQUIRED: "valueFlow.notice.nameRequired",
  // The host bounds what JSON may hold, such as its depth.
  DESKTOP_VALUE_FLOW_INPUT_INVALID: "valueFlow.notice.formInvalid",
  IPC_PAYLOAD_INVALID: "valueFlow.notice.formInvalid",
  VALUE_FLOW_PAYLOAD_JSON_INVALID: "valueFlow.notice.objectInvalid",
  VALUE_FLOW_PAYLOAD_OBJECT_REQUIRED: "valueFlow.notice.objectInvalid",
  VALUE_FLOW_PAYLOAD_UNSAFE: "valueFlow.notice.objectInvalid",
} as const satisfies ErrorTable;

/** The options of a write: what it says afterwards, and that everything on screen is read again. */
export function useNotices(success: MessageKey, failure: MessageKey) {
  const t = useTranslate();
  return {
    invalidates: [[VALUE_FLOWS] as const],
    successMessage: t(success),
    errors: { ...notices, fallback: failure },
  };
}
