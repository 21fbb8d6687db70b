/*
 * Gathers recent conversations from all providers into one snapshot with a status for each
 * provider and counts of what was read. The providers run side by side: Cursor comes from its
 * database, Codex from its database and otherwise its folder, the rest from files below their
 * folders. Each file is read within a byte limit and goes through parseTodayAgentTranscript. The
 * counters in collectAgentSources are shared by all these runs, and a provider's failure ends only
 * its own part.
 */
import { stat } from "node:fs/promises";
import path from "node:path";
import {
  TODAY_DESKTOP_AGENT_PROVIDERS,
  type TodayAgentConversation,
  type TodayAgentProviderId,
  type TodayAgentProviderStatus,
  type TodayAgentSourceSnapshot,
} from "@corvane/client-sdk/todayHome/brief/agentSources.ts";
import { isRecord, parseJson } from "@corvane/client-sdk/validation/values.ts";
import { readCodexThreads, readCursor } from "./databases.ts";
import { readBounded, recentFiles, type RecentFile } from "./files.ts";
import { parseTodayAgentTranscript, sourceIdentifier } from "./transcript.ts";

/**
 * More files than conversations are allowed, since a file may yield no conversation. Both limits
 * hold for each provider, not for the snapshot.
 */
const MAX_FILES = 16;
const MAX_CONVERSATIONS = 12;
const TAIL_BYTES = 1_000_000;
const HEAD_BYTES = 128_000;
const CHAT_FILE_BYTES = 1_500_000;
const MAX_CHAT_MESSAGES = 12;

interface Folder {
  readonly root: string;
  readonly depth: number;
  readonly accepts: (relativePath: string) => boolean;
}

const isTranscript = (file: string) => file.endsWith(".jsonl");
/**
 * Cursor is left out because its conversations come from a database alone. The roots are relative
 * to the member's home.
 */
const FOLDERS: Readonly<Record<Exclude<TodayAgentProviderId, "cursor">, Folder>> = {
  "claude-code": { root: ".claude/projects", depth: 1, accepts: isTranscript },
  codex: { root: ".codex/sessions", depth: 3, accepts: isTranscript },
  qoder: { root: ".qoder/projects", depth: 2, accepts: isTranscript },
  "gemini-cli": {
    root: ".gemini/tmp",
    depth: 2,
    // A folder must come before chats: "x/chats/session-1.json" is accepted,
    // "chats/session-1.json" is not.
    accepts: (file) => /^.+\/chats\/session-[^/]*\.json$/.test(file),
  },
  workbuddy: { root: ".workbuddy/projects", depth: 1, accepts: isTranscript },
  codebuddy: { root: ".codebuddy/projects", depth: 1, accepts: isTranscript },
};

/** Gemini's chat as the lines that the other agents write. */
function linesOfChat(text: string): string {
  const chat = parseJson(text);
  const messages = isRecord(chat) && Array.isArray(chat["messages"]) ? chat["messages"] : [];
  const speakers = new Map<unknown, string>([
    ["user", "user"],
    ["gemini", "assistant"],
  ]);
  // The last twelve are taken before the filter, so messages of other types use up places: with 5
  // info messages among them, 7 lines remain.
  return messages
    .slice(-MAX_CHAT_MESSAGES)
    .flatMap((message) => {
      const role = isRecord(message) && speakers.get(message["type"]);
      if (!role) return [];
      const { timestamp, id, content } = message;
      return JSON.stringify({ timestamp, message: { id, role, content } });
    })
    .join("\n");
}

