/*
 * Builds message keys from component keys and setting names, so that the interface can show them
 * in the user's language. Names can stand under an exception key, while descriptions follow the
 * derived key. Settings are looked up from the specific key to the general one.
 */
import type { Locale } from "@corvane/localization/locales.ts";
import { isMessageKey, type MessageKey, type Translate } from "@corvane/localization/translator.ts";
import type { OrchestrationComponent } from "./component.ts";

const PREFIX = "orchestration.component.";

/** Components whose name stands under another key. */
const names = new Map<string, string>([
  ["native.ai-worker", `${PREFIX}agent`],
  ["native.http-request", `${PREFIX}apiRequest`],
  ["native.member-info", "orchestration.memberQuery.title"],
]);

const keyFor = (component: string) =>
  PREFIX +
  component.replace(/^native\./, "").replace(/-([a-z])/g, (_hyphen, letter: string) => letter.toUpperCase());

/** In the user's language, where `name` and `description` are always Chinese. */
export const componentNameKey = ({ key }: Pick<OrchestrationComponent, "key">) =>
  (names.get(key) ?? keyFor(key)) as MessageKey;
/**
 * Skips the exceptions for names: "native.http-request" is described under
 * "orchestration.component.httpRequestDescription", though its name stands under apiRequest.
 */
export const componentDescriptionKey = ({ key }: Pick<OrchestrationComponent, "key">) =>
  `${keyFor(key)}Description` as MessageKey;

/** A setting's name in the user's language. */
export function settingLabel(t: Translate, locale: Locale, componentKey: string, field: string): string {
  const keys = [
    `orchestration.setting.${componentKey.replace(".", "-")}.${field}`,
    `orchestration.setting.${field}`,
  ];
  // The component's own wording wins over the shared one; with neither in this locale, the raw
  // field name is shown.
  const key = keys.find((each): each is MessageKey => isMessageKey(each, locale));
  return key ? t(key) : field;
}
