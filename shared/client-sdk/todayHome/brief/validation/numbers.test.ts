/*
 * Checks, against one source at a time, that an explanation may restate or work out amounts but
 * not invent them. Each row holds the source, a text that follows from it and a text that doesn't.
 */
import { expect, test } from "vitest";
import { createForeignAmountTest } from "./numbers.ts";

// Some rows only rewrite a number across languages, separators or scales; others need reckoning.
// 300 a head for 80 people is 24,000, told as "2.4 万元", and $40 a month times 12 is $480. In the
// last row the sums differ by 2,470.15, which "some $2,500" may round, and their ratio gives about
// 25.03%, told as 25%. Its invented text repeats the correct 25%: one foreign amount is enough to
// reject the whole text.
test.each([
  ["Das Angebot liegt bei 12.500 €", "It comes to €12,500", "It comes to €12.50"],
  ["Über 1.250,50 €, Anzahlung €4.500", "€1,250.50, €4,500 down", "€4.50 down"],
  ["€1.234 billion, or €0.125 a head", "€1,234 million, €0.125 each", "€125 each"],
  ["Sales fell in the second half, I said it twice", "Sales fell", "Sales fell by 50%"],
  ["Two and a half million euros", "€2.5 million", "50% of it"],
  ["Ten cents a page", "€0.10 a page", "€1,000 a page"],
  ["Das Angebot liegt bei 12,5 Tsd. Euro", "It comes to €12,500", "It comes to €125,000"],
  ["Der Umsatz stieg um 8,5 Prozent auf 2,3 Millionen Euro", "上涨 8.5%，达 230 万欧元", "上涨 85%"],
  ["The deposit is £450, the rest £1,050", "Insgesamt 1.500 £", "Insgesamt 1.600 £"],
  ["Bahn 89,90 €, Hotel 240 €", "Zusammen 329,90 €", "Zusammen 339,90 €"],
  ["Die Miete steigt von 1.800 auf 1.950 Euro", "It rises by €150", "It rises by €250"],
  ["Anbei die Rechnung über 3,48 €", "€3.48", "€348"],
  ["Die Spende beträgt fünftausend Euro", "€5,000", "€50,000"],
  ["Rabatt von zehn Prozent", "10% off", "20% off"],
  ["Der Auftrag über 18 TEUR ist durch", "€18,000", "€18 million"],
  ["Budget is around 20-25k", "$20,000 to $25,000", "$250,000"],
  ["It should say 1.4m", "Es sind 1,4 Mio. €", "Es sind 14 Mio. €"],
  ["Wir haben 500.000 Nutzer", "half a million users", "half a billion users"],
  ["Budget: 1.000.000 €", "eine Million Euro", "three million euros"],
  ["数百万人受影响", "Millions are affected", "Billions are affected"],
  ["Die Hälfte der Plätze ist weg", "50% are gone", "80% are gone"],
  ["Two thirds have renewed", "67% have renewed", "76% have renewed"],
  ["三分之二的客户已经续约", "67% have renewed", "76% have renewed"],
  ["One in five customers complains", "20% complain", "50% complain"],
  ["3 of 5 teams have delivered", "60% have delivered", "90% have delivered"],
  ["报名人数翻了一番", "增长 100%", "增长 300%"],
  ["打八折，原价 1500 元", "现价 1200 元", "现价 800 元"],
  ["The key rate falls by 25 basis points", "down 0.25%", "down 25%"],
  ["The licence is $40 per month", "$480 a year", "$4,800 a year"],
  ["人均 300，预计 80 人", "总预算 2.4 万元", "总预算 24 万元"],
  ["$12,340.17 in April, up from $9,870.02", "up 25%, some $2,500 more", "up 25%, some $3,500 more"],
])("of “%s”, a card may tell “%s”, not “%s”", (source, told, invented) => {
  // True means foreign, so the text that follows must give false and the invented one true. A test
  // that accepted or refused everything would fail each row.
  expect([told, invented].map(createForeignAmountTest(source).isInExplanation)).toEqual([false, true]);
});
