/*
 * Holds three maps for the agents pages: execution location policies, reads still under way, and
 * skill writes made on this desktop. A skill write is stored first and then detaches the
 * workspace's running loads, so the next load starts a fresh read. When a worker's skills are
 * read, the stored writes are laid over the list, and each is dropped once the list reflects it.
 */
import type { OwnedSkill } from "@corvane/client-sdk/agents/ownedSkills.ts";
import type { AgentExecutionLocationPolicy, AgentsData } from "@corvane/client-sdk/agents/pageData.ts";

const ownedSkillKey = (workspaceId: string, workerId: string, skillId: string) =>
  `${workspaceId}:${workerId}:${skillId}`;

/** Page loads under way, and this desktop's skill writes that a list may not show yet. */
export class LoadCache {
  readonly executionLocationPolicies = new Map<string, AgentExecutionLocationPolicy>();
  readonly #loadInFlight = new Map<string, Promise<AgentsData>>();
  /** Null for a deleted skill. */
  readonly #ownedSkillWriteThrough = new Map<string, OwnedSkill | null>();

  /** Identical loads share one read while it lasts. The key begins with the workspace id and a colon. */
  singleFlight(key: string, start: () => Promise<AgentsData>): Promise<AgentsData> {
    const pending = this.#loadInFlight.get(key);
    if (pending) return pending;
    // After `invalidateLoads` a newer load may hold this key, so a finished load removes just its
    // own entry. A failed load is removed too, which lets the next call try again.
    const load = start().finally(() => {
      if (this.#loadInFlight.get(key) === load) this.#loadInFlight.delete(key);
    });
    this.#loadInFlight.set(key, load);
    return load;
  }

  /**
   * Callers already waiting still get the old read's answer; later ones start anew. A Map allows
   * deletion while its keys are being walked.
   */
  invalidateLoads(workspaceId: string): void {
    for (const key of this.#loadInFlight.keys()) {
      if (key.startsWith(`${workspaceId}:`)) this.#loadInFlight.delete(key);
    }
  }

  rememberOwnedSkill(workspaceId: string, workerId: string, skill: OwnedSkill): void {
    this.#ownedSkillWriteThrough.set(ownedSkillKey(workspaceId, workerId, skill.id), skill);
    this.invalidateLoads(workspaceId);
  }

  forgetOwnedSkill(workspaceId: string, workerId: string, skillId: string): void {
    this.#ownedSkillWriteThrough.set(ownedSkillKey(workspaceId, workerId, skillId), null);
    this.invalidateLoads(workspaceId);
  }

  /** A write is kept until the list has caught up with it. */
  mergeOwnedSkillWriteThrough(
    workspaceId: string,
    workerId: string,
    listed: readonly OwnedSkill[],
  ): OwnedSkill[] {
    const prefix = ownedSkillKey(workspaceId, workerId, "");
    const shown = new Map(listed.map((skill) => [skill.id, skill]));
    for (const [key, written] of this.#ownedSkillWriteThrough) {
      if (!key.startsWith(prefix)) continue;
      const id = key.slice(prefix.length);
      const current = shown.get(id);
      // With version 3 written, a listed version 2 gives way to the written skill, while a listed
      // 3 or 4 ends the override. A deletion ends once the id is no longer listed.
      const hasCaughtUp = written ? current !== undefined && current.version >= written.version : !current;
      if (hasCaughtUp) this.#ownedSkillWriteThrough.delete(key);
      else if (written) shown.set(id, written);
      else shown.delete(id);
    }
    // Ids settle equal names, so the order doesn't depend on how the map was filled.
    return [...shown.values()].toSorted(
      (one, other) => one.name.localeCompare(other.name, "zh-CN") || one.id.localeCompare(other.id),
    );
  }

  clear(): void {
    this.executionLocationPolicies.clear();
    this.#loadInFlight.clear();
    this.#ownedSkillWriteThrough.clear();
  }
}
