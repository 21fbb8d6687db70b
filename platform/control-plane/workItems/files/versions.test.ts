/*
 * Tests which files of a work item count as current, which become earlier versions, and when files
 * are removed. Each test starts its own workspace and stores files as the item's attachments, as
 * comment files or as an agent's output. Comment files and outputs become part of the item through
 * a comment that holds them. The clock is moved on by hand where the order of files and attempts
 * matters. An attempt's input files matter as well, since they decide what its output may replace.
 */
import { readFileSync } from "node:fs";
import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test } from "vitest";
import { testAgent } from "../../agents/testing/workers.ts";
import { actAs } from "../../executions/queue.ts";
import { executionQueue, OUTPUT_OWNER } from "../../executions/services.ts";
import { testTask } from "../../executions/testing/tasks.ts";
import { contentPath, removeDeletedContent } from "../../files/contentStore.ts";
import { findFile, storeFile } from "../../files/fileStore.ts";
import { registerTestDesktop } from "../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { newId } from "../../ids.ts";
import { createFlows, graphOf, nodeId, settled } from "../../orchestrations/runs/testing/flows.ts";
import { orchestrationRunsOfSource } from "../../orchestrations/services.ts";
import { createTestSquad } from "../../squads/testing/squads.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { changeComment } from "../collaboration/comments.ts";
import { addComment } from "../collaboration/commentStore.ts";
import { duplicateItem } from "../commands.ts";
import { COMMENT_FILE_OWNER, WORK_ITEM_FILE_OWNER, workItemRecords } from "../services.ts";
import { deleteItem } from "../writes.ts";
import {
  listCurrentFiles,
  listInputFiles,
  listVersions,
  listWorkerFiles,
  missingFilesNote,
  replaceFile,
} from "./versions.ts";

test("what agents deliver again is one file with versions, and people's namesakes stay apart", async () => {
  const { plane, scope, wait } = await startTestWorkspace();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const item = plane.service(workItemRecords).create(caller, { title: "Report" });
  const add = async (type: string, fileName: string, content: string) => {
    // Moves the clock on, so that no two files share a time and their order is certain.
    wait(1000);
    // Each output gets an attempt id of its own, so files of the same name come from different
    // attempts here, not from one.
    const owner = { type, id: type === OUTPUT_OWNER ? newId() : item.id };
    const names = { fileName, mediaType: "text/plain" };
    const file = await storeFile(plane, caller, owner, { ...names, content: Buffer.from(content) });
    const author = { type: "MEMBER", id: caller.actorId } as const;
    if (type !== WORK_ITEM_FILE_OWNER)
      addComment(plane, item, { author, blocks: [], mentions: [] }, [file.id]);
    return file.id;
  };
  const note = () => missingFilesNote(plane, caller, item, 1, 1);
  const draft = await add(WORK_ITEM_FILE_OWNER, "report.md", "draft");
  const pictures = [
    await add(COMMENT_FILE_OWNER, "image.png", "a"),
    await add(COMMENT_FILE_OWNER, "image.png", "b"),
  ];
  // The two pictures share a name, but both were added by people, so neither hides the other and
  // there is nothing to note.
  expect(note()).toEqual([]);
  const first = await add(OUTPUT_OWNER, "report.md", "1");
  // The agent's `report.md` has taken the place of the draft, so a worker is now told that it gets
  // the latest version alone.
  expect(note()).toEqual([expect.stringContaining("only the latest version")]);
  const drawn = [await add(OUTPUT_OWNER, "image.png", "c"), await add(OUTPUT_OWNER, "image.png", "d")];
  const second = await add(OUTPUT_OWNER, "report.md", "2");
  const current = () => listCurrentFiles(plane, caller, item);
  // Seven files are stored and four are current. The agents' second picture replaces their first
  // but leaves both of the people's, and the second report stands for the draft and the first one.
  expect(current().map(({ id }) => id)).toEqual([...pictures, drawn[1], second]);
  // This time a person delivers the file in a comment. Unlike the pictures, it continues the
  // versions, because agents have already delivered a report under that name.
  const corrected = await add(COMMENT_FILE_OWNER, "report.md", "corrected");
  const latest = current().at(-1) ?? expect.unreachable();
  expect(latest.id).toBe(corrected);
  // Versions are listed from the oldest to the current one, whoever added them.
  expect(listVersions(plane, caller, item, latest).map(({ fileId }) => fileId)).toEqual([
    draft,
    first,
    second,
    corrected,
  ]);
});

