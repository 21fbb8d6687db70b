/*
 * Starts three delegated conversations against a scripted model provider and turns each into a
 * tour stop once it has reached its expected state. Two end up waiting for input and one
 * completes.
 */
import { startScriptedProvider } from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { seedTeam, teamScript } from "../../support/delegation.ts";
import { openWorkbenchFolder } from "../../support/workbench.ts";
import { tour, type TourStop } from "../tour.ts";

tour("delegation", async (app) => {
  using provider = await startScriptedProvider(teamScript);
  const { mentions } = await seedTeam(app, provider);
  const { run, untilState } = await openWorkbenchFolder(app);
  const conversations = [
    ["squad", `${mentions.squad} Prepare the launch`, "waiting_input"],
    ["formal", `/formal ${mentions.writer} Write the release notes`, "completed"],
    ["failed", `${mentions.writer} Break down the budget`, "waiting_input"],
  ] as const;
  // The await matters: provider is disposed when this function ends, and returning the bare
  // promise would dispose of it while the runs still need it. The stops keep the order of the
  // list, although the runs overlap.
  return await Promise.all(
    conversations.map(async ([name, prompt, state]) => {
      const { id } = await run(prompt);
      await untilState(id, state);
      return {
        name,
        route: `/work/${id}`,
        prepare: (page) => page.locator("[data-slot=turn]:visible").first().waitFor(),
      } satisfies TourStop;
    }),
  );
});
