/*
 * Follows one repository through several agent attempts and checks which files the next agent is
 * given, and in which order. Files are tracked by readable names, and a test clock moves on
 * between steps so that their order is certain. The steps build on each other: two agents deliver
 * in turn, somebody attaches a corrected repository, and a last one arrives while the session is
 * suspended.
 */
import { FILE_DELIVERY } from "@corvane/client-sdk/executions/records.ts";
import type { ExecutionAssignment } from "@corvane/client-sdk/executions/runnerProtocol.ts";
import { expect, test } from "vitest";
import { storeFile } from "../files/fileStore.ts";
import { newId } from "../ids.ts";
import { WORK_ITEM_FILE_OWNER, workItemRecords } from "../workItems/services.ts";
import { actAs } from "./queue.ts";
import { OUTPUT_OWNER } from "./services.ts";
import { startTestRunner } from "./testing/runner.ts";

test("an agent begins with the repository as it was attached last, and what was made of it since", async () => {
  const { plane, scope, enqueue, run, report, pass, queue } = await startTestRunner();
  const names = new Map<string, string>();
  async function add(name: string, fileName: string, owner: { type: string; id: string }) {
    // A second passes before each file is stored, so no two share a creation time and sorting by
    // age has one result.
    pass(1000);
    const content = Buffer.from(name);
    const { id } = await storeFile(plane, scope, owner, { fileName, mediaType: "text/plain", content });
    names.set(id, name);
    return id;
  }
  const create = (title: string) => {
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    return { type: WORK_ITEM_FILE_OWNER, id: plane.service(workItemRecords).create(caller, { title }).id };
  };
  const [task, subtask] = [create("Website"), create("Server")];
  const attach = (name: string, owner = task) => add(name, "development-input.json", owner);
  const begin = (inputFileIds: readonly string[]) => {
    pass(1000);
    enqueue({ inputFileIds });
    return run();
  };
  const given = ({ inputs }: ExecutionAssignment) => inputs.map(({ fileId }) => names.get(fileId));
  /** Delivers a patch and a changed file. */
  async function deliver(lease: ExecutionAssignment, name: string) {
    // Outputs belong to the attempt, not to the work item. The path under repository/ in the
    // message is what places the changed file there.
    const owner = { type: OUTPUT_OWNER, id: lease.attemptId };
    const content = JSON.stringify({ fileName: `${name}.js`, path: `repository/${name}.js` });
    // The patch comes first and the file second; other.slice(1) below relies on that to leave out
    // the server's patch.
    const ids = [
      await add(`${name}'s patch`, "changes.patch", owner),
      await add(`${name}.js`, `${name}.js`, owner),
    ];
    await report(lease, 1, {
      messages: [{ kind: "TOOL_CALL", tool: FILE_DELIVERY, content }],
      outcome: { type: "SUCCEEDED", response: "Done" },
    });
    return ids;
  }

  // This agent works in the subtask's repository, so its file later counts among the other files,
  // ahead of the website's repository.
  const other = await deliver(await begin([await attach("server", subtask)]), "server");
  const brief = await add("brief", "brief.md", task);
  const first = await attach("first");
  const anns = await deliver(await begin([first]), "ann");
  // The ids are passed out of order on purpose: the expected list has other files first, then the
  // repository, then what was made of it, oldest first.
  const second = await begin([...anns, first, brief]);
  expect(given(second)).toEqual(["brief", "first", "ann's patch", "ann.js"]);
  const bens = await deliver(second, "ben");
  const all = [...bens, ...anns, ...other.slice(1), first, brief];
  const third = await begin(all);
  // Ben's patch holds Ann's.
  expect(given(third)).toEqual(["server.js", "brief", "first", "ann.js", "ben's patch", "ben.js"]);
  await report(third, 1, { outcome: { type: "SUCCEEDED", response: "Done" } });

  // Attaching the repository anew drops the first one and all that Ann and Ben made of it, while
  // server.js and the brief stay.
  const fourth = await begin([...all, await attach("corrected")]);
  expect(given(fourth)).toEqual(["server.js", "brief", "corrected"]);
  // Attached while it waits.
  await report(fourth, 1, { outcome: { type: "SUSPENDED", sessionId: newId() } });
  // A session that goes on keeps the repository it began with, so the latest one is added behind
  // the corrected one and doesn't replace it.
  plane.sql.run`INSERT INTO execution_inputs VALUES (${fourth.attemptId}, ${await attach("latest")})`;
  expect(queue.find(fourth.attemptId)?.state).toBe("QUEUED");
  expect(given(await run())).toEqual(["server.js", "brief", "corrected", "latest"]);
});
