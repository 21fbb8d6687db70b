/*
 * Fills a workspace with five meetings through the control plane's own store, some of them with a
 * transcript, minutes, a question and notes. The constants form one conversation: the lines give
 * the utterances, and the minutes, question and citations point back at the same seconds. For each
 * meeting a record is created first and its synthetic sound is appended under the new id. The rows
 * that belong to a meeting go in last, in one transaction, because they need that id. Counters on
 * the meeting records are set by hand and must agree with the rows inserted.
 */
import type {
  MeetingMinutes,
  MeetingQuestion,
  MeetingUtterance,
} from "@corvane/client-sdk/meetings/records.ts";
import { MEETING_SAMPLE_RATE } from "@corvane/client-sdk/meetings/records.ts";
import {
  createMeeting,
  meetingSounds,
  type MeetingFields,
} from "../../../platform/control-plane/meetings/store.ts";
import type { WorkspaceCaller } from "../../../platform/control-plane/module.ts";
import type { SignedInApplication } from "../../support/signedInApplication.ts";

/**
 * The seconds count from the start of the meeting. The optional fourth entry becomes
 * `relatedQuestions` on the utterance.
 */
type Line = readonly [seconds: number, speaker: string, text: string, questions?: readonly string[]];

/**
 * Keep the seconds ascending, since each line ends where the next begins. The minutes and
 * citations repeat these times in milliseconds, so moving a line means changing them too: the
 * decision at 53_000 is the line at 53.
 */
const LINES: readonly Line[] = [
  [2, "李雷", "今天先过 Q1 的渠道预算，再看 Northwind 的续约。"],
  [9, "陈静", "线上投放去年是 240 万，我建议提高到 320 万，差额从展会预算里出。"],
  [19, "陈静", "Q4 线上获客成本是 186 元，比展会低 41%。"],
  [27, "李雷", "展会那边我不反对减，但是要留两场给老客户。去年苏州那一场，签回来的单子比线上一个季度还多。"],
  [
    40,
    "Maya Okafor",
    "Agreed. For the overseas partners the Suzhou fair is the only time we meet them in person. I would rather cut the two smaller ones.",
  ],
  [53, "陈静", "那就定两场，苏州和广州。省下来的 80 万全部转到线上投放。"],
  [61, "陈静", "抖音本地生活我还没有算进去，下周三之前给大家一个测算。", ["本地生活为什么要单独测算？"]],
  [72, "李雷", "好，测算出来先发给我，我和财务对一下口径。"],
  [80, "发言人 4", "不好意思，刚才声音断了。我补充一句 Northwind 的事，他们的法务昨天回了邮件。"],
  [
    91,
    "Maya Okafor",
    "Yes, they accept the three percent if we keep sixty days. The open point is the liability cap in clause seven.",
  ],
  [103, "陈静", "两倍合同额太高了，我们的惯例是一倍。"],
  [109, "李雷", "法务 1 月 8 日前答复，我同步给 Maya。"],
];

/**
 * `seq` counts from 1, while the array counts from 0. An utterance ends 400 ms before the next
 * starts, so the first runs from 2000 to 8600. The last has no successor and is given 8 seconds:
 * (109 + 8) * 1000 - 400 = 116_600, which stays inside the 118 seconds of sound.
 */
const utterances: readonly MeetingUtterance[] = LINES.map(
  ([seconds, speaker, text, relatedQuestions], index) => ({
    seq: index + 1,
    startMs: seconds * 1000,
    endMs: (LINES[index + 1]?.[0] ?? seconds + 8) * 1000 - 400,
    text,
    jobId: "1",
    speakerId: speaker,
    speakerLabel: speaker,
    ...(relatedQuestions && { relatedQuestions }),
  }),
);

/**
 * `resultVersion` matches the one set on the meeting record that these minutes are stored for, and
 * `summary` doubles as its preview text.
 */
const minutes: MeetingMinutes = {
  resultVersion: 1,
  createdAt: "2026-12-24T07:00:00.000Z",
  summary: "线上投放提高到 320 万，展会减为两场。Northwind 续约还差赔偿上限一条，法务 1 月 8 日前答复。",
  discussion: {
    title: { text: "讨论" },
    topics: [
      {
        groupTitle: "渠道预算",
        heading: "结论",
        text: "线上投放从 240 万提高到 320 万，差额由展会预算调出。",
        startMs: 9000,
      },
      {
        groupTitle: "渠道预算",
        heading: "依据",
        text: "Q4 线上获客成本 186 元，比展会低 41%。",
        startMs: 19_000,
      },
      {
        groupTitle: "渠道预算",
        heading: "未定",
        text: "抖音本地生活是否单列，等陈静的测算。",
        startMs: 61_000,
      },
      {
        groupTitle: "Northwind 续约",
        heading: "Pricing",
        text: "Northwind accepts a 3% rise if payment terms stay at 60 days.",
        startMs: 91_000,
      },
      {
        groupTitle: "Northwind 续约",
        heading: "分歧",
        text: "第 7 条的赔偿上限，对方要求两倍合同额。",
        startMs: 103_000,
      },
    ],
  },
  decisions: [{ text: "展会只保留苏州和广州两场", startMs: 53_000 }],
  tasks: [
    { text: "给出抖音本地生活的测算", owner: "陈静", due: "2026-12-30", startMs: 61_000 },
    { text: "答复赔偿上限", owner: "法务", due: "2027-01-08", startMs: 109_000 },
  ],
};

/**
 * The citations quote by index: `seq` 4 is `LINES[3]`, `seq` 5 is `LINES[4]`. A line inserted
 * above them shifts both. The id is drawn once, when the module loads, so a second seeding in the
 * same process reuses it under another meeting.
 */
