import type { Locale } from "@corvane/localization/locales.ts";
import { createOperationClient } from "../controlPlane/client.ts";
import { orchestrationOperations } from "../controlPlane/operations/orchestrations.ts";
import { parse } from "../validation/parse.ts";
import { entryFormSchema, type OrchestrationEntryForm } from "./entryForm.ts";

/** Who calls, and where. */
export interface OrchestrationClientConfiguration {
  /** The control plane's base URL. */
  readonly endpoint: string;
  readonly bearerCredential: string;
  readonly locale?: Locale;
  readonly fetchImpl?: typeof fetch;
}

const clientOf = ({ endpoint, locale, fetchImpl }: OrchestrationClientConfiguration, surface: string) =>
  createOperationClient(orchestrationOperations, {
    baseUrl: endpoint,
    surface,
    ...(locale && { languages: () => [locale] }),
    ...(fetchImpl && { fetch: fetchImpl }),
  });

export async function loadOrchestrationEntryInput(
  tenantId: string,
  workspaceId: string,
  orchestrationId: string,
  configuration: OrchestrationClientConfiguration,
  origin: "DESKTOP" = "DESKTOP",
): Promise<OrchestrationEntryForm> {
  const form = await clientOf(configuration, origin.toLowerCase()).getOrchestrationEntryInputV1(
    tenantId,
    workspaceId,
    orchestrationId,
    configuration.bearerCredential,
  );
  return parse(entryFormSchema, form, "ORCHESTRATION_RESPONSE_INVALID");
}
