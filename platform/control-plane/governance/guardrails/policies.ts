/*
 * Stores guardrail policies as numbered versions and decides actions by the newest one.
 * Configuring checks the caller's version tag, then adds a row, an event and an audit record in
 * one transaction. For decisions, the newest policy is compiled into rules sorted by precedence
 * and cached per workspace; the version is read again on each lookup, so a new policy takes effect
 * at once. Outside enforcing mode, decisions are audited but the action is allowed.
 */
import { changedItems, changedValues } from "@corvane/client-sdk/governance/auditChanges.ts";
import {
  ALL_RESOURCES,
  type GuardrailPolicy,
  type GuardrailPolicyMutation,
  type GuardrailRule,
} from "@corvane/client-sdk/governance/guardrails.ts";
import { RULE_EFFECTS } from "@corvane/client-sdk/governance/vocabulary.ts";
import type { Locale } from "@corvane/localization/locales.ts";
import { createTranslator, isMessageKey } from "@corvane/localization/translator.ts";
import { appendEvent } from "../../events/eventLog.ts";
import { newId } from "../../ids.ts";
import { requireVersion, type ControlPlane, type WorkspaceCaller } from "../../module.ts";
import { provide, serviceKey } from "../../services.ts";
import {
  auditDecision,
  recordAudit,
  stepRules,
  type AuditedCaller,
  type GuardedAction,
  type RuleDecision,
} from "../services.ts";
import { applies, createFinder, precision } from "./conditions.ts";

/** Every version is kept: the audit log names the version that a change made. */
export const policiesMigration = `
  CREATE TABLE guardrail_policies (
    workspace_id TEXT NOT NULL REFERENCES workspaces ON DELETE CASCADE,
    version INTEGER NOT NULL,
    record TEXT NOT NULL,
    PRIMARY KEY (workspace_id, version)
  ) STRICT`;

/**
 * Newest version first, so a limit of 1 gives the policy in force.
 */
export const listPolicies = ({ sql }: ControlPlane, workspaceId: string, limit: number): GuardrailPolicy[] =>
  sql.all`SELECT record FROM guardrail_policies WHERE workspace_id = ${workspaceId}
    ORDER BY version DESC LIMIT ${limit}`.map(
    ({ record }) => JSON.parse(record as string) as GuardrailPolicy,
  );

/**
 * An aggregate over no rows still yields a row, with NULL in it, so a workspace without a policy
 * has version 0 and its first policy becomes version 1.
 */
const latestVersion = ({ sql }: ControlPlane, workspaceId: string): number =>
  (sql.get`SELECT max(version) AS version FROM guardrail_policies WHERE workspace_id = ${workspaceId}`?.[
    "version"
  ] ?? 0) as number;

/**
 * Rules are matched between two versions by name when their changes are listed for the audit.
 */
const keyOf = ({ name }: GuardrailRule) => name;

/** What a rule covers, as the rule's own page says it. */
function reachOf({ capability, resourceId, settings = {} }: GuardrailRule, locale: Locale): string {
  const t = createTranslator(locale);
  const textOf = (prefix: string, name: string) => {
    // A tool or option without a message of its own is shown by its raw name, so a resource id
    // that the translations don't know still reaches the audit log.
    const key = `guardrails.${prefix}.${name}`;
    return isMessageKey(key, locale) ? t(key) : name;
  };
  const resource = resourceId === ALL_RESOURCES ? t("guardrails.resource.all") : textOf("tool", resourceId);
  // Settings that aren't lists add nothing to the text. With fileScopes of ["archive"], one more
  // part follows the capability and the resource.
  const narrowed = Object.values(settings).flatMap((value) =>
    Array.isArray(value) ? value.map((name: string) => textOf("option", name)) : [],
  );
  return [textOf("capability", capability), resource, ...narrowed].join(" · ");
}

export const configurePolicy = (
  plane: ControlPlane,
  caller: WorkspaceCaller,
  tag: string,
  { mode, defaultEffect, rules }: GuardrailPolicyMutation,
): GuardrailPolicy =>
  plane.transaction(() => {
    // Reading the version, checking it and inserting share one transaction. Of two administrators
    // who both edit version 3, the first creates version 4 and the second fails the check instead
    // of overwriting it.
    const { tenantId, workspaceId } = caller;
    const current = latestVersion(plane, workspaceId);
    requireVersion(tag, current);
    // Has to be read before the insert, since afterwards the newest row is the new policy itself.
    // It is undefined for a first configuration, and then all rules count as added.
    const [before] = listPolicies(plane, workspaceId, 1);
    const version = current + 1;
    const configuredAt = new Date(plane.now()).toISOString();
    const policy = { id: newId(), tenantId, workspaceId, version, mode, defaultEffect, rules, configuredAt };
    plane.sql
      .run`INSERT INTO guardrail_policies VALUES (${workspaceId}, ${version}, ${JSON.stringify(policy)})`;
    appendEvent(
      plane,
      { tenantId, workspaceId },
      {
        aggregateType: "guardrail_policy",
        aggregateId: workspaceId,
        aggregateVersion: version,
        eventType: "GUARDRAILS_CONFIGURED",
      },
    );
    recordAudit(plane, caller, {
      action: "guardrails.configured",
      targetType: "guardrail_policy",
      targetId: policy.id,
      riskLevel: "HIGH",
      payload: { version },
      changes: [
        ...changedValues(before && { mode: before.mode, defaultEffect: before.defaultEffect }, {
          mode,
          defaultEffect,
        }),
        ...changedItems(before?.rules ?? [], rules, keyOf, (rule) => ({
          what: rule.name,
          value: rule.effect,
          details: reachOf(rule, caller.locale),
        })),
      ],
    });
    return policy;
  });

