import { isBoolean, isRecord, isString } from "../validation/values.ts";
import { RULE_EFFECTS, type RuleEffect } from "./vocabulary.ts";

export const GUARDRAIL_MODES = ["ENFORCING", "MONITORING", "DISABLED"] as const;
export type GuardrailMode = (typeof GUARDRAIL_MODES)[number];
export const DEFAULT_EFFECTS = ["DENY", "ALLOW"] as const;

export const MAX_RULES = 100;
/** In each list of a rule's settings, such as its hosts. */
export const MAX_SETTING_ENTRIES = 50;
/** A control plane has older versions too, but lists only the newest. */
export const MAX_LISTED_POLICIES = 20;

export const ALL_RESOURCES = "*";

/**
 * The actions that the control plane checks, with the type of their resources. Only a step can wait for an
 * approval: nobody could be asked in the middle of the others, so a rule that demands one refuses them.
 */
export const GUARDED_CAPABILITIES = {
  "model.call": { resourceType: "model", effects: ["DENY", "ALLOW"] },
  "file.upload": { resourceType: "file", effects: ["DENY", "ALLOW"] },
  "agent.run": { resourceType: "agent", effects: ["DENY", "ALLOW"] },
  "agent.step": { resourceType: "tool", effects: RULE_EFFECTS },
  "conversation.share": { resourceType: "conversation", effects: ["DENY", "ALLOW"] },
  "automation.create": { resourceType: "automation", effects: ["DENY", "ALLOW"] },
  "automation.enable": { resourceType: "automation", effects: ["DENY", "ALLOW"] },
  "automation.run": { resourceType: "automation", effects: ["DENY", "ALLOW"] },
  "value-flow.publish": { resourceType: "value-flow", effects: ["DENY", "ALLOW"] },
  "value-flow.launch": { resourceType: "value-flow", effects: ["DENY", "ALLOW"] },
  "orchestration.publish": { resourceType: "orchestration", effects: ["DENY", "ALLOW"] },
  "orchestration.run": { resourceType: "orchestration", effects: ["DENY", "ALLOW"] },
  "todo.decide": { resourceType: "external-todo", effects: ["DENY", "ALLOW"] },
  "meeting.record": { resourceType: "meeting", effects: ["DENY", "ALLOW"] },
  "desensitization.configure": { resourceType: "desensitization", effects: ["DENY", "ALLOW"] },
} as const satisfies Record<
  string,
  { readonly resourceType: string; readonly effects: readonly RuleEffect[] }
>;
export type GuardedCapability = keyof typeof GUARDED_CAPABILITIES;

/** What rules for steps are offered: the tools of runs, and patterns for those that belong together. */
export const GUARDED_TOOLS = [
  "run_command",
  "look_at_command",
  "run_script",
  "read_file",
  "list_files",
  "search_files",
  "view_pages",
  "write_file",
  "write_document",
  "export_pdf",
  "edit_file",
  "copy_file",
  "delete_file",
  "web_search",
  "web_fetch",
  "connector_connect",
  "mcp__*",
  "kelt_*",
  "skill_*",
  "search_history",
] as const;

/** What a rule's settings may name. A rule applies when each of its lists has a match. */
export const GUARDRAIL_OPTIONS = {
  fileScopes: ["document", "spreadsheet", "image", "code", "archive", "other"],
  exclusions: ["credentials", "keys"],
  sensitiveTypes: ["identityCard", "phone", "bankCard", "email", "secret"],
  checkpoints: ["messages", "toolResults"],
  sources: ["messages", "toolResults"],
  detections: ["override", "conceal", "disclose"],
} as const;
export type GuardrailOptionList = keyof typeof GUARDRAIL_OPTIONS;

const HOST = /^(?:[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)(?:\.[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?)*$/;

/** A host name in lower case or an IPv4 address, without port, path or wildcard. */
export const isGuardrailHostEntry = (text: string): boolean =>
  text.length <= 253 &&
  HOST.test(text) &&
  (!/^\d{1,3}(?:\.\d{1,3}){3}$/.test(text) || text.split(".").every((part) => Number(part) <= 255));

export type GuardrailSettings = Readonly<Record<string, boolean | string | readonly string[]>>;

const isSettingsText = (value: unknown) => isString(value) && value.length >= 1 && value.length <= 253;

export const isGuardrailSettings = (value: unknown): value is GuardrailSettings =>
  isRecord(value) &&
  Object.keys(value).length <= 20 &&
  Object.entries(value).every(
    ([key, each]) =>
      /^[a-z][a-zA-Z0-9]{0,63}$/.test(key) &&
      (isBoolean(each) ||
        (isString(each) && each.length <= 96) ||
        (Array.isArray(each) && each.length <= MAX_SETTING_ENTRIES && each.every(isSettingsText))),
  );

export interface GuardrailRule {
  readonly name: string;
  readonly capability: string;
  readonly resourceType: string;
  readonly resourceId: string;
  readonly effect: RuleEffect;
  readonly settings?: GuardrailSettings;
}

export interface GuardrailPolicyMutation {
  readonly mode: GuardrailMode;
  /** Of an action that no rule matches. */
  readonly defaultEffect: (typeof DEFAULT_EFFECTS)[number];
  readonly rules: readonly GuardrailRule[];
}

export interface GuardrailPolicyInput extends GuardrailPolicyMutation {
  /** The administrator knows what it means that everything else is allowed. Never sent. */
  readonly allowRiskConfirmed: boolean;
}

export interface GuardrailPolicy extends GuardrailPolicyMutation {
  readonly id: string;
  readonly tenantId: string;
  readonly workspaceId: string;
  readonly version: number;
  readonly configuredAt: string;
}
