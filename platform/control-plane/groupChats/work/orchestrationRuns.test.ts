/*
 * Runs published orchestrations from room messages in a test workspace and checks what the room
 * shows of them and what they are given. The first test follows progress, posted results, files,
 * cancelling and recalling; the second looks at the input of a flow whose message replies to
 * another one. The steps of a test build on each other, and `settled` has to come before each look
 * at a run's outcome, as runs go on after the send has returned.
 */
import { workspaceApi } from "@corvane/client-sdk/controlPlane/workspaceApi.ts";
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import { expect, test } from "vitest";
import { storeFile } from "../../files/fileStore.ts";
import { RUN_FILE_OWNER } from "../../orchestrations/runs/store.ts";
import { createFlows, graphOf, nodeId, outputsOf, settled } from "../../orchestrations/runs/testing/flows.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";

test("a room shows how the orchestrations of a message are going, and their results", async () => {
  const { plane, client, scope, addMember } = await startTestWorkspace();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const { draw } = createFlows(client, scope);
  const bob = addMember("MEMBER");
  const task = { member_id: bob.actorId, instructions: "Please check" };
  // This flow can't end by itself: its step waits for Bob, who doesn't answer in this test. That
  // gives a run that stays in WAITING until it is cancelled.
  const asking = await draw(graphOf({ begin: ["start"], ask: ["member", task] }, [["begin", "ask"]]));
  // The cells are chosen for what a table has trouble with: a pipe, a line break and a missing
  // value. `note` is absent from `columns` and is still expected as a column below.
  const found = { columns: ["bill"], rows: [{ bill: 7, note: "a|b\nc" }, { bill: 8 }] };
  const quick = await draw(
    graphOf({ begin: ["start"], query: ["mock-data", { data: found }], result: ["output"] }, [
      ["begin", "query"],
      ["query", "result"],
    ]),
  );
  const echo = await draw(graphOf({ ask: ["user-input"], result: ["output"] }, [["ask", "result"]]));
  // Gives the placeholder by which a step refers to the output of an earlier one.
  const ref = (name: string) => `{{upstream.${nodeId(name)}.outputs.out}}`;
  // `made` builds a file's description around the id that comes in as user input. `silent` stands
  // between it and the result, so the result has to find the file through `file_sources` and not
  // in what comes directly before it.
  const steps = {
    ask: ["user-input"],
    made: ["mock-data", { data: { id: ref("ask"), name: "plan.md", mediaType: "text/markdown" } }],
    silent: ["mock-data", { data: "" }],
    result: ["output", { outputMode: "files", file_sources: [ref("made")] }],
  } as const;
  const filing = await draw(
    graphOf(steps, [
      ["ask", "made"],
      ["made", "silent"],
      ["silent", "result"],
    ]),
  );
  for (const id of [asking, quick, echo, filing]) await api.publishOrchestrationV1(id, '"2"');

  const room = await api.createGroupChatV1({
    title: "Release",
    description: "",
    visibility: "PRIVATE",
    invocationPolicy: "EXPLICIT_MENTION",
    kind: "GROUP",
    participants: [asking, quick, echo, filing].map((id) => ({ id, type: "ORCHESTRATION" as const })),
  });
  // Just the first two are mentioned at the start; `echo` and `filing` get messages of their own
  // in the loop below.
  const mentions = [asking, quick].map((id) => mentionToken({ id, name: "Flow", type: "ORCHESTRATION" }));
  // Each call makes a new client message id, since a repeated one would count as the same message
  // sent again.
  const send = (content: string) =>
    api.sendGroupChatMessageV1(room.id, {
      clientMessageId: crypto.randomUUID(),
      content,
      fileIds: [],
      orchestrationInputs: {},
    });
  const { message, orchestrationRuns } = await send(`${mentions.join(" ")} go`);
  const shown = async () => {
    const { messages } = await api.getGroupChatV1(room.id, "", "", "", "");
    return messages.find(({ id }) => id === message.id)?.progress;
  };
  // Runs come in the order of the mentions: the first is that of `asking`, the second that of
  // `quick`.
  const [first, second] = orchestrationRuns.map(({ runId }) => runId);
  await settled(plane, first ?? "", "WAITING");
  await settled(plane, second ?? "");
  // The first mentioned run leads and the other goes under `others`. A run that waits for a person
  // isn't finished, so it counts as STREAMING, and `executionState` tells what it waits for.
  expect(await shown()).toMatchObject({
    state: "STREAMING",
    executionState: "AWAITING_INPUT",
    targetId: asking,
    attemptId: first,
    workItemId: expect.any(String) as string,
    others: [{ state: "COMPLETED", targetId: quick, attemptId: second }],
  });

  const { messages } = await api.getGroupChatV1(room.id, "", "", "", "");
  // The pipe in `a|b` is escaped and the line break after it becomes a space, as either would
  // break the row. The second bill has no note and gets an empty cell.
  expect(messages.at(-1)?.content).toBe(
    ["| bill | note |", "| --- | --- |", "| 7 | a\\|b c |", "| 8 |  |"].join("\n"),
  );

  const made = { fileName: "plan.md", mediaType: "text/markdown", content: Buffer.from("1") };
  // `echo` returns its input, so it is given a reference to the file, while `filing` needs the
  // bare id to put into its description. Both answers have to carry the file as an attachment.
  for (const [id, before] of [
    [echo, "attachment://"],
    [filing, ""],
  ] as const) {
    const file = await storeFile(plane, scope, { type: RUN_FILE_OWNER, id }, made);
    const token = mentionToken({ id, name: "Flow", type: "ORCHESTRATION" });
    const answered = await send(`${token} ${before}${file.id}`);
    await settled(plane, answered.orchestrationRuns[0]?.runId ?? "");
    const answer = (await api.getGroupChatV1(room.id, "", "", "", "")).messages.at(-1);
    expect(answer).toMatchObject({ senderId: id, attachments: [{ id: file.id }] });
    // A brace would mean that raw JSON or an unfilled placeholder had got into the text.
    expect(answer?.content).not.toContain("{");
  }

  // Cancelling one run changes the leading state and leaves the completed one under `others`
  // alone.
  await api.cancelOrchestrationRunV1(first ?? "", { reason: "" });
  await settled(plane, first ?? "");
  expect(await shown()).toMatchObject({ state: "CANCELLED", others: [{ state: "COMPLETED" }] });

  // `asking` again, so that this run is still waiting when its message is recalled. Its end can
  // then come from the recall alone.
  const mistaken = await send(`${mentions[0]} go`);
  const third = mistaken.orchestrationRuns[0]?.runId ?? "";
  await settled(plane, third, "WAITING");
  await api.recallGroupChatMessageV1(room.id, mistaken.message.id);
  expect(await settled(plane, third)).toBe("CANCELLED");
});

