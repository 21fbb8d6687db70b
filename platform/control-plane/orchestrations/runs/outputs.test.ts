import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { expect, test } from "vitest";
import { storeFile } from "../../files/fileStore.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { WORK_ITEM_FILE_OWNER } from "../../workItems/services.ts";
import { filesOfResult, runOutputs } from "./outputs.ts";
import { shownResult } from "./results.ts";
import { requireRun } from "./start.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "./testing/flows.ts";

test("each of the branches that run beside each other gives its result", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, start } = createFlows(client, scope);
  const say = (template: string) => ["output", { template }] as const;
  const steps = { begin: ["start"], mail: say("Mail"), silent: ["output"], sum: say("Sum") } as const;
  const resultOf = async (links: Parameters<typeof graphOf>[1]) => {
    const { id } = await start(await draw(graphOf(steps, links)));
    await settled(plane, id);
    return runOutputs(plane, requireRun(plane, scope, id))["text"];
  };
  const beside = ["mail", "sum", "silent"].map((name) => ["begin", name] as const);
  expect(await resultOf(beside)).toBe("Mail\n\nSum");
  const inTurn = [
    ["begin", "mail"],
    ["mail", "sum"],
  ] as const;
  expect(await resultOf(inTurn)).toBe("Sum");
});

test("a branch that ends without an output gives what its last step has answered", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, debug } = createFlows(client, scope);
  const steps = {
    begin: ["start"],
    sort: ["llm", { modelId: "m" }],
    check: ["condition", { conditions: [{ field: "{{input}}", operator: "eq", value: "complaint" }] }],
    reply: ["llm", { modelId: "m" }],
    say: ["output", { template: "Sorry" }],
  } as const;
  const links = [
    ["begin", "sort"],
    ["sort", "check"],
    ["check.true", "say"],
    ["check.false", "reply"],
  ] as const;
  const answer = (text: string) => ({ out: text, text });
  const resultOf = async (
    drawn: Parameters<typeof graphOf>[1],
    kind: string,
    of: Parameters<typeof graphOf>[0] = steps,
  ) => {
    const mockOutputs = { [nodeId("sort")]: answer(kind), [nodeId("reply")]: answer("Thank you") };
    const { id } = await debug(await draw(graphOf(of, drawn)), { mockOutputs });
    await settled(plane, id);
    return runOutputs(plane, requireRun(plane, scope, id))["text"];
  };
  expect(await resultOf(links, "Order")).toBe("Thank you");
  expect(await resultOf(links, "Complaint")).toBe("Sorry");
  // Nothing was to be said of it.
  expect(await resultOf(links.slice(0, 3), "Order")).toBeUndefined();
  // An end says no more than what comes to it.
  const stop = { ...steps, stop: ["end"] } as const;
  expect(await resultOf([...links, ["reply", "stop"]], "Order", stop)).toBe("Thank you");
  expect(await resultOf([...links.slice(0, 3), ["check.false", "stop"]], "Order", stop)).toBeUndefined();
});

test("whoever asks reads each of a loop's letters, whatever the flow ends with", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, debug } = createFlows(client, scope);
  const steps = {
    begin: ["start"],
    each: ["loop", { collection: ["Ann", "Bob"] }],
    write: ["llm", { modelId: "m" }, "each"],
  } as const;
  const mockOutputs = { [nodeId("write")]: { out: "Dear all", text: "Dear all" } };
  for (const last of ["output", "end", undefined]) {
    const drawn = last
      ? graphOf({ ...steps, last: [last] }, [
          ["begin", "each"],
          ["each", "last"],
        ])
      : graphOf(steps, [["begin", "each"]]);
    const { id } = await debug(await draw(drawn), { mockOutputs });
    await settled(plane, id);
    expect(shownResult(plane, requireRun(plane, scope, id))).toBe("Dear all\n\nDear all");
  }
});

test("what several steps of a loop's turn answer beside each other all goes on, also with data in it", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, debug, view } = createFlows(client, scope);
  const each = nodeId("each");
  const steps = {
    begin: ["start"],
    each: ["loop", { collection: ["Ann", "Bob"] }],
    ask: ["llm", { modelId: "m" }, "each"],
    rate: ["llm", { modelId: "m" }, "each"],
    check: ["llm", { modelId: "m" }, "each"],
    say: ["output", { template: `{{${each}.out.1.risk}}: {{${each}.out}}` }],
  } as const;
  const links = [
    ["begin", "each"],
    ["ask", "check"],
    ["each", "say"],
  ] as const;
  const answers = { ask: "When does it end?", rate: '{"risk":"high"}', check: "No end date" };
  const mockOutputs = Object.fromEntries(
    Object.entries(answers).map(([name, text]) => [nodeId(name), { out: text, text }]),
  );
  const { id } = await debug(await draw(graphOf(steps, links)), { mockOutputs });
  await settled(plane, id);
  const turn = '```json\n{"risk":"high"}\n```\n\nNo end date';
  expect(outputsOf(await view(id), "each")?.["out"]).toEqual([turn, turn]);
  expect(shownResult(plane, requireRun(plane, scope, id))).toBe(`high: ${turn}\n\n${turn}`);
});

test("called flows in a loop's turn give their files and values also beside each other", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, debug, view } = createFlows(client, scope);
  const called = await draw(graphOf({ begin: ["start"], say: ["output"] }, [["begin", "say"]]));
  const call = ["orchestration", { orchestration_id: called }, "each"] as const;
  const steps = {
    begin: ["start"],
    each: ["loop", { collection: ["Ann"] }],
    bill: call,
    letter: call,
  } as const;
  const bill = { text: "Bill", files: ["bill.pdf"], total: 5 };
  const letter = { text: "Letter", files: ["letter.pdf"] };
  const mockOutputs = { [nodeId("bill")]: { out: bill }, [nodeId("letter")]: { out: letter } };
  const { id } = await debug(await draw(graphOf(steps, [["begin", "each"]])), { mockOutputs });
  await settled(plane, id);
  expect(outputsOf(await view(id), "each")?.["last"]).toEqual({
    text: "Bill\n\nLetter",
    files: ["bill.pdf", "letter.pdf"],
    total: 5,
  });
});

