/*
 * Runs workbench sessions against a scripted provider and leaves each in a different state:
 * finished with a report, waiting for a permission, or waiting for an answer. The prompts are the
 * keys of the reply table, so the same text starts a run and picks its first reply. The setup
 * needs the provider and the project folder before the runs that use them. The stops then open
 * those sessions and drive panels, dialogs and the message editor.
 */
import { rm, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Page } from "playwright-core";
import { onTestFinished } from "vitest";
import {
  startScriptedProvider,
  type ChatRequest,
  type Reply,
} from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import type { WorkbenchRunInput } from "../../../src/shared/workbench/payloads.ts";
import { clickHovered } from "../../support/hover.ts";
import { connectProvider, openWorkbenchFolder, pickProjectFolder, until } from "../../support/workbench.ts";
import { seedWiki } from "../seeds/wiki.ts";
import { tour } from "../tour.ts";

const SALES = "region,q2,q3\nEast,4120,4890\nNorth,3310,3205\nSouth,2780,3460\n";
const REPORT = `| Region | Q2 | Q3 | Change |
|---|--:|--:|--:|
| East | 4,120 | 4,890 | +18.7% |
| North | 3,310 | 3,205 | −3.2% |
| South | 2,780 | 3,460 | +24.5% |`;

/**
 * Keys are both the prompts sent and the text searched for in requests. Their order matters too,
 * because the tour picks the prompts by position.
 */
const FIRST_REPLIES: Record<string, Reply> = {
  "Compare Q2 and Q3 in sales.csv and write a short report": {
    tool: "read_file",
    input: { path: "sales.csv" },
  },
  "Pack last year's invoices": {
    tool: "run_command",
    input: { command: "tar czf invoices-2025.tgz invoices/2025" },
  },
  "Plan the team offsite": {
    tool: "request_user_input",
    input: {
      questions: [
        {
          question: "How long should it be?",
          options: [{ label: "One day", description: "No overnight stay" }, { label: "Two days" }],
        },
        {
          question: "What matters most?",
          multiple: true,
          options: [{ label: "Planning" }, { label: "Fun" }],
        },
      ],
    },
  },
};

/**
 * Keeps no state: the reply depends only on the request's messages, so several sessions can share
 * one provider.
 */
function script({ stream, messages }: ChatRequest): Reply {
  // Requests that explicitly turn streaming off get a 503, so they never receive a scripted reply.
  if (stream === false) return (response) => response.writeHead(503).end();
  const asked = JSON.stringify(messages.findLast(({ role }) => role === "user"));
  // Tool results count the steps taken. In the report session, none leads to reading the CSV, one
  // to writing report.md and two to the closing text.
  const results = messages.filter(({ role }) => role === "tool").length;
  // A prompt missing from the table, such as the newsletter one, is answered with "Done." and
  // completes at once.
  if (results === 0)
    return Object.entries(FIRST_REPLIES).find(([prompt]) => asked.includes(prompt))?.[1] ?? "Done.";
  if (results === 1)
    return { tool: "write_file", input: { path: "report.md", content: `# Q3 sales\n\n${REPORT}\n` } };
  return `Sales grew **13.2%** in Q3, led by the South. Only the North fell.\n\n${REPORT}\n\nThe report is in \`report.md\`.`;
}

/** Other tabs of the workbench may stay in the page, too, so that their waiting messages go out. */
const editor = (page: Page) => page.locator("[data-slot=message-editor] [role=textbox]:visible");

tour("workbench", async (app) => {
  using provider = await startScriptedProvider(script);
  await connectProvider(app, provider);
  const { parent } = await seedWiki(app);
  // Removal is tied to the end of the test, not of this callback, since the stops are used after
  // it returns.
  onTestFinished(() => rm(parent, { recursive: true, force: true }));
  const project = await pickProjectFolder(app, "quarterly-review");
  // The report run reads this file, so it must be written before that run starts.
  await writeFile(path.join(project.directory, "sales.csv"), SALES);
  const { run, untilState } = await openWorkbenchFolder(app);
  const inProject: Partial<WorkbenchRunInput> = { ...project, directoryBinding: "project" };
  // Follows the key order of the table: report, permission, question. The empty defaults only
  // satisfy the type of a possibly missing element.
  const [reportPrompt = "", permissionPrompt = "", questionPrompt = ""] = Object.keys(FIRST_REPLIES);

  await untilState((await run("Draft the customer newsletter")).id, "completed");
  const question = await run(questionPrompt);
  await untilState(question.id, "waiting_input");
  // This policy is what makes the tar command stop and ask, instead of running straight away.
  const permission = await run(permissionPrompt, { ...inProject, approvalPolicy: "always" });
  // The run's state is not enough here, so this polls until a permission request is listed.
  await until(
    "permission is asked",
    async () => (await app.invoke<unknown[]>("workbench.permissions", permission.id)).length > 0,
  );
  const report = await run(reportPrompt, inProject);
  await untilState(report.id, "completed");

  return [
    {
      name: "report",
      route: `/work/${report.id}`,
      prepare: (page) => page.getByRole("log").getByRole("table").waitFor(),
    },
    {
      name: "saveToWiki",
      route: `/work/${report.id}`,
      async prepare(page) {
        const answer = page.locator("[data-slot=agent-message]").last();
        // Hovers over the answer and then clicks, using the helper meant for buttons that need a
        // hover.
        await clickHovered(answer, answer.locator("button:has(.lucide-book-plus)"));
        await page.getByRole("dialog").getByRole("combobox").waitFor();
      },
    },
    {
      name: "outputs",
      route: `/work/${report.id}`,
      async prepare(page) {
        await page.locator("[data-toggle=outputs]").click();
        await page.locator("[data-slot=outputs-panel]").getByText("report.md").first().waitFor();
      },
    },
    {
      name: "marking",
      route: `/work/${report.id}`,
      async prepare(page) {
        await page.getByRole("log").getByText("report.md").last().click();
        await page.locator("[data-toggle=marking]").click();
        // Marking is switched on only after the report is opened from the log, and the note is
        // typed into the field that the first panel button brings up.
        await page.locator("[data-slot=annotation-panel] button").first().click();
        await page.locator("[data-slot=annotation-panel] input").fill("Add a chart of the change by region");
      },
    },
    {
      name: "permission",
      route: `/work/${permission.id}`,
      async prepare(page) {
        await page.locator("[data-slot=permission-card]").waitFor();
        // The message is sent while the permission is still unanswered, which leaves the run
        // blocked on the card.
        await editor(page).fill("Then list what is in the archive");
        await editor(page).press("Enter");
      },
    },
    {
      name: "question",
      route: `/work/${question.id}`,
      prepare: (page) => page.getByRole("radio").first().check(),
    },
    {
      name: "new",
      route: "/work",
      async prepare(page) {
        // Waits until some session or the new-task view is visible, since the page may open on any
        // of them, and then starts a new session.
        await page
          .locator(":is([data-slot=question-card], [role=log], [data-new-task]):visible")
          .first()
          .waitFor();
        await page.locator("[data-guide=new-session]:visible").click();
      },
    },
    {
      name: "commands",
      route: `/work/${report.id}`,
      async prepare(page) {
        await page.getByRole("log").getByRole("table").waitFor();
        // Types key by key, so the editor sees the slash as a keystroke and can offer its
        // commands.
        await editor(page).pressSequentially("/");
        await page.getByRole("option", { name: "/data-analysis" }).waitFor();
      },
    },
    {
      name: "archived",
      route: "/work",
      prepare: (page) => page.locator("[data-view=archived]:visible").click(),
    },
  ];
});
