import { expect, test } from "vitest";
import { asksToStop, corrects, stopsFirst } from "./followups.ts";

test("“Stop!” is known in all languages, and nothing that says more", () => {
  const stops = `Stop!|stop it, please|Please stop.|Never mind|Oh, forget it, thanks|Wait, stop!
    |停！|先停一下|算了|不用了，谢谢|等等，先别写|别发了！|やめてください|그만해!
    |Stop! Don't send it!|算了算了|还是算了吧|算了，不用了|停！别发！|暂停一下|停止生成`.split("|");
  const isStop = (text: string, more = {}) => asksToStop({ text, files: [], ...more }, ["Write to the bank"]);
  expect(stops.filter((text) => !isStop(text))).toEqual([]);
  const others = [
    "Stop the newsletter",
    "When does the bus stop?",
    "取消明天的会议",
    "Stop after page 3",
    "No, to Meier!",
    "Wait",
    "别改标题",
    "不用写日期",
    "算一下",
    "Never mind the typos, just send it",
    "不用了，直接发给王总",
    "Stop! That's the wrong file",
    "Stop.png is the picture",
    "",
  ];
  expect(others.filter((text) => isStop(text))).toEqual([]);
  expect(isStop("Stop", { files: ["sign.png"] })).toBe(false);
  expect(isStop("Cancel it", { quoted: "I'll remind you tomorrow at 9" })).toBe(false);
  expect(isStop("Cancel it", { quoted: "Write to the bank" })).toBe(true);
  const more = ["Stop! That's the wrong file", "停！发错了", "Wait, stop it. To Meier!"];
  const first = (text: string) => stopsFirst({ text, files: [] }, []);
  expect(more.filter((text) => !first(text))).toEqual([]);
  expect([...stops, ...others].filter(first)).toEqual(["Stop! That's the wrong file"]);
});

test("a correction is known by its beginning", () => {
  const corrections =
    `No, to Meier!|Sorry, I meant Friday|I mean the blue one|Actually, make it 25|Wait: not yet
    |Never mind, I have found it|Don't send it to Bob|算了，我自己来|先别发给他|不用了，直接发给王总
    |不对，是给王总|不，周六的|写错了，是25把|我说的是周日|应该是王总|改成25把|いや、金曜日です|아니, 금요일이야`.split(
      "|",
    );
  expect(corrections.filter((text) => !corrects(text))).toEqual([]);
  const others = [
    "No",
    "Now the offer",
    "Note: it rains",
    "What is the time?",
    "不",
    "改一下标题",
    "好的",
    "谢谢",
    "算了",
  ];
  expect(others.filter(corrects)).toEqual([]);
});