const question: MeetingQuestion = {
  id: crypto.randomUUID(),
  question: "展会为什么留下苏州？",
  state: "ANSWERED",
  answer: "因为老客户在那里签单最多，海外伙伴也**只有在苏州**才能当面见到。",
  citations: [
    { seq: 4, startMs: 27_000, text: LINES[3]?.[2] ?? "", speakerLabel: "李雷" },
    { seq: 5, startMs: 40_000, text: LINES[4]?.[2] ?? "", speakerLabel: "Maya Okafor" },
  ],
  createdAt: "2026-12-24T07:05:00.000Z",
};

/** Bursts at the pace of speech, up to that second. */
function speech(seconds: number): Buffer {
  // Two bytes for each 16-bit sample. The buffer starts as zeros, which is silence.
  const sound = Buffer.alloc(seconds * MEETING_SAMPLE_RATE * 2);
  for (let at = 0; at < sound.length / 2; at += 1) {
    const time = at / MEETING_SAMPLE_RATE;
    // The first sine opens and closes about every 0.7 seconds, and its negative half is cut to
    // silence, which leaves syllable-like bursts. The second is a slow gate that shuts for nearly
    // 4 seconds in every 19, first at about 12.2 seconds, so a short recording has no long pause.
    // The peak of 6000 stays well within the 16-bit range.
    const loudness = Math.max(0, Math.sin(time * 9)) * (Math.sin(time / 3) > -0.8 ? 6000 : 0);
    sound.writeInt16LE(Math.round(Math.sin(time * 1400) * loudness), at * 2);
  }
  return sound;
}

/** A finished meeting with all that comes of one, and others in the list. Answers the ids. */
export async function seedMeetings({ plane, workspace, actorId }: SignedInApplication) {
  // The assertion keeps the compiler from reporting a required property that this literal lacks,
  // so check here when `WorkspaceCaller` grows.
  const caller = {
    workspaceId: workspace.id,
    tenantId: workspace.tenantId,
    actorId,
    role: "OWNER",
  } as WorkspaceCaller;
  // The defaults describe a stopped meeting without any results. `add` lays the title, the sound
  // and its own changes over them.
  const fields: MeetingFields = {
    actorId,
    captureKeyHash: "",
    title: "",
    isTitled: true,
    locale: "zh-CN",
    epoch: 1,
    captureState: "STOPPED",
    transcribedSamples: 0,
    utteranceCount: 0,
    noteCount: 0,
    resultVersion: 0,
  };
  async function add(title: string, seconds: number, change: Partial<MeetingFields> = {}): Promise<string> {
    const samples = seconds * MEETING_SAMPLE_RATE;
    const sound = { lastSeq: 0, samples };
    // `change` is spread last, so it wins over the defaults and over the values computed here.
    const stored = { ...fields, title, sound, transcribedSamples: samples, ...change };
    const { id } = createMeeting(plane, caller, stored);
    // The whole sound goes in as a single chunk with `seq` 0, which is what `lastSeq` announces
    // above. Its length is twice `samples` in bytes.
    await plane
      .service(meetingSounds)
      .of(id)
      .append([{ seq: 0, content: speech(seconds) }]);
    return id;
  }
  await add("供应商电话会", 34, {
    location: { name: "静安办公室 3F", address: "上海市静安区南京西路 1266 号" },
  });
  // The one utterance counted here is the greeting inserted below.
  const live = await add("产品例会", 5, { captureState: "PAUSED", utteranceCount: 1 });
  const plain = await add("Weekly design sync with the Northwind team about the new onboarding", 42);
  await add("一对一：陈静", 18);
  // The counts must match what the transaction inserts: every entry of `utterances`, two notes and
  // one set of minutes. The 118 seconds leave room for the last utterance.
  const full = await add("华东区 Q1 渠道策略与 Northwind 续约评审", 118, {
    utteranceCount: utterances.length,
    noteCount: 2,
    minutesState: "READY",
    resultVersion: 1,
    previewKind: "SUMMARY",
    previewText: minutes.summary,
  });
  plane.transaction(() => {
    const greeting = { seq: 1, startMs: 0, endMs: 2000, text: "大家好，我们开始吧。", jobId: "1" };
    // No columns are named, so the values have to follow the table's column order. The text is
    // stored both by itself and inside the JSON.
    plane.sql
      .run`INSERT INTO meeting_utterances VALUES (${live}, 1, ${greeting.text}, ${JSON.stringify(greeting)})`;
    for (const utterance of utterances)
      plane.sql
        .run`INSERT INTO meeting_utterances VALUES (${full}, ${utterance.seq}, ${utterance.text}, ${JSON.stringify(utterance)})`;
    plane.sql.run`INSERT INTO meeting_minutes VALUES (${full}, ${JSON.stringify(minutes)})`;
    plane.sql
      .run`INSERT INTO meeting_questions (meeting_id, id, data) VALUES (${full}, ${question.id}, ${JSON.stringify(question)})`;
    // Both notes fall within the meeting: 58 seconds is during the talk about the fairs, 105
    // during the one about the liability cap.
    for (const [atMs, text] of [
      [58_000, "保留苏州和广州，其余展会取消"],
      [105_000, "问法务：一倍是不是底线？"],
    ] as const)
      plane.sql.run`INSERT INTO meeting_notes (meeting_id, id, text, at_ms, created_at)
        VALUES (${full}, ${crypto.randomUUID()}, ${text}, ${atMs}, ${Date.now()})`;
  });
  return { full, plain, live };
}