test("a copy of a task has files of its own, and whoever the task was given to", async () => {
  const { plane, scope } = await startTestWorkspace();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const client = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", ...scope });
  // The squad needs a leader, so an agent is created for it first.
  const { id: leaderId } = await client.createDigitalEmployeeV1(
    scope.tenantId,
    scope.workspaceId,
    testAgent("Analyst"),
    scope.accessToken,
  );
  const squad = await createTestSquad(client, scope, { name: "Finance", leaderId });
  const records = plane.service(workItemRecords);
  const assignees = [{ type: "SQUAD", id: squad.id }] as const;
  const item = records.create(caller, { title: "Monthly report", assignees });
  const owner = { type: WORK_ITEM_FILE_OWNER, id: item.id };
  const names = { fileName: "template.csv", mediaType: "text/csv" };
  await storeFile(plane, caller, owner, { ...names, content: Buffer.from("Ann,1") });
  const copy = duplicateItem(plane, caller, item, "(copy)");
  // The original and its content are removed before the copy is looked at. If the copy merely
  // pointed to the original's content, reading it below would fail.
  deleteItem(plane, caller, item);
  await removeDeletedContent(plane);
  // The name is expected too, so the copied assignee must still lead to the squad and not just
  // carry its id.
  expect(copy.assignees).toMatchObject([{ name: "Finance" }]);
  const [file] = listCurrentFiles(plane, caller, copy);
  expect(file?.fileName).toBe("template.csv");
  expect(readFileSync(contentPath(plane, file?.id ?? ""), "utf8")).toBe("Ann,1");
});

test("what a file was before goes with its task", async () => {
  const { plane, scope } = await startTestWorkspace();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const item = plane.service(workItemRecords).create(caller, { title: "Salaries" });
  const owner = { type: WORK_ITEM_FILE_OWNER, id: item.id };
  const store = (content: string) =>
    storeFile(plane, caller, owner, {
      fileName: "salaries.csv",
      mediaType: "text/csv",
      content: Buffer.from(content),
    });
  const [before, after] = [await store("Ann,1"), await store("Ann,2")];
  // Makes `before` an earlier version. It is no longer a current file, so deleting the item has to
  // reach it through the versions.
  replaceFile(plane, item, before, after);
  deleteItem(plane, caller, item);
  // Both lookups must come back empty; a version left behind would keep the old content after its
  // task is gone.
  expect([before, after].map(({ id }) => findFile(plane, id))).toEqual([undefined, undefined]);
});

test("a file goes with the last comment that holds it", async () => {
  const { plane, scope } = await startTestWorkspace();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const item = plane.service(workItemRecords).create(caller, { title: "Report" });
  const owner = { type: COMMENT_FILE_OWNER, id: item.id };
  const names = { fileName: "salaries.csv", mediaType: "text/csv" };
  const { id } = await storeFile(plane, caller, owner, { ...names, content: Buffer.from("Ann,1") });
  const author = { type: "MEMBER", id: caller.actorId } as const;
  const add = () => addComment(plane, item, { author, blocks: [], mentions: [] }, [id]).id;
  // Two comments hold the same stored file, not two copies of it.
  const [first, second] = [add(), add()];
  changeComment(plane, caller, first, "0");
  // The second comment still holds the file, so it must outlive the first.
  expect(findFile(plane, id)).toBeDefined();
  changeComment(plane, caller, second, "0");
  expect(findFile(plane, id)).toBeUndefined();
});

