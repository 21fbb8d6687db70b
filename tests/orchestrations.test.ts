/*
 * Drives the flow editor through a real page and checks the outcome both on screen and through the
 * app's `invoke` calls. The first journey draws by hand, while the other two send a
 * `REPLACE_GRAPH` first and so start from known nodes and edges. What the page finishes in its own
 * time is polled or waited for. Before a reload, or a load that checks what was kept, the saved
 * status has to show.
 */
import type { OrchestrationDefinition } from "@corvane/client-sdk/orchestrations/graph.ts";
import { expect } from "vitest";
import { journey } from "./support/journey.ts";

journey("a flow is drawn, undone and kept, also when it changes elsewhere meanwhile", async ({ app }) => {
  const { page, workspace } = app;
  await app.open("/orchestrations");
  await page.getByRole("button", { name: "新建编排" }).first().click();
  await page.getByRole("dialog").getByLabel("名称").fill("入职");
  await page.getByRole("button", { name: "创建", exact: true }).click();

  const nodes = page.locator("[data-slot=orchestration-node]");
  await page.getByRole("button", { name: "有人填写表单" }).click();
  await expect.poll(() => nodes.count()).toBe(2);
  const saved = page.getByRole("status").filter({ hasText: "已保存" });
  await saved.waitFor();
  await page.locator("[data-slot=orchestration-canvas]").focus();
  await page.keyboard.press("Control+z");
  // Both nodes came from one click, so a single undo has to take both away, from 2 to 0, and a
  // single redo has to bring both back.
  await expect.poll(() => nodes.count()).toBe(0);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(() => nodes.count()).toBe(2);

  const { definitions } = await app.invoke<{ definitions: OrchestrationDefinition[] }>(
    "orchestrations.load",
    workspace.id,
  );
  const id = definitions[0]?.id;
  const [, output] = definitions[0]?.nodes ?? [];
  // This change goes past the editor, so the open page has to learn of it by itself. The old
  // config is spread first so that nothing but the label differs.
  await app.invoke("orchestrations.apply", workspace.id, id, {
    type: "UPDATE_NODE",
    nodeId: output?.id,
    config: { ...output?.config, label: "欢迎信" },
  });
  await nodes.filter({ hasText: "欢迎信" }).waitFor();
  await page.getByText("刚刚修改了这个流程").waitFor();

  await nodes.filter({ hasText: "欢迎信" }).click();
  await page.keyboard.press("a");
  await page.getByRole("combobox", { name: "搜索组件" }).fill("LLM");
  await page.keyboard.press("Enter");
  await expect.poll(() => nodes.count()).toBe(3);

  // Undo and redo go past an inserted variable.
  const prompt = page.getByRole("textbox", { name: "提示词" });
  await prompt.click();
  await page.keyboard.type("总结 {{");
  await page.getByRole("dialog", { name: "变量" }).waitFor();
  await page.keyboard.press("Enter");
  // Typing goes on once the token stands in the prompt; before that, the next characters could
  // still land in the variable dialog.
  await prompt.locator("[data-variable-token]").waitFor();
  await page.keyboard.type("要点");
  const written = await prompt.textContent();
  expect(written).toContain("要点");
  // The number of history steps that the typing made is left open. Each poll presses the key once
  // more and then compares, so if the text took three steps, the third press reaches the goal and
  // the poll ends without pressing too often.
  for (const [key, text] of [
    ["Control+z", ""],
    ["Control+Shift+z", written],
  ] as const)
    await expect
      .poll(async () => {
        await page.keyboard.press(key);
        return prompt.textContent();
      })
      .toBe(text);

  // A reload throws away what the page holds in memory, so the three nodes after it have to come
  // from what was stored.
  await saved.waitFor();
  await page.reload();
  await expect.poll(() => nodes.count()).toBe(3);

  // This port shows only with the selection.
  await nodes.filter({ hasText: "LLM" }).click();
  const handle = page.locator(".side-handle");
  // It moves while the node's panel opens.
  await handle.hover();
  // `hover` waits until the port stands still, so the box read now is its final place. It also
  // leaves the mouse on the port, which is where `down` starts the drag.
  const port = await handle.boundingBox();
  if (!port) throw new Error("The port isn't on screen");
  await page.mouse.down();
  await page.mouse.move(port.x - 120, port.y + 60, { steps: 5 });
  await page.mouse.up();
  // Dropping beside the port opens a list. `waitFor` fails if several options match, so exactly
  // one may be offered, and Enter takes it.
  await page.getByRole("option").waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => page.locator(".react-flow__edge").count()).toBe(3);
});

