/*
 * Converts a system between its stored form and the flat fields that the dialog and the enabled
 * switch edit. Optional values become empty strings on the way in and are dropped again on the way
 * out, so both directions must change together when a field is added.
 */
import type {
  UnifiedTodoApplication,
  UnifiedTodoApplicationInput,
} from "@corvane/client-sdk/externalTodos/centre.ts";
import type { Translate } from "@corvane/localization";
import type { FieldLabels } from "../../data/useSharedEdit.ts";

/** What an administrator can change about a system whose to-dos a workspace gathers. */
export const applicationFields = (application: UnifiedTodoApplication | UnifiedTodoApplicationInput) => ({
  systemName: application.systemName,
  systemCode: application.systemCode,
  providerType: application.providerType,
  mappingRule: application.mappingRule,
  enabled: application.enabled,
  pcBaseUrl: application.pcBaseUrl ?? "",
  apiBaseUrl: application.apiBaseUrl ?? "",
  oauthClientId: application.oauthClientId ?? "",
  /** Nobody can read the stored one. Empty keeps it. */
  oauthClientSecret: "",
});

/**
 * Derived from the function, so a new field there also demands a label below.
 */
export type ApplicationFields = ReturnType<typeof applicationFields>;

/**
 * A pair holds the label and a function that turns a stored code into readable text. Plain labels
 * suit values that can be shown as they are.
 */
export const applicationLabels = (t: Translate): FieldLabels<ApplicationFields> => ({
  systemName: t("settings.unifiedTodos.systemName"),
  systemCode: t("settings.unifiedTodos.systemCode"),
  providerType: [
    t("settings.unifiedTodos.provider"),
    (provider) => t(`settings.unifiedTodos.provider.${provider}`),
  ],
  mappingRule: [t("settings.unifiedTodos.mapping"), (rule) => t(`settings.unifiedTodos.mapping.${rule}`)],
  enabled: t("settings.unifiedTodos.enabled"),
  pcBaseUrl: t("settings.unifiedTodos.pcAddress"),
  apiBaseUrl: t("settings.unifiedTodos.apiAddress"),
  oauthClientId: t("settings.unifiedTodos.clientId"),
  oauthClientSecret: t("settings.unifiedTodos.clientSecret"),
});

/**
 * Spreading "" adds no key, so an empty address is left out of the input. The client fields go
 * along for one provider type only, even when empty, since an empty secret means that the stored
 * one stays.
 */
export const applicationInput = ({
  pcBaseUrl,
  apiBaseUrl,
  oauthClientId,
  oauthClientSecret,
  ...fields
}: ApplicationFields): UnifiedTodoApplicationInput => ({
  ...fields,
  ...(pcBaseUrl && { pcBaseUrl }),
  ...(apiBaseUrl && { apiBaseUrl }),
  ...(fields.providerType === "OSTREL_KELT" && { oauthClientId, oauthClientSecret }),
});
