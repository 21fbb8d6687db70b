/** Stores of conversations as people and agents hold them, made once and kept. */
import { existsSync, mkdirSync, renameSync, writeFileSync } from "node:fs";
import path from "node:path";
import { fileURLToPath } from "node:url";
import { openDatabase } from "../../src/host/workbench/store/index/database.ts";
import { applyProjectionCommit } from "../../src/host/workbench/store/index/projection.ts";
import { upsertIndex } from "../../src/host/workbench/store/index/summaries.ts";
import type { SessionFolder } from "../../src/host/workbench/store/folder.ts";
import { logPath } from "../../src/host/workbench/store/log/file.ts";
import {
  encodeEnvelope,
  STORE_VERSION,
  type SessionLogCommit,
  type SessionMetadata,
} from "../../src/host/workbench/store/log/format.ts";
import { createRandom, type Random } from "../../src/host/testing/random.ts";
import type { WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";

/** Raise it when the conversations are to be made anew. */
const EDITION = 1;
const CACHE = fileURLToPath(new URL("../../.cache/", import.meta.url));

/**
 * One turn from question to final answer takes 14 entries. A random conversation has 2 to 27
 * entries, so it may break off within a turn.
 */
const USUAL_HISTORY = 14;
const COMMIT_ENTRIES = 20;
/**
 * A fixed start, not the current time, keeps the timestamps the same whenever the store is made.
 */
const START = Date.UTC(2026, 0, 1);
const MINUTE = 60_000;

export const owner = { tenantId: "tenant", workspaceId: "workspace", actorId: "actor" };
export const longConversation = { id: "conversation-7000", length: 50_000 };
/** Occurs in one entry of one conversation. */
export const RARE_WORD = "zebrafish";
/** Occurs in every message. */
export const FREQUENT_WORD = "报告";

const HAN =
  "的一是在不了有和人这中大为上个国我以要他时来用们生到作地于出就分对成会可主发年动同工也能下过子说产种面而方后多定行学法所民得经十三之进着等部度家电力里如水化高自二理起小物现实加量都两体制机当使点从业本去把性好应开它合还因由其些然前外天政四日那社义事平形相全表间样与关各重新线内数正心反你明看原又么利比或但质气第向道命此变条只没结解问意建月公无系军很情者最立代想已通并提直题党程展五果料象员革位入常文总次品式活设及管特件长求老头基资边流路级少图山统接知较将组见计别她手角期根论运农指几九区强放决西被干做必战先回则任取据处队南给色光门即保治北造百规热领七海口东导器压志世金增争济阶油思术极交受联什认六共权收证改清己美再采转更单风切打白教速花带安场身车例真务具万每目至达走积示议声报斗完类八离华名确才科张信马节话米整空元况今集温传土许步群广石记需段研界拉林律叫且究观越织装影算低持音众书布复容儿须际商非验连断深难近矿千周委素技备半办青省列习响约支般史感劳便团往酸历市克何除消构府称太准精值号率族维划选标写存候毛亲快效斯院查江型眼王按格养易置派层片始却专状育厂京识适属圆包火住调满县局照参红细引听该铁价严";

/**
 * The fixed seed makes each list the same in every process, so the words in a store do not change
 * from one making to the next.
 */
function createWords(seed: number, count: number, make: (below: (limit: number) => number) => string) {
  const { below } = createRandom(seed);
  return Array.from({ length: count }, () => make(below));
}

/**
 * The lengths of these two lists, 18 and 9, are written out as limits where `english` is made: an
 * entry added here is not picked until its limit is raised. No entry contains a "z", so no made
 * word can be the rare one.
 */
const letters = ["b", "c", "d", "f", "g", "h", "l", "m", "n", "p", "r", "s", "t", "st", "tr", "ch", "v", "w"];
const vowels = ["a", "e", "i", "o", "u", "ea", "io", "er", "an"];
/**
 * `below(4) >> 1` turns 0 to 3 into 0, 0, 1, 1, so words have two or three characters with equal
 * chance.
 */
const chinese = createWords(1, 8000, (below) =>
  Array.from({ length: 2 + (below(4) >> 1) }, () => HAN[below(HAN.length)]).join(""),
);
const english = createWords(2, 8000, (below) =>
  Array.from({ length: 1 + below(3) }, () => `${letters[below(18)]}${vowels[below(9)]}`).join(""),
);

/**
 * About one sentence in four is English, with spaces between the words. The Chinese ones are
 * joined without any, so nothing marks where a word ends.
 */
const sentence = ({ pick, below }: Random, words: number) =>
  below(4) === 0
    ? `${Array.from({ length: words }, () => pick(english)).join(" ")}. `
    : `${Array.from({ length: words }, () => pick(chinese)).join("")}。`;

/**
 * Gives between one and `sentences` sentences of 4 to 15 words each.
 */
const prose = (random: Random, sentences: number) =>
  Array.from({ length: 1 + random.below(sentences) }, () => sentence(random, 4 + random.below(12))).join("");

const output = ({ pick, below }: Random, lines: number) =>
  Array.from(
    { length: 1 + below(lines) },
    () =>
      `src/${pick(english)}/${pick(english)}.ts:${below(900)}: ${pick(english)}(${pick(english)}, 0x${below(1e9).toString(16)})`,
  ).join("\n");

/**
 * The place within the turn decides the kind. Sequence 1 is the user's message, 2, 5, 8 and 11 are
 * thoughts, 14 is the final answer, the rest are tool calls, and 15 opens the next turn.
 */
function createEntry(random: Random, sequence: number, at: number): StructuredHistoryEntry {
  const place = (sequence - 1) % USUAL_HISTORY;
  if (place === 0) {
    return {
      sequence,
      at,
      kind: "user-message",
      messageId: `user-${sequence}`,
      text: `${FREQUENT_WORD}：${prose(random, 4)}`,
    };
  }
  // Has to be tested before the thoughts, because 13 % 3 is 1 as well and the final answer would
  // otherwise become a thought.
  if (place === USUAL_HISTORY - 1) {
    const text = `${FREQUENT_WORD}：${prose(random, 24)}`;
    return {
      sequence,
      at,
      kind: "agent-message",
      messageId: `agent-${sequence}`,
      messagePhase: "final_answer",
      text,
    };
  }
  if (place % 3 === 1) return { sequence, at, kind: "thought", text: prose(random, 5) };
  return {
    sequence,
    at,
    kind: "tool",
    toolCall: {
      id: `call-${sequence}`,
      name: "read_file",
      title: `read src/${random.pick(english)}.ts`,
      kind: "read",
      status: "completed",
      input: { path: `src/${random.pick(english)}.ts` },
      output: output(random, 24),
    },
  };
}

/**
 * The generator is seeded with the conversation's number, so a conversation is the same however
 * many others are made. Each draw depends on those before it: one added or moved changes what
 * follows, which calls for a new edition.
 */
function writeConversation(folder: SessionFolder, number: number, ownerScope: WorkbenchOwnerScope): void {
  const random = createRandom(number);
  const id = `conversation-${number}`;
  // Conversations start 50 minutes apart, in the order of their numbers; number 7000 begins about
  // 243 days after the first.
  const createdAt = START + number * 50 * MINUTE;
  // Only the one long conversation has a fixed length, so a store contains it only if more than
  // 7000 are made.
  const length =
    id === longConversation.id ? longConversation.length : 2 + random.below(2 * USUAL_HISTORY - 2);
  const entries = Array.from({ length }, (_, index) =>
    createEntry(random, index + 1, createdAt + index * 1000),
  );
  // The entry with the rare word comes after the regular ones, and a store has it only if more
  // than 3000 conversations are made.
  if (number === 3000) {
    entries.push({
      sequence: length + 1,
      at: createdAt + length * 1000,
      kind: "thought",
      text: `About the ${RARE_WORD}.`,
    });
  }
  const metadata: SessionMetadata = {
    schemaVersion: 2,
    protocolSource: "acp",
    id,
    mcpServerIds: [],
    executionLocation: "local",
    workspaceId: ownerScope.workspaceId,
    ownerScope,
    directory: `/home/user/${random.pick(english)}`,
    directoryBookmark: `/home/user/${random.pick(english)}`,
    directoryBinding: "project",
    title: sentence(random, 3 + random.below(4)).slice(0, -1),
    titleStatus: "generated",
    prompt: entries[0]?.kind === "user-message" ? entries[0].text : "",
    approvalPolicy: "on-request",
    state: "completed",
    createdAt,
    updatedAt: createdAt + entries.length * 1000,
  };

  const lines = [
    encodeEnvelope({
      type: "session",
      version: STORE_VERSION,
      id,
      workspaceId: ownerScope.workspaceId,
      createdAt,
    }),
  ];
  // Counts bytes, as the encoded lines are buffers. The first commit begins right after the header
  // line.
  let offset = lines[0]?.length ?? 0;
  // The revision given here must be that of the last commit below: 27 entries make two commits,
  // and the second has revision 2.
  upsertIndex(folder, metadata, Math.ceil(entries.length / COMMIT_ENTRIES));
  // With 27 entries the second pass has `start` 20 and `end` 27: revision 2, a history length of
  // 27 and changes at the indexes 20 to 26.
  for (let start = 0; start < entries.length; start += COMMIT_ENTRIES) {
    const end = Math.min(start + COMMIT_ENTRIES, entries.length);
    const commit: SessionLogCommit = {
      type: "commit",
      version: STORE_VERSION,
      revision: start / COMMIT_ENTRIES + 1,
      metadata,
      historyLength: end,
      historyChanges: entries.slice(start, end).map((entry, at) => ({ index: start + at, entry })),
      outputsChanged: false,
    };
    const line = encodeEnvelope(commit);
    // The projection gets the line without its last byte, and the offset at which the line begins.
    // The offset may therefore move on only afterwards, and then by the full length.
    applyProjectionCommit(folder, id, commit, line.subarray(0, -1), offset);
    lines.push(line);
    offset += line.length;
  }
  // The lines are written in the order in which their offsets were counted; any other order would
  // make the offsets in the index point to the wrong places.
  writeFileSync(logPath(folder.logs, id), Buffer.concat(lines));
}

/** Adds conversations to a store that nobody has open. */
export function writeConversations(root: string, count: number, ownerScope: WorkbenchOwnerScope): void {
  console.log(`Making ${count} conversations …`);
  mkdirSync(path.join(root, "logs-v1"), { recursive: true });
  const folder = openDatabase(root, (code, failure) => console.error(code, failure));
  // One transaction for all conversations, without waiting for the disk, saves a sync for each.
  // After a crash the store may be unusable, which is acceptable only because it can be made
  // again.
  folder.database.exec("PRAGMA synchronous = OFF; BEGIN");
  for (let number = 0; number < count; number += 1) writeConversation(folder, number, ownerScope);
  folder.database.exec("COMMIT");
  folder.database.close();
}

/** Creates a store with the given number of conversations, or reuses the last one, and returns its folder. */
export function prepareConversations(count: number): string {
  // Edition and count are both in the name, so a change to either leads to a new folder and leaves
  // the old one alone.
  const root = path.join(CACHE, `conversations-${EDITION}-${count}`);
  // The folder's existence is enough to show that it is complete, because it gets this name only
  // after everything has been written.
  if (existsSync(root)) return root;
  // The process id keeps two processes from writing into the same folder. It lies beside its final
  // place, so the rename stays within one file system.
  const unfinished = `${root}.${process.pid}`;
  writeConversations(unfinished, count, owner);
  renameSync(unfinished, root);
  return root;
}
