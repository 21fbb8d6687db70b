/*
 * Turns audit records into text for the reader: labels for targets, principals and sources, names
 * and values of changed fields, and one sentence for each entry. Fixed tables map known codes to
 * message keys; field names and many values are instead tried under a list of key prefixes. What
 * no table or prefix knows is shown much as it came, so a new code still gives readable output.
 * The functions keep no state and take the translator as their first argument.
 */
import type { GovernanceAuditEntry } from "@corvane/client-sdk/governance/auditRecords.ts";
import type { AuditChange, AuditValue } from "@corvane/client-sdk/governance/auditChanges.ts";
import type { MessageKey, Translate } from "@corvane/localization";

/** The audit log's vocabulary in the reader's language. */

const TARGET_TYPES: Readonly<Record<string, MessageKey>> = {
  guardrail_policy: "audit.target.guardrailPolicy",
  policy_decision: "audit.target.policyDecision",
  execution_attempt: "audit.target.executionAttempt",
  approval: "audit.target.approval",
  actor: "audit.target.actor",
  incident: "audit.target.incident",
  squad: "audit.target.squad",
  agent: "audit.target.agent",
  "api-key": "audit.target.apiKey",
  automation: "audit.target.automation",
  conversation: "audit.target.conversation",
  desensitization: "audit.target.desensitization",
  desensitization_rules: "audit.target.desensitization",
  employee: "audit.target.employee",
  "digital-employee": "audit.target.employee",
  "external-todo": "audit.target.externalTodo",
  "assistant-channel": "audit.target.channel",
  "auto-approval": "audit.target.autoApproval",
  "group-chat": "audit.target.groupChat",
  invitation: "audit.target.invitation",
  "knowledge-document": "audit.target.document",
  "knowledge-library": "audit.target.library",
  meeting: "audit.target.meeting",
  "mcp-server": "audit.target.mcpServer",
  file: "audit.target.file",
  member: "audit.target.actor",
  model: "audit.target.model",
  "member-group": "audit.target.memberGroup",
  "model-provider": "audit.target.modelProvider",
  orchestration: "audit.target.orchestration",
  "orchestration-component": "audit.target.component",
  "orchestration-policy": "audit.target.orchestrationPolicy",
  "orchestration-scenario": "audit.target.scenario",
  "orchestration-template": "audit.target.template",
  "orchestration-trigger": "audit.target.trigger",
  "orchestration-variable": "audit.target.variable",
  organization: "audit.target.organization",
  permissions: "audit.target.permissions",
  position: "audit.target.position",
  project: "audit.target.project",
  repository: "audit.target.repository",
  runtime: "audit.target.runtime",
  share: "audit.target.share",
  "todo-application": "audit.target.todoApplication",
  "todo-settings": "audit.target.todoSettings",
  "runtime-fleet": "audit.target.runtimeFleet",
  skill: "audit.target.skill",
  tool: "audit.target.tool",
  "value-flow": "audit.target.valueFlow",
  "value-flow-instance": "audit.target.valueFlow",
  "work-item": "audit.target.workItem",
  workspace: "audit.target.workspace",
};

/**
 * Keys are upper case because auditPrincipalLabel raises the role before looking it up; a key in
 * lower case would not be found.
 */
const PRINCIPAL_ROLES: Readonly<Record<string, MessageKey>> = {
  INITIATOR: "audit.principal.initiator",
  ON_BEHALF_OF: "audit.principal.onBehalfOf",
  AUTOMATION_OWNER: "audit.principal.automationOwner",
  EXECUTOR: "audit.principal.executor",
  REVIEWER: "audit.principal.reviewer",
  SERVICE: "audit.principal.service",
  SUBJECT: "audit.principal.subject",
  ACTOR: "audit.principal.actor",
};

/**
 * Keys are lower case to match auditSourceLabel, which lowers the source first.
 */
const SOURCES: Readonly<Record<string, MessageKey>> = {
  governance: "audit.source.governance",
  "governance-legacy": "audit.source.governanceLegacy",
  ruduzoror: "audit.source.ruduzoror",
  execution: "audit.source.execution",
  identity: "audit.source.identity",
  automation: "audit.source.automation",
  orchestration: "audit.source.orchestration",
  edge: "audit.source.edge",
};

/**
 * Checks own keys only, so a code such as "constructor" does not pick up something inherited from
 * Object. The caller decides through other what an unknown key shows.
 */
const labelled = (t: Translate, table: Readonly<Record<string, MessageKey>>, key: string, other: string) =>
  Object.hasOwn(table, key) ? t(table[key] as MessageKey) : other;

/**
 * Matches without regard to case or outer spaces, so " Squad " finds squad. An unknown type comes
 * back exactly as given, not in the lowered form.
 */
export const auditTargetLabel = (t: Translate, type: string): string =>
  labelled(t, TARGET_TYPES, type.trim().toLowerCase(), type);

/**
 * A missing role counts as ACTOR; the default applies to undefined, not to an empty string.
 */
