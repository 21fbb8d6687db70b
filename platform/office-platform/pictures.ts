/*
 * Draws a receipt as a PNG from a fixed table of labels and amounts, looked up by file id. The
 * canvas grows with the number of lines, and nothing is kept, so each call draws anew.
 */
import { ownValue } from "@corvane/client-sdk/validation/values.ts";

/** The receipts of the example requests, drawn when first asked for. */

const RECEIPTS: Readonly<Record<string, readonly (readonly [string, string])[]>> = {
  "receipt-train": [
    ["G7002  南京 → 上海", "¥ 553.00"],
    ["G7021  上海 → 南京", "¥ 553.00"],
    ["合计", "¥ 1,106.00"],
  ],
  "receipt-hotel": [
    ["标准间  1 晚", "¥ 380.00"],
    ["合计", "¥ 380.00"],
  ],
  "receipt-venue": [
    ["会议厅  半天", "¥ 9,000.00"],
    ["合计", "¥ 9,000.00"],
  ],
};

const WIDTH = 560;
const LINE_HEIGHT = 52;

export async function receiptPicture(fileId: string): Promise<Buffer | undefined> {
  const lines = ownValue(RECEIPTS, fileId);
  if (!lines) return undefined;
  // Loaded only once a known receipt is asked for, so the site can start without the canvas
  // package.
  const { createCanvas } = await import("@napi-rs/canvas");
  // Three lines give 130 + 3 * 52 = 286. The last of them has its baseline at 118 + 2 * 52 = 222,
  // well above the frame's lower edge at 272.
  const height = 130 + lines.length * LINE_HEIGHT;
  const canvas = createCanvas(WIDTH, height);
  const context = canvas.getContext("2d");
  context.fillStyle = "#fdfcf8";
  context.fillRect(0, 0, WIDTH, height);
  context.strokeStyle = "#b6483c";
  context.strokeRect(14, 14, WIDTH - 28, height - 28);
  context.fillStyle = "#b6483c";
  context.font = "600 26px 'Noto Sans CJK SC', sans-serif";
  context.textAlign = "center";
  context.fillText("电子发票（示例）", WIDTH / 2, 62);
  context.font = "20px 'Noto Sans CJK SC', sans-serif";
  context.fillStyle = "#2b2b2b";
  for (const [index, [label, amount]] of lines.entries()) {
    const y = 118 + index * LINE_HEIGHT;
    context.textAlign = "left";
    context.fillText(label, 40, y);
    context.textAlign = "right";
    context.fillText(amount, WIDTH - 40, y);
  }
  return canvas.encode("png");
}
