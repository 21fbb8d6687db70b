import type { DesensitizationType } from "@corvane/client-sdk/desensitization/policy.ts";
import type { MessageKey, Translate } from "@corvane/localization";

const fixed = new Map<string, string>([
  ["phone", "13812348888"],
  ["idCard", "110105199001011234"],
  ["bankCard", "6222021234567890"],
  ["amount", "¥12800"],
  ["email", "haiyan@example.com"],
  ["ip", "192.0.2.42"],
]);

const translated = new Map<string, MessageKey>([
  ["person", "desensitization.v4.sample.person.input"],
  ["address", "desensitization.v4.sample.address.input"],
  ["organization", "desensitization.v4.sample.organization.input"],
]);

/** Nothing for an unknown type. */
export function desensitizationSampleInput(type: DesensitizationType | (string & {}), t: Translate) {
  const key = translated.get(type);
  return key ? t(key) : fixed.get(type);
}
