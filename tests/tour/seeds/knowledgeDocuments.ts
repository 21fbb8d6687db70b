/*
 * Builds libraries whose documents differ in format, folder, review and sharing. Three clients act
 * for the signed-in member and two colleagues, so each document has a real author and reviews are
 * done by somebody else. Most steps go through the API of the knowledge centre, while the
 * transcript of the recording is written straight into the store. Changes to a document pass on
 * the row version from the step before, which fixes their order. The ids of the documents that
 * stops open are returned.
 */
import { Document, HeadingLevel, Packer, Paragraph, Table, TableCell, TableRow } from "docx";
import { PERSONAL_LIBRARY } from "@corvane/client-sdk/knowledge/records.ts";
import { samplePdf } from "@corvane/client-sdk/documents/testing/samples.ts";
import { insertPassages } from "../../../platform/control-plane/knowledge/passages.ts";
import { documents } from "../../../platform/control-plane/knowledge/store.ts";
import { RECORDING_BYTES_PER_SECOND, silentRecording } from "../../support/attachments.ts";
import { knowledgeOf } from "../../support/knowledge.ts";
import { addMember } from "../../support/members.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

/**
 * The first row holds the column titles, but the table treats it like the others.
 */
const TERMS = [
  ["合同金额", "账期", "审批人"],
  ["5 万元以下", "15 天", "部门负责人"],
  ["5 万至 50 万元", "30 天", "采购经理"],
  ["50 万元以上", "45 天", "财务总监"],
];

/**
 * Makes a real Word file in memory, with three levels of headings and a table between paragraphs,
 * so that a reader has some structure to show.
 */
const handbook = () => {
  const heading = (text: string, level: (typeof HeadingLevel)[keyof typeof HeadingLevel]) =>
    new Paragraph({ text, heading: level });
  const paragraph = (text: string) => new Paragraph({ text });
  const table = new Table({
    rows: TERMS.map(
      (cells) =>
        new TableRow({ children: cells.map((text) => new TableCell({ children: [paragraph(text)] })) }),
    ),
  });
  return Packer.toBuffer(
    new Document({
      sections: [
        {
          children: [
            heading("供应商管理手册", HeadingLevel.HEADING_1),
            heading("第三章 准入", HeadingLevel.HEADING_2),
            paragraph(
              "新供应商须提供营业执照、近两年的审计报告和三家客户的联系方式，由采购部在十个工作日内完成评估。",
            ),
            paragraph("并在供应商档案中留存复印件，保存期限不少于五年。"),
            heading("第四章 付款与账期", HeadingLevel.HEADING_2),
            heading("4.1 付款条件", HeadingLevel.HEADING_3),
            paragraph(
              "验收合格后三十天内付款；超过五十万元的合同，账期须由财务总监审批。供应商要求预付的，比例不超过合同金额的百分之二十。",
            ),
            table,
            heading("4.2 逾期处理", HeadingLevel.HEADING_3),
            paragraph("逾期超过十个工作日的，由采购经理书面告知供应商原因和新的付款日期，并抄送财务部。"),
            paragraph("同一供应商一年内出现三次逾期的，财务部在季度例会上说明原因。"),
          ],
        },
      ],
    }),
  );
};

/**
 * The later version is made by replacing `500 元` and `五个工作日` in this text. If either wording
 * changes here, the replacement finds nothing and quietly leaves the text as it is.
 */
const POLICY = `# 差旅报销制度

## 标准

- 高铁二等座，四小时以上可选一等座
- 住宿：一线城市每晚 500 元，其他城市 350 元
- 供应商陪同的餐费不予报销

## 流程

1. 出差结束后十个工作日内提交
2. 部门负责人审批，财务在五个工作日内付款
`;

/**
 * Start in milliseconds and what is said from there on. The starts must rise, since each passage
 * ends where the next begins.
 */
const SPEECH = [
  [0, "大家好，今天讲采购付款的流程，一共三步。"],
  [48_000, "第一步是收货。仓库在系统里登记数量和质量，有差异当天就要通知供应商。"],
  [126_000, "供应商开票以后，先在系统里核对收货单，再提交付款申请。"],
  [214_000, "付款申请由采购经理审批，超过五十万元还要财务总监签字。"],
] as const;
/**
 * Sets both the length of the sound and the end of the last passage, so it has to lie beyond the
 * last start of 214 seconds.
 */
const SPEECH_SECONDS = 270;

