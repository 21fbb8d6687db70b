import { createControlPlaneClient } from "@corvane/client-sdk/controlPlane/client.ts";
import { isFinishedRunStatus } from "@corvane/client-sdk/orchestrations/runInputs.ts";
import type { ValueRecord } from "@corvane/client-sdk/validation/values.ts";
import { onTestFinished } from "vitest";
import { registerTestDesktop } from "../../../../../src/host/runtimeIdentity/testing/registeredDesktop.ts";
import { startScriptedProvider } from "../../../../agent-runtime/testing/scriptedProvider.ts";
import { subscribeToEvents } from "../../../events/eventLog.ts";
import { appendMessages } from "../../../executions/messages.ts";
import { actAs } from "../../../executions/queue.ts";
import { OUTPUT_OWNER } from "../../../executions/services.ts";
import { requireExecution, taskOf } from "../../../executions/store.ts";
import { finish } from "../../../executions/transitions.ts";
import { storeFile } from "../../../files/fileStore.ts";
import { connectTestModel } from "../../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../../testing/controlPlane.ts";
import { WORK_ITEM_FILE_OWNER, workItemRecords } from "../../../workItems/services.ts";
import { createWorkAgent } from "../../../workItems/testing/agents.ts";
import { shownResult } from "../results.ts";
import { requireRun } from "../start.ts";
import { RUN_FILE_OWNER } from "../store.ts";
import { createFlows, graphOf } from "./flows.ts";

/** What a step gives to somebody, an agent or a model. */
export interface Asked {
  readonly text: string;
  /** "offer.txt", or "offer.txt: new" where it says something else than its name. */
  readonly files: readonly string[];
}

interface Answer {
  readonly text?: string;
  readonly files?: readonly string[];
  readonly isRefused?: boolean;
}

/** By what they are asked to do. */
export type Answers = Readonly<Record<string, string | Answer | ((asked: Asked) => string | Answer)>>;