/**
 * A policy prepared for lookups: the first rule in a capability's list that applies is the one
 * that decides.
 */
interface CompiledPolicy extends Pick<GuardrailPolicy, "version" | "mode" | "defaultEffect"> {
  /** By capability, those that win first. */
  readonly rules: ReadonlyMap<string, readonly GuardrailRule[]>;
}

function compile({ version, mode, defaultEffect, rules }: GuardrailPolicy): CompiledPolicy {
  // Higher precision comes first; ties go by the position in RULE_EFFECTS, whose order therefore
  // is the order of strictness. Sorting a copy leaves the policy's own list as configured, and
  // grouping keeps the sorted order within a capability.
  const ordered = rules.toSorted(
    (one, other) =>
      precision(other) - precision(one) ||
      RULE_EFFECTS.indexOf(one.effect) - RULE_EFFECTS.indexOf(other.effect),
  );
  return { version, mode, defaultEffect, rules: Map.groupBy(ordered, ({ capability }) => capability) };
}

const activePolicies = serviceKey<(workspaceId: string) => CompiledPolicy | undefined>("active policies");

/**
 * Keeps one compiled policy per workspace for as long as the service lives. A lookup costs one
 * version query; parsing and sorting happen again after the version has changed.
 */
export const activePolicyOf = provide(activePolicies, (plane: ControlPlane) => {
  const compiled = new Map<string, CompiledPolicy>();
  return (workspaceId) => {
    const version = latestVersion(plane, workspaceId);
    if (version === 0) return undefined;
    let policy = compiled.get(workspaceId);
    if (policy?.version !== version) {
      const [latest] = listPolicies(plane, workspaceId, 1);
      policy = latest && compile(latest);
      if (policy) compiled.set(workspaceId, policy);
    }
    // A disabled policy counts as none at all, so nothing is judged or audited under it. It stays
    // in the cache, which spares compiling it again on the next call.
    return policy?.mode === "DISABLED" ? undefined : policy;
  };
});

/**
 * Tells whether a step could meet anything but ALLOW, without looking at a particular tool. A
 * default of DENY is enough even without a rule for steps; without an active policy the answer is
 * false.
 */
export const ruledSteps = provide(stepRules, (plane: ControlPlane) => (workspaceId: string) => {
  const policy = plane.service(activePolicies)(workspaceId);
  const rules = policy?.rules.get("agent.step") ?? [];
  return policy?.defaultEffect === "DENY" || rules.some(({ effect }) => effect !== "ALLOW");
});

/** Whoever forbids commands expects no agent to run code of its own, also by a tool that came later. */
const FORBIDDEN_WITH = new Map([["run_script", "run_command"]]);

/** The most precise rule decides; among equally precise ones the strictest. */
export function createGuardrailRules(plane: ControlPlane) {
  const policyOf = plane.service(activePolicies);
  return (caller: AuditedCaller, action: GuardedAction): RuleDecision => {
    const policy = policyOf(caller.workspaceId);
    if (!policy) return { effect: "ALLOW" };
    // One finder serves both lookups below, because they concern the same action.
    const find = createFinder(action);
    const ruleFor = (resourceId: string) =>
      policy.rules.get(action.capability)?.find((each) => applies(each, { ...action, resourceId }, find));
    const own = ruleFor(action.resourceId);
    // A tool without an entry looks itself up again, finds the same rule and so never counts as
    // forbidden by kin.
    const kin = ruleFor(FORBIDDEN_WITH.get(action.resourceId) ?? action.resourceId);
    // The kin's refusal wins when it is more precise than the tool's own rule, or when there is no
    // own rule, which ranks as -1. If "*" is allowed and a more precise rule denies run_command,
    // run_script is denied too. At equal precision the own rule stands, so a rule that allows
    // run_script by name can still permit it.
    const isForbidden = kin?.effect === "DENY" && precision(kin) > (own ? precision(own) : -1);
    const rule = isForbidden ? kin : own;
    const decision = rule ? { effect: rule.effect, rule: rule.name } : { effect: policy.defaultEffect };
    // Otherwise the decision is recorded as it would have been, allowed or not, and the action
    // goes ahead.
    if (policy.mode === "ENFORCING") return decision;
    auditDecision(plane, caller, action, decision, false);
    return { effect: "ALLOW" };
  };
}
