import { expect, test } from "vitest";
import { startTestWorkspace } from "../../testing/controlPlane.ts";
import { runOutputs } from "./outputs.ts";
import { requireRun } from "./start.ts";
import { createFlows, graphOf, settled } from "./testing/flows.ts";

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
