import type { MessageKey } from "@corvane/localization/translator.ts";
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
export const componentDescriptionKey = ({ key }: Pick<OrchestrationComponent, "key">) =>
  `${keyFor(key)}Description` as MessageKey;