journey("two branches are joined, and parted again, by keyboard", async ({ app }) => {
  const { page, workspace } = app;
  const { id } = await app.invoke<OrchestrationDefinition>("orchestrations.create", workspace.id, "报价", "");
  const step = (key: string, label: string, x: number, y: number) => ({
    id: crypto.randomUUID(),
    componentKey: `native.${key}`,
    position: { x, y },
    config: { label },
    frozen: false,
    minimized: false,
  });
  // The start stands above two branches side by side, and the output below them. "比质量" gets no
  // edge to "汇总" here, because the journey draws and cuts that one by keyboard.
  const [start, price, quality, summary] = [
    step("start", "收到报价", 200, 0),
    step("llm", "比价格", 0, 200),
    step("llm", "比质量", 400, 200),
    step("output", "汇总", 0, 400),
  ] as const;
  const edge = (from: typeof start, to: typeof start) => ({
    id: crypto.randomUUID(),
    sourceNodeId: from.id,
    sourcePort: "out",
    targetNodeId: to.id,
    targetPort: "in",
    mapping: { kind: "FIELD", transform: "NONE", sourcePath: "", targetPath: "", expression: "" },
  });
  await app.invoke("orchestrations.apply", workspace.id, id, {
    type: "REPLACE_GRAPH",
    viewport: { x: 0, y: 0, zoom: 1 },
    nodes: [start, price, quality, summary],
    edges: [edge(start, price), edge(start, quality), edge(price, summary)],
  });
  await app.open(`/orchestrations/${id}`);

  const canvas = page.getByRole("application", { name: "流程画布" }).first();
  await canvas.focus();
  // Down follows an edge and Right goes to the neighbouring branch: start, then "比价格", then "比质量".
  // The last is announced without a next step, as nothing follows it yet.
  for (const [key, said] of [
    ["ArrowDown", "收到报价，之后：比价格和比质量"],
    ["ArrowDown", "比价格，之后：汇总"],
    ["ArrowRight", "比质量"],
  ] as const) {
    await page.keyboard.press(key);
    // `exact` matters: the first announcement already contains "比质量", so a partial match could
    // take old text for the third step.
    await canvas.getByRole("status").getByText(said, { exact: true }).waitFor({ state: "attached" });
  }
  await page.keyboard.press("Enter");
  const connections = page.locator("summary").filter({ hasText: "连接" });
  await connections.press("Enter");
  await page.getByRole("button", { name: "连接到步骤" }).press("Enter");
  const search = page.getByPlaceholder("搜索", { exact: true });
  await search.fill("汇总");
  // Enter takes an option from the list, so the search has to have narrowed it to the one step
  // first.
  await expect.poll(() => page.getByRole("option").count()).toBe(1);
  await search.press("Enter");
  const joined = page.getByRole("img", { name: "从“比质量”到“汇总”" });
  await joined.waitFor({ state: "attached" });
  await page.getByRole("button", { name: "断开与“汇总”的连接" }).press("Enter");
  await joined.waitFor({ state: "detached" });
  await connections.press("Escape");
  // The keys below go to whatever has the focus, so closing the panel has to give it back to the
  // canvas.
  await expect.poll(() => canvas.evaluate((element) => element.matches(":focus"))).toBe(true);
  for (const [key, said] of [
    ["Delete", "已删除：比质量"],
    ["Control+z", "已添加：比质量"],
  ] as const) {
    await page.keyboard.press(key);
    await canvas.getByRole("status").getByText(said, { exact: true }).waitFor({ state: "attached" });
  }
});

