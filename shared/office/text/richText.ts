/*
 * Reads rich text in one pass over its tokens and returns its blocks parted by blank lines, with
 * tables, numbered notes and struck-out text marked. Bytes of text gather until a brace or control
 * arrives, are then decoded with the current font's code page, and go to the flow that the current
 * group names. An opening brace saves the group's state and a closing one restores it, so
 * skipping, hiding and the choice of flow end with their group. Each flow collects text into
 * paragraphs, cells and rows, and has to be ended before its blocks are complete.
 */
import iconv from "iconv-lite";
import { RTF_TOKEN } from "../outsideLinks.ts";
import { markdownTable, noteMark, struckOut } from "./blocks.ts";

/** What holds no text of the document. Whatever else a program may leave out begins with a star. */
const WITHOUT_TEXT = new Set(
  "fonttbl colortbl stylesheet info pict nonshppict object sp fldinst filetbl revtbl listtable xe tc rxe txe".split(
    " ",
  ),
);
/** They have a star, and are read all the same. */
const STARRED = new Set(["shpinst", "shptxt", "annotation", "footnote"]);
const SIGNS = new Map(
  Object.entries({
    tab: "\t",
    line: "\n",
    lquote: "‘",
    rquote: "’",
    ldblquote: "“",
    rdblquote: "”",
    bullet: "•",
    endash: "–",
    emdash: "—",
    emspace: " ",
    enspace: " ",
    nestcell: "\t",
    nestrow: "\n",
    "~": "\u00A0",
    _: "-",
  }),
);
/** Of a font's character set, the code page. */
const CODE_PAGES = new Map(
  Object.entries({
    0: 1252,
    77: 10000,
    128: 932,
    129: 949,
    134: 936,
    136: 950,
    161: 1253,
    162: 1254,
    163: 1258,
    177: 1255,
    178: 1256,
    186: 1257,
    204: 1251,
    222: 874,
    238: 1250,
    255: 437,
  }).map(([set, page]) => [Number(set), page]),
);

/** The body, or what stands apart from it: a header, footer or note. */
class Flow {
  readonly blocks: string[] = [];
  #text = "";
  #cell: string[] = [];
  #cells: string[] = [];
  #rows: string[][] = [];

  add(text: string): void {
    this.#text += text;
  }

  endParagraph(isInTable: boolean): void {
    // Struck runs that touch are merged: "~~old~~ ~~text~~" becomes "~~old text~~".
    const text = this.#text.replace(/(?<=\S)~~(\s*)~~(?=\S)/g, "$1").trim();
    this.#text = "";
    if (isInTable) return void this.#cell.push(text);
    // The rows before this paragraph are written first, which keeps the order of the document.
    this.#endTable();
    if (text) this.blocks.push(text);
  }

  endCell(): void {
    // The last paragraph of a cell ends with the cell and has no mark of its own.
    this.endParagraph(true);
    this.#cells.push(
      this.#cell
        .filter(Boolean)
        .join(" ")
        .replace(/\s*\n\s*/g, " "),
    );
    this.#cell = [];
  }

  endRow(): void {
    this.#rows.push(this.#cells);
    this.#cells = [];
  }

  #endTable(): void {
    if (this.#rows.length > 0) this.blocks.push(markdownTable(this.#rows));
    this.#rows = [];
  }

  end(): readonly string[] {
    this.endParagraph(false);
    return this.blocks;
  }
}

interface Group {
  readonly flow: Flow;
  readonly isSkipped: boolean;
  readonly font: number;
  readonly isHidden: boolean;
  readonly isStruck: boolean;
  readonly isInTable: boolean;
  /** How many signs stand behind a character for programs that don't know it. */
  readonly fallbackLength: number;
}

