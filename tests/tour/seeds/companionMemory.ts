import type { SignedInApplication } from "../../support/signedInApplication.ts";

const SAID = [
  "请记住：我负责华东区的客户回访",
  "请记住：周报用表格写，先写结论",
  "请记住：我喜欢早上九点前处理邮件",
  "Remember that I work with Maya Okafor on the 2027 marketing budget",
  "请记住：供应商合同到期前两周提醒我，并附上去年的价格、联系人和付款方式，方便我在会上直接比较三家的方案",
  "Remember that I prefer short answers with sources",
  "请记住：我的目标是三月前拿到项目管理认证",
];

/** As if the member had said these things to the companion. */
export async function seedCompanionMemory(app: SignedInApplication): Promise<void> {
  const turns = SAID.map((text, index) => ({ sourceSequence: index + 1, text }));
  // Each message is learned from once, also in the member's next workspace.
  const request = { operation: "learn", sourceSessionId: crypto.randomUUID(), turns } as const;
  await app.client.requestCompanionMemoryV1(app.workspace.id, request, app.accessToken());
}
