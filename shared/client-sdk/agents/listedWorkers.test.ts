import { expect, test } from "vitest";
import { latestConversationPerWorker, mergeWorkersById } from "./listedWorkers.ts";

test("a worker that two sources name is listed once, with what its own record says", () => {
  const agents = [
    { id: "A", workerKind: "AGENT", name: "Agent", model: "swift" },
    { id: "b", workerKind: "AGENT", name: "Other" },
  ];
  const employees = [
    { id: "a", workerKind: "DIGITAL_EMPLOYEE", name: "Employee", model: undefined },
    { id: "B", workerKind: "AGENT", name: "Again" },
  ];
  expect(mergeWorkersById([...agents, ...employees])).toEqual([
    { id: "a", workerKind: "DIGITAL_EMPLOYEE", name: "Employee", model: "swift" },
    agents[1],
  ]);
});

test("of each worker the latest conversation is listed, and none beside its chat", () => {
  const at = (id: string, minute: number, workerId?: string) => ({
    id,
    updatedAt: `2026-05-04T08:0${minute}:00Z`,
    ...(workerId !== undefined && { workerId }),
  });
  const chats = [
    { kind: "DIRECT", avatarTargets: [{ type: "AGENT", id: "CHATTING" }] },
    { kind: "GROUP", avatarTargets: [{ type: "AGENT", id: "ada" }] },
  ];
  const listed = latestConversationPerWorker(
    [at("1", 1, "ada"), at("2", 5), at("3", 4, "Ada"), at("4", 4, "ada"), at("5", 6, "chatting"), at("6", 0)],
    chats,
  );
  expect(listed.map(({ id }) => id)).toEqual(["4", "2", "6"]);
});