/** The text of a rich text file (".rtf"), as that of a Word document is read. */
export function richText(bytes: Uint8Array): string {
  // One character per byte, so that the length after "\bin" can be added to an index.
  const rtf = Buffer.from(bytes).toString("latin1");
  const [body, headers, footers] = [new Flow(), new Flow(), new Flow()];
  const notes: { readonly mark: string; readonly flow: Flow }[] = [];
  const fonts = new Map<number, number>();
  const groups: Group[] = [];
  let group: Group = {
    flow: body,
    isSkipped: false,
    font: 0,
    isHidden: false,
    isStruck: false,
    isInTable: false,
    fallbackLength: 1,
  };
  let [codePage, isStarred, isFontTable, skippedSigns] = [1252, false, false, 0];
  /** A character may take several bytes. */
  let encoded: number[] = [];

  // Makes a new object, since the one saved on the stack must stay as it was for the closing
  // brace.
  const change = (changes: Partial<Group>) => (group = { ...group, ...changes });
  const write = (text: string) => {
    if (!group.isSkipped && !group.isHidden) group.flow.add(group.isStruck ? struckOut(text) : text);
  };
  const flush = () => {
    if (encoded.length === 0) return;
    const page = `cp${fonts.get(group.font) ?? codePage}`;
    const text = iconv.decode(Buffer.from(encoded), iconv.encodingExists(page) ? page : "cp1252");
    encoded = [];
    write(text);
  };
  const startNote = (kind: string) => {
    // Footnotes and comments share one count, so a footnote and the comment after it are 1 and 2.
    const mark = noteMark(kind, String(notes.length + 1));
    write(mark);
    const flow = new Flow();
    notes.push({ mark, flow });
    change({ flow, isInTable: false });
  };

  function control(word: string, number: number | undefined): void {
    // A bare word or any number but 0 switches on: "\v" hides, "\v0" shows again.
    const isOn = number !== 0;
    const wasStarred = isStarred;
    isStarred = false;
    if (word === "fonttbl") isFontTable = true;
    if (WITHOUT_TEXT.has(word) || (wasStarred && !STARRED.has(word))) return void change({ isSkipped: true });
    const sign = SIGNS.get(word);
    if (sign !== undefined) return write(sign);
    if (/^header[lrf]?$/.test(word)) return void change({ flow: headers });
    if (/^footer[lrf]?$/.test(word)) return void change({ flow: footers });
    switch (word) {
      case "ansicpg":
        codePage = number ?? codePage;
        return;
      case "f":
        return void change({ font: number ?? 0 });
      case "fcharset": {
        // The font table's "\f" sets the group's font first: after "\f1\fcharset204", text in font
        // 1 is decoded as cp1251.
        const page = CODE_PAGES.get(number ?? 0);
        // The first set means no more than the document's own.
        if (isFontTable && number && page) fonts.set(group.font, page);
        return;
      }
      case "uc":
        return void change({ fallbackLength: number ?? 1 });
      case "u":
        // Codes above 32767 are written as negative numbers: -4064 & 0xffff is 61472.
        write(String.fromCharCode((number ?? 0) & 0xffff));
        skippedSigns = group.fallbackLength;
        return;
      case "v":
      case "deleted":
        return void change({ isHidden: isOn });
      case "strike":
      case "striked":
        return void change({ isStruck: isOn });
      case "plain":
        return void change({ isHidden: false, isStruck: false });
      case "pard":
        return void change({ isInTable: false });
      case "intbl":
        return void change({ isInTable: true });
      case "par":
      case "sect":
      case "page":
        return group.isSkipped ? undefined : group.flow.endParagraph(group.isInTable);
      case "cell":
        return group.isSkipped ? undefined : group.flow.endCell();
      case "row":
        return group.isSkipped ? undefined : group.flow.endRow();
      case "footnote":
        return startNote("footnote");
      case "annotation":
        return startNote("comment");
    }
  }

  // A copy has a lastIndex of its own, which the loop and the jump over binary data move.
  const token = new RegExp(RTF_TOKEN);
  for (let match; (match = token.exec(rtf));) {
    const [sign, code, word, digits] = match;
    if (code !== undefined) {
      if (skippedSigns > 0) skippedSigns -= 1;
      else encoded.push(Number.parseInt(code, 16));
      continue;
    }
    if (!sign.startsWith("\\") && sign !== "{" && sign !== "}") {
      const text = sign.replace(/[\r\n]/g, "");
      const shown = text.slice(skippedSigns);
      skippedSigns = Math.max(0, skippedSigns - text.length);
      // Plain letters join the bytes too, since they can be the second half of a character:
      // "\'83A" is "ア" in cp932.
      for (const byte of Buffer.from(shown, "latin1")) encoded.push(byte);
      continue;
    }
    // What was gathered belongs to the state before this token, so it has to be decoded first.
    flush();
    if (word !== "u") skippedSigns = 0;
    if (sign === "{") groups.push(group);
    else if (sign === "}") {
      group = groups.pop() ?? group;
      // Closing one font's group returns to the skipped table and keeps the flag; it falls once a
      // group that is read is restored.
      isFontTable &&= group.isSkipped;
      isStarred = false;
    } else if (word === "bin") token.lastIndex += Math.max(0, Number(digits ?? 0));
    else if (word !== undefined) control(word, digits === undefined ? undefined : Number(digits));
    else if (sign === "\\*") isStarred = true;
    else if (/^\\[\\{}]$/.test(sign)) write(sign.slice(1));
    else if (/^\\[\r\n]$/.test(sign)) control("par", undefined);
    else write(SIGNS.get(sign.slice(1)) ?? "");
  }
  flush();
  // Headers and footers can repeat by section and page side, so equal blocks are listed once.
  return [
    ...new Set(headers.end()),
    ...body.end(),
    ...notes.map(({ mark, flow }) => `${mark}: ${flow.end().join(" ")}`),
    ...new Set(footers.end()),
  ].join("\n\n");
}
