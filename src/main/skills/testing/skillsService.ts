/*
 * Builds a skills service for tests from a started test workspace, a hand-made identity and
 * in-memory or temporary stores. The owner's service and those from `join` share one clock, one
 * list of saved files and one cache folder, but each gets its own activity store. Call it inside a
 * running test, because the folder's removal is registered with that test.
 */
import { mkdtemp } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import { onTestFinished } from "vitest";
import { startTestWorkspace } from "../../../../platform/control-plane/testing/controlPlane.ts";
import { SkillActivityStore } from "../../../host/skills/activityStore.ts";
import { skillBundles } from "../../../host/skills/bundles.ts";
import { PersonalSkillCache } from "../../../host/skills/materializations.ts";
import { removeSkillTree } from "../../../host/skills/skillTree.ts";
import { createDesktopSkillsService, type SkillsServiceOptions } from "../service.ts";

export async function temporaryFolder(): Promise<string> {
  const folder = await mkdtemp(path.join(tmpdir(), "skills-test-"));
  onTestFinished(() => removeSkillTree(folder));
  return folder;
}

/** The skills service of a workspace's owner, on a real control plane. `join` gives another member's. */
export async function startSkillsService(options: Partial<SkillsServiceOptions> = {}) {
  const started = await startTestWorkspace();
  const { plane, client, scope } = started;
  const { workspaceId, tenantId } = scope;
  const cacheRoot = await temporaryFolder();
  // An object, not a plain number, so that a test can set `now` later and the activity stores read
  // the new time.
  const clock = { now: 0 };
  const saved: { name: string; bytes: Buffer }[] = [];

  function serviceOf({ actorId, accessToken }: typeof scope, role: string) {
    const workspaces = [{ id: workspaceId, tenantId, role }];
    const identity = {
      status: async () => ({
        authenticated: true,
        actorId,
        locale: "en-US",
        currentWorkspaceId: workspaceId,
        workspaces,
      }),
      requireSession: async () => ({ actorId, accessToken, sessionId: "session" }),
      readWithAccessToken: (read: (token: string) => unknown) => read(accessToken),
    };
    // `options` is spread last, so a test's overrides win, for joined members as well as for the
    // owner.
    return createDesktopSkillsService({
      client,
      identity: identity as unknown as SkillsServiceOptions["identity"],
      baseUrl: plane.baseUrl(),
      fetchImpl: fetch,
      bundles: skillBundles,
      activity: new SkillActivityStore(":memory:", () => clock.now),
      materializations: new PersonalSkillCache(cacheRoot),
      connectedSkills: async () => [],
      savePort: {
        // `push` returns the new length, which is at least 1, so a save here reports success.
        save: async (name, content) =>
          saved.push({ name, bytes: Buffer.from(await content.arrayBuffer()) }) > 0,
      },
      ...options,
    });
  }

  return {
    ...started,
    workspaceId,
    cacheRoot,
    clock,
    saved,
    skills: serviceOf(scope, "OWNER"),
    // Adds a further member to the workspace on each call.
    join: (role: "MEMBER" | "VIEWER") => serviceOf(started.addMember(role), role),
  };
}
