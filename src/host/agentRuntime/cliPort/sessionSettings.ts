/*
 * Gathers the environment variables that a session gets from its workspace: web search, built-in
 * skills, step policy and the place of work. The sources are asked side by side and their answers
 * merged into one flat record. The session's opening adds that record to the agent's environment,
 * and later reads the settings again to compare them with the first result. Equal policies should
 * therefore give equal strings.
 */
import {
  BUILTIN_SKILL_CATALOG,
  callableBuiltinSkillNames,
  type BuiltinSkill,
} from "@corvane/client-sdk/skills/builtinSkills.ts";
import { textOf } from "@corvane/client-sdk/validation/values.ts";
import type { AgenticOpenRequest } from "../../../main/agentRuntime/agenticCli.ts";
import { WORKBENCH_AGENT_STEP_SCENARIOS } from "../../acp/runtimeHelpers.ts";
import {
  workspaceWebSearchEnvironment,
  type WebSearchCredentialResolver,
} from "../../modelGateway/webSearchEnvironment.ts";

/** What a workspace has decided for its agents. */
export interface WorkspacePolicy<Policy> {
  resolve(workspaceId: string): Promise<Policy>;
}

export interface BuiltinSkillPolicy {
  readonly disabledRuntimeNames: readonly string[];
}

export interface WorkspaceSettingsSources {
  readonly workspaceWebSearchCredential?: WebSearchCredentialResolver | undefined;
  readonly builtinSkillPolicy?: WorkspacePolicy<BuiltinSkillPolicy> | undefined;
  readonly agentRuntimeStepPolicy?: WorkspacePolicy<object> | undefined;
}

const MAXIMUM_DISABLED_SKILLS = 100;
/**
 * Lower-case letters and digits in groups joined by single hyphens: "web-search" fits, "-web" and
 * "web--search" don't.
 */
const isSkillName = textOf(/^[a-z0-9]+(?:-[a-z0-9]+)*$/);

/** A workspace whose policy can't be read gets no built-in skills; its conversations start all the same. */
export async function resolveBuiltinSkillPolicyEnvironment(
  resolver: WorkspacePolicy<BuiltinSkillPolicy> | undefined,
  workspaceId: string | undefined,
  catalog: readonly Pick<BuiltinSkill, "runtimeName" | "lifecycle" | "callable">[] = BUILTIN_SKILL_CATALOG,
): Promise<Record<string, string>> {
  if (workspaceId === undefined) return {};
  const callable = callableBuiltinSkillNames(catalog);
  const environment = { CORVANE_CALLABLE_BUILTIN_SKILLS: JSON.stringify(callable) };
  if (!resolver) return environment;
  // A rejected read becomes undefined, which differs from a policy with an empty list: the first
  // disables every callable name below, the second none.
  const policy = await resolver.resolve(workspaceId).catch(() => undefined);
  const names = policy?.disabledRuntimeNames.map((name) => name.trim().toLowerCase()) ?? callable;
  // [" Docs", "web", "docs"] becomes ["docs", "web"]. Sorting keeps the JSON the same when a
  // policy lists its names in another order, so the later comparison sees no change.
  const disabled = [...new Set(names)].toSorted();
  // Only names from a policy are checked, after duplicates are gone; the fallback from the catalog
  // may exceed the limit. A name that is blank after trimming fails the pattern and throws.
  if (policy && (disabled.length > MAXIMUM_DISABLED_SKILLS || !disabled.every(isSkillName))) {
    throw new Error("WORKBENCH_BUILTIN_SKILL_POLICY_INVALID");
  }
  return { ...environment, CORVANE_DISABLED_BUILTIN_SKILLS: JSON.stringify(disabled) };
}

/** The settings that a session gets from its workspace, and from where it works. */
export async function workspaceSettings(
  { workspaceId, executionLocation = "local" }: AgenticOpenRequest,
  cloudDirectory: string | undefined,
  sources: WorkspaceSettingsSources,
): Promise<Record<string, string>> {
  // A conversation's first message waits for all of them.
  const [searchEnvironment, skillEnvironment, stepPolicy] = await Promise.all([
    workspaceWebSearchEnvironment(sources.workspaceWebSearchCredential, workspaceId),
    resolveBuiltinSkillPolicyEnvironment(sources.builtinSkillPolicy, workspaceId),
    workspaceId === undefined ? undefined : sources.agentRuntimeStepPolicy?.resolve(workspaceId),
  ]);
  // Later spreads win over earlier keys. Without a step policy both step variables are left out
  // together. A failed step policy has already rejected the whole call above, unlike an unreadable
  // skill policy.
  return {
    CORVANE_WORKBENCH_EXECUTION_LOCATION: executionLocation,
    CORVANE_WORKBENCH_CLOUD_DIRECTORY: cloudDirectory ?? "",
    ...(workspaceId !== undefined && { CORVANE_DOCUMENT_PAGE_WORKSPACE_ID: workspaceId }),
    ...searchEnvironment,
    ...skillEnvironment,
    ...(stepPolicy && {
      CORVANE_AGENT_RUNTIME_STEP_POLICY: JSON.stringify(stepPolicy),
      CORVANE_AGENT_RUNTIME_STEP_SCENARIO: WORKBENCH_AGENT_STEP_SCENARIOS[0],
    }),
  };
}
