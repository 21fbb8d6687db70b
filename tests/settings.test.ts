/*
 * Two tests change the account through the settings pages and check the effect elsewhere: in the
 * navigation, through the API and in what the model receives. They share one application and run
 * in order, so the second starts with the name, password and Japanese language left by the first.
 * It ends with the user outside every workspace, which leaves no room for a further test after it.
 */
import { beforeAll, expect, test } from "vitest";
import { startScriptedProvider } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { testAgent } from "../platform/control-plane/agents/testing/workers.ts";
import { createAccount } from "../platform/control-plane/login/accounts.ts";
import { joinWorkspace } from "../platform/control-plane/workspaces/membership.ts";
import { chooseFile } from "./support/fileChooser.ts";
import { startSignedInApplication, type SignedInApplication } from "./support/signedInApplication.ts";
import { connectProvider, openWorkbenchFolder, until } from "./support/workbench.ts";

const PNG =
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==";

// These tests change the account itself, so they cannot use the shared application.
let app: SignedInApplication;
beforeAll(async () => {
  // Vitest treats a function returned from beforeAll as the cleanup after the last test.
  app = await startSignedInApplication({ locale: "en-US" });
  return () => app[Symbol.asyncDispose]();
});

test("profile and preferences show in the whole window and reach the next turn", async () => {
  using provider = await startScriptedProvider(() => "Hello.");
  await connectProvider(app, provider);
  const { page } = app;

  const [{ id, tenantId }, token] = [app.workspace, app.accessToken()];
  // The agent and the enabled assistant exist before the page opens, so that "Mia" is there to be
  // chosen.
  await app.client.createDigitalEmployeeV1(tenantId, id, testAgent("Mia"), token);
  await app.client.changeWorkspaceMemberPersonalAssistantEnabledV1(
    id,
    app.actorId,
    '"1"',
    { enabled: true },
    token,
  );

  await app.open("/settings?tab=profile");
  await page.getByRole("button", { name: "Personal assistant" }).click();
  await page.getByRole("option", { name: "Mia" }).click();
  await page.getByLabel("Name", { exact: true }).fill("Mei Tanaka");
  await page.getByLabel("About me").fill("I keep bees.");
  await page.getByLabel("Phone number").fill("+81 90 0000 0000");
  await chooseFile(page.getByRole("button", { name: "Upload", exact: true }), {
    name: "me.png",
    mimeType: "image/png",
    buffer: Buffer.from(PNG, "base64"),
  });
  // The picture has to appear in the form before the update is pressed, or the profile could be
  // saved without it.
  await page.locator("form img").waitFor();
  await page.getByRole("button", { name: "Update profile" }).click();
  await page.getByText("Profile updated").waitFor();
  // Found outside the form, in the navigation, which shows that the saved picture reaches the rest
  // of the window.
  await page.locator("[data-slot=product-primary-navigation] img[src*=profile-avatar]").waitFor();
  expect(await page.getByLabel("Phone number").inputValue()).toBe("+81 90 0000 0000");

  // A preset replaces the upload, and the second save builds on the versions of the first.
  await page.getByRole("radio", { name: "Built-in picture 3" }).click();
  await page.getByRole("button", { name: "Update profile" }).click();
  // The label counts from 1 and data-portrait from 0, so picture 3 carries the value 2.
  await page.locator("[data-slot=product-primary-navigation] [data-portrait='2']").waitFor();

  // The assistant was chosen before the first save and not touched since; the second save must not
  // have dropped it.
  expect(await app.client.getPersonalProductPreferencesV1(id, token)).toMatchObject({
    personalAssistant: { name: "Mia" },
  });

  await page.getByRole("button", { name: "Set password" }).click();
  await page.getByLabel("New password", { exact: true }).fill("amber-kettle-41");
  await page.getByLabel("Repeat the new password").fill("amber-kettle-41");
  await page.keyboard.press("Enter");
  // The changed button name is the sign that a password now exists.
  await page.getByRole("button", { name: "Change password" }).waitFor();

  await page.getByRole("button", { name: "Preferences" }).click();
  await page.getByRole("radio", { name: "Dark" }).click();
  await page.getByRole("combobox", { name: "Language" }).click();
  await page.getByRole("option", { name: "日本語" }).click();
  // The heading changes language without the page being opened again. The saved notice is awaited
  // as well, so that the status read next holds both choices.
  await page.getByRole("heading", { name: "環境設定" }).waitFor();
  await page.getByText("保存しました", { exact: true }).waitFor();
  expect(await app.invoke("identity.status")).toMatchObject({ appearance: "dark", locale: "ja-JP" });

  await (await openWorkbenchFolder(app)).run("Say hello");
  // The provider was started for this test, so its first request belongs to this turn. Searching
  // the whole request as text leaves open where in it the profile is placed.
  const request = await until("the turn reaches the model", () => provider.requests[0]);
  for (const text of ["Mei Tanaka", "I keep bees."]) expect(JSON.stringify(request)).toContain(text);
});

test("a workspace is renamed and deleted, and the last one is left once it has another owner", async () => {
  const { page, workspace: first } = app;
  // A confirmation has a button with the same name as the one that opened it. The last match is
  // the one in the dialog, so the same call serves for opening and for confirming.
  const button = (name: string) => page.getByRole("button", { name, exact: true }).last();
  const remaining = async () => JSON.stringify(await app.client.listWorkspacesV1(app.accessToken()));
  // The update needs a display name, so the current one is read and sent back unchanged while the
  // language returns to English, which the labels below depend on.
  const {
    profile: { displayName },
  } = await app.invoke<{ profile: { displayName: string } }>("identity.loadAccountSettings", first.id);
  await app.invoke("identity.updateProfile", { workspaceId: first.id, displayName, locale: "en-US" });
  await app.enterNewWorkspace("Scratch");

  await app.open("/settings?tab=general");
  await page.getByLabel("Name", { exact: true }).fill("Drafts");
  await button("Save").click();
  await page.getByRole("button", { name: "Drafts" }).first().waitFor();
  await button("Delete workspace").click();
  // The new name has to be typed, which also shows that the dialog knows of the renaming.
  await page.getByRole("dialog").getByRole("textbox").fill("Drafts");
  await button("Delete workspace").click();
  await page.getByRole("button", { name: first.name }).first().waitFor();
  // app.workspace still points to the deleted workspace here, which is why it is set back to the
  // first one right after this check.
  expect(await remaining()).not.toContain(app.workspace.id);

  app.workspace = first;
  await app.open("/settings?tab=general");
  // As the sole owner the user cannot leave. The second owner is added on the server, so the page
  // is opened again to see the change.
  await page.getByRole("button", { name: "Leave workspace", disabled: true }).waitFor();
  joinWorkspace(app.plane, first.id, createAccount(app.plane, "bo@example.com").id, "OWNER");
  await app.open("/settings?tab=general");
  await button("Leave workspace").click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Leave workspace" }).click();
  // With no workspace left, the window offers to create one.
  await page.getByText("Create your workspace").waitFor();
  expect(await remaining()).not.toContain(first.id);
});
