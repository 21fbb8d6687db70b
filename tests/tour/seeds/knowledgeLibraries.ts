/*
 * Fills the knowledge centre through the bridge that the application's own pages use. Libraries
 * come first, then folders, then the articles spread over them, and last the changes that submit
 * or delete some documents. Such a change waits until the document is no longer being processed.
 * The ids returned belong to a library, one of its folders, an article that stays unchanged and a
 * personal note.
 */
import { createKnowledgeCenterClient } from "@corvane/client-sdk/knowledge/client.ts";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";
import { addMember } from "../../support/members.ts";

/** The knowledge centre as the application's pages reach it. Files are given as text documents. */
export const knowledgeClientOf = (app: SignedInApplication) =>
  createKnowledgeCenterClient({
    scope: { tenantId: app.workspace.tenantId, workspaceId: app.workspace.id, actorId: app.actorId },
    // A request without a body is sent with one argument less, instead of an explicit undefined.
    transport: (path, body) =>
      body === undefined
        ? app.invoke("knowledgeCenter.request", app.workspace.id, path)
        : app.invoke("knowledgeCenter.request", app.workspace.id, path, body),
    // Nothing here needs it, as the articles are created from their text.
    upload: () => Promise.reject(new Error("the tour uploads through the page")),
  });

/**
 * The order matters: the position decides the folder of an article and whether it is submitted or
 * deleted later.
 */
const ARTICLES = [
  ["供应商付款与对账流程", "# 付款\n供应商开票后三十天内付款。超过五十万的合同由财务总监复核。"],
  ["差旅报销标准（2026 版）", "# 住宿\n一线城市每晚不超过 600 元，其他城市不超过 450 元。"],
  ["Northwind 续约谈判纪要", "# Terms\nThey accept three percent if we keep sixty days."],
  ["年度渠道预算说明", "线上投放从 240 万提高到 320 万，差额由展会预算调出。"],
  ["合同模板使用指南：销售、采购、保密协议以及与海外合作伙伴签署的补充条款", "法务每季度更新一次模板。"],
  ["Incident response handbook", "# First hour\nName one person who decides, and write down every step."],
  ["新员工入职清单", "- 领取设备\n- 开通账号\n- 阅读安全手册"],
] as const;

/** Three libraries with folders, documents in every state, own documents and a few deleted ones. */
export async function seedKnowledge(app: SignedInApplication) {
  const { api } = knowledgeClientOf(app);
  const reviewer = addMember(app.plane, app.workspace.id, "chen@example.com", "陈静", "ADMIN");
  const people = { readerIds: [], editorIds: [], reviewerIds: [] };
  // The extra fields come last, so they can replace the visibility and the empty lists of people.
  const create = (name: string, description: string, fields: object = {}) =>
    api.createKnowledgeLibrary({ name, description, visibility: "workspace", ...people, ...fields });
  const finance = await create("财务制度", "付款、报销和预算的现行规定", { reviewerIds: [reviewer] });
  await create("产品手册", "面向客户和支持团队的说明");
  await create("Board papers", "Drafts and minutes of the board", {
    visibility: "members",
    editorIds: [reviewer],
  });

  // Picks the new folder out of the returned list by its name, so names must not repeat within the
  // library. Without a match the result is null, which stands for the top level.
  const folder = async (name: string, parentId: string | null = null) =>
    (await api.changeKnowledgeLibraryFolders(finance.id, { action: "create", name, parentId })).items.find(
      (each) => each.name === name,
    )?.id ?? null;
  // Created before the list below, since `报销` goes inside it.
  const rules = await folder("现行制度");
  const folders = [
    null,
    rules,
    await folder("报销", rules),
    await folder("合同与法务"),
    await folder("Archive 2025"),
  ];

  const add = async (libraryId: string, folderId: string | null, [title, text]: readonly [string, string]) =>
    api.createKnowledgeDocument({ libraryId, folderId, title, text, format: "md" });
  const documents = [];
  // The seven articles go round five places: those at 0 and 5 land at the top level, those at 1
  // and 6 in `现行制度`.
  for (const [index, article] of ARTICLES.entries())
    documents.push(await add(finance.id, folders[index % folders.length] ?? null, article));
  // These are the first four of the seven articles, so `last` is the one at index 3.
  const [first, second, third, last] = documents;
  /** Extracting the text changes a document too. */
  const change = async (id: string, action: "submit" | "delete") => {
    // Asks every 50 ms until processing is over. The row version comes from that same answer; one
    // read earlier could be out of date by the time of the change.
    for (;;) {
      const { processing, rowVersion } = await api.getKnowledgeDocument(id);
      if (processing === undefined) return api.changeKnowledgeLifecycle(id, action, { rowVersion });
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  };
  await change(first?.id ?? "", "submit");
  await change(second?.id ?? "", "submit");
  await change(last?.id ?? "", "delete");
  const notes = await add(PERSONAL_LIBRARY, null, ["下周客户拜访的准备", "问清楚续约的期限。"]);
  const draft = await add(PERSONAL_LIBRARY, null, ["旧的周报草稿", "已经不需要了。"]);
  await add(PERSONAL_LIBRARY, null, ["Reading list", "- Accelerate"]);
  await change(draft.id, "delete");
  // The third article was neither submitted nor deleted. It lies in `报销`, one level below the
  // folder returned here.
  return { libraryId: finance.id, folderId: rules, documentId: third?.id ?? "", personalId: notes.id };
}
