import { expect, test } from "vitest";
import { powerShellErrors } from "../../../../src/host/testing/powerShell.ts";
import { leftoversOf, LIST_PROCESSES, readProcesses } from "./windowsLeftovers.ts";

test("what an ended shell has left running is told from a later process with its number", async () => {
  expect(await powerShellErrors(LIST_PROCESSES)).toEqual([]);
  const at = (ms: number) => String((ms + 11_644_473_600_000) * 10_000);
  const processes = readProcesses(
    [
      ["20", "10", 150, "the server that the shell has started"],
      ["21", "20", 160, "its child"],
      ["10", "1", 300, "has the shell's number now"],
      ["30", "10", 310, "is that one's child"],
      ["20", "5", 90],
      ["22", "99", 155],
    ]
      .map(([id, parent, time]) => `${id} ${parent} ${at(Number(time))}\r`)
      .join("\n"),
  );
  expect(leftoversOf({ id: 10, startedAt: 100, endedAt: 200 }, processes)).toEqual([20, 21]);
});