test("of agents who work at the same time, none replaces what the others or people deliver meanwhile", async () => {
  const { plane, scope, wait } = await startTestWorkspace();
  await registerTestDesktop(plane, scope);
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const item = plane.service(workItemRecords).create(caller, { title: "Plan" });
  const current = () => listCurrentFiles(plane, caller, item);
  const add = async (type: string, id: string) => {
    wait(1000);
    const names = { fileName: "plan.md", mediaType: "text/markdown" };
    // The content is a new id each time, so files with the same name always differ in content.
    const file = await storeFile(plane, caller, { type, id }, { ...names, content: Buffer.from(newId()) });
    const author = { type: "MEMBER", id: caller.actorId } as const;
    if (type === OUTPUT_OWNER) addComment(plane, item, { author, blocks: [], mentions: [] }, [file.id]);
    return file.id;
  };
  // Starts an attempt whose inputs are the files that are current at this moment. They record what
  // the agent knew, and its output may take the place of these.
  const begin = () => {
    wait(1000);
    const task = testTask("Edit it", { inputFileIds: current().map(({ id }) => id) });
    return plane.service(executionQueue).enqueue({ ...scope, locale: "en-US" }, task).id;
  };
  const draft = await add(WORK_ITEM_FILE_OWNER, item.id);
  // Both attempts begin before either delivers, so each has the draft as its only input.
  const [first, second] = [begin(), begin()];
  const parts = [await add(OUTPUT_OWNER, first), await add(OUTPUT_OWNER, second)];
  // Both outputs replace the draft, which each attempt was given. Neither replaces the other, as
  // neither attempt had the other's file.
  expect(current().map(({ id }) => id)).toEqual(parts);
  const ofSecond = current()[1] ?? expect.unreachable();
  // The history of the second output leads back to the draft and leaves out the first output,
  // which was made alongside it.
  expect(listVersions(plane, caller, item, ofSecond).map(({ fileId }) => fileId)).toEqual([draft, parts[1]]);
  // `begin()` is evaluated before `add` stores anything, so this attempt is given both parts, and
  // its one output takes the place of the two.
  const whole = await add(OUTPUT_OWNER, begin());
  expect(current().map(({ id }) => id)).toEqual([whole]);
  // Such as the pages of a website.
  const third = begin();
  // One attempt delivers two files of the same name. Both replace `whole`, which was its input,
  // but they don't replace each other.
  const pages = [await add(OUTPUT_OWNER, third), await add(OUTPUT_OWNER, third)];
  expect(current().map(({ id }) => id)).toEqual(pages);
});

