/*
 * Settles which engine and rules one call works with, and derives the keys for its results. A
 * batch's first successful choice freezes policy, profile and installation; later calls take
 * profile and installation from there instead of reading them again. The checks run before
 * anything is frozen, so a call that fails here leaves the batch as it was.
 */
import { mayHoldPictures } from "@corvane/client-sdk/desensitization/formats.ts";
import type { DesensitizationRule } from "@corvane/client-sdk/desensitization/rules.ts";
import type { DesensitizationRuleSnapshot } from "@corvane/client-sdk/desensitization/synchronization.ts";
import { digestParts } from "@corvane/node/digest.ts";
import { artifactBatchKey } from "../artifactCache.ts";
import type { RedactionCore } from "../core.ts";
import { supportsOcrSelection, supportsWarmEngine } from "../engine.ts";
import type { ComponentInstallation } from "../installer.ts";
import { isExpired } from "../ruleSynchronization.ts";
import { elapsed, type PreparationCall } from "./call.ts";
import type { FileBatch } from "./fileBatches.ts";

/** Their replacements depend on what was found before. */
const NUMBERED_STRATEGIES = new Set<string>(["consistent", "hash", "fake", "shuffle"]);

/** The engine and the rules of one call, and the keys under which its copies are known. */
export interface EngineChoice {
  readonly installation: ComponentInstallation;
  readonly snapshot: DesensitizationRuleSnapshot;
  readonly rules: readonly DesensitizationRule[];
  /** Numbering goes on from the batch's last call. */
  readonly continues: FileBatch | undefined;
  /**
   * Leaves out the context and the policy's version, which `cacheKey` takes in along with the
   * sources.
   */
  readonly policyKey: string;
  readonly policyDigest: string;
  readonly cacheKey: string;
  readonly syncMs: number;
}

export async function chooseEngine(core: RedactionCore, call: PreparationCall): Promise<EngineChoice> {
  const { installer, jobs, profiles, rules: synchronization } = core;
  const { scope, job, sources, batch, policy, resolved, contextId } = call;
  const { signal } = job.abort;
  const frozen = batch?.frozen;
  const installation = frozen?.installation ?? (await installer.current());
  if (!installation) {
    const isOutdated = installer.state.errorCode === "DESENSITIZATION_ENGINE_UPDATE_REQUIRED";
    throw new Error(isOutdated ? "DESENSITIZATION_ENGINE_UPDATE_REQUIRED" : "DESENSITIZATION_NOT_READY");
  }
  // Refused before synchronizing, as soon as one file may hold pictures that this engine can't be
  // told how to treat.
  if (!supportsOcrSelection(installation) && sources.some(({ fileName }) => mayHoldPictures(fileName))) {
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  }

  jobs.update(job, { stage: "syncing" });
  const syncStart = performance.now();
  const frozenSnapshot = frozen?.profile.snapshot;
  // A frozen batch must keep its rules, so its snapshot is only checked; otherwise the profile is
  // read below, after the synchronization.
  if (frozenSnapshot) await synchronization.assertCurrent(scope, frozenSnapshot, signal);
  else await synchronization.requireRules(scope, signal);
  const syncMs = elapsed(syncStart);
  jobs.assertActive(job);
  const profile = frozen?.profile ?? (await profiles.read(scope));
  const { snapshot } = profile;
  // Applies to a frozen profile too: a batch can't outlive the expiry of its snapshot.
  if (!snapshot || isExpired(snapshot)) throw new Error("DESENSITIZATION_RULES_UNAVAILABLE");

  const { platformRules, tenantRules, personalRules = [] } = snapshot;
  // Disabled rules stay in this list, which goes to the engine and into the keys; `enabledRules`
  // serves only the checks here.
  const rules = [...platformRules, ...tenantRules, ...(resolved.personalRules ? personalRules : [])];
  const enabledRules = rules.filter((rule) => rule.enabled);
  const typeStrategies = Object.values(policy.types);
  // One type whose strategy isn't `off` is enough to go on without enabled rules. With no types at
  // all, `every` is true and an enabled rule is needed.
  if (enabledRules.length === 0 && typeStrategies.every((strategy) => strategy === "off")) {
    throw new Error("DESENSITIZATION_RULES_NOT_CONFIGURED");
  }
  const strategies = [policy.strategy, ...typeStrategies, ...enabledRules.map(({ strategy }) => strategy)];
  const isNumbered = strategies.some((strategy) => NUMBERED_STRATEGIES.has(strategy));
  // If the policy's strategy is `hash`, a batch that asks for consistency is continued; if no
  // strategy in use is numbered, it isn't, and the engine need not support warm runs.
  const continues = batch?.continueConsistency && isNumbered ? batch : undefined;
  if (continues && !supportsWarmEngine(installation))
    throw new Error("DESENSITIZATION_ENGINE_UPDATE_REQUIRED");
  // Asks the batch again, because other calls may have frozen it during the awaits above; the
  // first choice stays. The clone keeps later changes to these objects out of the batch.
  if (batch && !batch.frozen) batch.frozen = structuredClone({ policy, profile, installation });

  // Taking `version` out here means that a policy going from version 3 to 4 with the same content
  // keeps its `policyKey`, while `cacheContext` below holds the whole policy and changes.
  const { version: _, ...effectivePolicy } = policy;
  const { version, directory, identity } = installation;
  const { platformVersion, tenantVersion, personalVersion = 0 } = snapshot;
  const place = [scope.key, scope.workspaceId];
  const content = [platformVersion, tenantVersion, personalVersion, rules];
  const engine = [version, directory, identity];
  // A draft that becomes a task changes its context and the policy's version, but no replacement.
  const policyKey = JSON.stringify([
    ...place,
    scope.locale,
    ...engine,
    effectivePolicy,
    resolved.tenantEpoch,
    ...content,
  ]);
  const cacheContext = [...place, contextId ?? null, scope.locale, ...engine, policy, ...content];
  const cacheKey = await artifactBatchKey(cacheContext, sources);
  const policyDigest = await digestParts(policyKey);
  return { installation, snapshot, rules, continues, policyKey, policyDigest, cacheKey, syncMs };
}
