/*
 * Runs the build assistant against a scripted model, so that its proposals, questions and changes
 * come out the same each time. The model has to be connected and the orchestrations seeded before
 * the stops send prompts. A word in the prompt selects the answer, and the stop then waits for
 * text from that answer. Several stops share an orchestration and thus its conversation, which is
 * why the helper that opens the assistant first checks what is already there.
 */
import { ORCHESTRATION_CONTRACT_DIGEST } from "@corvane/client-sdk/orchestrations/assistant/build.ts";
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { onTestFinished } from "vitest";
import { startScriptedProvider } from "../../../platform/agent-runtime/testing/scriptedProvider.ts";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import { contractReview, shortFlow } from "../seeds/contractReview.ts";
import { tour } from "../tour.ts";

/** What the model says to each request, by a word in it. */
const answers = {
  合同: {
    summary: "收到合同后提取风险条款，高风险的交法务复核，最后给出结论。",
    add: [
      { key: "s1", component: "native.user-input", settings: { label: "供应商提交合同", acceptFiles: true } },
      {
        key: "s2",
        component: "native.llm",
        settings: { label: "找出风险条款", system_prompt: "阅读 {{s1.out}}，列出对我方不利的条款。" },
      },
      {
        key: "s3",
        component: "native.condition",
        settings: {
          label: "有高风险条款？",
          conditions: [{ field: "{{s2.text}}", operator: "contains", value: "高" }],
        },
      },
      { key: "s4", component: "native.member", settings: { label: "法务复核", instructions: "{{s2.text}}" } },
      { key: "s5", component: "native.join", settings: { label: "汇总" } },
      { key: "s6", component: "native.output", settings: { label: "审核结论", template: "{{s2.text}}" } },
    ],
    connect: [
      { from: "s1", to: "s2" },
      { from: "s2", to: "s3" },
      { from: "s3", to: "s4", port: "true" },
      { from: "s3", to: "s5", port: "false" },
      { from: "s4", to: "s5" },
      { from: "s5", to: "s6" },
    ],
  },
  台账: {
    summary: "写入台账前先去重，并去掉给采购经理的通知。",
    add: [{ key: "s1", component: "native.mock-data", settings: { label: "按合同编号去重" } }],
    change: [{ key: "n2", settings: { label: "提取全文" } }],
    remove: ["n7"],
    disconnect: [{ from: "n6", to: "n8" }],
    connect: [
      { from: "n6", to: "s1" },
      { from: "s1", to: "n8" },
    ],
  },
  发票: {
    questions: [
      { text: "发票从哪里来？", options: ["员工上传", "邮箱附件", "ERP 接口"], allowCustom: true },
      { text: "金额超过多少需要审批？", options: ["5,000 元", "20,000 元", "都不需要"], allowCustom: true },
    ],
  },
} as const;

