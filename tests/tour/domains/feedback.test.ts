/*
 * Submits three reports, answers the last from the support side and adds a comment with a log file
 * to it from the user's side. Two stops then show the feedback page, with that report listed and
 * opened.
 */
import type { Page } from "playwright-core";
import { replyToFeedback } from "../../../platform/control-plane/feedback/support.ts";
import { tour } from "../tour.ts";

const REPORTS = [
  ["IDEA", "Let me pin a saved filter to the sidebar", "I open the same three filters every morning."],
  ["IDEA", "希望支持批量归档会话", "会话多了以后，逐个归档很花时间。"],
  [
    "BUG",
    "导出季度报告时进度停在 80%",
    "1. 打开“2027 年度市场计划”\n2. 点击导出\n\n进度停在 80%，等待五分钟后仍没有变化。",
  ],
] as const;

tour("feedback", async (app) => {
  const { id: workspaceId } = app.workspace;
  let feedbackId = "";
  for (const [category, title, message] of REPORTS) {
    const client = {
      clientType: "DESKTOP",
      clientVersion: "1.0.0",
      systemVersion: "macos 15",
      currentPath: "/inbox",
    };
    const input = { category, title, message, ...client, attachments: [] };
    // Overwritten on each pass, so the id left over is that of the last report; the reply and
    // comment below depend on the bug staying last. The outer parentheses keep the braces from
    // being read as a block.
    ({ id: feedbackId } = (await app.invoke("feedback.submit", workspaceId, input)) as { id: string });
  }
  replyToFeedback(app.plane, feedbackId, "感谢反馈，我们已复现该问题，将在下个版本修复。", "CONFIRMED");
  // The script runs in the page, where corvaneDesktop exists, and the file's bytes are also made
  // there.
  await app.page
    .evaluate(`corvaneDesktop.feedback.comment("${workspaceId}", "${feedbackId}", "附上当时的日志。", [
    { fileName: "export.log", mediaType: "", bytes: new TextEncoder().encode("export: waiting for the renderer") },
  ])`);
  // Only the last report has 80% in its title, so the pattern finds one button.
  const newest = (page: Page) => page.getByRole("button", { name: /80%/ });
  return [
    { name: "form", route: "/feedback", prepare: (page) => newest(page).waitFor() },
    { name: "detail", route: "/feedback", prepare: (page) => newest(page).click() },
  ];
});
