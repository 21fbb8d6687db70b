import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { expect, test } from "vitest";
import { actAs } from "../executions/queue.ts";
import { projectTable } from "../projects/store.ts";
import { startTestWorkspace } from "../testing/controlPlane.ts";
import { workItemRecords } from "../workItems/services.ts";
import { createWorkAgent } from "../workItems/testing/agents.ts";
import { audienceOf, type WorkSource } from "./services.ts";

async function setUp() {
  const started = await startTestWorkspace();
  const { plane, scope, addMember } = started;
  const [asker, colleague, outsider] = ["asker", "colleague", "outsider"].map((name) =>
    addMember("MEMBER", `${name}@example.com`),
  ) as [typeof scope, typeof scope, typeof scope];
  const caller = actAs(plane, { ...asker, locale: "en-US" });
  const project = projectTable.create(plane, caller, "ProjectCreated", {
    name: "Release",
    nameKey: "release",
    description: "",
    status: "PLANNED",
    priority: "NONE",
    assigneeId: null,
    visibility: "PRIVATE",
    sharingTargets: [{ type: "MEMBER", id: colleague.actorId }],
    createdBy: asker.actorId,
  } as never);
  const task = (change: object = {}) =>
    plane.service(workItemRecords).create(caller, { title: "Tides", ...change });
  /** The place, and who reads along: the names stand for the people. */
  function audience(source: WorkSource) {
    const { place, readers } = plane.service(audienceOf)(source);
    if (typeof readers === "string") return `${place}: ${readers}`;
    const names = { asker, colleague, outsider, owner: scope };
    const reads = Object.entries(names).flatMap(([name, { actorId }]) =>
      readers.some((reader) => reader.actorId === actorId) ? name : [],
    );
    return `${place}: ${reads.join(", ")}`;
  }
  return { ...started, asker, colleague, outsider, project, task, audience };
}

test("a task's answers are read by all who see it, but administrators don't count in a private project", async () => {
  const { plane, scope, outsider, project, task, audience } = await setUp();
  const open = task();
  const closed = task({ projectId: project.id });
  const given = task({ projectId: project.id, assignees: [{ type: "MEMBER", id: outsider.actorId }] });
  const read = ({ id }: typeof open) => audience({ type: "WORK_ITEM", id });
  expect([read(open), read(closed), read(given)]).toEqual([
    "task: everybody",
    "task: asker, colleague",
    "task: asker, colleague, outsider",
  ]);
  const tag = { id: project.id, tag: null, eventType: "ProjectUpdated" };
  projectTable.update(plane, scope, tag, { visibility: "TENANT" });
  expect(read(closed)).toBe("task: everybody");
});

test("a direct chat with an agent is its member's alone, other chats are everybody's", async () => {
  const { client, asker, colleague, audience } = await setUp();
  const api = workspaceApi(client, { ...asker, bearer: asker.accessToken });
  const agent = await createWorkAgent(client, asker, asker.accessToken, "Ada");
  const member = { type: "MEMBER", id: colleague.actorId } as const;
  const write = async (kind: "DIRECT" | "GROUP", partner: { type: "AGENT" | "MEMBER"; id: string }) => {
    const room = { title: "Talk", description: "", visibility: "PRIVATE", kind } as const;
    const { id } = await api.createGroupChatV1({
      ...room,
      invocationPolicy: "EXPLICIT_MENTION",
      participants: [{ id: partner.id, type: partner.type }],
    });
    const body = { clientMessageId: id, content: "Tides?", fileIds: [], orchestrationInputs: {} };
    return audience({ type: "GROUP_CHAT", id: (await api.sendGroupChatMessageV1(id, body)).message.id });
  };
  expect([await write("DIRECT", agent), await write("DIRECT", member), await write("GROUP", agent)]).toEqual([
    "own: member",
    "chat: everybody",
    "chat: everybody",
  ]);
});

test("only a desktop says where its runs answer; without a word others read them, as where nobody can say", async () => {
  const { audience } = await setUp();
  const cases: readonly (readonly [WorkSource, string])[] = [
    [{ type: "DIRECT", isReadByOthers: false }, "own: member"],
    [{ type: "API", id: "employee", isReadByOthers: true }, "chat: everybody"],
    [{ type: "DIRECT" }, "chat: everybody"],
    [{ type: "MANUAL", isReadByOthers: true }, "own: member"],
    [{ type: "ASSISTANT_CHANNEL", id: "1" }, "phone: everybody"],
    [{ type: "WORK_ITEM", id: "deleted" }, "unknown: everybody"],
    [{ type: "RETRY", id: "deleted" }, "unknown: everybody"],
  ];
  expect(cases.map(([source]) => audience(source))).toEqual(cases.map(([, expected]) => expected));
});
