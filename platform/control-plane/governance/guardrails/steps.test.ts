/*
 * Runs agents against a scripted model and checks what guardrails do to their steps and files. A
 * test configures one rule, starts an attempt with the replies the model is to give, waits for a
 * state of the queue, and then reads what the model was told and what was delivered. The helper's
 * replies and policy version are shared state within a test, so policies are configured one after
 * another and before the attempt they should govern.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { GUARDED_TOOLS, type GuardrailRule } from "@corvane/client-sdk/governance/guardrails.ts";
import { valueAt } from "@corvane/client-sdk/validation/values.ts";
import { openZip } from "@corvane/client-sdk/zip/reader.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { startScriptedProvider, type Reply } from "../../../agent-runtime/testing/scriptedProvider.ts";
import { SANDBOX_RUNTIME_ID } from "../../executions/sandboxRuntime.ts";
import { executionQueue } from "../../executions/services.ts";
import { testTask } from "../../executions/testing/tasks.ts";
import { contentPath } from "../../files/contentStore.ts";
import { connectTestModel } from "../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../testing/controlPlane.ts";

/** A real agent in the background, whose model replies from a script. */
async function startAgent() {
  const started = await startTestWorkspace();
  const { plane, scope, client } = started;
  // Replies are taken from the front, one for each request. Once they run out the model says
  // "Done.", so a short script still brings the attempt to its end.
  const replies: Reply[] = [];
  const provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
  onTestFinished(() => provider[Symbol.dispose]());
  connectTestModel(plane, scope, { baseUrl: provider.baseUrl, models: ["scripted"] });
  const queue = plane.service(executionQueue);
  const place = [scope.tenantId, scope.workspaceId] as const;
  // Follows the policy version on the server, where 0 stands for a workspace without a policy.
  let version = 0;
  return {
    ...started,
    place,
    queue,
    // The script is queued before the attempt, so the first request can't find it empty. A reply
    // that is a list holds several tool calls of one turn; separate arguments are separate turns.
    start: (...script: Reply[]) => {
      replies.push(...script);
      const task = testTask("Go", { runtimeId: SANDBOX_RUNTIME_ID });
      return queue.enqueue({ ...scope, locale: "en-US" }, task).id;
    },
    // The attempt runs in the background, so its state is polled until it matches or the wait
    // times out.
    until: (attemptId: string, state: string) =>
      vi.waitFor(() => expect(queue.find(attemptId)?.state).toBe(state)),
    // Reads the latest request, as do the tool results below: it carries the conversation so far.
    tools: () =>
      (provider.requests.at(-1)?.tools ?? []).map((tool) => String(valueAt(tool, "function", "name"))),
    /** What the model was told of its calls. */
    toolResults: () =>
      provider.requests.at(-1)?.messages.flatMap(({ role, content }) => (role === "tool" ? content : [])),
    // Replaces the whole policy by this one rule, with everything else allowed. The counter moves
    // after the call has succeeded, so the next call sends a tag that matches.
    configure: async (rule: Omit<GuardrailRule, "name">) => {
      const policy = {
        mode: "ENFORCING",
        defaultEffect: "ALLOW",
        rules: [{ name: "Rule", ...rule }],
      } as const;
      await client.configureGuardrailsV1(...place, `"${version}"`, policy, scope.accessToken);
      version += 1;
    },
  };
}

/**
 * The asterisk covers all tools, whatever their names.
 */
const everyStep = { capability: "agent.step", resourceType: "tool", resourceId: "*" };
const write = (content: string) => ({ tool: "write_file", input: { path: "notes.txt", content } });
const run = (command: string) => ({ tool: "run_command", input: { command } });

test("a rule binds steps for which the agent would ask nobody", async () => {
  const agent = await startAgent();
  await agent.configure({ ...everyStep, effect: "DENY" });
  // One turn with four calls, so their results come back together in the next request. The fetch
  // needs no server, as it is refused before it is made.
  const attemptId = agent.start(
    [
      write("Secret plans"),
      run("ls"),
      { tool: "web_fetch", input: { url: "http://localhost:9/" } },
      { tool: "update_plan", input: { steps: [{ content: "Give up", status: "pending" }] } },
    ],
    "It isn't allowed.",
  );
  await agent.until(attemptId, "SUCCEEDED");
  // The entries are glob patterns, so one of them can cover several tools.
  const isCovered = (tool: string) => GUARDED_TOOLS.some((each) => path.matchesGlob(tool, each));
  // Names the tools that may stay outside the guardrails. A new tool that no pattern covers
  // appears here and fails the test.
  expect(
    agent.tools().filter((tool) => !isCovered(tool)),
    'Name a new tool in GUARDED_TOOLS: "Adding a tool" in docs/agents.md says where else.',
  ).toEqual(["update_plan", "request_user_input", "finish"]);
  const refused = expect.stringContaining("This workspace's guardrails don't allow this step.");
  // In the order of the calls. The plan goes through despite the asterisk, because update_plan
  // isn't a guarded tool.
  expect(agent.toolResults()).toEqual([refused, refused, refused, "The plan is shown."]);
  expect(agent.queue.result(attemptId).files).toEqual([]);
});

