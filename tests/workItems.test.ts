/*
 * Runs an agent on a work item through the application's calls instead of its page. A comment that
 * mentions the agent starts the run, the run stops at a question, and the answer lets it write a
 * file and reply. The item's resources are read again at each stage, because the ids of the
 * execution and of its question exist only once the run has come that far.
 */
import { mentionToken } from "@corvane/client-sdk/messages/mentionTokens.ts";
import type { WorkCollaborationSnapshot } from "@corvane/client-sdk/workItems/collaboration.ts";
import type { WorkItemResources } from "@corvane/client-sdk/workItems/relations.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { openExecutions } from "./support/executions.ts";
import { journey } from "./support/journey.ts";
import { connectProvider } from "./support/workbench.ts";
import { openWorkItems } from "./support/workItems.ts";

journey("a mentioned agent works on this desktop, asks, and answers with its file", async ({ app }) => {
  // Used up in order, one for each model request: the question, then the file, then the closing
  // text. Later requests get "Done.".
  const replies: Reply[] = [
    { tool: "request_user_input", input: { questions: [{ question: "Which year?" }] } },
    { tool: "write_file", input: { path: "report.md", content: "42" } },
    "The report is ready.",
  ];
  using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  await connectProvider(app, provider);
  const { untilState } = await openExecutions(app);
  const { create, createAgent, invoke } = openWorkItems(app);
  const { id } = create({ title: "Annual report" });
  const blocks = [{ kind: "PARAGRAPH", text: `${mentionToken(await createAgent("Analyst"))} write it` }];
  await invoke("collaborate", id, { command: "create", blocks });

  const resources = () => invoke<WorkItemResources>("loadResources", id);
  const attemptId = (await resources()).executions[0]?.id ?? "";
  await untilState(attemptId, "AWAITING_INPUT");
  const requestId = (await resources()).humanRequests[0]?.requestId;
  // Written out, since `invoke` would send the absent question as null.
  const ids = JSON.stringify([app.workspace.id, id, requestId]);
  // A draft saved on top of version 0 comes back as version 1. It holds only "20", so the run
  // keeps waiting until the full answer is sent below.
  const draft = await app.page.evaluate(
    `corvaneDesktop.workItems.saveExecutionHumanRequestDraft(...${ids}, { year: "20" }, undefined, 0)`,
  );
  expect(draft).toEqual({ answers: { year: "20" }, version: 1 });
  await invoke("resolveExecutionHumanRequest", id, requestId, "2026", "2026");
  await untilState(attemptId, "SUCCEEDED");

  // Index 0 is the comment that mentioned the agent. Index 1 is the agent's answer, one level
  // below it.
  const answer = (await invoke<WorkCollaborationSnapshot>("loadCollaboration", id)).comments.items[1]
    ?.comment;
  expect(answer).toMatchObject({ authorName: "Analyst", depth: 1, attachments: [{ fileName: "report.md" }] });
  // Matching against an array also checks its length, so the file has to be listed once, tied to
  // the comment that carries it.
  expect((await resources()).files).toMatchObject([{ fileName: "report.md", commentIds: [answer?.id] }]);
});
