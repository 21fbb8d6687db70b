/*
 * Follows a file from a workbench conversation into a workspace library and on to an employee that
 * can search it, then a second document from a colleague's personal library to the signed-in user.
 * Library setup, retrieval and sharing go through the knowledge API of a given actor, while the
 * steps of a user are clicks on the page. The stages build on each other: the library must exist
 * before the file can be saved there, and the file must be saved before the employee can find it.
 */
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { expect } from "vitest";
import { startScriptedProvider, type Reply } from "../platform/agent-runtime/testing/scriptedProvider.ts";
import { createAgent } from "./support/agents.ts";
import { journey } from "./support/journey.ts";
import { knowledgeOf } from "./support/knowledge.ts";
import { addMember } from "./support/members.ts";
import { connectProvider, openWorkbenchFolder } from "./support/workbench.ts";

journey(
  "a file of a conversation goes into a library, an employee is linked to it, and a shared document is seen",
  async ({ app }) => {
    const { page, plane, workspace } = app;
    const replies: Reply[] = [
      { tool: "write_file", input: { path: "limits.md", content: "# Limits\n\nTrains: second class" } },
      "See [the limits](limits.md).",
    ];
    // Replies are taken from the front of the queue. The first request gets the file write, the
    // second the answer with the link, and a later one falls back to "Done.", so an extra call to
    // the model still gets a reply.
    using provider = await startScriptedProvider(() => replies.shift() ?? "Done.");
    await connectProvider(app, provider);
    // Tenant and workspace stay fixed and the actor varies, so the same helper acts for the
    // signed-in user and, further down, for the colleague.
    const member = (actorId: string) =>
      knowledgeOf(plane, { tenantId: workspace.tenantId, workspaceId: workspace.id, actorId });
    await member(app.actorId).api.createKnowledgeLibrary({
      name: "Travel rules",
      description: "",
      visibility: "workspace",
      readerIds: [],
      editorIds: [],
      reviewerIds: [],
    });

    const { run, untilState } = await openWorkbenchFolder(app);
    const { id } = await run("Write down the travel limits");
    await untilState(id, "completed");
    await app.open(`/work/${id}`);
    await page.getByRole("log").getByText("the limits", { exact: true }).click();
    await page.locator("[data-slot=preview-pane]").getByRole("button", { name: "更多操作" }).click();
    await page.getByRole("menuitem", { name: "保存到知识中心" }).click();
    // A locator is resolved anew at each use, so this one also serves the dialog on the employee's
    // page below.
    const dialog = page.getByRole("dialog");
    await dialog.getByRole("combobox").first().click();
    await page.getByRole("option", { name: "Travel rules" }).click();
    await dialog.getByRole("button", { name: "添加 1 项" }).click();
    // By keyboard, which needs no wait for the toast to come to rest: it leaves after four seconds.
    await page.locator("[data-sonner-toast]").getByRole("button", { name: "打开" }).press("Enter");
    await page.getByText("Trains: second class").filter({ visible: true }).first().waitFor();

    const employee = await createAgent(app, "Mia", { workerKind: "DIGITAL_EMPLOYEE" });
    await app.open(`/digital-employees/${employee}?tab=knowledge`);
    await page.getByRole("button", { name: "关联知识库" }).click();
    await dialog.getByRole("checkbox", { name: "Travel rules" }).click();
    await dialog.getByRole("button", { name: "保存", exact: true }).click();
    await page.getByRole("button", { name: "取消关联“Travel rules”" }).waitFor();
    const request = { query: "Which class in trains?", page: 1, pageSize: 10, locale: "en-US" } as const;
    // The title is the file name without its extension: limits.md is found as "limits". Polling
    // leaves time for the saved document to become searchable.
    await expect
      .poll(async () => {
        const { items } = await member(app.actorId).api.retrieveKnowledgeEvidence(employee, request);
        return items.map(({ title }) => title);
      })
      .toEqual(["limits"]);

    const colleague = member(addMember(plane, workspace.id, "chen@example.com", "Chen"));
    const plan = await colleague.add(PERSONAL_LIBRARY, "Plan.md", "Suzhou on Wednesday");
    await colleague.api.shareKnowledgeDocument(plan.id, { actorIds: [app.actorId], canEdit: false });
    // The share is the one unread notification, and opening the shared document brings the count
    // back to 0 without a visit to the inbox.
    const unread = () => app.invoke<number>("inbox.unreadCount", workspace.id);
    await expect.poll(unread).toBe(1);
    await app.open(`/knowledge/documents/${plan.id}`);
    await page.getByText("Suzhou on Wednesday").waitFor();
    await expect.poll(unread).toBe(0);

    await page.getByRole("button", { name: "更多操作" }).last().click();
    // The share was made with canEdit false, so this also shows that a reader without edit rights
    // can take a copy.
    await page.getByRole("menuitem", { name: "复制到个人 Wiki" }).click();
    await page.locator("[data-sonner-toast]").getByRole("button", { name: "打开" }).press("Enter");
    await page.getByRole("document", { name: "Plan" }).getByText("Suzhou on Wednesday").waitFor();
  },
);
