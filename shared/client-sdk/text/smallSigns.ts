import type { Nodes, Root } from "mdast";
import { raisedDigits } from "./raisedDigits.ts";

const LOWERED = "₀₁₂₃₄₅₆₇₈₉";
const SMALL = /^<(sup|sub)>$/;

/** What Markdown has no marks for, as "m<sup>2</sup>" and "CO<sub>2</sub>". Undefined for words, which keep their tags. */
function smallSigns(tag: string, text: string): string | undefined {
  if (!/^[-+−]?\d+[-+−]?$/.test(text)) return undefined;
  if (tag === "sup") return raisedDigits(text);
  const digits = text.replace(/\d/g, (digit) => LOWERED[Number(digit)] ?? digit);
  return digits.replace(/[-−]/g, "₋").replaceAll("+", "₊");
}

export const withSmallSigns = (html: string): string =>
  html.replace(
    /&lt;(sup|sub)&gt;([^&<]{1,9})&lt;\/\1&gt;/g,
    (written, tag: string, text: string) => smallSigns(tag, text) ?? written,
  );

/** Without it, "10<sup>6</sup>" would be 106 in a text without tags. */
export function drawSmallSigns(node: Root | Nodes): void {
  if (!("children" in node)) return;
  const children: Nodes[] = node.children;
  for (let at = 0; at < children.length; at += 1) {
    const [open, text, close] = children.slice(at, at + 3);
    const [, tag = ""] = (open?.type === "html" && SMALL.exec(open.value)) || [];
    const isClosed = tag && close?.type === "html" && close.value === `</${tag}>`;
    const value = isClosed && text?.type === "text" ? smallSigns(tag, text.value) : undefined;
    if (value === undefined) {
      if (open) drawSmallSigns(open);
      continue;
    }
    const position = open?.position &&
      close?.position && { start: open.position.start, end: close.position.end };
    children.splice(at, 3, { type: "text", value, ...(position && { position }) });
  }
}
