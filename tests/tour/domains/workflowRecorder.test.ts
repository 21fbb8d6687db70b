/*
 * Seeds recordings and returns six stops on one recorder route, each opening a recording, a step
 * tab or the record dialog. One of the stops also changes the workspace by connecting a model, so
 * the order of the list matters.
 */
import type { Page } from "playwright-core";
import { connectTestModel } from "../../../platform/control-plane/models/testing/connectTestModel.ts";
import { workspaceScopeOf } from "../../../platform/control-plane/workspaces/membership.ts";
import { seedRecordings } from "../seeds/recordings.ts";
import { tour } from "../tour.ts";

const route = "/skills/recorder";
const openRecording = (page: Page, title: string) => page.getByRole("button", { name: title }).click();

tour("workflowRecorder", async (app) => {
  await seedRecordings(app);
  return [
    {
      name: "describe",
      route,
      // Indexes count from zero, so this waits for the fourth text box.
      prepare: (page) => page.getByRole("textbox").nth(3).waitFor(),
    },
    {
      name: "without-models",
      route,
      async prepare(page) {
        // Picks the step tab by its number, which does not depend on the language of the label.
        await page.getByRole("tab").filter({ hasText: "2" }).click();
        await page.getByRole("status").first().waitFor();
      },
    },
    {
      name: "analyze",
      route,
      async prepare(page) {
        // The model is connected here and not during seeding, because the "without-models" stop
        // listed before this one needs a workspace that has none.
        connectTestModel(app.plane, workspaceScopeOf(app.plane, app.workspace.id), {
          baseUrl: "http://127.0.0.1:9",
          models: ["gpt-4o"],
        });
        // The recording must be open before its second step is chosen; the switch then shows that
        // the step is usable.
        await openRecording(page, "供应商准入");
        await page.getByRole("tab").filter({ hasText: "2" }).click();
        await page.getByRole("switch").waitFor();
      },
    },
    {
      name: "review",
      route,
      async prepare(page) {
        await openRecording(page, "差旅报销");
        await page.getByRole("button", { name: "填写行程" }).click();
      },
    },
    { name: "published", route, prepare: (page) => openRecording(page, "每周销售数据导出") },
    {
      name: "start",
      route,
      async prepare(page) {
        await page.getByRole("button", { name: /^(录制|Record)$/ }).click();
        await page.getByRole("dialog").waitFor();
      },
    },
  ];
});