journey(
  "after a look at another tab, a flow is where it was left, and what is drawn shows and is kept",
  async ({ app }) => {
    const { page, workspace } = app;
    const { id } = await app.invoke<OrchestrationDefinition>(
      "orchestrations.create",
      workspace.id,
      "报价",
      "",
    );
    const step = (key: string, label: string, y: number) => ({
      id: crypto.randomUUID(),
      componentKey: `native.${key}`,
      position: { x: 200, y },
      config: { label },
      frozen: false,
      minimized: false,
    });
    const summary = step("llm", "汇总", 200);
    await app.invoke("orchestrations.apply", workspace.id, id, {
      type: "REPLACE_GRAPH",
      viewport: { x: 0, y: 0, zoom: 1 },
      nodes: [step("start", "收到报价", 0), summary],
      edges: [],
    });
    await app.open(`/orchestrations/${id}`);
    const other = { id: "tab-other", route: "/orchestrations", title: "编排" };
    await app.invoke("tabs.apply", workspace.id, { kind: "add", tab: other });
    await page.reload();
    const tabs = page.getByRole("tablist").first().getByRole("tab");
    await expect.poll(() => tabs.count()).toBe(2);
    await tabs.first().click();

    const nodes = page.locator("[data-slot=orchestration-node]");
    await expect.poll(() => nodes.count()).toBe(2);
    // React Flow keeps pan and zoom in the inline style of this element, so comparing the string
    // covers both.
    const place = () => page.locator(".react-flow__viewport").first().getAttribute("style");
    const lookAway = async () => {
      const before = await place();
      await tabs.last().click();
      // Seeing the nodes hidden proves that the other tab was really shown; without it the
      // comparison could pass before any switch.
      await nodes.first().waitFor({ state: "hidden" });
      await tabs.first().click();
      await nodes.first().waitFor();
      expect(await place()).toBe(before);
    };

    const canvas = await page.locator("[data-slot=graph-canvas]").first().boundingBox();
    if (!canvas) throw new Error("The canvas isn't on screen");
    const first = await place();
    await page.mouse.move(canvas.x + 60, canvas.y + canvas.height - 60);
    await page.mouse.wheel(0, 90);
    // The view has to have moved from where it opened, or `lookAway` would also pass for a flow
    // that is reset each time.
    await expect.poll(place).not.toBe(first);

    await lookAway();
    await nodes.filter({ hasText: "汇总" }).click();
    const prompt = page.getByRole("textbox", { name: "提示词" });
    await prompt.click();
    await page.keyboard.type("总结");
    // There is no wait for the saved status between typing and leaving, so text that was only just
    // written has to survive the switch too.
    await lookAway();
    await expect.poll(() => prompt.textContent()).toBe("总结");
    await prompt.click();
    await page.keyboard.press("End");
    await page.keyboard.type("要点");
    // With the focus still in the prompt, "a" would be typed as text and not open the component
    // search.
    await page.locator("[data-slot=orchestration-canvas]").focus();
    await page.keyboard.press("a");
    await page.getByRole("combobox", { name: "搜索组件" }).fill("LLM");
    await page.keyboard.press("Enter");
    await expect.poll(() => nodes.count()).toBe(3);
    await page.getByRole("status").filter({ hasText: "已保存" }).waitFor();
    const { definitions } = await app.invoke<{ definitions: OrchestrationDefinition[] }>(
      "orchestrations.load",
      workspace.id,
    );
    const kept = definitions.find((definition) => definition.id === id)?.nodes ?? [];
    expect(kept).toHaveLength(3);
    // The prompt has to hold both parts, "总结" from before the switch and "要点" from after it,
    // although a node was added right after the typing.
    expect(kept.find((node) => node.id === summary.id)?.config["system_prompt"]).toBe("总结要点");
  },
);
