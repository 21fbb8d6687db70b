/*
 * Runs the value flow service against a team's control plane, from an empty draft to exported
 * evidence. Each test calls setUp for its own team, owner's service and draft, and makes services
 * for further members where it needs them. Changes pass on the version that the last successful
 * change left, so the order of calls within a test matters. The later tests cover number formats,
 * a lost response and the limit of the list.
 */
import type { ValueFlowDefinitionInput } from "@corvane/client-sdk/valueFlows/records.ts";
import { expect, test, vi } from "vitest";
import { cutOnce } from "../workItems/testing/attachments.ts";
import { startTeam } from "../workItems/testing/team.ts";
import { signedInTo } from "../../host/runtimeIdentity/testing/registeredDesktop.ts";
import type { ScopeIdentity } from "../identity/workspaceScope.ts";
import { DesktopValueFlowService } from "./service.ts";

const id = () => crypto.randomUUID();
const [offer, close, price, visit] = [id(), id(), id(), id()];

/**
 * The two stages hold an instance back in different ways: Offer has a required operation, Close
 * demands evidence. The spaces around the name must be gone when the flow is read back.
 */
const document: ValueFlowDefinitionInput = {
  name: " Sales ",
  description: "",
  timeZone: "Asia/Tokyo",
  // In no order: positions decide.
  stages: [
    { id: close, name: "Close", position: 1, completionEvidenceRequired: true },
    { id: offer, name: "Offer", position: 0, completionEvidenceRequired: false },
  ],
  bindings: [{ stageId: offer, key: "Owner", value: "Sales" }],
  metrics: [{ id: price, name: "Price", aggregation: "AVERAGE" }],
  operations: [{ id: visit, stageId: offer, name: "Visit", position: 0, required: true }],
};

async function setUp() {
  const team = await startTeam();
  const { workspaceId } = team;
  const save = vi.fn<(file: { content: string; suggestedFileName: string }) => Promise<boolean>>(
    async () => true,
  );
  // The given role is written over the member's workspaces, so the service sees the role that the
  // test names. Each requireSession call signs in again, which gives a fresh token after the clock
  // has moved.
  const desktop = (member: typeof team.owner, role: "OWNER" | "VIEWER", email: string) => {
    const state = signedInTo(member);
    const workspaces = state.workspaces.map((workspace) => ({ ...workspace, role }));
    const identity = {
      status: async () => ({ ...state, workspaces }),
      // The first token doesn't last a day.
      requireSession: async () => ({ ...team.signIn(email), sessionId: "session" }),
    } as unknown as ScopeIdentity;
    return new DesktopValueFlowService(member.client, identity, { save });
  };
  const owner = desktop(team.owner, "OWNER", "owner@example.com");
  // This draft has no stages yet, which is why the first test can't publish it straight away.
  const draft = await owner.create(workspaceId, { name: "Sales", description: "", timeZone: "Asia/Tokyo" });
  return { ...team, save, desktop, service: owner, draft };
}

