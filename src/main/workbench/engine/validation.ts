import { trimText } from "@corvane/client-sdk/text/trimText.ts";
import { isWorkspaceModelProvider } from "@corvane/client-sdk/modelProviders/chatProviders.ts";
import { containsCredentialLikeText } from "@corvane/client-sdk/text/redaction.ts";
import {
  hasControlCharacter,
  isIdentifier,
  isOneOf,
  isPlainText,
  isVersion,
  textOf,
} from "@corvane/client-sdk/validation/values.ts";
import { WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS } from "@corvane/client-sdk/workbench/promptContext.ts";
import type { ReadyAgenticCli, WorkbenchPermissionOption } from "@corvane/client-sdk/workbench/agent.ts";
import {
  workbenchReasoningEfforts,
  type WorkbenchModelSelection,
} from "@corvane/client-sdk/workbench/models.ts";
import {
  workbenchApprovalPolicies,
  workbenchDirectoryBindings,
  workbenchExecutionLocations,
  workbenchExperiences,
  workbenchRunModes,
} from "@corvane/client-sdk/workbench/sessions.ts";

// Requests also come from host services and stored sessions, so the workbench checks them itself. Each rule
// has a code of its own.

export function requireSessionId(value: unknown): void {
  if (!isIdentifier(value)) throw new Error("WORKBENCH_SESSION_ID_INVALID");
}

export function requireWorkspaceId(value: unknown): void {
  if (!isIdentifier(value)) throw new Error("WORKBENCH_WORKSPACE_ID_INVALID");
}

/** The form of a runtime session id, and of the id of a session that can be resumed. */
export const isResumableId = textOf(/^[A-Za-z0-9_-]{1,128}$/);

const choice =
  <const Value extends string, const Fallback extends Value | undefined>(
    allowed: readonly Value[],
    fallback: Fallback,
    code: string,
  ) =>
  (value: unknown): Value | Fallback => {
    if (value === undefined) return fallback;
    if (!isOneOf(value, allowed)) throw new Error(code);
    return value;
  };

export const requireWorkbenchRunMode = choice(workbenchRunModes, "DEFAULT", "WORKBENCH_RUN_MODE_INVALID");
export const requireWorkbenchExecutionLocation = choice(
  workbenchExecutionLocations,
  "local",
  "WORKBENCH_EXECUTION_LOCATION_INVALID",
);
export const requireWorkbenchApprovalPolicy = choice(
  workbenchApprovalPolicies,
  "on-request",
  "WORKBENCH_APPROVAL_POLICY_INVALID",
);
export const requireWorkbenchExperience = choice(
  workbenchExperiences,
  "workbench",
  "WORKBENCH_EXPERIENCE_INVALID",
);
export const requireWorkbenchDirectoryBinding = choice(
  workbenchDirectoryBindings,
  "project",
  "WORKBENCH_DIRECTORY_BINDING_INVALID",
);
export const requireWorkbenchReasoningEffort = choice(
  workbenchReasoningEfforts,
  undefined,
  "WORKBENCH_MODEL_REASONING_EFFORT_INVALID",
);

const isLine = (text: string, max: number) => text !== "" && text.length <= max && !hasControlCharacter(text);

export function requireWorkbenchModelSelection(
  selection: WorkbenchModelSelection | undefined,
): WorkbenchModelSelection | undefined {
  if (selection === undefined) return undefined;
  const provider = selection.provider.trim().toUpperCase();
  const model = selection.model.trim();
  if (!isWorkspaceModelProvider(provider) || !isLine(model, 300)) throw new Error("WORKBENCH_MODEL_INVALID");
  return { provider, model };
}

export function requireTrustedWorkbenchContext(value: string | undefined): string | undefined {
  if (value === undefined) return undefined;
  const text = value.trim();
  if (text === "" || text.length > WORKBENCH_TRUSTED_CONTEXT_MAX_CHARACTERS || !isPlainText(text)) {
    throw new Error("WORKBENCH_TRUSTED_CONTEXT_INVALID");
  }
  if (containsCredentialLikeText(text)) throw new Error("WORKBENCH_PROMPT_SECRET_DENIED");
  return text;
}

export function personalWikiSearchRoot(value: string | undefined): string | undefined {
  if (value === undefined) return undefined;
  const root = value.trim();
  if (!/^(?:\/|[a-z]:[\\/]|\\\\)/i.test(root) || !isLine(root, 4096))
    throw new Error("WORKBENCH_PERSONAL_WIKI_SEARCH_ROOT_INVALID");
  return root;
}

export function requesterContextText(value: unknown, max: number, isMultiline: boolean): string {
  const text = typeof value === "string" ? trimText(value) : undefined;
  if (
    text === undefined ||
    text.length > max ||
    (isMultiline ? !isPlainText(text) : hasControlCharacter(text))
  ) {
    throw new Error("WORKBENCH_REQUESTER_CONTEXT_INVALID");
  }
  return text;
}

export function requirePermissionIdentifier(value: string): void {
  if (!isLine(value, 256)) throw new Error("WORKBENCH_PERMISSION_ID_INVALID");
}

/** The desktop never allows something for good: the user is asked each time. */
export const isDesktopPermissionOption = ({ kind }: WorkbenchPermissionOption): boolean =>
  kind === "allow_once" || kind === "reject_once" || kind === "reject_always";

export function validateReadyCli({ trust, executable, version }: ReadyAgenticCli): void {
  const isAbsolute =
    /^(?:\/|[a-z]:[\\/])/i.test(executable) && !/[\r\n]/.test(executable) && !executable.includes("\0");
  if (!isOneOf(trust, ["bundled", "approved"]) || !isAbsolute || !isVersion(version))
    throw new Error("WORKBENCH_CLI_UNVERIFIED");
}