/** A workspace whose people, agents and models do what the steps of a flow ask of them. */
export async function openOffice() {
  const { plane, client, scope, addMember, wait } = await startTestWorkspace();
  const flows = createFlows(client, scope);
  const { accessToken, workspaceId } = scope;
  await registerTestDesktop(plane, scope);
  const agent = await createWorkAgent(client, scope, accessToken, "Ada");
  const colleague = addMember("MEMBER");
  const mine = createControlPlaneClient({ baseUrl: plane.baseUrl(), surface: "test", workspaceId });
  const labels = new Map<string, string>();
  let asked: (readonly [task: string, Asked])[] = [];
  let answers: Answers = {};

  async function store(owner: { readonly type: string; readonly id: string }, label: string, by = scope) {
    // Of two files with one name, the time tells which came later.
    wait(1000);
    const [fileName = ""] = label.split(": ");
    const file = { fileName, mediaType: "text/plain", content: Buffer.from(label) };
    const { id } = await storeFile(plane, by, owner, file);
    labels.set(id, label);
    return { id, name: fileName, mediaType: "text/plain" };
  }

  /** Notes what somebody is given, and returns what they say. */
  function answerTo(text: string, files: readonly string[]): Answer {
    const lines = text.split("\n");
    const task =
      Object.keys(answers).find((each) => lines.some((line) => line.startsWith(each))) ?? lines[0] ?? "";
    const given = { text, files: files.toSorted() };
    asked.push([task, given]);
    const found = answers[task] ?? {};
    const answer = typeof found === "function" ? found(given) : found;
    return typeof answer === "string" ? { text: answer } : answer;
  }

  const provider = await startScriptedProvider(({ messages }) => {
    const text = messages.map(({ content }) => content).join("\n");
    const files = text
      .matchAll(/The file ".*?", as a JSON string.*\n"(.*?)"/g)
      .map(([, label = ""]) => label);
    return answerTo(text, [...files]).text ?? "Done";
  });
  onTestFinished(provider[Symbol.dispose]);
  connectTestModel(plane, scope, { provider: "DEEPSEEK", baseUrl: provider.baseUrl, models: ["m"] });

  const labelsOf = (ids: readonly string[]) => ids.map((id) => labels.get(id) ?? id);

  async function answerMember(id: string): Promise<void> {
    const caller = actAs(plane, { ...scope, locale: "en-US" });
    const records = plane.service(workItemRecords);
    const item = records.get(caller, id);
    const by = item.awaitedActorIds?.includes(colleague.actorId) ? colleague : scope;
    const given = records.files(caller, item).map((file) => file.id);
    const { text = "", files = [], isRefused = false } = answerTo(item.description, labelsOf(given));
    for (const label of files) await store({ type: WORK_ITEM_FILE_OWNER, id }, label, by);
    if (!item.humanDecision) {
      const answer = { response: text || "Done" };
      await client.answerOrchestrationTaskV1(...flows.own, id, answer, by.accessToken);
      return;
    }
    const { version } = await mine.getWorkItem(id, by.accessToken);
    const decision = { decision: isRefused ? "REJECTED" : "APPROVED", comment: text } as const;
    await mine.decideWorkItemHumanDecision(id, String(version), decision, by.accessToken);
  }

  async function answerAgent(id: string): Promise<void> {
    const { prompt, inputFileIds = [] } = taskOf(plane, id);
    const { text = "Done", files = [] } = answerTo(prompt, labelsOf(inputFileIds));
    for (const label of files) await store({ type: OUTPUT_OWNER, id }, label);
    plane.transaction(() => {
      const execution = requireExecution(plane, id);
      appendMessages(plane, execution, [{ kind: "FINAL_RESPONSE", content: text }]);
      finish(plane, execution, "SUCCEEDED");
    });
  }

  const nextEvent = () =>
    new Promise<void>((resolve) => {
      const unsubscribe = subscribeToEvents(plane, () => {
        unsubscribe();
        resolve();
      });
    });

  async function answerNext(): Promise<boolean> {
    const [task] = plane.sql.all`SELECT id FROM work_items
      WHERE record ->> 'awaitedActorIds' IS NOT NULL AND status NOT IN ('DONE', 'CANCELLED') LIMIT 1`;
    if (task) await answerMember(String(task["id"]));
    const [execution] = plane.sql
      .all`SELECT id FROM executions WHERE record ->> 'finishedAt' IS NULL LIMIT 1`;
    if (execution) await answerAgent(String(execution["id"]));
    return task !== undefined || execution !== undefined;
  }

  return {
    agent: (task: string, more: ValueRecord = {}) =>
      ["ai-worker", { agent_id: agent.id, task_template: task, ...more }] as const,
    model: (task: string, more: ValueRecord = {}) =>
      ["llm", { modelId: "m", system_prompt: task, retryCount: 0, ...more }] as const,
    ask: (task: string, more: ValueRecord = {}) =>
      ["member", { member_id: colleague.actorId, instructions: task, ...more }] as const,
    approval: (task: string, more: ValueRecord = {}) =>
      [
        "member",
        { member_id: colleague.actorId, instructions: task, task_kind: "APPROVAL", ...more },
      ] as const,
    /** A flow that others can call. */
    publish: async (...drawn: Parameters<typeof graphOf>): Promise<ValueRecord> => {
      const id = await flows.draw(graphOf(...drawn));
      await client.publishOrchestrationV1(...flows.own, id, '"2"', accessToken);
      return { orchestration_id: id };
    },
    /** Runs it to its end, and returns who was asked what, and the flow's result. */
    async run(
      drawn: Parameters<typeof graphOf>,
      given: Answers = {},
      { files = [], ...values }: ValueRecord & { readonly files?: readonly string[] } = {},
    ) {
      [asked, answers] = [[], given];
      const flow = await flows.draw(graphOf(...drawn));
      const owner = { type: RUN_FILE_OWNER, id: flow };
      const attached = await Promise.all(files.map((label) => store(owner, label)));
      const { id } = await flows.start(flow, { ...values, ...(files.length > 0 && { files: attached }) });
      while (!isFinishedRunStatus(requireRun(plane, scope, id).status))
        if (!(await answerNext())) await nextEvent();
      const run = requireRun(plane, scope, id);
      return { id, status: run.status, asked, result: shownResult(plane, run) };
    },
  };
}
