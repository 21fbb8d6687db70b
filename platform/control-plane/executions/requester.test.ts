/*
 * Starts an execution from each place in PLACES and compares what requesterOf tells its agent. The
 * workspace's rule has to arrive everywhere, while the requester's own note has to be empty in a
 * room or a task.
 */
import { expect, test } from "vitest";
import { requesterOf } from "./requester.ts";
import { PLACES, startAnswering } from "./testing/places.ts";

test.each(Object.entries(PLACES))(
  "agents know what the workspace tells them all, and of their requester where nobody else reads the answer: %s",
  async (place, give) => {
    const started = await startAnswering([{ kind: "FINAL_RESPONSE", content: "Done" }]);
    const { plane, scope, queue, addMember } = started;
    const { workspaceId, actorId } = scope;
    addMember("MEMBER");
    const [rule, about] = ["Prices are in Swiss francs.", "I am new here."];
    plane.sql.run`UPDATE workspaces SET agent_context = ${rule} WHERE id = ${workspaceId}`;
    plane.sql.run`INSERT INTO personal_preferences
      VALUES (${workspaceId}, ${actorId}, ${JSON.stringify({ aboutMe: about })}, 1)`;
    await give(started);
    const told = queue.list({ workspaceId }).map((execution) => requesterOf(plane, execution));
    // An array here also has to match in length, so each place must lead to exactly one execution.
    expect(told).toMatchObject([
      { enterpriseContext: rule, aboutMe: ["room", "task"].includes(place) ? "" : about },
    ]);
  },
);
