/*
 * Gives a provider id and a stored model name the wording that people see. The chat configurations
 * are listed once, when the lookup is made, so many names can be labelled without listing them
 * again. What matches no configuration any more falls back to its plain name and the provider's
 * id.
 */
import {
  parseCustomModelRoute,
  plainModelName,
} from "@corvane/client-sdk/modelProviders/customConnections.ts";
import { ownValue } from "@corvane/client-sdk/validation/values.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { listConfigurations } from "./configurations.ts";
import { RULES_MODEL } from "./rulesChat.ts";

export const rulesNames: Readonly<Record<Locale, string>> = {
  "zh-CN": "离线小助手",
  "en-US": "Offline assistant",
  "ja-JP": "オフラインアシスタント",
  "ko-KR": "오프라인 도우미",
};

export interface ModelLabel {
  readonly name: string;
  /** A provider's id, or the name that people have given to a connection. */
  readonly provider: string;
}

/** What people call the chat models, also those that are gone. */
export function modelLabels(
  plane: ControlPlane,
  caller: WorkspaceCaller,
): (provider: string, name: string) => ModelLabel {
  const configurations = listConfigurations(plane, caller, "CHAT");
  return (provider, name) => {
    // The model made of rules belongs to no configuration, so its name comes from the caller's
    // language.
    if (name === RULES_MODEL) return { name: rulesNames[caller.locale], provider };
    // A name that is no custom route belongs to the connection whose id is empty.
    const connectionId = parseCustomModelRoute(name)?.connectionId ?? "";
    const connection = configurations
      .find((each) => each.provider === provider)
      ?.connections.find(({ id }) => id === connectionId);
    const plain = plainModelName(name);
    return {
      name: ownValue(connection?.modelDisplayNames ?? {}, plain) ?? plain,
      provider: connectionId === "" ? provider : (connection?.name ?? provider),
    };
  };
}