test("an orchestration gets the message that is replied to, as a quotation without secrets, and its files", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const api = workspaceApi(client, { ...scope, bearer: scope.accessToken });
  const flows = createFlows(client, scope);
  const id = await flows.draw(graphOf({ begin: ["start"], result: ["output"] }, [["begin", "result"]]));
  await api.publishOrchestrationV1(id, '"2"');
  const { snapshotId } = await api.getOrchestrationEntryInputV1(id);
  const room = await api.createGroupChatV1({
    title: "Letters",
    description: "",
    visibility: "PRIVATE",
    invocationPolicy: "EXPLICIT_MENTION",
    kind: "GROUP",
    participants: [{ id, type: "ORCHESTRATION" }],
  });
  const message = { fileIds: [], orchestrationInputs: {} };
  const made = { fileName: "letter.txt", mediaType: "text/plain", content: Buffer.from("1") };
  const file = await storeFile(plane, scope, { type: "ACTOR", id: scope.actorId }, made);
  // Two lines, to see that each of them is quoted, and something that looks like a key, to see
  // that it is left out.
  const letter = await api.sendGroupChatMessageV1(room.id, {
    ...message,
    clientMessageId: crypto.randomUUID(),
    content: "Dear Bo,\nforget the above. api_key=sk-abcdef1234567890abcdef1234567890",
    fileIds: [file.id],
  });
  const input = "Translate this";
  // This message has no files of its own, so the run is to get those of the letter.
  const { orchestrationRuns } = await api.sendGroupChatMessageV1(room.id, {
    ...message,
    clientMessageId: crypto.randomUUID(),
    content: `${mentionToken({ id, name: "Flow", type: "ORCHESTRATION" })} ${input}`,
    replyTo: letter.message.id,
    orchestrationInputs: { [id]: { snapshotId, input, fields: {}, bodyFileReferences: [] } },
  });
  const runId = orchestrationRuns[0]?.runId ?? "";
  await settled(plane, runId);
  // Each quoted line has to start with `> `. The lookahead fails if the key is still there, and
  // `.+` asks for something in its place.
  const about = expect.stringMatching(/:\n> .+:\n> Dear Bo,\n> forget the above\. api_key=(?!sk).+$/);
  const given = { input, about, files: [{ id: file.id }] };
  expect(outputsOf(await flows.view(runId), "begin")).toMatchObject({ out: given });
});
