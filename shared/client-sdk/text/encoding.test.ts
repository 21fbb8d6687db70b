/*
 * Encodes known texts with iconv-lite and expects `decodeText` to find the encoding from the bytes
 * and, where they tell little, from the locale.
 */
import iconv from "iconv-lite";
import { expect, test } from "vitest";
import { decodeText } from "./encoding.ts";

const TEXTS: Readonly<Record<string, readonly string[]>> = {
  gb18030: ["地区,销售额\n华东,100", "ID,状态\n1,OK", "茶", "客户", "A股,T恤\nVIP客户,3", "编号;部门;金额"],
  "windows-1252": [
    "Müller",
    "Größe",
    "I don’t know",
    "10 €",
    "5 µm\n3 m²",
    "é",
    "Region;Umsatz\nÖsterreich;10",
  ],
  "windows-1250": ["Příliš žluťoučký kůň", "Łódź", "Gdańsk;Poznań;Paweł", "Kőszeg;ügyfél;Győr"],
  "windows-1251": ["Москва;Привет"],
  shift_jis: ["東京,大阪", "お茶", "地域,売上高"],
  "euc-jp": ["売上と地域のまとめ"],
  "euc-kr": ["지역,매출", "서울"],
  big5: ["地區,銷售額\n臺北,100", "客戶名稱"],
};

test.each(Object.entries(TEXTS))(
  "a text in %s is read right in Chinese and in English",
  (encoding, texts) => {
    // Both locales must give the same text, so the bytes have to outweigh the reader's language.
    for (const text of texts)
      for (const locale of ["zh-CN", "en-US"] as const)
        expect(decodeText(iconv.encode(text, encoding), { locale })).toBe(text);
  },
);

test("what tells little is read in the reader's language", () => {
  const bytes = iconv.encode("고객", "euc-kr");
  expect(decodeText(bytes, { locale: "ko-KR" })).toBe("고객");
  // The first character that tells something comes after 18,002 bytes of the same line, far beyond
  // the sample's 2,000. It is found only because the sample starts shortly before it.
  const late = `[${"1,".repeat(9000)}"地区"]`;
  expect(decodeText(iconv.encode(late, "gb18030"), { locale: "en-US" })).toBe(late);
});

test("a damaged character costs no more than itself", () => {
  // 0xE8 opens a character of three bytes, but the next byte opens another. Strict UTF-8 fails
  // here, and the guess must still choose UTF-8.
  const damaged = Buffer.concat([Buffer.from("茶叶和咖啡，"), Buffer.from([0xe8]), Buffer.from("销售额")]);
  expect(decodeText(damaged)).toBe("茶叶和咖啡，\uFFFD销售额");
});
