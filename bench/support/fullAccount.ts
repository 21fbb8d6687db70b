/*
 * Fills the account of a signed-in application with as many records of each kind as the counts
 * say. Members, agents, tasks, rooms and skills go through the control plane's functions, one
 * transaction for each kind, while conversations are written straight into the folder of the
 * workbench's sessions. Members come first, because tasks and rooms refer to their ids. The
 * application is stopped throughout and started again at the end.
 */
import path from "node:path";
import { createWorker } from "../../platform/control-plane/agents/edits.ts";
import { testAgent } from "../../platform/control-plane/agents/testing/workers.ts";
import { actAs } from "../../platform/control-plane/executions/queue.ts";
import { storeMessage } from "../../platform/control-plane/groupChats/messages.ts";
import { createRoom } from "../../platform/control-plane/groupChats/rooms.ts";
import type { WorkspaceCaller } from "../../platform/control-plane/module.ts";
import { importSkill } from "../../platform/control-plane/skills/importSkill.ts";
import { workItemRecords } from "../../platform/control-plane/workItems/services.ts";
import { workbenchOwnerDirectory } from "../../src/main/identity/ownerAccess.ts";
import { addMember } from "../../tests/support/members.ts";
import type { SignedInApplication } from "../../tests/support/signedInApplication.ts";
import { writeConversations } from "./conversations.ts";

export const FULL_ACCOUNT = {
  conversations: 10_000,
  skills: 2000,
  tasks: 3000,
  rooms: 1000,
  members: 1000,
  agents: 300,
};
/** A first page of each, so that there is as much to show. */
export const SMALL_ACCOUNT: typeof FULL_ACCOUNT = {
  conversations: 50,
  skills: 100,
  tasks: 100,
  rooms: 50,
  members: 100,
  agents: 50,
};

const TASK_STATUSES = ["TODO", "IN_PROGRESS", "IN_REVIEW", "DONE"] as const;

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index);

/** Fills the account of a new application, and starts it again. */
export async function fillAccount(app: SignedInApplication, counts: typeof FULL_ACCOUNT): Promise<void> {
  const { plane, actorId } = app;
  const { id: workspaceId, tenantId } = app.workspace;
  const caller: WorkspaceCaller = actAs(plane, { actorId, workspaceId, locale: "en-US" });
  // The conversations are written to the application's own folder, so it must not be running. The
  // control plane is still used after this.
  await app.quit();
  console.log("Filling the account …");
  // The transaction hands back the ids in order of index. Multiplying by 7919 scatters the names:
  // members 1 and 2 become "Member 919" and "Member 838". As 7919 and 1000 share no factor, 1,000
  // members get 1,000 different names.
  const memberIds = plane.transaction(() =>
    numbers(counts.members).map((index) =>
      addMember(plane, workspaceId, `${index}@example.com`, `Member ${(index * 7919) % 1000}`),
    ),
  );
  // The role is set on a copy of the caller. The later steps use the caller unchanged.
  plane.transaction(() => {
    for (const index of numbers(counts.agents))
      createWorker(plane, { ...caller, role: "OWNER" }, "AGENT", testAgent(`Agent ${index}`));
  });
  plane.transaction(() => {
    // Statuses go round in fours, and even tasks go to the signed-in user. Task 1003 is DONE and
    // belongs to member 3 of 1,000. In the full account the user gets 1,500 tasks and each member
    // with an odd index gets three.
    for (const index of numbers(counts.tasks)) {
      plane.service(workItemRecords).create(caller, {
        title: `Compare the offers of supplier ${index}`,
        description: "Collect the figures and write a summary for the board.",
        status: TASK_STATUSES[index % TASK_STATUSES.length],
        assignees: [
          { type: "MEMBER", id: index % 2 === 0 ? actorId : (memberIds[index % memberIds.length] ?? "") },
        ],
      });
    }
  });
  plane.transaction(() => {
    // Each room has one member besides the caller's own part in it, and one message, so no room is
    // empty. Members are taken in turn and start again when there are more rooms than members.
    for (const index of numbers(counts.rooms)) {
      const room = createRoom(plane, caller, {
        kind: "GROUP",
        title: `Room ${index}`,
        description: "",
        visibility: "PRIVATE",
        invocationPolicy: "EXPLICIT_MENTION",
        participants: [{ id: memberIds[index % memberIds.length] ?? "", type: "MEMBER" }],
      });
      storeMessage(plane, caller, room.id, {
        clientMessageId: "first",
        content: "Shall we meet on Monday?",
        fileIds: [],
        orchestrationInputs: {},
      });
    }
  });
  plane.transaction(() => {
    for (const index of numbers(counts.skills)) {
      const description = "Checks the clauses of a contract.";
      // The front matter repeats the name and description that are passed to the import below, so
      // change them together.
      const text = `---\nname: skill-${index}\ndescription: ${description}\n---\nBegin with the terms of payment.`;
      importSkill(plane, caller, {
        sourceKind: "UPLOAD",
        source: "folder",
        layer: index % 2 === 0 ? "PERSONAL" : "WORKSPACE",
        name: `skill-${index}`,
        description,
        files: [
          {
            path: "SKILL.md",
            mediaType: "text/markdown",
            content: Buffer.from(text).toString("base64"),
            approved: true,
          },
        ],
        resolution: "FAIL",
      });
    }
  });
  // The same owner picks the folder and is passed on to the conversations, so the two agree.
  const owner = { tenantId, workspaceId, actorId };
  const root = path.join(app.instance.userData, "workbench/sessions");
  writeConversations(workbenchOwnerDirectory(root, owner), counts.conversations, owner);
  await app.restart();
}
