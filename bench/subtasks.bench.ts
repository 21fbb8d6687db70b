/** What an agent may learn of the 60 subtasks of a task, in a private project with 150 people: it is asked for with each run. */
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { startControlPlane } from "../platform/control-plane/controlPlane.ts";
import { actAs } from "../platform/control-plane/executions/queue.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { openLoginSession } from "../platform/control-plane/login/sessions.ts";
import { subtasksOf } from "../platform/control-plane/workItems/relatives.ts";
import { workItemRecords } from "../platform/control-plane/workItems/services.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { median, report } from "./report.ts";

const PEOPLE = 150;
const SUBTASKS = 60;

const plane = await startControlPlane({});
/**
 * The owner is an account beside the 150 people, and creates everything that is measured below.
 */
const { actorId, accessToken } = openLoginSession(plane, createAccount(plane, "owner@example.com").id);
const options = { baseUrl: plane.baseUrl(), surface: "bench" };
const names = { name: "Team", slug: "team", workItemPrefix: "TEAM", avatar: null };
const { id: workspaceId } = await createControlPlaneClient(options).createWorkspaceV1(names, accessToken);
const people = Array.from({ length: PEOPLE }, (_, index) => createAccount(plane, `${index}@example.com`).id);
// People join the workspace before the project is created, because the project names each of them
// as a member it is shared with.
for (const id of people) joinWorkspace(plane, workspaceId, id, "MEMBER");
const project = await createControlPlaneClient({ ...options, workspaceId }).createProjectV1(
  {
    name: "Merger",
    description: "",
    status: "ACTIVE",
    visibility: "PRIVATE",
    sharingTargets: people.map((id) => ({ type: "MEMBER", id })),
  },
  accessToken,
);
/**
 * From here on the control plane's own functions are called in this process, on behalf of the
 * owner. No HTTP request takes part in the measured time.
 */
const caller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
const records = plane.service(workItemRecords);
/**
 * The parent comes first, since each subtask refers to its id. All of them lie in the private
 * project, so who may see them depends on its long list of members.
 */
const item = records.create(caller, { title: "Value the fleet", projectId: project.id });
for (let index = 0; index < SUBTASKS; index += 1)
  records.create(caller, { title: `Ship ${index}`, parentId: item.id, projectId: project.id });

/**
 * `subtasksOf` is synchronous, so the callback returns the time itself and the five runs follow
 * one another. The median is the third of them in order.
 */
const times = Array.from({ length: 5 }, () => {
  const start = performance.now();
  // The count makes sure that a fast answer is also a complete one: the owner must see all 60.
  if (subtasksOf(plane, caller, item).length !== SUBTASKS) throw new Error("Some are missing.");
  return performance.now() - start;
});
report(`${SUBTASKS} subtasks that ${PEOPLE} people see`, median(times), "ms", 50);
await plane.close();
