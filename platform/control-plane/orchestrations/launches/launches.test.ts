/*
 * Follows one conversation from its first launch to its takeover by a desktop. A small flow
 * repeats its input, so the expected answers can be read from the prompts. The steps build on each
 * other: the transcript grows with each new launch, and the takeover at the end needs the latest
 * record.
 */
import { expect, test } from "vitest";
import { storeFile } from "../../files/fileStore.ts";
import { RUN_FILE_OWNER } from "../runs/store.ts";
import { createFlows, graphOf, nodeId, settled } from "../runs/testing/flows.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";

test("a conversation that only starts flows is kept with their answers, until an agent takes it over", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const { accessToken } = scope;
  const { own, draw } = createFlows(client, scope);
  // The answer is the input after "Heard", which ties it to its question.
  const template = `Heard {{upstream.${nodeId("ask")}.outputs.out}}`;
  const flow = await draw(graphOf({ ask: ["user-input"], say: ["output", { template }] }, [["ask", "say"]]));
  await client.publishOrchestrationV1(...own, flow, '"2"', accessToken);
  const { snapshotId } = await client.getOrchestrationEntryInputV1(...own, flow, accessToken);
  const session = crypto.randomUUID();
  // A caller can pass an earlier message id to send the same message again.
  const launch = async (prompt: string, messageId: string = crypto.randomUUID()) => {
    const message = { messageId, prompt, origin: "DESKTOP", dedicated: true, attachmentIds: [] } as const;
    const targets = [{ id: flow, snapshotId, input: prompt, fields: {} }];
    const { launches } = await client.launchWorkbenchOrchestrationsV1(
      ...own,
      session,
      { ...message, targets },
      accessToken,
    );
    // An answer is written when its run finishes, so reading before that could miss it.
    for (const { runId } of launches) await settled(plane, runId ?? "");
    return messageId;
  };
  const read = async () => {
    const { record, entries } = await client.readCloudWorkbenchTranscriptV1(
      ...own,
      session,
      "0",
      accessToken,
    );
    // Markers and context are EVENT entries; only what was said is compared.
    return { record, messages: entries.flatMap(({ role, text }) => (role === "EVENT" ? [] : [text])) };
  };
  // The inner launch goes first and hands its id to the outer one, which repeats it. "tides" and
  // its answer must therefore appear once, not twice.
  await launch("tides", await launch("tides"));
  await launch("waves");
  const { record, messages } = await read();
  expect(messages).toEqual(["tides", "Heard tides", "waves", "Heard waves"]);
  expect(record).toMatchObject({ title: "tides", context: { dedicated: true, executionLocation: "local" } });

  const made = { fileName: "plan.md", mediaType: "text/markdown", content: Buffer.from("1") };
  const file = await storeFile(plane, scope, { type: RUN_FILE_OWNER, id: flow }, made);
  // Here the flow's answer is a reference to the stored file, which must come back as an
  // attachment with its path.
  await launch(`attachment://${file.id}`);
  const { entries } = await client.readCloudWorkbenchTranscriptV1(...own, session, "0", accessToken);
  expect(entries.findLast(({ role }) => role === "ASSISTANT")?.details).toContain(`${file.id}/plan.md`);

  const { record: latest } = await read();
  const { id: _id, revision: _revision, context: _context, ...held } = latest;
  // The handoff names the origin and time that are being replaced, and the new record is one tick
  // later.
  const taken = {
    ...held,
    origin: "DESKTOP",
    updatedAt: latest.updatedAt + 1,
    handoff: { fromOrigin: latest.origin, fromUpdatedAt: latest.updatedAt },
    transcript: { entries: [] },
  };
  await client.putCloudWorkbenchSessionV1(...own, session, taken, accessToken);
  await launch("winds");
  // The takeover emptied the transcript, and the last launch has added neither "winds" nor its
  // answer.
  expect((await read()).messages).toEqual([]);
});