export function auditPrincipalLabel(t: Translate, role = "ACTOR"): string {
  const key = role.trim().toUpperCase();
  // Unlike targets and sources, an unknown role is shown in its normalised form: " owner " gives
  // "OWNER".
  return labelled(t, PRINCIPAL_ROLES, key, key);
}

export const auditSourceLabel = (t: Translate, source: string): string =>
  labelled(t, SOURCES, source.trim().toLowerCase(), source);

/**
 * Tries the prefixes in order and returns the first text found, so when two prefixes know the same
 * name, the earlier one wins. Undefined lets callers choose their own fallback.
 */
function textFor(t: Translate, prefixes: readonly string[], name: string): string | undefined {
  for (const prefix of prefixes) {
    // The cast is needed because a key built at run time cannot be checked against the known
    // message keys.
    const key = (prefix + name) as MessageKey;
    const text = t(key);
    // Depends on the translator giving back the key itself when it has no text for it; getting the
    // key back therefore means trying the next prefix.
    if (text !== key) return text;
  }
  return undefined;
}

/** Settings have the names that their own pages give them. */
const FIELD_PREFIXES = [
  "audit.field.",
  "workItems.field.",
  "orchestration.policy.",
  "desensitization.type.",
] as const;

/** Whatever else changes is named by people, such as a rule. */
export const auditFieldLabel = (t: Translate, name: string): string =>
  textFor(t, FIELD_PREFIXES, name) ?? name;

/**
 * Looked up before the prefixes, and by type as well as content: the boolean true gives the text
 * for yes, but the string "true" does not match here.
 */
const VALUES = new Map<AuditValue, MessageKey>([
  [true, "audit.value.yes"],
  [false, "audit.value.no"],
  ["ALLOW", "guardrails.effect.allow"],
  ["DENY", "guardrails.effect.deny"],
  ["REQUIRE_APPROVAL", "guardrails.effect.approval"],
  ["ENFORCING", "guardrails.mode.ENFORCING"],
  ["MONITORING", "guardrails.mode.MONITORING"],
  ["DISABLED", "guardrails.mode.DISABLED"],
  ["CLOUD", "audit.value.cloud"],
  ["LOCAL", "audit.value.computer"],
  ["OWNER", "invitations.role.owner"],
  ["ADMIN", "invitations.role.admin"],
  ["MEMBER", "invitations.role.member"],
  ["VIEWER", "invitations.role.viewer"],
]);

/**
 * Order matters, since a word such as "high" is tried as a status first, then as a priority, and
 * so on down the list.
 */
const VALUE_PREFIXES = [
  "workItems.status.",
  "workItems.priority.",
  "agents.risk.",
  "permissions.level.",
  "runtime.visibility.",
  "models.usage.scope.",
  "orchestration.access.",
  "orchestration.components.",
  "orchestration.policy.option.",
  "digitalEmployees.delegationControl.mode.",
  "desensitization.strategy.",
] as const;

/**
 * Goes from the exact table to the prefixes and ends with the value's own text. Null has no entry
 * in the table and becomes "", which callers can replace with a sign of their own.
 */
export function auditValueText(t: Translate, value: AuditValue): string {
  const key = VALUES.get(value);
  if (key) return t(key);
  const text = String(value ?? "");
  // Only a single run of letters, digits and underscores is tried as a key. Free text such as "Q3
  // budget" skips the lookup and is shown as it is, and so is a word that no prefix knows.
  return (/^\w+$/.test(text) && textFor(t, VALUE_PREFIXES, text)) || text;
}

/** Stands for a text that is too long for the log. */
const REWRITTEN = "…";

/**
 * Picks the sentence for a change from which sides are present. A side without text is shown as a
 * dash.
 */
export function auditChangeText(t: Translate, { before, after }: AuditChange): string {
  const textOf = (value: AuditValue) => auditValueText(t, value) || "—";
  // Has to come first: two shortened texts are equal, so they would otherwise reach the last line
  // and be shown as a bare "…" on both sides.
  if (before === REWRITTEN && after === REWRITTEN) return t("audit.change.rewritten");
  const [from, to] = [textOf(before), textOf(after)];
  // Null means there was nothing before. False, 0 and "" are real values and go on to the
  // comparison below.
  if (before === null) return t("audit.change.added", { after: to });
  if (after === null) return t("audit.change.removed", { before: from });
  // Equal sides mean that the change lies within the value, so the wording differs from a move
  // from one value to another: "LOCAL" to "CLOUD" uses the from text, "LOCAL" to "LOCAL" the
  // within text.
  return t(before === after ? "audit.change.within" : "audit.change.from", { before: from, after: to });
}

