/*
 * Turns host pushes about the system locale, managed authorisation and the command-line tool's
 * installation into page listeners. Each entry of appPushes pairs a channel with a check or a
 * reader, and listeners builds the subscribing methods from that table. A payload that its check
 * or reader refuses is dropped without a word to the page.
 */
import { isRecord, isOneOf, isUuidShaped } from "@corvane/client-sdk/validation/values.ts";
import { isSupportedLocale } from "@corvane/localization/locales.ts";
import {
  DESKTOP_MANAGED_AUTHORIZATION_COMPLETED_CHANNEL,
  DESKTOP_MANAGED_AUTHORIZATION_OPEN_FAILED_CHANNEL,
  DESKTOP_OSTREL_CLI_INSTALLATION_PROGRESS_CHANNEL,
  DESKTOP_SYSTEM_LOCALE_CHANGED_CHANNEL,
} from "../../shared/ipc/channels.ts";
import { bridgeExtension } from "../extension.ts";
import { listeners, push, pushAs, signal } from "../pushes.ts";

/**
 * Required in every state: a progress push that lacks one of these five strings is dropped whole.
 */
interface InstallationScope {
  readonly id: string;
  readonly actorId: string;
  readonly workspaceId: string;
  readonly applicationId: string;
  readonly applicationName: string;
}

/** How the installation and authorisation of the vendor's command-line tool goes on. */
export type OstrelCliInstallationProgress = InstallationScope &
  (
    | { readonly status: "installing" | "installed" | "authorized" }
    | {
        readonly status: "failed";
        readonly step: string;
        readonly reason: string;
        readonly directory?: string;
      }
    | { readonly status: "authorizationFailed"; readonly reason: string }
  );

/**
 * Builds a new record instead of passing the payload on, so unknown fields stay behind. With a
 * full scope, status "failed" and a reason but no step, the result is undefined.
 */
export function readInstallationProgress(payload: unknown): OstrelCliInstallationProgress | undefined {
  if (!isRecord(payload)) return undefined;
  // A missing key and a value that is no string both give undefined, so one comparison covers the
  // two.
  const text = (key: string) => (typeof payload[key] === "string" ? payload[key] : undefined);
  const [id, actorId, workspaceId] = [text("id"), text("actorId"), text("workspaceId")];
  const [applicationId, applicationName] = [text("applicationId"), text("applicationName")];
  if (id === undefined || actorId === undefined || workspaceId === undefined) return undefined;
  if (applicationId === undefined || applicationName === undefined) return undefined;
  const scope = { id, actorId, workspaceId, applicationId, applicationName };
  const { status } = payload;
  // These three need nothing beyond the scope, so they must return before a reason is demanded.
  if (isOneOf(status, ["installing", "installed", "authorized"])) return { ...scope, status };
  const [step, reason, directory] = [text("step"), text("reason"), text("directory")];
  if (reason === undefined) return undefined;
  // Comes before the test for step, which only "failed" needs.
  if (status === "authorizationFailed") return { ...scope, status, reason };
  if (status !== "failed" || step === undefined) return undefined;
  // The directory key is left out when there is no text for it, rather than present as undefined.
  return { ...scope, status, step, reason, ...(directory === undefined ? {} : { directory }) };
}

const appPushes = {
  onSystemLocaleChanged: push(DESKTOP_SYSTEM_LOCALE_CHANGED_CHANNEL, isSupportedLocale),
  onManagedAuthorizationOpenFailed: signal(
    DESKTOP_MANAGED_AUTHORIZATION_OPEN_FAILED_CHANNEL,
    (payload) => payload === "RUDUZOROR_MCP_AUTHORIZATION_OPEN_FAILED",
  ),
  onManagedAuthorizationCompleted: pushAs(DESKTOP_MANAGED_AUTHORIZATION_COMPLETED_CHANNEL, (payload) => {
    if (!isRecord(payload)) return undefined;
    const { connectionId, workspaceId } = payload;
    // Both ids must pass, or the push is dropped; other fields of the payload are not copied.
    return isUuidShaped(connectionId) && isUuidShaped(workspaceId)
      ? { connectionId, workspaceId }
      : undefined;
  }),
  onOstrelCliInstallationProgress: pushAs(
    DESKTOP_OSTREL_CLI_INSTALLATION_PROGRESS_CHANNEL,
    readInstallationProgress,
  ),
};

export const appBridge = bridgeExtension("app", ({ subscribe }) => listeners(subscribe, appPushes));