test("an agent keeps the repository and what people have attached, however much another has delivered", async () => {
  const { plane, client, scope, wait } = await startTestWorkspace();
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const flows = createFlows(client, scope);
  // The flow's output simply repeats what it was asked, which lets the test read at the end what
  // the worker was told about its files.
  const repeat = ["output", { template: `{{upstream.${nodeId("ask")}.outputs.out}}` }] as const;
  const flow = await flows.draw(graphOf({ ask: ["user-input"], repeat }, [["ask", "repeat"]]));
  await client.publishOrchestrationV1(...flows.own, flow, '"2"', scope.accessToken);
  const records = plane.service(workItemRecords);
  const assignees = [{ type: "ORCHESTRATION", id: flow }] as const;
  const item = records.create(caller, { title: "Refactor", assignees });
  const add = (owner: { type: string; id: string }, fileName: string) => {
    // A millisecond is enough to give the files an order, and the order decides which are left
    // out.
    wait(1);
    const content = Buffer.from(fileName);
    return storeFile(plane, caller, owner, { fileName, mediaType: "text/plain", content });
  };
  const attached = ["development-input.json", "brief.md"];
  // The repository comes twice, as its user has corrected it.
  for (const name of ["development-input.json", ...attached])
    await add({ type: WORK_ITEM_FILE_OWNER, id: item.id }, name);
  // One patch and 209 numbered files make 210 results from a single run.
  const results = ["changes.patch", ...Array.from({ length: 209 }, (_, index) => `${index}.ts`)];
  const run = { type: OUTPUT_OWNER, id: newId() };
  const ids: string[] = [];
  for (const name of results) ids.push((await add(run, name)).id);
  const author = { type: "MEMBER", id: caller.actorId } as const;
  addComment(plane, item, { author, blocks: [], mentions: [] }, ids);
  // The list stops at 200 files: the two attached, the patch and the last 197 results, `12.ts` to
  // `208.ts`. The oldest numbered files give way, although the attachments are older still.
  expect(listInputFiles(plane, caller, item).map(({ fileName }) => fileName)).toEqual([
    ...attached,
    "changes.patch",
    ...results.slice(-197),
  ]);
  // The corrected `development-input.json` counts once, so there are 2 + 210 = 212 current files.
  // 212 - 200 leaves 12, namely `0.ts` to `11.ts`.
  expect(listWorkerFiles(plane, caller, item).missing).toBe(12);

  records.start(caller, item);
  const runs = () => plane.service(orchestrationRunsOfSource)(caller, item.id);
  // The run goes on after `start` returns, so the test waits for it and then reads the runs again
  // to see the output.
  await settled(plane, runs()[0]?.runId ?? "");
  expect(runs()[0]?.outputPayload).toContain("200 of 212 files");
});

test("what an agent has made of a subtask's file takes its place, until there is a newer one", async () => {
  const { plane, scope, wait } = await startTestWorkspace();
  await registerTestDesktop(plane, scope);
  const caller = actAs(plane, { ...scope, locale: "en-US" });
  const records = plane.service(workItemRecords);
  const item = records.create(caller, { title: "Report" });
  const subtask = records.create(caller, { title: "Draft", parentId: item.id });
  // What a worker on the parent item would be given, which includes the files of its subtasks.
  const given = () => listWorkerFiles(plane, caller, item).files.map(({ id }) => id);
  // Does a whole attempt: it takes the parent's present files as input, whichever item it is for,
  // and delivers a `report.md` through a comment on the given item.
  const add = async ({ id }: typeof item) => {
    wait(1000);
    const attemptId = plane
      .service(executionQueue)
      .enqueue({ ...scope, locale: "en-US" }, testTask("Write", { inputFileIds: given() })).id;
    wait(1000);
    const file = await storeFile(
      plane,
      caller,
      { type: OUTPUT_OWNER, id: attemptId },
      { fileName: "report.md", mediaType: "text/markdown", content: Buffer.from(attemptId) },
    );
    const author = { type: "MEMBER", id: caller.actorId } as const;
    // The item is read again by its id, so the comment is added to the record as it is now and not
    // to the one from the start of the test.
    addComment(plane, records.get(caller, id), { author, blocks: [], mentions: [] }, [file.id]);
    return file.id;
  };
  const draft = await add(subtask);
  expect(given()).toEqual([draft]);
  await add(item);
  // The second report was made from the first, not from the draft. The draft must stay hidden even
  // so, although this attempt never received it.
  const report = await add(item);
  expect(given()).toEqual([report]);
  const newer = await add(subtask);
  // The subtask's new file was made after the report, so it is given again. It stands beside the
  // report and doesn't replace it, even though its attempt had the report as input.
  expect(given()).toEqual([report, newer]);
  const other = await add(records.create(caller, { title: "Figures", parentId: item.id }));
  const summary = await add(item);
  // The last attempt was given `report`, `newer` and `other`, all named `report.md`. Its output
  // takes the place of the item's own report, while the files of the two subtasks are still given.
  expect(given()).toEqual([summary, newer, other]);
});
