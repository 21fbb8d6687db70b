import { symbolSign } from "@corvane/client-sdk/documents/symbolFonts.ts";
import { markOf } from "./marks.ts";
import type { Part } from "./part.ts";
import { ON_THE_LINE } from "./tabs.ts";

/**
 * `docx-preview` reads a text only where it stands in the plainest form, and says nothing of what it leaves out: the
 * entries of forms, whatever was moved or ticked. So all of it takes that form before.
 */

const WRAPPERS = ["sdt", "sdtContent", "customXml", "smartTag", "ins", "moveTo", "dir", "bdo"];
const UNSHOWN = ["sdtPr", "sdtEndPr", "customXmlPr", "smartTagPr", "del", "moveFrom"];
const SYMBOL = /[\uF021-\uF0FF]/;

/** As if all changes were accepted. */
function acceptChanges(part: Part): void {
  for (const row of part.all("tr")) if (part.child(row, "trPr", "del")) row.remove();
  for (const table of part.all("tbl")) if (part.all("tr", table).length === 0) table.remove();
  const joined = part
    .all("p")
    .filter((paragraph) => ["del", "moveFrom"].some((change) => part.child(paragraph, "pPr", "rPr", change)));
  for (const name of UNSHOWN) for (const element of part.all(name)) element.remove();
  for (const name of WRAPPERS)
    for (const element of part.all(name)) element.replaceWith(...element.childNodes);
  // Without its end, a paragraph goes on in the next one.
  for (const paragraph of joined) {
    const next = paragraph.nextElementSibling;
    const look = part.child(paragraph, "pPr");
    const content = Array.from(paragraph.childNodes).filter((node) => node !== look);
    if (part.child(look, "sectPr") || (next?.localName !== "p" && (content.length > 0 || !next))) continue;
    if (next?.localName === "p") {
      const nextLook = part.child(next, "pPr");
      if (nextLook) nextLook.after(...content);
      else next.prepend(...content);
    }
    paragraph.remove();
  }
}

/** Signs that stand in the codes of a font that few computers have. */
function nameSymbols(part: Part): void {
  for (const symbol of part.all("sym")) {
    const code = Number.parseInt(part.attribute(symbol, "char"), 16);
    const sign = symbolSign(part.attribute(symbol, "font"), code);
    if (sign) symbol.replaceWith(part.create("t", sign));
  }
  for (const text of part.all("t").filter(({ textContent }) => SYMBOL.test(textContent))) {
    const fonts = part.child(text.parentElement ?? undefined, "rPr", "rFonts");
    text.textContent = withSigns(text.textContent, part.attribute(fonts, "ascii"));
  }
}

export const withSigns = (text: string, font: string): string =>
  text.replace(new RegExp(SYMBOL, "g"), (sign) => symbolSign(font || "Symbol", sign.charCodeAt(0)) ?? sign);

export function simplify(part: Part): void {
  acceptChanges(part);
  nameSymbols(part);
  // What older forms have ticked or chosen stands within a field's own settings.
  for (const text of part.all("t")) {
    const settings = text.closest("*|fldChar");
    settings?.before(text);
  }
  for (const text of part.all("t").filter(({ textContent }) => textContent.includes("\t"))) {
    const pieces = text.textContent.split("\t").map((piece) => part.create("t", piece));
    text.replaceWith(...pieces.flatMap((piece, at) => (at > 0 ? [part.create("tab"), piece] : piece)));
  }
  for (const ruby of part.all("ruby")) {
    const [base, above] = ["rubyBase", "rt"].map((name) => part.child(ruby, name)?.textContent);
    ruby.replaceWith(part.create("t", markOf(`ruby ${JSON.stringify([base, above])}`)));
  }
  for (const tab of part.all("ptab")) {
    const stop = {
      at: ON_THE_LINE,
      align: part.attribute(tab, "alignment"),
      leader: part.attribute(tab, "leader"),
    };
    tab.replaceWith(part.create("t", markOf(`tab ${JSON.stringify([stop])}`)));
  }
  for (const end of part.all("cr")) end.replaceWith(part.create("br"));
  for (const hyphen of part.all("softHyphen")) hyphen.replaceWith(part.create("t", "\u00AD"));
}
