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
  await expect.poll(() => nodes.count()).toBe(0);
  await page.keyboard.press("Control+Shift+z");
  await expect.poll(() => nodes.count()).toBe(2);

  const { definitions } = await app.invoke<{ definitions: OrchestrationDefinition[] }>(
    "orchestrations.load",
    workspace.id,
  );
  const id = definitions[0]?.id;
  const [, output] = definitions[0]?.nodes ?? [];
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
  await prompt.locator("[data-variable-token]").waitFor();
  await page.keyboard.type("要点");
  const written = await prompt.textContent();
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

  await saved.waitFor();
  await page.reload();
  await expect.poll(() => nodes.count()).toBe(3);

  // This port shows only with the selection.
  await nodes.filter({ hasText: "LLM" }).click();
  const port = await page.locator(".side-handle").boundingBox();
  if (!port) throw new Error("The port isn't on screen");
  await page.mouse.move(port.x + port.width / 2, port.y + port.height / 2);
  await page.mouse.down();
  await page.mouse.move(port.x - 120, port.y + 60, { steps: 5 });
  await page.mouse.up();
  await page.getByRole("option").waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => page.locator(".react-flow__edge").count()).toBe(3);
});
