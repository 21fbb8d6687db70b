/*
 * Runs whole conversations with a scripted model and a host played by `answer`, to check that
 * changes to automations keep what wasn't meant to change, and that the permission card and the
 * request to the host agree. The scripted replies are used up in order over all prompts of a test,
 * so another prompt or tool call shifts those after it.
 */
import path from "node:path";
import {
  CORVANE_AUTOMATION_CONNECTORS_METHOD,
  CORVANE_CREATE_AUTOMATION_METHOD,
  CORVANE_MANAGE_AUTOMATION_METHOD,
} from "@corvane/client-sdk/automations/agentMethods.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { askedText, permit, startConversation } from "../testing/conversation.ts";

test("what the user's automation does and when it runs isn't lost with a change of a part that the agent knows", async () => {
  // The second line of the runbook and the second schedule are what a careless change would lose.
  const automation = {
    id: "a",
    title: "Report",
    runbook: "Write the report.\nNever send it to the press.",
    schedules: [{ schedule: "0 9 * * 1-5" }, { schedule: "30 17 * * 5" }],
  };
  const change = (input: object) => ({ tool: "change_automation", input: { automationId: "a", ...input } });
  const rewrite = (newRunbook: string) => change({ action: "rewrite", newRunbook });
  // Names no time to replace. As the automation has two, the call with this input alone is
  // refused.
  const earlier = { action: "reschedule", schedule: "0 8 * * 1-5" };
  const { cwd, runtime, settings, toolResults } = await startConversation(
    [
      change({ action: "rewrite", title: "Daily report" }),
      rewrite("Count the complaints, too."),
      rewrite(`${automation.runbook}\nCount the complaints, too.`),
      change(earlier),
      change({ ...earlier, replaces: "0 9 * * 1-5" }),
      "Done.",
      { tool: "list_automations", input: { automationId: "a" } },
      "It writes the report.",
      "There is a report.",
      rewrite("Write the report, and count the complaints."),
      "Done.",
    ],
    {
      // The host gives the same unaltered record for reading and for each change.
      answer: (method) =>
        method === CORVANE_MANAGE_AUTOMATION_METHOD ? automation : permit("allow_once")(method),
    },
  );
  const _meta = { corvane: { automationControl: { version: 9 } } };
  await runtime.call("initialize", { clientCapabilities: { _meta } });
  const session = await runtime.open(cwd, settings);
  await runtime.prompt(session, "Count the complaints, too, and come at eight");
  // In order: the name alone passes, the lone new line is refused with the full text, the complete
  // text passes, the time without `replaces` is refused, and with it passes.
  expect(toolResults()).toEqual([
    expect.stringContaining("Only its name"),
    expect.stringContaining(automation.runbook),
    JSON.stringify(automation),
    expect.stringContaining("0 9 * * 1-5; 30 17 * * 5"),
    JSON.stringify(automation),
  ]);
  // A change reads the record first, so those requests are left aside. Three changes remain,
  // because the two refused calls didn't get as far as the host.
  const changes = runtime.requests
    .map(({ params }) => valueAt(params, "input"))
    .filter((input) => input !== undefined && valueAt(input, "operation") !== "get");
  expect(changes).toMatchObject([
    { operation: "rewrite", title: "Daily report" },
    { operation: "rewrite", runbook: expect.stringContaining("Never send it to the press.") },
    { operation: "reschedule", replaces: ["0 9 * * 1-5"] },
  ]);

  // Little of what the agent has read is left in a summary.
  for (const text of ["What does it do?", "/compact", "Count them"]) await runtime.prompt(session, text);
  // `list_automations` had made the instructions known and the record is still the same, so this
  // refusal comes from the compaction.
  expect(toolResults().at(-1)).toContain("You haven't read its instructions");
});

test("the card of a new automation names what it will use of colleagues' connectors, and only that is agreed to", async () => {
  // Leaves out the names of the connector and its owner, which serve the card: this is the part
  // that goes to the host.
  const use = { serverId: "s", target: "board-server", tools: ["post_notice"] };
  const readFolders = ["../notices/today"];
  const input = {
    title: "Notice",
    runbook: "Post it",
    schedule: "0 9 * * 5",
    executorName: "Clerk",
    readFolders,
  };
  const { cwd, runtime, settings } = await startConversation(
    [{ tool: "create_automation", input }, "Done."],
    {
      answer(method) {
        if (method === CORVANE_AUTOMATION_CONNECTORS_METHOD)
          return { connectors: [{ ...use, name: "Board", ownerName: "Ann" }] };
        return method === CORVANE_CREATE_AUTOMATION_METHOD
          ? { id: "a", title: "Notice" }
          : permit("allow_once")(method);
      },
    },
  );
  await runtime.call("initialize", {
    clientCapabilities: { _meta: { corvane: { automationControl: { version: 9 } } } },
  });
  await runtime.prompt(await runtime.open(cwd, settings), "Post the notice each Friday");
  const paramsOf = (name: string) => runtime.requests.find(({ method }) => method === name)?.params;
  const card = askedText(paramsOf("session/request_permission") ?? {});
  expect(card).toContain("Board (Ann): post_notice, board-server");
  // The model gave a relative path. Card and request must both hold it resolved against the
  // session's folder.
  const folder = path.resolve(cwd, "../notices/today");
  expect(card).toContain(`May read: ${folder}`);
  expect(paramsOf(CORVANE_CREATE_AUTOMATION_METHOD)).toMatchObject({
    connectorUse: [use],
    readFolders: [folder],
  });
});