/** What the member discussed with other coding agents lately. It reads only, and never fails as a whole. */
export async function collectAgentSources(home: string, now: number): Promise<TodayAgentSourceSnapshot> {
  let examined = 0;
  let bytes = 0;
  let truncated = 0;

  // Counts before it reads, so a read that fails is counted too. A file of 3,000,000 bytes adds
  // 1,000,000 to the bytes and one to the truncated.
  function readTail(file: string, size: number): Promise<Buffer> {
    examined += 1;
    bytes += Math.min(size, TAIL_BYTES);
    truncated += Number(size > TAIL_BYTES);
    return readBounded(home, file, TAIL_BYTES, "end");
  }

  async function readChat({ path: file, size }: RecentFile): Promise<string> {
    // A chat is one JSON document, and a part of it could not be parsed. A larger one is therefore
    // left out whole: it counts as truncated but not as examined.
    if (size > CHAT_FILE_BYTES) {
      truncated += 1;
      return "";
    }
    examined += 1;
    bytes += size;
    return linesOfChat((await readBounded(home, file, CHAT_FILE_BYTES)).toString());
  }

  async function readFile(provider: TodayAgentProviderId, file: RecentFile) {
    const id = sourceIdentifier(file.path);
    const parse = (text: string | Buffer) =>
      parseTodayAgentTranscript(text, provider, id, new Date(file.modifiedAt).toISOString());
    if (provider === "gemini-cli") return parse(await readChat(file));
    const tail = await readTail(file.path, file.size);
    // A long session may end in records of tools: the member's request is at its beginning.
    const known = parse(tail);
    if (known) return known;
    const head = await readBounded(home, file.path, HEAD_BYTES);
    // The head goes first to keep the order of the session. The line break keeps its last line,
    // which may be cut off, from running into the first line of the tail.
    return parse(Buffer.concat([head, Buffer.from("\n"), tail]));
  }

  async function conversationsOf(provider: TodayAgentProviderId): Promise<TodayAgentConversation[]> {
    if (provider === "cursor") return readCursor(home, (count) => (examined += count));
    // A database that is missing or cannot be read counts as an empty one, and the session files
    // are then searched instead.
    const conversations =
      provider === "codex"
        ? await readCodexThreads(home, now, MAX_CONVERSATIONS, async (file) => {
            const { size } = await stat(file);
            return readTail(file, size);
          }).catch(() => [])
        : [];
    if (conversations.length > 0) return conversations;
    const { root, depth, accepts } = FOLDERS[provider];
    for (const file of recentFiles(path.join(home, root), depth, accepts, MAX_FILES)) {
      const conversation = await readFile(provider, file);
      if (conversation) conversations.push(conversation);
      // Stops before the next file is opened, so the counters cover only files that were needed.
      if (conversations.length >= MAX_CONVERSATIONS) break;
    }
    return conversations;
  }

  const conversations: TodayAgentConversation[] = [];
  // Each callback turns its own failure into a status, so Promise.all does not reject and the
  // statuses keep the order of the provider list.
  const providers = await Promise.all(
    TODAY_DESKTOP_AGENT_PROVIDERS.map(async ({ id }): Promise<TodayAgentProviderStatus> => {
      const status = { id, enabled: true, conversations: 0, memories: 0 } as const;
      try {
        const found = await conversationsOf(id);
        conversations.push(...found);
        const updatedAt = found[0]?.updatedAt;
        return {
          ...status,
          status: "ready",
          conversations: found.length,
          ...(updatedAt !== undefined && { updatedAt }),
        };
      } catch (failure) {
        // Any other failure of Cursor, such as a table that its database lacks, means a form that
        // cannot be read here.
        if ((failure as NodeJS.ErrnoException).code === "ENOENT") return { ...status, status: "not-found" };
        return { ...status, status: id === "cursor" ? "unsupported" : "failed" };
      }
    }),
  );
  // Providers finish in no fixed order, so the sort alone decides it. ISO times in UTC compare
  // correctly as text, and a conversation without a time counts as "" and comes last.
  const time = ({ updatedAt = "" }: TodayAgentConversation) => updatedAt;
  conversations.sort((one, other) => (time(one) === time(other) ? 0 : time(one) < time(other) ? 1 : -1));
  return {
    providers,
    conversations,
    memories: [],
    coverage: {
      purpose: "brief",
      conversationsExamined: examined,
      conversationsSelected: conversations.length,
      memoriesExamined: 0,
      memoriesSelected: 0,
      memoryCharactersRead: 0,
      memoryCharactersSelected: 0,
      transcriptBytesRead: bytes,
      truncatedTranscripts: truncated,
      userCharactersSelected: conversations.reduce((sum, { userExcerpt }) => sum + userExcerpt.length, 0),
    },
  };
}