test("whoever asks for an approval reads what they have asked for, or why it was refused", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, start, view } = createFlows(client, scope);
  const { workspaceId, accessToken } = scope;
  const mine = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const approve = ["member", { member_id: scope.actorId, task_kind: "APPROVAL" }] as const;
  const links = [
    ["begin", "approve"],
    ["approve.approved", "last"],
  ] as const;
  const refused = ["approve.rejected", "refuse"] as const;
  const listed = [
    ["begin", "list"],
    ["list", "approve"],
  ] as const;
  const list = ["mock-data", { data: ["Taxi", "Bus"] }] as const;
  for (const [last, drawn, approved = "Taxi"] of [
    ["output", listed, "Taxi\n\nBus\n\n审批意见: Too late"],
    ["output", links.slice(0, 1), "Taxi\n\n审批意见: Too late"],
    ["output", links],
    ["end", links],
    ["output", [...links, refused]],
    ["end", [...links, refused]],
  ] as const) {
    const steps = { begin: ["start"], list, approve, last: [last], refuse: ["output"] } as const;
    const isLinked = ([name]: [string, unknown]) =>
      drawn.some((link) => /\w+/.exec(link[0])?.[0] === name || link[1] === name);
    const flow = await draw(graphOf(Object.fromEntries(Object.entries(steps).filter(isLinked)), drawn));
    for (const [decision, told] of [
      ["APPROVED", approved],
      ["REJECTED", "Too late"],
    ] as const) {
      const { id } = await start(flow, { input: "Taxi", fields: {}, files: [] });
      await reached(plane, id, "approve", "WAITING");
      const itemId = String(outputsOf(await view(id), "approve")?.["task_id"]);
      const { version } = await mine.getWorkItem(itemId, accessToken);
      const answer = { decision, comment: "Too late" };
      await mine.decideWorkItemHumanDecision(itemId, String(version), answer, accessToken);
      await settled(plane, id);
      expect(runOutputs(plane, requireRun(plane, scope, id))["text"]).toBe(told);
    }
  }
});

test("where a flow ends with two approvals, whoever asks reads what was approved, with what is attached", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { draw, start, view } = createFlows(client, scope);
  const { workspaceId, accessToken } = scope;
  const mine = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const approve = ["member", { member_id: scope.actorId, task_kind: "APPROVAL" }] as const;
  const links = [
    ["begin", "one"],
    ["begin", "two"],
    ["one.approved", "both"],
    ["two.approved", "both"],
    ["both", "last"],
  ] as const;
  const steps = { begin: ["start"], one: approve, two: approve, both: ["join"] } as const;
  for (const [flow, named] of [
    [graphOf(steps, links.slice(0, -1))],
    [graphOf({ ...steps, begin: ["user-input"] }, links.slice(0, -1))],
    [graphOf({ ...steps, last: ["end"] }, links), "Taxi"],
    [graphOf({ ...steps, last: ["output"] }, links)],
  ] as const) {
    const { id } = await start(await draw(flow), { input: "Taxi", fields: {}, files: [] });
    const attached: string[] = [];
    for (const name of ["one", "two"]) {
      await reached(plane, id, name, "WAITING");
      const taskId = String(outputsOf(await view(id), name)?.["task_id"]);
      const map = { fileName: `${name}.txt`, mediaType: "text/plain", content: Buffer.from("Map") };
      const owner = { type: WORK_ITEM_FILE_OWNER, id: taskId };
      attached.push((await storeFile(plane, scope, owner, map)).id);
      const { version } = await mine.getWorkItem(taskId, accessToken);
      await mine.decideWorkItemHumanDecision(taskId, String(version), { decision: "APPROVED" }, accessToken);
    }
    await settled(plane, id);
    const run = requireRun(plane, scope, id);
    expect.soft(shownResult(plane, run)).toMatch(/^Taxi\n\n.*one.txt/);
    expect.soft(filesOfResult(plane, run)).toEqual(attached);
    // As a flow that calls it may read it.
    expect.soft(runOutputs(plane, run)["input"]).toBe(named);
  }
});

test("what several steps have said stays readable beside a file that somebody has attached", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { own, draw, start, view } = createFlows(client, scope);
  const ask = ["member", { member_id: scope.actorId, instructions: "Which way?" }] as const;
  const steps = { begin: ["start"], sort: ["mock-data", { data: "Trip" }], ask } as const;
  const links = [
    ["begin", "sort"],
    ["begin", "ask"],
    ["sort", "last"],
    ["ask", "last"],
  ] as const;
  for (const last of ["output", "end"] as const) {
    const { id } = await start(await draw(graphOf({ ...steps, last: [last] }, links)));
    await reached(plane, id, "ask", "WAITING");
    const taskId = String(outputsOf(await view(id), "ask")?.["task_id"]);
    const map = { fileName: "map.txt", mediaType: "text/plain", content: Buffer.from("Map") };
    await storeFile(plane, scope, { type: WORK_ITEM_FILE_OWNER, id: taskId }, map);
    await client.answerOrchestrationTaskV1(...own, taskId, { response: "By bus" }, scope.accessToken);
    await settled(plane, id);
    expect.soft(shownResult(plane, requireRun(plane, scope, id))).toMatch(/^Trip\n\nBy bus\n\n- \[map\.txt]/);
  }
});
