/*
 * Runs the project service against a started team, with an owner and a joined member acting on the
 * same workspace. The first test takes one project through its life, and each successful write
 * raises the version that the next call must name. The second covers which resource references are
 * accepted.
 */
import { defaultProjectListQuery } from "@corvane/client-sdk/projects/queries.ts";
import { expect, test } from "vitest";
import { startTeam } from "../workItems/testing/team.ts";

test("a project is counted, archived, restored and deleted only by those who manage it", async () => {
  const { owner, workspaceId, join } = await startTeam();
  const { projects, items } = owner;
  const member = join("MEMBER");
  const project = await owner.createProject(" Ärger ", {
    sharingTargets: [{ type: "MEMBER", id: member.actorId }],
  });
  const { id } = project;
  // The first name had spaces around it and a capital, so trimming and case folding, also of "Ä",
  // are what make this a conflict.
  await expect(owner.createProject("ärger")).rejects.toThrow("WORK_PROJECT_NAME_CONFLICT");
  const item = owner.create("Done", { projectId: id, status: "DONE" });
  const list = async () =>
    (await projects.listPage(workspaceId, { ...defaultProjectListQuery, q: "är" })).items;
  expect(await list()).toMatchObject([{ name: "Ärger", workItemCount: 1, completedWorkItemCount: 1 }]);

  // An empty assigneeId with clearAssignee false asks for no change, so the owner is still the
  // assignee afterwards.
  const archived = { ...project, status: "ARCHIVED", assigneeId: "", clearAssignee: false };
  await expect(member.projects.update(workspaceId, id, 1, archived)).rejects.toThrow(
    "WORK_PROJECT_ACCESS_DENIED",
  );
  await expect(projects.update(workspaceId, id, 0, archived)).rejects.toThrow(
    "WORK_PROJECT_VERSION_CONFLICT",
  );
  expect(await projects.update(workspaceId, id, 1, archived)).toMatchObject({ assigneeId: owner.actorId });
  expect(await list()).toEqual([]);
  await expect(items.update(workspaceId, item.id, 0, { title: "Late" })).rejects.toThrow(
    "WORK_PROJECT_ARCHIVED",
  );

  // Archiving took the project from version 1 to 2, and this takes it to 3. The refused delete
  // leaves it at 3, so the same number works again below.
  await projects.unarchive(workspaceId, id, 2);
  await expect(projects.delete(workspaceId, id, 3)).rejects.toThrow("WORK_PROJECT_NOT_EMPTY");
  await items.delete(workspaceId, item.id, 0);
  await projects.delete(workspaceId, id, 3);
  // Four fits the create, archive, restore and delete that succeeded. In the service a failed
  // write throws before it reports a change.
  expect(owner.changedWorkspaces).toHaveLength(4);
});

test("resources take only plain http, https and file addresses", async () => {
  const { owner, workspaceId } = await startTeam();
  const { id } = await owner.createProject("Site");
  const add = (type: "URL" | "DOCUMENT" | "LOCAL_DIRECTORY", reference: string) =>
    owner.projects.addResource(workspaceId, id, { type, reference, label: "Link" });
  // These fail for different reasons: a scheme that is not listed, a username, and text that is no
  // address.
  for (const reference of ["ftp://example.com", "https://lin@example.com", "notes"]) {
    await expect(add("URL", reference)).rejects.toThrow("DESKTOP_PROJECT_RESOURCE_REFERENCE_INVALID");
  }
  await expect(add("LOCAL_DIRECTORY", "/data")).rejects.toThrow("DESKTOP_PROJECT_RESOURCE_TYPE_INVALID");
  // The text "notes" that was refused as a URL passes as a DOCUMENT.
  const [link, document] = [await add("URL", "file:///data/plan.pdf"), await add("DOCUMENT", "notes")];
  await owner.projects.removeResource(workspaceId, id, link.id);
  expect(await owner.projects.listResources(workspaceId, id)).toEqual([document]);
});