test("a flow is defined, published and followed to its end with evidence", async () => {
  const { service, desktop, join, workspaceId, draft, save, wait } = await setUp();
  await expect(service.publish(workspaceId, draft.id, draft.version)).rejects.toThrow(
    "VALUE_FLOW_STAGES_REQUIRED",
  );
  const edited = await service.update(workspaceId, draft.id, draft.version, document);
  expect(edited).toMatchObject({ name: "Sales", stages: [{ id: offer }, { id: close }] });
  // The update above has used up draft.version, so sending it again is a conflict even though the
  // document is the same.
  await expect(service.update(workspaceId, draft.id, draft.version, document)).rejects.toThrow(
    "VERSION_CONFLICT",
  );
  const flow = await service.publish(workspaceId, draft.id, edited.version);
  await expect(service.update(workspaceId, draft.id, edited.version + 1, document)).rejects.toThrow(
    "DESKTOP_VALUE_FLOW_PUBLISHED_IMMUTABLE",
  );

  const email = "viewer@example.com";
  const mine = desktop(join("VIEWER", email), "VIEWER", email);
  await expect(mine.publish(workspaceId, draft.id, 1)).rejects.toThrow("DESKTOP_VALUE_FLOW_MANAGE_DENIED");
  // The metric is named "Price", yet the key "price" counts for it, and " ¥1,010 " is read as
  // 1010. A viewer may launch and follow a flow, though not publish one.
  const { id: instance, version } = await mine.launch(workspaceId, flow.id, {
    price: " ¥1,010 ",
    Place: "Kyoto",
  });
  await expect(mine.advance(workspaceId, instance, version, {})).rejects.toThrow(
    "VALUE_FLOW_OPERATIONS_INCOMPLETE",
  );
  // The refused advance left the version as it was, so the same one still works here. Completing
  // the operation raises it by one.
  await mine.completeOperation(workspaceId, instance, version, visit, "Went well");
  await expect(mine.completeOperation(workspaceId, instance, version + 1, visit, "")).rejects.toThrow(
    "VALUE_FLOW_OPERATION_COMPLETED",
  );
  // Offer asks for no evidence, but a Price given with it is still taken as a sample, here 20.
  const next = await mine.advance(workspaceId, instance, version + 1, { Price: "20.00 EUR" });
  expect(next).toMatchObject({ status: "ACTIVE", currentStageIndex: 1 });
  await expect(mine.advance(workspaceId, instance, next.version, {})).rejects.toThrow(
    "VALUE_FLOW_EVIDENCE_REQUIRED",
  );
  // A day passes so that the last sample falls on another local date than the first two.
  wait(24 * 60 * 60_000);
  // Close is the last stage, so this one call both completes the stage and ends the instance. That
  // is why two events follow from it below.
  await mine.advance(workspaceId, instance, next.version, { Price: "7 coupons", Contract: "No. 5" });

  const done = await mine.getInstance(workspaceId, instance);
  expect(done.status).toBe("COMPLETED");
  expect(done.events.map(({ type }) => type)).toEqual([
    "LAUNCHED",
    "OPERATION_COMPLETED",
    "STAGE_COMPLETED",
    "STAGE_COMPLETED",
    "COMPLETED",
  ]);
  // The version is current, so the refusal comes from the finished instance and not from a
  // conflict.
  await expect(mine.advance(workspaceId, instance, done.version, {})).rejects.toThrow(
    "DESKTOP_VALUE_FLOW_INSTANCE_COMPLETED",
  );
  // The newest day comes first. On the first day 1010 and 20 average to 515 over 2 samples; a day
  // later "7 coupons" counts as 7, alone.
  const days = await mine.metrics(workspaceId, flow.id);
  expect(days.map(({ localDate, value, sampleCount }) => [localDate, value, sampleCount])).toEqual([
    ["2026-05-05", 7, 1],
    ["2026-05-04", 515, 2],
  ]);
  expect(await mine.load(workspaceId)).toMatchObject({ canManage: false, instances: [{ id: instance }] });

  // An instance is open to the member who launched it: even the workspace's owner can neither
  // export nor read it.
  await expect(service.exportEvidence(workspaceId, instance)).rejects.toThrow(
    "DESKTOP_VALUE_FLOW_INSTANCE_NOT_FOUND",
  );
  await expect(service.getInstance(workspaceId, instance)).rejects.toThrow("VALUE_FLOW_INSTANCE_NOT_FOUND");
  expect(await mine.exportEvidence(workspaceId, instance)).toBe(true);
  // All desktops of a test share `save`, so finding the viewer's file in the first call also shows
  // that the owner's refused export saved nothing.
  expect(JSON.parse(save.mock.calls[0]?.[0].content ?? "")).toMatchObject({
    flow: { name: "Sales" },
    operations: [{ name: "Visit", stage: "Offer", note: "Went well" }],
    evidence: [{ stage: "Offer" }, { stage: "Close", evidence: { Contract: "No. 5" } }],
  });
});

test("a thousand may be typed as it is written where the flow belongs", async () => {
  const { service, workspaceId } = await setUp();
  const valueIn = async (timeZone: string) => {
    const draft = await service.create(workspaceId, { name: "Sales", description: "", timeZone });
    const { version } = await service.update(workspaceId, draft.id, draft.version, { ...document, timeZone });
    const flow = await service.publish(workspaceId, draft.id, version);
    // Both spellings must give the same number, with or without a unit, or the average would move.
    // In Berlin the point groups thousands, so "1.250" is 1250; in London it marks decimals, so it
    // is 1.25.
    for (const Price of ["1.250", "1.250 Stück"]) await service.launch(workspaceId, flow.id, { Price });
    return (await service.metrics(workspaceId, flow.id))[0]?.value;
  };
  expect([await valueIn("Europe/Berlin"), await valueIn("Europe/London")]).toEqual([1250, 1.25]);
});

test("a start whose response was lost is not made twice", async () => {
  const { service, workspaceId, draft, owner } = await setUp();
  const { version } = await service.update(workspaceId, draft.id, draft.version, document);
  const flow = await service.publish(workspaceId, draft.id, version);
  const start = () => service.launch(workspaceId, flow.id, { Price: 10 });
  // Only the response to the first POST is lost, so the launch has already been made when the
  // caller sees the error.
  cutOnce(owner, /^POST /, "response");
  await expect(start()).rejects.toThrow("CONTROL_PLANE_UNREACHABLE");
  const started = await start();
  // The list holds a single instance after both calls, so the repeated start was given the one
  // already made. Once a start has been answered, the same input launches a new instance.
  expect((await service.load(workspaceId)).instances).toMatchObject([{ id: started.id }]);
  expect((await start()).id).not.toBe(started.id);
});

test("a list leaves out old flows, but none that the member's instances follow", async () => {
  const { service, workspaceId, draft, plane, owner } = await setUp();
  const { version } = await service.update(workspaceId, draft.id, draft.version, document);
  const flow = await service.publish(workspaceId, draft.id, version);
  await service.launch(workspaceId, flow.id, {});
  // With these copies there are 2001 flows, one more than the list returns, so one has to be left
  // out. It must not be the flow that the instance follows.
  for (let index = 0; index < 2000; index += 1) {
    plane.sql.run`INSERT INTO published_value_flows (workspace_id, id, data)
      SELECT workspace_id, ${id()}, data FROM published_value_flows WHERE id = ${flow.id}`;
  }
  // The copied data still carries the id of the original flow, so each row's own id is written
  // into it. Otherwise the listed flows couldn't be told apart by id.
  plane.sql.run`UPDATE published_value_flows SET data = json_set(data, '$.id', id)`;
  const { published, instances } = await service.load(owner.workspaceId);
  expect(published).toHaveLength(2000);
  expect(published.map((each) => each.id)).toContain(instances[0]?.publishedId);
});