/** What an action's last word, or the last part of it, means. */
const VERBS = {
  created: "audit.says.created",
  configured: "audit.says.updated",
  updated: "audit.says.updated",
  changed: "audit.says.updated",
  renamed: "audit.says.updated",
  saved: "audit.says.updated",
  refreshed: "audit.says.updated",
  rotated: "audit.says.updated",
  bound: "audit.says.updated",
  switched: "audit.says.updated",
  deleted: "audit.says.deleted",
  discarded: "audit.says.deleted",
  purged: "audit.says.deleted",
  archived: "audit.says.archived",
  restored: "audit.says.restored",
  "release-restored": "audit.says.restored",
  enabled: "audit.says.enabled",
  activated: "audit.says.enabled",
  disabled: "audit.says.disabled",
  paused: "audit.says.paused",
  published: "audit.says.published",
  "release-published": "audit.says.published",
  unpublished: "audit.says.unpublished",
  shared: "audit.says.shared",
  exported: "audit.says.exported",
  recorded: "audit.says.recorded",
  approved: "audit.says.APPROVED",
  rejected: "audit.says.REJECTED",
  started: "audit.says.started",
  replayed: "audit.says.started",
  advanced: "audit.says.advanced",
  completed: "audit.says.completed",
  revoked: "audit.says.revoked",
  removed: "audit.says.removed",
  withdrawn: "audit.says.removed",
  registered: "audit.says.added",
  allowed: "audit.says.added",
  "runs-authorized": "audit.says.authorized",
} as const;

/** What was changed of the target. */
const PARTS = new Map<string, MessageKey>([
  ["account.created", "audit.part.account"],
  ["account.updated", "audit.part.account"],
  ["agent.budget-changed", "audit.part.budget"],
  ["automation.webhook-changed", "audit.part.webhook"],
  ["desensitization.rules.changed", "audit.part.rules"],
  ["employee.delegation-changed", "audit.part.delegation"],
  ["member.assistant-changed", "audit.part.assistant"],
  ["member.organization-changed", "audit.part.organization"],
  ["member.position-changed", "audit.part.position"],
  ["member.renamed", "audit.part.name"],
  ["member.role-changed", "audit.part.role"],
  ["member.supervisor-changed", "audit.part.supervisor"],
  ["model.permission-changed", "audit.part.permissions"],
  ["permissions.changed", "audit.part.permissions"],
  ["squad.member-changed", "audit.part.member"],
  ["workspace.features-changed", "audit.part.features"],
]);

/**
 * The fields a sentence is built from, so it can be made from less than a whole audit entry.
 */
type Said = Pick<
  GovernanceAuditEntry,
  "action" | "outcome" | "category" | "targetType" | "targetDisplayName" | "actorId" | "actorDisplayName"
>;

/**
 * Without a display name, an actor id still shows that somebody acted, so the text is "someone";
 * with no id either, the act is put down to the system.
 */
export const auditActorName = (t: Translate, { actorId, actorDisplayName }: Partial<Said>): string =>
  actorDisplayName ?? t(actorId === undefined ? "audit.system" : "audit.someone");

/** Who did what to what, in one sentence. */
export function auditSentence(t: Translate, entry: Said): string {
  const { action, outcome, category, targetDisplayName: name } = entry;
  // The part after the last dot: "squad.member-changed" gives "member-changed". An action without
  // a dot is taken whole, since lastIndexOf gives -1 and the slice starts at 0.
  const change = action.slice(action.lastIndexOf(".") + 1);
  // The whole word is tried before its last part. "release-published" is in the table and stays;
  // "member-changed" is not and becomes "changed". A word without a hyphen stays whole.
  const verb = Object.hasOwn(VERBS, change) ? change : change.slice(change.lastIndexOf("-") + 1);
  // Shared by all the sentences below. A target without a name gives an empty string, which leaves
  // a gap that the last line closes.
  const values = {
    actor: auditActorName(t, entry),
    type: auditTargetLabel(t, entry.targetType),
    target: name === undefined ? "" : t("audit.named", { name }),
  };
  // The order goes from the particular to the general, and the first match decides the sentence.
  const say = () => {
    // Outside governance changes, an outcome other than success or failure is itself the news, so
    // it picks the text and the action is not looked at.
    if (category !== "GOVERNANCE_CHANGE" && outcome !== "SUCCESS" && outcome !== "FAILED")
      return t(`audit.says.${outcome}`, values);
    // Looks up the whole action, and before the verbs: "member.renamed" is told as a change of the
    // member's name, although "renamed" alone has a verb too.
    const part = PARTS.get(action);
    if (part) return t("audit.says.part", { ...values, part: t(part) });
    if (action === "member.left") return t("audit.says.left", values);
    if (action === "member.joined") return t("audit.says.joined", values);
    // "imported" is not in VERBS, so it must be caught before the fallback. What was imported is
    // read from the start of the action: "skill.imported" gives the label for skill.
    if (verb === "imported") {
      const imported = auditTargetLabel(t, action.slice(0, action.indexOf(".")));
      return t("audit.says.imported", { ...values, imported });
    }
    // An unknown verb gets a general sentence that carries the raw action, so the entry is never
    // left without text.
    return Object.hasOwn(VERBS, verb)
      ? t(VERBS[verb as keyof typeof VERBS], values)
      : t("audit.says.other", { ...values, action });
  };
  // Makes each run of white space one space, so an absent target name leaves no double space or
  // trailing blank. This also applies to white space inside names.
  return say().replace(/\s+/g, " ").trim();
}
