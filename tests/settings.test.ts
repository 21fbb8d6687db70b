import { expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { startSignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

const PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

test("profile and preferences show in the whole window and reach the next turn", async () => {
  using provider = await startScriptedProvider(() => "Hello.");
  await using app = await startSignedInApplication({ locale: "en-US" });
  await connectProvider(app, provider);
  const { page } = app;

  await app.open("/settings?tab=profile");
  await page.getByLabel("Name", { exact: true }).fill("Mei Tanaka");
  await page.getByLabel("About me").fill("I keep bees.");
  await page.getByLabel("Phone number").fill("+81 90 0000 0000");
  await page
    .locator("input[type=file]")
    .setInputFiles({ name: "me.png", mimeType: "image/png", buffer: Buffer.from(PNG, "base64") });
  await page.locator("form img").waitFor();
  await page.getByRole("button", { name: "Update profile" }).click();
  await page.getByText("Profile updated").waitFor();
  await page.locator("[data-slot=product-primary-navigation] img[src*=profile-avatar]").waitFor();
  expect(await page.getByLabel("Phone number").inputValue()).toBe("+81 90 0000 0000");

  // A preset replaces the upload, and the second save builds on the versions of the first.
  await page.getByRole("radio", { name: "Built-in picture 3" }).click();
  await page.getByRole("button", { name: "Update profile" }).click();
  await page.locator("[data-slot=product-primary-navigation] [data-portrait='2']").waitFor();

  await page.getByRole("button", { name: "Set password" }).click();
  await page.getByLabel("New password", { exact: true }).fill("amber-kettle-41");
  await page.getByLabel("Repeat the new password").fill("amber-kettle-41");
  await page.keyboard.press("Enter");
  await page.getByRole("button", { name: "Change password" }).waitFor();

  await page.getByRole("button", { name: "Preferences" }).click();
  await page.getByRole("radio", { name: "Dark" }).click();
  await page.getByRole("combobox", { name: "Language" }).click();
  await page.getByRole("option", { name: "日本語" }).click();
  await page.getByRole("heading", { name: "環境設定" }).waitFor();
  await page.getByText("保存しました", { exact: true }).waitFor();
  expect(await app.invoke("identity.status")).toMatchObject({ appearance: "dark", locale: "ja-JP" });

  await (await openWorkbenchFolder(app)).run("Say hello");
  const request = await until("the turn reaches the model", () =>
    provider.requests.find(({ stream }) => stream !== false),
  );
  for (const text of ["Mei Tanaka", "I keep bees."]) expect(JSON.stringify(request)).toContain(text);
});