tour("orchestrationAssistant", async ({ invoke, workspace, plane, page }) => {
  // The whole message list is searched as one string for 请处理 followed by a key of answers. The
  // prefix keeps a plain mention of 合同 from choosing an answer. The first matching key wins, and a
  // request without a match, such as one from a test run, gets the 合同 answer through the default
  // in the destructuring.
  const provider = await startScriptedProvider(({ messages }) => {
    const text = JSON.stringify(messages);
    const [, answer = answers.合同] =
      Object.entries(answers).find(([word]) => text.includes(`请处理${word}`)) ?? [];
    return JSON.stringify(answer);
  });
  // Registered as soon as the provider runs, so that it is also stopped when a later seeding step
  // throws.
  onTestFinished(provider[Symbol.dispose]);
  connectTestModel(
    plane,
    { tenantId: workspace.tenantId, workspaceId: workspace.id },
    { baseUrl: provider.baseUrl, models: ["gpt-5.4"] },
  );
  const create = (name: string) =>
    invoke<OrchestrationDefinition>("orchestrations.create", workspace.id, name, "");
  // The awaits in the array run one after another, so the three are created in the order listed.
  const [described, asked, tested] = [
    await create("供应商合同审核"),
    await create("报销"),
    await create("合同台账"),
  ];
  // This one gets a graph and a test suite below, for the tests stop.
  const { id: checked } = await create("问候");
  await invoke("orchestrations.apply", workspace.id, checked, {
    type: "REPLACE_GRAPH",
    viewport: contractReview.viewport,
    ...shortFlow,
  });
  // Each entry becomes one test case: its input goes into the run, and its value must occur in the
  // text of the graph's second node. The first case sends 付款期 90 天 and looks for 90. The tests
  // stop expects exactly one of the two to pass, so changing an input or a value can break that
  // wait.
  const results = [
    { name: "付款期原样返回", input: "付款期 90 天", value: "90" },
    { name: "Names the supplier", input: "华东精密制造有限公司", value: "East Precision" },
  ];
  // The expected version goes with a definition that has been created and had its graph replaced
  // once. Another apply before this call would call for a new look at the number.
  await invoke(
    "orchestrations.testSuite",
    workspace.id,
    checked,
    {
      type: "CREATE",
      id: crypto.randomUUID(),
      expectedVersion: 2,
      contractDigest: ORCHESTRATION_CONTRACT_DIGEST,
      cases: results.map(({ name, input, value }) => ({
        name,
        inputs: { input },
        assertions: [
          { type: "CONTAINS", nodeId: shortFlow.nodes[1]?.id, path: "text", value },
          { type: "RUN_STATUS", value: "COMPLETED" },
        ],
      })),
    },
    "zh-CN",
  );
  const { viewport } = contractReview;
  // The 台账 answer changes n2, removes n7 and rewires n6 and n8 without adding them itself, so this
  // orchestration needs a graph before the change stop can propose anything.
  await invoke("orchestrations.apply", workspace.id, tested.id, {
    type: "REPLACE_GRAPH",
    ...contractReview,
    viewport,
  });
  // The start stop waits for the title of the second scenario, which shows that the saved ones
  // have been loaded.
  for (const [title, prompt] of [
    ["合同审核", "收到供应商合同后，找出对我方不利的条款，高风险的交法务复核。"],
    [
      "Weekly competitor digest",
      "Every Monday, look up our competitors' prices and send me what has changed.",
    ],
  ])
    await invoke("orchestrations.saveScenario", workspace.id, { title, prompt, locale: "zh-CN" });
  // The names match in Chinese or English, so the stops work in both languages. The anchors keep
  // longer labels that contain the same words from matching.
  const launcher = page.getByRole("button", { name: /^(构建助手|Build assistant)$/ });
  const column = page.getByRole("complementary", { name: /^(构建助手|Build assistant)$/ });
  // Opens the assistant and makes sure that result is on show, sending the prompt just when it
  // isn't. The result must not occur in the prompt, or the sent message itself would satisfy the
  // wait. For the contract prompt it is 审核结论, a label that appears in the answer and not in the
  // request.
  const open = async (prompt: string, result: string) => {
    await launcher.click();
    const field = column.getByRole("textbox").last();
    await field.waitFor();
    // What was said before is still being read.
    await column.locator("[data-slot=skeleton]").first().waitFor({ state: "hidden" });
    // isVisible answers at once and doesn't wait, so it is of use here only after the skeleton has
    // gone. Asked earlier, it would miss a result from a previous stop and the prompt would be
    // sent a second time.
    if (!(await column.getByText(result).first().isVisible())) {
      await field.fill(prompt);
      await field.press("Enter");
    }
    await column.getByText(result).first().waitFor();
  };
  return [
    {
      name: "start",
      route: `/orchestrations/${tested.id}`,
      async prepare() {
        await launcher.click();
        await column.getByText("Weekly competitor digest").waitFor();
      },
    },
    {
      name: "questions",
      route: `/orchestrations/${asked.id}`,
      prepare: () => open("请处理发票", "发票从哪里来？"),
    },
    {
      name: "proposal",
      route: `/orchestrations/${described.id}`,
      prepare: () => open("请处理合同：找出风险条款，高风险的交法务复核", "审核结论"),
    },
    {
      name: "applied",
      route: `/orchestrations/${described.id}`,
      // Shares its orchestration and prompt with the proposal stop. If that one ran before, open
      // finds the answer in the conversation and sends nothing.
      async prepare() {
        await open("请处理合同：找出风险条款，高风险的交法务复核", "审核结论");
        const apply = column.getByRole("button", { name: /^(应用|Apply)$/ });
        // The button is pressed just when it is on show, so a proposal that has been applied
        // already goes straight on to the confirmation.
        if (await apply.isVisible()) await apply.click();
        await column.getByText(/^(已应用到画布。|Applied to the canvas.)$/).waitFor();
      },
    },
    {
      name: "change",
      route: `/orchestrations/${tested.id}`,
      // The awaited text is the label of the node that the 台账 answer adds.
      prepare: () => open("请处理台账：写入前去重，不再通知采购经理", "按合同编号去重"),
    },
    {
      name: "newTests",
      route: `/orchestrations/${asked.id}`,
      // Uses the orchestration that was given no graph and no suite here. Index 1 is the second
      // text box, so the wait ends when the dialog has at least two.
      async prepare() {
        await page
          .getByRole("button", { name: /^(更多操作|More actions)$/ })
          .first()
          .click();
        await page.getByRole("menuitem", { name: /^(测试|Tests)$/ }).click();
        await page.getByRole("button", { name: /^(新建测试|New tests)$/ }).click();
        await page.getByRole("dialog").getByRole("textbox").nth(1).waitFor();
      },
    },
    {
      name: "tests",
      route: `/orchestrations/${checked}`,
      async prepare() {
        await page
          .getByRole("button", { name: /^(更多操作|More actions)$/ })
          .first()
          .click();
        await page.getByRole("menuitem", { name: /^(测试|Tests)$/ }).click();
        await page.getByText("付款期原样返回").click();
        await page.getByRole("button", { name: /^(全部运行|Run all)$/ }).click();
        // The count appears once both cases have finished, so this wait also covers the time the
        // runs take.
        await page.getByText(/^(1\/2 通过|1 of 2 passed)$/).waitFor();
        await page.getByText(/^(未通过|Failed)$/).waitFor();
      },
    },
  ];
});
