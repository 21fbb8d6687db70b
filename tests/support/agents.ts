/*
 * Fills a workspace with agents, digital employees and their knowledge by calling the application
 * directly instead of clicking through its pages. The seed for the route tour creates things in
 * the order in which they refer to each other: categories before the agents filed under them, and
 * a supervisor before the one who reports to them. It waits for the handbook to be processed
 * before it proposes a memory, and returns the two ids that later steps need.
 */
import type { AgentMutation } from "@corvane/client-sdk/agents/inputs.ts";
import type { KnowledgeSource } from "@corvane/client-sdk/agents/knowledge.ts";
import type { AgentEditorOptions } from "@corvane/client-sdk/agents/pageData.ts";
import type { SignedInApplication } from "./signedInApplication.ts";
import { until } from "./workbench.ts";

const HANDBOOK = `# 供应商管理手册
## 准入
新供应商须提交**营业执照**与近两年的财务报表，并通过《合规审查清单》。
## 付款
验收合格后三十天内付款；超过五十万元的合同须由**财务总监**审批。
## Renewals
Contracts are reviewed ninety days before they expire.`;

/**
 * Buffer reads the text as UTF-8, so the Chinese documents survive; btoa would throw on them.
 */
const base64 = (text: string) => Buffer.from(text).toString("base64");

/**
 * The change is spread last and wins over every default, and the result is the new agent's id.
 */
export const createAgent = async (app: SignedInApplication, name: string, change?: Partial<AgentMutation>) =>
  (await app.invoke("agents.create", app.workspace.id, {
    name,
    provider: "CV_AGENT",
    description: "",
    instructions: "Answer briefly and name your sources.",
    visibility: "WORKSPACE",
    concurrencyLimit: 4,
    ...change,
  })) as string;

/** Uploads a document and waits until it has been processed. */
export async function addKnowledge(
  app: SignedInApplication,
  employeeId: string,
  fileName: string,
  mediaType: string,
  text: string,
) {
  const { id } = app.workspace;
  await app.invoke("agents.uploadKnowledgeSource", id, employeeId, {
    fileName,
    displayName: fileName,
    mediaType,
    content: base64(text),
  });
  // Asks for a single item by file name, so use a name once per employee; otherwise the wait could
  // end on an older document.
  const query = { query: fileName, page: 1, pageSize: 1, locale: "en-US" };
  return until("the document is processed", async () => {
    const page = await app.invoke("agents.digitalEmployeeKnowledgeSources", id, employeeId, query);
    // While the document is unlisted or PROCESSING, nothing is found and the wait goes on. Any
    // other status ends it, so a caller who needs success has to look at the status returned.
    return (page as { items: KnowledgeSource[] }).items.find(({ status }) => status !== "PROCESSING");
  });
}

/** A small team for the route tour: categories, a skill, a release, a budget, reports, knowledge and memory. */
export async function seedWorkforce(app: SignedInApplication) {
  const { id, tenantId } = app.workspace;
  for (const name of ["采购", "Writing"]) {
    await app.invoke("agents.createCategory", id, {
      name,
      visibility: "WORKSPACE",
      memberViewerIds: [],
      workerViewerIds: [],
    });
  }
  const { categories } = (await app.invoke("agents.loadEditorOptions", id, "agents")) as AgentEditorOptions;
  // Categories are taken by position, which relies on their being listed in the order in which the
  // loop created them, one after another.
  const [purchasing, writing] = categories.map((category) => category.id);
  const agent = await createAgent(app, "合同审阅助手", {
    description: "逐条审阅采购合同，标出付款、违约与续约风险。",
    categoryId: purchasing,
  });
  // Name and description stand both in this front matter and in the call below; change them
  // together.
  const manifest =
    "---\nname: clause-checklist\ndescription: Checks contract clauses\n---\nCheck payment terms first.";
  await app.invoke("agents.uploadOwnedSkill", id, agent, "clause-checklist", "Checks contract clauses", [
    { path: "SKILL.md", mediaType: "text/markdown", content: base64(manifest) },
  ]);
  await app.invoke("agents.publishRelease", id, agent, 1, "首个版本");
  // The latency limit of 600_000 milliseconds is ten minutes.
  const budget = {
    monthlyCostBudget: 200,
    perRunCostBudget: 5,
    currency: "USD",
    latencyBudgetMillis: 600_000,
  };
  await app.invoke("agents.updateBudget", id, agent, 2, budget);
  await createAgent(app, "Release notes writer", {
    description: "Turns a list of merged changes into notes that customers can read.",
    categoryId: writing,
  });
  await createAgent(app, "Meeting follow-ups", { visibility: "PRIVATE" });
  await app.invoke("agents.archive", id, await createAgent(app, "旧版翻译助手"), 1);

  const workerKind = "DIGITAL_EMPLOYEE";
  const employee = await createAgent(app, "周明", {
    workerKind,
    roleTitle: "采购经理",
    responsibilities: "负责供应商准入、比价与续约，每周汇报采购风险。",
  });
  await createAgent(app, "Ada Park", {
    workerKind,
    roleTitle: "Spend analyst",
    supervisorWorkerId: employee,
  });
  await addKnowledge(app, employee, "供应商管理手册.md", "text/markdown", HANDBOOK);
  // No conversation takes place: this made-up turn stands for one. Its text holds two things to
  // remember, that a price comparison needs at least three suppliers and that weekly reports put
  // risks before progress.
  const turn = {
    employeeIds: [employee],
    sourceSessionId: "tour",
    sourceSequence: 1,
    text: "请记住比价至少要有三家供应商。以后周报先写风险，再写进展。",
    occurredAt: new Date().toISOString(),
    isShared: true,
  };
  await app.client.proposeDigitalEmployeeConversationMemoryV1(tenantId, id, turn, app.accessToken());
  return { agent, employee };
}
