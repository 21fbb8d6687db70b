/*
 * Ties the skill requests to the skills service, and has the two cleanup requests also look at the
 * workspace's sessions in the workbench.
 */
import type { Lazy } from "../../shared/async/lazy.ts";
import { skillsRequests } from "../../shared/skills/requests.ts";
import { skillCleanupHasActiveTask } from "../../shared/workbench/rules.ts";
import { requestRows, requireService, type RequestContext } from "../requestRows.ts";
import type { DesktopSkillsService } from "./service.ts";

declare module "../dependencies.ts" {
  interface DesktopShellDependencies {
    readonly skills?: Lazy<DesktopSkillsService>;
  }
}

async function hasActiveTask({ dependencies }: RequestContext, workspaceId: string): Promise<boolean> {
  const workbench = await requireService(dependencies, "workbench").load();
  return skillCleanupHasActiveTask(await workbench.listSessions(workspaceId));
}

export const skillsRows = requestRows(skillsRequests, "skills", {
  loadCleanup: (skills, context) => async (workspaceId, query) => {
    const page = await skills.loadCleanup(workspaceId, query);
    // With nothing idle, `&&` stops before the workbench is loaded.
    return { ...page, localTaskActive: page.idleCount > 0 && (await hasActiveTask(context, workspaceId)) };
  },
  closeIdleSkills: (skills, context) => async (workspaceId, request) => {
    // Sessions are listed again here, since a task may have started after the page was loaded. The
    // error comes before the service is called, so no skill is switched off.
    if (await hasActiveTask(context, workspaceId)) throw new Error("DESKTOP_SKILL_CLEANUP_ACTIVE_TASK");
    return skills.closeIdleSkills(workspaceId, request);
  },
});