test("an administrator sees all of a step, once; the requester isn't asked as well", async () => {
  const agent = await startAgent();
  const { client, place } = agent;
  const admin = agent.addMember("ADMIN").accessToken;
  await agent.configure({ ...everyStep, effect: "REQUIRE_APPROVAL" });
  const copy = { tool: "copy_file", input: { source: "notes.txt", path: "copy.txt" } };
  // Three turns with one step each, so the approvals come one at a time and in a known order.
  const attemptId = agent.start(write("First line\nLast line"), copy, run("echo 1 && echo 2"));
  // What the administrator reads for each step, and the files that come with it. The text of a
  // copy names its source and hash but not the content, so the source file is attached; a write
  // and a command are shown in full by their text.
  const steps = [
    [/notes\.txt\? ⏎ \+ First line ⏎ \+ Last line/, []],
    [/copy\.txt.*notes\.txt \(SHA-256 /, [{ name: "notes.txt", content: "First line\nLast line" }]],
    [/echo 1 && echo 2/, []],
  ] as const;
  for (const [shown, files] of steps) {
    await agent.until(attemptId, "AWAITING_APPROVAL");
    const [approval] = await client.listPendingApprovalsV1(...place, { limit: 50 }, admin);
    expect(approval?.sideEffects).toMatch(shown);
    expect((await client.getReviewedStepV1(...place, approval?.id ?? "", admin)).files).toEqual(files);
    await client.approveGovernanceApprovalV1(...place, approval?.id ?? "", { evidence: "Read" }, admin);
  }
  // Three approvals are enough. Had the requester been asked as well, the attempt would still be
  // waiting.
  await agent.until(attemptId, "SUCCEEDED");
  expect(agent.toolResults()?.at(-1)).toContain("1\n2");
  expect(agent.queue.result(attemptId).files).toMatchObject([
    { fileName: "copy.txt" },
    { fileName: "notes.txt" },
  ]);
});

test("the only administrator's agent doesn't wait for a permission that nobody else can give", async () => {
  const agent = await startAgent();
  // A second person exists but is no administrator, so there is still nobody to decide.
  agent.addMember("MEMBER");
  await agent.configure({ ...everyStep, effect: "REQUIRE_APPROVAL" });
  const attemptId = agent.start(write("Anything"));
  // No approval is given in this test, so success means that the agent went on without one.
  await agent.until(attemptId, "SUCCEEDED");
  expect(agent.toolResults()).toEqual([expect.stringContaining("this workspace has no other")]);
});

test("nobody is asked about a command that is too long to be read, and the agent is told why", async () => {
  const agent = await startAgent();
  // No policy is configured here, so the limit on length holds for ordinary approvals as well.
  const attemptId = agent.start(run(`echo ${"x".repeat(70_000)}`));
  await agent.until(attemptId, "SUCCEEDED");
  expect(agent.toolResults()).toEqual([expect.stringContaining("too long to be shown in full")]);
});

test("a file that may not be uploaded is named with the reason, and the others are delivered", async () => {
  const agent = await startAgent();
  await agent.configure({
    capability: "file.upload",
    resourceType: "file",
    resourceId: "*",
    effect: "DENY",
    settings: { fileScopes: ["archive"] },
  });
  const make = (tool: string, path: string, content: string) => ({ tool, input: { path, content } });
  // Four cases for one scope: "PK" alone is too short for a ZIP signature, b.txt has the full
  // signature under a harmless name, c.docx is a ZIP container but counts as a document, and d.zip
  // is caught by its extension although it holds plain text.
  const attemptId = agent.start([
    make("write_file", "a.txt", "PK"),
    make("write_file", "b.txt", "PK\u0003\u0004 under another name"),
    make("write_document", "c.docx", "# A ZIP file as well"),
    make("write_file", "d.zip", "By its name"),
  ]);
  await agent.until(attemptId, "SUCCEEDED");
  const { files, response, omissions } = agent.queue.result(attemptId);
  expect(omissions).toEqual([{ reason: "UNKNOWN" }]);
  // Sorted, so the test doesn't depend on the order of delivery.
  expect(files.map(({ fileName }) => fileName).toSorted()).toEqual(["a.txt", "c.docx"]);
  expect(response).toMatch(/guardrails don't allow these files to be uploaded.*: b\.txt, d\.zip$/);
});

test("however many files an agent makes, all that may be uploaded are delivered", async () => {
  const agent = await startAgent();
  await agent.configure({
    capability: "file.upload",
    resourceType: "file",
    resourceId: "*",
    effect: "DENY",
    settings: { fileScopes: ["spreadsheet"] },
  });
  // 54 files: 0.txt to 51.txt, one more text file in a folder, and a spreadsheet that the rule
  // holds back.
  const names = [
    ...Array.from({ length: 52 }, (_, index) => `${index}.txt`),
    "more/52.txt",
    "more/secret.csv",
  ];
  const make = names.map((name) => ({ tool: "write_file", input: { path: name, content: name } }));
  const attemptId = agent.start(make, "Done.");
  await agent.until(attemptId, "SUCCEEDED");
  const { files, response } = agent.queue.result(attemptId);
  const archive = files.find(({ fileName }) => fileName.endsWith(".zip"));
  const entries = [...openZip(readFileSync(contentPath(agent.plane, archive?.id ?? "")))];
  // 53 files may be uploaded. 50 are delivered singly and the other 3 in an archive, which is
  // itself the 51st file. The refused spreadsheet is in neither.
  expect([files.length, entries.length]).toEqual([51, 3]);
  expect(entries.map(({ name }) => name)).toContain("more/52.txt");
  // The notes follow the model's own answer: first the link to the archive, then the names of the
  // files held back.
  expect(response).toMatch(/^Done\.\n\nThere are many files.*more-files-1-.*\.zip\]\(attachment:/);
  expect(response).toMatch(/uploaded: more\/secret\.csv$/);
});
