/** What the signs of symbol fonts look like, from each font's first code on. Mere decoration is left out. */
const FONTS: Readonly<Record<string, readonly (readonly [first: number, signs: string])[]>> = {
  symbol: [
    [0x21, "!∀#∃%&∋()∗+,−./0123456789:;<=>?≅ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ[∴]⊥_‾αβχδεφγηιϕκλμνοπθρστυϖωξψζ{|}∼"],
    [0xa0, "€ϒ′≤⁄∞ƒ♣♦♥♠↔←↑→↓°±″≥×∝∂•÷≠≡≈…⏐⎯↵ℵℑℜ℘⊗⊕∅∩∪⊃⊇⊄⊂⊆∈∉∠∇®©™∏√⋅¬∧∨⇔⇐⇑⇒⇓◊〈®©™∑"],
  ],
  wingdings: [
    [0x28, "☎✆✉"],
    [0x45, "☜☞☝☟"],
    [0x4a, "☺😐☹"],
    [0x6c, "●"],
    [0x6e, "■☐"],
    [0x75, "◆❖"],
    [0x81, "①②③④⑤⑥⑦⑧⑨⑩"],
    [0x8c, "❶❷❸❹❺❻❼❽❾❿"],
    [0x9f, "•"],
    [0xa7, "▪☐"],
    [0xab, "★"],
    [0xd8, "➢"],
    [0xdf, "←→↑↓↖↗↙↘⬅➔⬆⬇"],
    [0xef, "⇦⇨⇧⇩⬄⇳"],
    [0xfb, "✗✓☒☑"],
  ],
  "wingdings 2": [
    [0x4f, "✗✓☒☑☒"],
    [0xa3, "☐"],
  ],
};

/** Where office files put a symbol font's own codes. All others are those of characters. */
export const SYMBOL_CODES = 0xf000;

export function symbolSign(font: string, code: number): string | undefined {
  const place = code - SYMBOL_CODES;
  if (!(place >= 0 && place <= 0xff))
    return code > 0x20 && code <= 0x10ffff ? String.fromCodePoint(code) : undefined;
  const [first = 0, signs = ""] = FONTS[font.toLowerCase()]?.findLast(([start]) => start <= place) ?? [];
  return Array.from(signs)[place - first];
}

const signFrom = (sign: string, ...fonts: readonly string[]) =>
  fonts.map((font) => symbolSign(font, sign.charCodeAt(0))).find(Boolean) ?? sign;

/** Codes that only fonts of icons have, as web pages and CVs do for a phone or a house. */
const ICONS = /[\uF001-\uF01F\uF09B\uF100-\uF5FF]/;

/** For a text that doesn't name its fonts, as a PDF's: lists begin with one font's signs, formulas hold the other's. */
export function withLikelySigns(given: string): string {
  // Word's usual bullet, which no font of icons has.
  const text = given.replaceAll("\uF0B7", "•");
  if (ICONS.test(text)) return text;
  return (
    text
      // LibreOffice stores the bullets of slides so.
      .replaceAll("\uF095", "●")
      .replace(/(?<=^ *)[\uF021-\uF0FF]|[\uF0A7\uF0A8\uF0D8-\uF0FF]/gm, (sign) =>
        signFrom(sign, "wingdings", "symbol"),
      )
      .replace(/[\uF021-\uF0FF]/g, (sign) => signFrom(sign, "symbol"))
  );
}
