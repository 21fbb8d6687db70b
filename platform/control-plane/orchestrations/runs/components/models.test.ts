import type { ServerResponse } from "node:http";
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import type { ModelProviderId } from "@corvane/client-sdk/modelProviders/catalog.ts";
import { isCount, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { expect, test } from "vitest";
import { startModel, streamHeaders, type Reply } from "../../../../agent-runtime/testing/model.ts";
import { actAs } from "../../../executions/queue.ts";
import { connectTestModel } from "../../../models/testing/connectTestModel.ts";
import { startTestWorkspace } from "../../../testing/controlPlane.ts";
import { storeFile } from "../../../files/fileStore.ts";
import { COMMENT_FILE_OWNER, WORK_ITEM_FILE_OWNER, workItemRecords } from "../../../workItems/services.ts";
import { filesOfResult } from "../outputs.ts";
import { requireRun } from "../start.ts";
import { findRun, RUN_FILE_OWNER } from "../store.ts";
import { createFlows, graphOf, nodeId, outputsOf, reached, settled } from "../testing/flows.ts";
import { resultIn } from "@corvane/client-sdk/orchestrations/saidData.ts";
import { missingFields } from "./models.ts";

const usage = { prompt_tokens: 10, completion_tokens: 6000 };

const answer =
  (delta: object, finish = "stop") =>
  (response: ServerResponse) => {
    const events = [
      { choices: [{ index: 0, delta, finish_reason: null }] },
      { choices: [{ index: 0, delta: {}, finish_reason: finish }] },
      { choices: [], usage },
    ];
    const stream = events.map((event) => `data: ${JSON.stringify(event)}\n\n`).join("");
    response.writeHead(200, streamHeaders).end(`${stream}data: [DONE]\n\n`);
  };

/** A flow that has a model write a letter. */
async function write(
  replies: readonly Reply[],
  provider: ModelProviderId = "DEEPSEEK",
  prompts: object = { messages: [{ role: "user", content: "Write" }] },
) {
  const { plane, client, scope } = await startTestWorkspace();
  const model = await startModel(replies);
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  connectTestModel(plane, scope, { provider, baseUrl, models: ["m"] });
  const flows = createFlows(client, scope);
  const letter = ["llm", { modelId: "m", retryCount: 0, ...prompts }] as const;
  const flow = await flows.draw(graphOf({ begin: ["user-input"], letter }, [["begin", "letter"]]));
  const { id } = await flows.start(flow);
  await settled(plane, id);
  const view = await flows.view(id);
  return {
    requests: model.requests,
    outcome: view.run.errorMessage ?? outputsOf(view, "letter")?.["text"],
    counted: plane.sql.get`SELECT sum(output_tokens) AS tokens FROM model_calls`?.["tokens"],
  };
}

test.each<[string, Reply]>([
  ["MODEL_PROVIDER_OUTPUT_TRUNCATED", answer({ content: "Dear" }, "length")],
  ["MODEL_PROVIDER_ANSWER_REFUSED", answer({ content: "Dear" }, "content_filter")],
  ["MODEL_PROVIDER_ANSWER_REFUSED", answer({ refusal: "I can't help with that." })],
  ["MODEL_PROVIDER_ANSWER_EMPTY", answer({ reasoning_content: "Hm." })],
  ["MODEL_PROVIDER_ANSWER_EMPTY", answer({ content: "<think>Dear or Hello?" })],
])("a flow goes on with no answer that isn't whole, which counts all the same: %s", async (code, reply) => {
  expect(await write([reply])).toMatchObject({ outcome: code, counted: 6000 });
});

test("a prompt is the question where nothing came in, as from a form with fields alone", async () => {
  const { outcome, requests } = await write([answer({ content: "Dear" })], "DEEPSEEK", {
    system_prompt: "Write",
  });
  const messages = requests.map((request) => valueAt(request, "messages"));
  const today = { role: "system", content: "Today is Monday, 2026-05-04." };
  expect([outcome, messages]).toEqual(["Dear", [[today, { role: "user", content: "Write" }]]]);
});

test("an answer with which the provider has broken off is asked for again, and both are counted", async () => {
  const broken = answer({ content: "Dear Mr" }, "insufficient_system_resource");
  const { outcome, counted } = await write([broken, answer({ content: "<think>Hm.</think>\nDear Mr Bean" })]);
  expect([outcome, counted]).toEqual(["Dear Mr Bean", 12_000]);
});

test.each<[ModelProviderId, number, limits: number[]]>([
  ["DEEPSEEK", 65_536, [34_048]],
  ["DEEPSEEK", 16_384, [34_048, 10_048]],
  ["CUSTOM", 4096, [34_048, 10_048, 2048]],
])("%s may think beside its answer, as far as a limit of %i allows", async (provider, highest, limits) => {
  const limited: Reply = (response, _request, chat) => {
    const limit = valueAt(chat, "max_tokens");
    if (isCount(limit) && limit <= highest) return answer({ content: "Dear" })(response);
    const error = { message: `Range of max_tokens should be [1, ${highest}]` };
    return response.writeHead(400).end(JSON.stringify({ error }));
  };
  const { outcome, requests } = await write([limited, limited, limited], provider);
  expect([outcome, requests.map((request) => valueAt(request, "max_tokens"))]).toEqual(["Dear", limits]);
});

const code = { answer: "Run this:\n```js\nf()\n```", id: 1 };
test.each([
  JSON.stringify(code),
  `Done.\n\n\`\`\`json\n${JSON.stringify(code)}\n\`\`\``,
  `\`\`\`json\n{"id":0}\n\`\`\`\nNo: \`\`\`json ${JSON.stringify(code, null, 2).replace("```js", "js").replace("```", "")}\`\`\``,
])("an answer's JSON may hold code: %s", (text) => {
  expect(resultIn(text)).toMatchObject({ id: 1 });
});

test.each([
  [{ sum: null }, 0],
  [{ total: 7 }, 1],
  [null, 1],
])("of a required sum, %j lacks %i", (result, count) => {
  expect(missingFields(result, { type: "object", required: ["sum"] })).toHaveLength(count);
});

test("a model gets what the files say that its prompt names, or that came with the form, also behind other models", async () => {
  const { plane, client, scope } = await startTestWorkspace();
  const model = await startModel(
    ["A", "B", "C", "D", "E", "F", "G", "H", "I"].map((content) => answer({ content })),
  );
  const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
  connectTestModel(plane, scope, { provider: "DEEPSEEK", baseUrl, models: ["m"] });
  const flows = createFlows(client, scope);
  const sum = (prompt: string) => ["llm", { modelId: "m", retryCount: 0, system_prompt: prompt }] as const;
  const steps = {
    form: ["user-input"],
    first: sum("Sum it up"),
    later: sum("Say thanks"),
    named: sum(`Sum up {{${nodeId("form")}.fields.plan}}`),
  } as const;
  const links = [
    ["form", "first"],
    ["first.text", "later"],
    ["later.text", "named"],
  ] as const;
  const flow = await flows.draw(
    graphOf({ ...steps, form: ["user-input", { fields: [{ name: "plan", type: "attachment" }] }] }, links),
  );
  const run = async (fileName: string, mediaType: string, content: Buffer) => {
    const file = { fileName, mediaType, content };
    const { id } = await storeFile(plane, scope, { type: RUN_FILE_OWNER, id: flow }, file);
    const started = await flows.start(flow, { input: "", fields: { plan: [{ id }] } });
    await settled(plane, started.id);
    return findRun(plane, started.id);
  };
  expect((await run("plan.txt", "text/plain", Buffer.from("Tea at five")))?.omissions).toBeUndefined();
  expect(model.requests.map((request) => JSON.stringify(request).includes("Tea at five"))).toEqual([
    true,
    true,
    true,
  ]);
  const remark = "/Annots[<</Type/Annot/Subtype/Text/Rect[0 0 9 9]/Contents(Not five)>>]";
  const scanned = samplePdf("Tea at five", 2).replace(/(?<=\b6 0 obj .*)\/Contents 4 0 R/, remark);
  await run("plan.pdf", "application/pdf", Buffer.from(scanned));
  expect(JSON.stringify(model.requests[3])).toMatch(/Tea at five.+No text on this page.+Comment: Not five/);
  const image = Buffer.from("89504e470d0a1a0a0000000d49484452", "hex");
  expect((await run("plan.png", "image/png", image))?.omissions?.[0]?.reason).toBe("FILE_UNREAD");
});

test.each([
  ["in their answer", WORK_ITEM_FILE_OWNER],
  ["in comments", COMMENT_FILE_OWNER],
])(
  "what somebody says %s reaches the next models and whoever asked, with the file there",
  async (_, type) => {
    const { plane, client, scope } = await startTestWorkspace();
    const model = await startModel(["A", "B", "C", "D"].map((content) => answer({ content })));
    const baseUrl = model.environment.CORVANE_WORKSPACE_MODEL_BASE_URL;
    connectTestModel(plane, scope, { provider: "DEEPSEEK", baseUrl, models: ["m"] });
    const flows = createFlows(client, scope);
    const filled = ["condition", { conditions: [{ field: "{{input}}", operator: "is_not_empty" }] }] as const;
    const sum = [
      "llm",
      { modelId: "m", retryCount: 0, messages: [{ role: "user", content: "Sum it up" }] },
    ] as const;
    const steps = {
      begin: ["start"],
      ask: ["member", { member_id: scope.actorId, instructions: "Attach the plan" }],
      sum,
      say: ["output"],
      check: filled,
      later: sum,
      both: ["join"],
      last: sum,
      sorted: filled,
      reply: sum,
    } as const;
    const links = [
      ["begin", "ask"],
      ["ask", "sum"],
      ["ask", "say"],
      ["ask", "check"],
      ["check.true", "later"],
      ["check.true", "both"],
      ["both", "last"],
      ["sum", "sorted"],
      ["sorted.true", "reply"],
    ] as const;
    const { id } = await flows.start(await flows.draw(graphOf(steps, links)));
    await reached(plane, id, "ask", "WAITING");
    const taskId = String(outputsOf(await flows.view(id), "ask")?.["task_id"]);
    const plan = { fileName: "plan.txt", mediaType: "text/plain", content: Buffer.from("Tea at five") };
    const file = await storeFile(plane, scope, { type, id: taskId }, plan);
    const said = ["Here it is", "As agreed"];
    if (type === COMMENT_FILE_OWNER) {
      const caller = actAs(plane, { ...scope, locale: "en-US" });
      const records = plane.service(workItemRecords);
      const item = records.get(caller, taskId);
      said.forEach((text, index) => records.comment(caller, item, { text }, index === 0 ? [file.id] : []));
      records.update(caller, item, { status: "DONE" });
    } else {
      const response = { response: said.join("\n\n") };
      await client.answerOrchestrationTaskV1(...flows.own, taskId, response, scope.accessToken);
    }
    await settled(plane, id);
    const told = expect.stringMatching(/Tea at five.*Sum it up.*Here it is.*As agreed/);
    // What the first model has said comes before what that was made from.
    const toldLater = expect.stringMatching(/Sum it up\\n\\n[ABCD]\\n.*Here it is.*As agreed.*Tea at five/);
    expect(model.requests.map((request) => JSON.stringify(request))).toEqual([told, told, told, toldLater]);
    expect(filesOfResult(plane, requireRun(plane, scope, id))).toEqual([file.id]);
  },
);
