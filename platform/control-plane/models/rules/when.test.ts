/*
 * Feeds phrases in Chinese, English, Japanese and Korean to readWhen and compares the whole
 * result, so a field that is read without having been said fails a case just as a missed one does.
 */
import { expect, test } from "vitest";
import { readWhen, type When } from "./when.ts";

// A bare hour needn't mean the morning: 三点 gives 15:00, while 九点 stays 09:00. 下下个 gives inWeeks 2,
// and 这周 leaves the field out.
test.each<[string, When]>([
  ["明天下午三点半", { time: "15:30", inDays: 1 }],
  ["九点", { time: "09:00" }],
  ["三点", { time: "15:00" }],
  ["每天早上八点一刻", { time: "08:15", recurrence: "DAILY" }],
  ["每周五14:30", { time: "14:30", weekDay: 5, recurrence: "WEEKLY" }],
  ["下周三上午九点", { time: "09:00", weekDay: 3, inWeeks: 1 }],
  ["下下个星期一10点", { time: "10:00", weekDay: 1, inWeeks: 2 }],
  ["这周三九点", { time: "09:00", weekDay: 3 }],
  ["next wednesday at nine", { time: "09:00", weekDay: 3, inWeeks: 1 }],
  ["来週の水曜日9時に", { time: "09:00", weekDay: 3, inWeeks: 1 }],
  ["다음 주 수요일 9시에", { time: "09:00", weekDay: 3, inWeeks: 1 }],
  ["半小时后", { inMinutes: 30 }],
  ["十二分钟后", { inMinutes: 12 }],
  ["at nine", { time: "09:00" }],
  ["tomorrow at 7:30 pm", { time: "19:30", inDays: 1 }],
  ["every monday at 9 am", { time: "09:00", weekDay: 1, recurrence: "WEEKLY" }],
  ["in an hour", { inMinutes: 60 }],
  ["in half an hour", { inMinutes: 30 }],
  ["明日9時半に", { time: "09:30", inDays: 1 }],
  ["午後3時15分", { time: "15:15" }],
  ["10分後に", { inMinutes: 10 }],
  ["내일 오후 3시 30분에", { time: "15:30", inDays: 1 }],
  ["20분 후에", { inMinutes: 20 }],
  ["tomorrow", { inDays: 1 }],
])("%s", (words, when) => {
  expect(readWhen(words)).toEqual(when);
});
