/*
 * Seeds orchestrations in different states, such as deleted, empty, calling another, failed and
 * waiting for a person, then visits the lists, the run views and the editor. The ids returned by
 * the seeding calls go into the routes, so each stop opens the state made for it. The steps build
 * on one another: a flow has its graph before it is published, run or deleted, and the called flow
 * exists before its caller.
 */
import type {
  OrchestrationDefinition,
  OrchestrationEdge,
  OrchestrationNode,
} from "@corvane/client-sdk/orchestrations/graph.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { askingReview, callOf, contractReview, runnableReview, shortFlow } from "../seeds/contractReview.ts";
import { tour } from "../tour.ts";

/**
 * Creates an orchestration, replaces its empty start with graph and returns the id. Without a
 * graph argument it uses contractReview, whose viewport serves for the other graphs too.
 */
async function createOrchestration(
  { invoke, workspace }: SignedInApplication,
  name: string,
  description = "",
  graph: {
    readonly nodes: readonly OrchestrationNode[];
    readonly edges: readonly OrchestrationEdge[];
  } = contractReview,
): Promise<string> {
  const { id } = await invoke<OrchestrationDefinition>(
    "orchestrations.create",
    workspace.id,
    name,
    description,
  );
  // The graph is spread last, so a viewport of its own would take the place of the default one.
  await invoke("orchestrations.apply", workspace.id, id, {
    type: "REPLACE_GRAPH",
    viewport: contractReview.viewport,
    ...graph,
  });
  return id;
}