/** Libraries with documents in every state, as the owner and two colleagues have left them. */
export async function seedKnowledgeDocuments({ plane, workspace, actorId }: SignedInApplication) {
  const scope = { tenantId: workspace.tenantId, workspaceId: workspace.id };
  const chen = addMember(plane, workspace.id, "chen@example.com", "陈静");
  const maya = addMember(plane, workspace.id, "maya@example.com", "Maya Okafor");
  // The same workspace seen by three people. The cast restores the length of the list, which `map`
  // loses.
  const [mine, hers, theirs] = [actorId, chen, maya].map((actor) =>
    knowledgeOf(plane, { ...scope, actorId: actor }),
  ) as [ReturnType<typeof knowledgeOf>, ReturnType<typeof knowledgeOf>, ReturnType<typeof knowledgeOf>];

  // The signed-in member creates all of the libraries and so owns them. They differ in who
  // reviews.
  const library = (name: string, description: string, reviewerIds: string[]) =>
    mine.api.createKnowledgeLibrary({
      name,
      description,
      visibility: "workspace",
      readerIds: [],
      editorIds: [],
      reviewerIds,
    });
  // Two reviewers, so that Maya can approve what the owner adds and the owner what Chen adds.
  const finance = await library("财务制度", "采购、报销与付款的现行规定", [actorId, maya]);
  const legal = await library("Legal", "Contracts and the terms that we accept", []);
  const training = await library("培训资料", "录音、视频和讲义", []);
  const { items: folders } = await mine.api.changeKnowledgeLibraryFolders(finance.id, {
    action: "create",
    name: "采购",
    parentId: null,
  });
  // The library is new, so the first folder in the answer is the one just created.
  const folderId = folders[0]?.id ?? null;

  const manual = await mine.add(finance.id, "供应商管理手册（2027 修订版）.docx", await handbook(), {
    folderId,
  });
  // Maya approves, as a reviewer other than the author. A document that does not wait for review
  // is left alone.
  if (manual.reviewStatus === "pending") {
    // Read again just before approving, because the version may have moved on since the document
    // was added.
    const { rowVersion } = await theirs.api.getKnowledgeDocument(manual.id);
    await theirs.api.changeKnowledgeLifecycle(manual.id, "approve", { rowVersion });
  }
  await theirs.add(
    legal.id,
    "Supplier payment terms, EMEA addendum.md",
    "# Supplier payment terms\n\nStandard payment terms are net 45 from receipt of a valid invoice, unless the supplier has agreed to shorter ones in writing.\n",
  );
  const agreement = await theirs.add(
    legal.id,
    "框架协议付款条款范本.pdf",
    samplePdf("Framework agreement: payment within 45 days"),
  );
  await mine.add(
    legal.id,
    "供应商准入与年度复审办法.txt",
    "连续两次付款争议的供应商，在复审中降为观察级别。\n观察期为六个月。\n",
  );

  // Silence, but as long as the transcript claims, so that a jump to a passage stays within the
  // sound.
  const sound = silentRecording(44 + RECORDING_BYTES_PER_SECOND * SPEECH_SECONDS);
  const recording = await hers.add(training.id, "采购付款流程培训.wav", sound);
  // Nobody could recognize speech in silence, so the transcript is supplied here. Passages and
  // status are written together: a recording is never marked ready without its text.
  plane.transaction(() => {
    const caller = { ...scope, actorId };
    const stored = documents.get(plane, caller, recording.id);
    // The passages belong to the current revision. The first runs from 0 to 48,000 ms; the last
    // has no successor and runs from 214,000 to 270 * 1000 = 270,000 ms.
    insertPassages(
      plane,
      stored,
      stored.revision,
      0,
      SPEECH.map(([startMs, content], index) => ({
        headingPath: [],
        content,
        startMs,
        endMs: SPEECH[index + 1]?.[0] ?? SPEECH_SECONDS * 1000,
      })),
    );
    const write = { id: stored.id, tag: null, eventType: "KnowledgeDocumentChanged" };
    documents.update(plane, caller, write, { speechStatus: "ready" });
  });

  // A published text with a new version that waits for the owner.
  const policy = await hers.add(finance.id, "差旅报销制度.md", POLICY);
  // Has to be approved before the new text is saved, or there would be no published version beside
  // the waiting one.
  const approved = await mine.api.changeKnowledgeLifecycle(policy.id, "approve", {
    rowVersion: policy.rowVersion,
  });
  // Raises the price of a night from 500 to 600 and shortens payment from five working days to
  // three, so the two versions differ in two places.
  await hers.api.saveKnowledgeText(policy.id, {
    rowVersion: approved.rowVersion,
    text: POLICY.replace("500 元", "600 元").replace("五个工作日", "三个工作日"),
  });
  // Saving has changed the document since it was approved, so the version to submit is taken from
  // here and not from `approved`.
  const saved = await hers.settled(policy.id);
  await hers.api.changeKnowledgeLifecycle(policy.id, "submit", {
    rowVersion: saved.rowVersion,
    note: "按新的差旅标准更新了住宿金额。",
  });
  await hers.add(finance.id, "2026 年供应商账期统计.csv", "区域,平均账期,逾期付款\n华东,42 天,3 笔\n");

  const notes = await mine.add(
    PERSONAL_LIBRARY,
    "华东区渠道走访记录.md",
    "# 走访记录\n\n苏州的三家供应商都希望缩短付款周期。\n",
  );
  const questions = await mine.add(
    PERSONAL_LIBRARY,
    "Northwind renewal: open questions.md",
    "# Open questions\n\n- Liability cap\n",
  );
  const shared = await hers.add(
    PERSONAL_LIBRARY,
    "2027 年度采购计划.md",
    "# 采购计划\n\n一季度先签三家供应商。\n",
  );
  // Sharing goes both ways: the member may edit what Chen shares, while the two colleagues may
  // only read the member's notes.
  await hers.api.shareKnowledgeDocument(shared.id, { actorIds: [actorId], canEdit: true });
  await mine.api.shareKnowledgeDocument(notes.id, { actorIds: [chen, maya], canEdit: false });
  for (const id of [manual.id, shared.id]) await mine.api.setKnowledgeFavorite(id, { action: "add" });
  // One after the other, so that the recording is the document opened last.
  for (const id of [notes.id, recording.id])
    await mine.api.openKnowledgeDocument(id, { locale: "zh-CN", theme: "light" });
  return {
    manual: manual.id,
    agreement: agreement.id,
    policy: policy.id,
    recording: recording.id,
    notes: notes.id,
    questions: questions.id,
  };
}
