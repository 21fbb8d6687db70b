/*
 * Assembles the agents service from parts that each contribute a set of methods. The parts work on
 * one context, and some also receive the methods of others: mentions build on runs, snapshots on
 * the directory and skill reads, and collaboration on page data and mutations. Everything is
 * spread into one flat object, so if two parts used the same name, the later one would win.
 */
import type { SkillBundles } from "../skills/ports.ts";
import { createAgentsContext, type AgentsServiceOptions } from "./context.ts";
import type { DelegationPolicy } from "./delegation/delegationPolicy.ts";
import { mentionRuns } from "./delegation/mentionRuns.ts";
import { workerSnapshots } from "./delegation/snapshots.ts";
import { squadSnapshots } from "./delegation/squadSnapshots.ts";
import { agentDirectory } from "./directory.ts";
import { employeeCollaboration } from "./employees/collaboration.ts";
import { employeeKnowledge } from "./employees/knowledge.ts";
import { knowledgeUploads } from "./employees/knowledgeUploads.ts";
import { employeeMemory } from "./employees/memory.ts";
import { agentLifecycle } from "./lifecycle.ts";
import { agentManagement } from "./management.ts";
import { agentMutations } from "./mutations.ts";
import { agentPageData } from "./pageData.ts";
import { attachmentUploads } from "./runs/attachments.ts";
import { agentRuns } from "./runs/runs.ts";
import { assignedSkills, type AssignedSkillPreparer } from "./skills/assignedSkills.ts";
import { ownedSkills } from "./skills/ownedSkills.ts";

interface Options extends AgentsServiceOptions {
  readonly prepareAssignedSkillRuntime: AssignedSkillPreparer;
  readonly skillBundles: SkillBundles;
  /**
   * Passed to the knowledge part, with "desktop-development" in its place when absent.
   */
  readonly buildSha?: string | undefined;
  readonly delegationPolicy?: DelegationPolicy;
}

/** Agents and digital employees, for pages and for the workbench. All their records live in the control plane. */
export function createDesktopAgentsService({
  prepareAssignedSkillRuntime,
  skillBundles,
  buildSha,
  delegationPolicy,
  ...options
}: Options) {
  const context = createAgentsContext(options);
  // Held in a variable, like reads and runs, because it is both spread into the service and handed
  // to a part that builds on it.
  const workers = { ...agentPageData(context), ...agentMutations(context) };
  const reads = {
    ...agentDirectory(context),
    ...assignedSkills(context, prepareAssignedSkillRuntime, skillBundles),
  };
  const runs = { ...agentRuns(context), ...attachmentUploads(context) };
  // The account given in the last followAccount call, undefined before the first.
  let actorId: string | undefined;
  return {
    ...workers,
    ...reads,
    ...agentLifecycle(context),
    ...agentManagement(context),
    ...runs,
    ...mentionRuns(context, runs, delegationPolicy),
    ...workerSnapshots(context, reads),
    ...squadSnapshots(context, reads),
    ...ownedSkills(context, skillBundles),
    ...employeeMemory(context),
    ...employeeKnowledge(context, buildSha ?? "desktop-development"),
    ...knowledgeUploads(context),
    ...employeeCollaboration(context, workers),
    scope: context.scope,

    /** What one account has loaded or written must not reach the next. */
    followAccount(current: string | undefined): void {
      // Repeating the same id keeps the cache. A change from one id to another clears it, and
      // undefined clears it on every call, even twice in a row.
      if (current === undefined || current !== actorId) context.cache.clear();
      actorId = current;
    },
  };
}

export type DesktopAgentsService = ReturnType<typeof createDesktopAgentsService>;