tour("orchestrations", async (app) => {
  const review = await createOrchestration(app, "供应商合同审核", "提交后由法务复核风险条款。");
  await createOrchestration(app, "Weekly competitor price digest");
  await createOrchestration(app, "新员工入职");
  const deleted = await createOrchestration(app, "旧的报销流程");
  // Deleting takes the version, and createOrchestration returns just the id after it has changed
  // the graph. The definition is therefore read again to get the current number.
  const { definition } = await app.invoke<{ definition: OrchestrationDefinition }>(
    "orchestrations.detail",
    app.workspace.id,
    deleted,
  );
  await app.invoke("orchestrations.delete", app.workspace.id, deleted, definition.version);
  // Created directly and not through createOrchestration, because that would give it a graph and
  // the empty stop needs one without.
  const empty = await app.invoke<OrchestrationDefinition>(
    "orchestrations.create",
    app.workspace.id,
    "新流程",
    "",
  );
  const called = await createOrchestration(app, "通知相关同事", "", shortFlow);
  // Published before the caller's graph is built around its id.
  await app.invoke("orchestrations.publish", app.workspace.id, called);
  const caller = await createOrchestration(app, "季度盘点", "", callOf(called));
  const ran = await createOrchestration(app, "合同风险登记", "", runnableReview);
  // The run's id goes into the routes of the run and run-steps stops. Each start passes a fresh
  // random id, so the two runs don't share one.
  const run = await app.invoke<{ id: string }>(
    "orchestrations.startRun",
    app.workspace.id,
    ran,
    { fields: { supplier: "Acme" } },
    2,
    crypto.randomUUID(),
  );
  // The actor's id is needed to build the asking graph, so it is loaded before that orchestration
  // is created.
  const { actorId } = await app.invoke<{ actorId: string }>("orchestrations.load", app.workspace.id);
  const asking = await createOrchestration(app, "合同复核", "", askingReview(actorId));
  const waiting = await app.invoke<{ id: string }>(
    "orchestrations.startRun",
    app.workspace.id,
    asking,
    {},
    2,
    crypto.randomUUID(),
  );
  return [
    {
      name: "run",
      route: `/orchestrations/${ran}?runId=${run.id}`,
      // Waits for the failed status before it touches the graph, so the run has ended by then. The
      // stop relies on this run failing, and a graph that succeeds would leave it waiting.
      // Clicking the node then brings up the cell with 自动续约.
      async prepare(page) {
        await page
          .getByRole("region")
          .getByText(/^(失败|Failed)$/)
          .first()
          .waitFor();
        await page.getByRole("application").getByText("找出风险条款").click();
        await page.getByRole("cell", { name: /自动续约/ }).waitFor();
      },
    },
    {
      name: "run-waiting",
      route: `/orchestrations/${asking}?runId=${waiting.id}`,
      // The run here is expected to stop at the review step, and the button to open the task shows
      // that it is waiting for a person.
      async prepare(page) {
        await page
          .getByRole("region")
          .getByText(/法务复核/)
          .first()
          .click();
        await page.getByRole("button", { name: /^(打开任务|Open task)$/ }).waitFor();
      },
    },
    {
      name: "run-steps",
      route: `/orchestrations/${ran}?runId=${run.id}`,
      async prepare(page) {
        await page.getByRole("button", { name: /^(步骤与历史|Steps and history)$/ }).click();
        await page.getByRole("complementary").getByText("写入合同台账").first().waitFor();
      },
    },
    {
      name: "run-input",
      route: `/orchestrations/${ran}?runId=${run.id}`,
      // The expression matches part of the field's name, so a label with further words around 供应商
      // is found as well.
      async prepare(page) {
        await page.getByRole("button", { name: /^(运行|Run)$/ }).click();
        await page.getByRole("textbox", { name: /供应商/ }).waitFor();
      },
    },
    {
      name: "runs",
      route: "/orchestrations?view=runs",
      // The second row is the first below the headings, so the wait needs at least one run, and
      // two were started above.
      prepare: (page) => page.getByRole("row").nth(1).waitFor(),
    },
    { name: "list", route: "/orchestrations", prepare: (page) => page.getByText("新员工入职").waitFor() },
    {
      name: "new",
      route: "/orchestrations",
      async prepare(page) {
        await page.getByRole("button", { name: /^(新建编排|New orchestration)$/ }).click();
        await page.getByRole("dialog").getByRole("radio").nth(2).waitFor();
      },
    },
    {
      name: "templates",
      route: "/orchestrations?view=templates",
      prepare: (page) => page.getByRole("row").nth(2).waitFor(),
    },
    {
      name: "trash",
      route: "/orchestrations?view=trash",
      // The deleted flow must be listed here, which is why the seeding removes it through the
      // regular call.
      prepare: (page) => page.getByText("旧的报销流程").waitFor(),
    },
    {
      name: "components",
      route: "/settings?tab=orchestration-settings",
      prepare: (page) => page.getByRole("listitem").getByRole("combobox").first().waitFor(),
    },
    {
      name: "empty",
      route: `/orchestrations/${empty.id}`,
      prepare: (page) => page.getByRole("heading", { level: 2 }).waitFor(),
    },
    {
      name: "editor",
      route: `/orchestrations/${review}`,
      // The text box in the side panel appears for the chosen node, so the click has to come
      // first.
      async prepare(page) {
        await page.getByText("找出风险条款").click();
        await page.getByRole("complementary").getByRole("textbox").first().waitFor();
      },
    },
    {
      name: "problems",
      route: `/orchestrations/${review}`,
      // The count in the button's name can be any number, and both "1 problem" and "3 problems"
      // match because the expression isn't anchored.
      async prepare(page) {
        await page.getByRole("button", { name: /\d+ (个问题|problem)/ }).click();
        await page.getByRole("complementary").getByRole("listitem").first().waitFor();
      },
    },
    {
      name: "subflow",
      route: `/orchestrations/${caller}`,
      // Opens the caller, whose graph was built around the id of 通知相关同事, and looks into the called
      // flow from there.
      async prepare(page) {
        await page.getByRole("button", { name: /^(查看所调用的流程|Look inside)$/ }).click();
        await page.getByText("汇总通知").waitFor();
      },
    },
    {
      name: "palette",
      route: `/orchestrations/${review}`,
      // The search is limited to the canvas, so that a button with the same name elsewhere on the
      // page isn't taken.
      async prepare(page) {
        await page
          .getByRole("application")
          .getByRole("button", { name: /^(添加|Add)$/ })
          .click();
        await page.getByRole("listbox").getByRole("option").first().waitFor();
      },
    },
  ];
});
