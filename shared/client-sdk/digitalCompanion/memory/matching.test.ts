import { expect, test } from "vitest";
import type { DigitalCompanionMemory } from "./items.ts";
import { comparedWithForgotten, forgottenWords } from "./matching.ts";

const FORGOTTEN_AT = Date.parse("2026-05-04T08:00:00.000Z");

const compare = (content: string, text: string, saidAt: number) =>
  comparedWithForgotten([
    forgottenWords({
      id: "f",
      content,
      updatedAt: new Date(FORGOTTEN_AT).toISOString(),
    } as DigitalCompanionMemory),
  ])(text, saidAt);

test.each([
  ["Our hourly rate is 90 euros", "Our hourly rate is 95 euros now"],
  ["The weekly report goes out on friday", "The weekly report goes out on Monday"],
  ["Offers are checked by Noor before they go out", "Offers are checked by Milan before they go out"],
  ["A training day has six hours", "A training day has five hours"],
  ["我们的时薪是90欧元", "我们的时薪现在是95欧元"],
  ["周报每周五发给王芳", "周报每周一发给王芳"],
  ["报价由王芳审核后发出", "报价由李明审核后发出"],
  ["培训日的价格是九百欧元", "培训日的价格是一千一百欧元"],
  ["当社の時間単価は90ユーロです", "当社の時間単価は95ユーロになりました"],
  ["週報は毎週金曜日に送ります", "週報は毎週月曜日に送ります"],
  ["見積書は田中さんが確認します", "見積書は鈴木さんが確認します"],
  ["研修は東京の本社で行います", "研修は大阪の本社で行います"],
  ["우리 시간당 요금은 90유로입니다", "우리 시간당 요금은 이제 95유로입니다"],
  ["주간 보고서는 금요일에 보냅니다", "주간 보고서는 월요일에 보냅니다"],
  ["견적서는 김민수 씨가 확인합니다", "견적서는 박지훈 씨가 확인합니다"],
  ["교육은 서울 본사에서 진행합니다", "교육은 부산 본사에서 진행합니다"],
])("after %j was forgotten, %j is a new fact", (content, changed) => {
  expect(compare(content, changed, FORGOTTEN_AT + 1).isRepeated).toBe(false);
  // Said before, it may be what was to be forgotten.
  expect(compare(content, content, FORGOTTEN_AT - 1).isRepeated).toBe(true);
});

test.each([
  ["Our hourly rate is 90 euros", "The hourly rate of 90 euros applies"],
  ["My salary is 5,000 euros a month", "Salary: 5000 euros a month"],
  ["The vault opens with PLUMTREE", "PLUMTREE opens the vault"],
  ["My dentist is Dr. Ohm", "Dr. Ohm is the user's dentist"],
  ["The report goes out on Fridays", "On Friday the report goes out"],
  ["我们的时薪是90欧元", "用户的时薪是90欧元"],
  ["金库的密语是梅树", "用户说：金库的密语是梅树"],
  ["当社の時間単価は90ユーロです", "時間単価は90ユーロ"],
  ["우리 시간당 요금은 90유로입니다", "시간당 요금은 90유로입니다"],
])("%j stays forgotten when it is said as %j", (content, repeated) => {
  expect(compare(content, repeated, FORGOTTEN_AT + 1).isRepeated).toBe(true);
});
