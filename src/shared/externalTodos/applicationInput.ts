import { todoMappingRules } from "@corvane/client-sdk/externalTodos/centre.ts";
import { todoProviderTypes } from "@corvane/client-sdk/externalTodos/records.ts";
import { byDefault, flag, oneOf, orNone, spread, text, type Field } from "../ipc/contract.ts";

/** Sent as "" when the page omits it, and passed on only when it is not empty. */
const filledText = <const Key extends string>(
  key: Key,
): Field<Key, string | undefined, string | undefined> => ({
  ...byDefault("", text(key)),
  take: (payload) => text(key).take(payload) || undefined,
});

const common = [
  text("systemCode"),
  text("systemName"),
  oneOf("mappingRule", todoMappingRules),
  oneOf("providerType", todoProviderTypes),
  filledText("pcBaseUrl"),
  filledText("apiBaseUrl"),
  orNone(text("webCallbackUrl")),
  flag("enabled"),
] as const;

export const applicationInput = spread(
  ...common,
  filledText("oauthClientId"),
  filledText("oauthClientSecret"),
);

/** Here, empty texts are passed on: an empty id removes the OAuth client. */
export const applicationUpdate = spread(
  ...common,
  byDefault("", text("oauthClientId")),
  byDefault("", text("oauthClientSecret")),
);
