import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { readEvents } from "../events/eventLog.ts";
import { canReceive } from "../realtime/access.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";

/** Somebody's private project, in which a colleague has one task. */
async function setUp() {
  const { plane, scope, addMember } = await startTestWorkspace();
  const { workspaceId } = scope;
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const join = (name: string) => {
    const scope = addMember("MEMBER", `${name}@example.com`);
    return {
      ...scope,
      role: "MEMBER" as const,
      api: workspaceApi(client, { ...scope, bearer: scope.accessToken }),
    };
  };
  const [lead, colleague, outsider] = [join("lead"), join("colleague"), join("outsider")];
  const project = await lead.api.createProjectV1({
    name: "Merger",
    description: "",
    status: "PLANNED",
    visibility: "PRIVATE",
  });
  const task = await lead.api.quickCreateWorkItem({
    title: "Value the fleet",
    projectId: project.id,
    assignee: { type: "MEMBER", id: colleague.actorId },
  });
  return { plane, lead, colleague, outsider, project, task };
}

test("whoever is given a task of a private project divides and copies it, and all of it stays there", async () => {
  const { lead, colleague, outsider, project, task } = await setUp();
  const { api } = colleague;
  const parentId = task.id;
  const made = [
    await api.quickCreateWorkItem({ title: "Count ships", parentId }),
    await api.quickCreateWorkItem({ title: "Ask brokers", parentId, projectId: project.id }),
    await api.createWorkItem({ title: "Sum up", parentId, projectId: project.id }, undefined),
    await api.duplicateWorkItem(task.id, { includeChildren: false, titleSuffix: "(copy)" }),
  ];
  expect(made.map(({ projectId }) => projectId)).toEqual(made.map(() => project.id));
  expect((await outsider.api.listWorkItems("", "50")).items).toEqual([]);

  const named = (fields: object) => api.quickCreateWorkItem({ title: "Elsewhere", ...fields });
  const other = await lead.api.createProjectV1({
    name: "Sale",
    description: "",
    status: "PLANNED",
    visibility: "PRIVATE",
  });
  await expect(named({ projectId: project.id })).rejects.toThrow("WORK_PROJECT_NOT_FOUND");
  await expect(named({ parentId, projectId: other.id })).rejects.toThrow("WORK_PROJECT_NOT_FOUND");
  await expect(outsider.api.quickCreateWorkItem({ title: "Peek", parentId })).rejects.toThrow(
    "WORK_ITEM_NOT_FOUND",
  );
  await lead.api.updateProjectV1(project.id, String(project.version), { status: "ARCHIVED" });
  await expect(named({ parentId })).rejects.toThrow("WORK_PROJECT_ARCHIVED");
});

test("only who sees a private project takes its tasks elsewhere", async () => {
  const { lead, colleague, task } = await setUp();
  const fields = { description: "", status: "PLANNED", visibility: "TENANT" } as const;
  const { id: projectId } = await lead.api.createProjectV1({ name: "Open", ...fields });
  const move = async ({ api }: typeof lead) => {
    const { version, allowedActions } = await api.getWorkItem(task.id);
    const moved = api.updateWorkItem(task.id, String(version), { projectId });
    return [allowedActions.includes("MOVE"), await moved.then(() => "moved", String)];
  };
  expect(await move(colleague)).toEqual([false, expect.stringContaining("WORK_AUTHORIZATION_DENIED")]);
  expect(await move(lead)).toEqual([true, "moved"]);
});

test("earlier events of a deleted task tell others only that it is gone", async () => {
  const { plane, lead, outsider, task } = await setUp();
  await lead.api.deleteWorkItem(task.id, String(task.version));
  const events = readEvents(plane, outsider, "0") ?? [];
  const about = events.filter(({ payload }) => payload?.["workItemId"] === task.id);
  expect(about.length).toBeGreaterThan(2);
  expect(
    about.filter((event) => canReceive(plane, outsider, event)).map(({ payload }) => payload),
  ).toMatchObject([{ deleted: true }]);
});
