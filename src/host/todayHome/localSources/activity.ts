/*
 * Collects signs of recent work from two sources, git histories of folders and the Windows list of
 * recent documents, and brings both into one shape. The folders are the opened ones and, where
 * others are allowed, those that Codex worked in. Each source has limits on count, time and age,
 * and a failure in one folder or source leaves the others standing. Results carry hashed paths as
 * ids and a sentence on how little they prove.
 */
import { execFile } from "node:child_process";
import { createHash } from "node:crypto";
import { lstat, readdir, realpath } from "node:fs/promises";
import path from "node:path";
import { promisify } from "node:util";
import { redactTodayAgentText } from "@corvane/client-sdk/todayHome/brief/agentText.ts";
import { isTodayBriefDocumentFile } from "@corvane/client-sdk/todayHome/briefFiles.ts";
import { isString } from "@corvane/client-sdk/validation/values.ts";
import { openForeignDatabase } from "../agentSources/databases.ts";

const WINDOW_MS = 7 * 24 * 60 * 60_000;
const CLOCKS_DIFFER_MS = 5 * 60_000;
const MAX_REPOSITORIES = 6;
const AT_A_TIME = 3;
const MAX_SUBJECT = 240;
const MAX_GIT_ENTRIES = 4;
const MAX_SHORTCUTS = 300;
const MAX_RECENT_SHORTCUTS = 30;
const MAX_DOCUMENTS = 6;

export interface LocalActivityOptions {
  readonly now?: number;
  /** Folders that the member has opened, as absolute paths. */
  readonly roots: readonly string[];
  /** Whether other folders may be looked at too. */
  readonly otherAccessible: boolean;
  readonly home: string;
  /** Reads where a Windows shortcut leads; without it there are no recent documents. */
  readonly readShortcutTarget?: (file: string) => string | undefined;
}

export interface LocalActivity {
  readonly id: string;
  readonly origin: string;
  readonly title: string;
  readonly updatedAt: string;
  /** Says what it proves, and what it doesn't. */
  readonly excerpt: string;
}

const keyOf = (file: string) => createHash("sha256").update(file).digest("hex").slice(0, 24);

async function codexFolders(home: string, since: number): Promise<string[]> {
  using database = await openForeignDatabase(home, ".codex/state_5.sqlite");
  // The time is compared in whole seconds, so the milliseconds of since are divided by 1000 and
  // rounded down. Grouping gives each folder once, the latest used first.
  const rows = database
    .prepare(
      `SELECT cwd FROM threads WHERE source IN ('cli', 'vscode', 'desktop') AND updated_at >= ?
       GROUP BY cwd ORDER BY max(updated_at) DESC LIMIT 12`,
    )
    .all(Math.floor(since / 1000));
  return rows.flatMap(({ cwd }) => (isString(cwd) && path.isAbsolute(cwd) ? cwd : []));
}

/** Reads what is there: a repository's own settings could have git start programs or ask a server for missing parts. */
function gitEnvironment(): NodeJS.ProcessEnv {
  // An inherited GIT_DIR, for one, would make git read another repository than the folder's.
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith("GIT_"));
  return {
    ...Object.fromEntries(inherited),
    GIT_OPTIONAL_LOCKS: "0",
    GIT_TERMINAL_PROMPT: "0",
    GIT_NO_LAZY_FETCH: "1",
    GIT_ALLOW_PROTOCOL: "none",
  };
}

const run = promisify(execFile);

async function gitHistory(folder: string, since: number, now: number): Promise<LocalActivity | undefined> {
  // lstat looks at the link itself, so a folder that is a symbolic link is refused. A missing one
  // throws, which the caller turns into no history.
  if (!(await lstat(folder)).isDirectory()) return undefined;
  // The final "." keeps to commits that touch this folder, which may lie deep in a repository.
  // Switching off fsmonitor and signatures keeps git from starting programs that the repository's
  // settings name. Running over 2.5 seconds or 32,000 characters of output rejects, and the folder
  // is left out.
  const { stdout } = await run(
    "git",
    [
      "--no-pager",
      "-c",
      "core.fsmonitor=false",
      "-C",
      folder,
      "log",
      "--no-show-signature",
      "-20",
      `--since=${new Date(since).toISOString()}`,
      "--format=%H%x09%cI%x09%s",
      "--",
      ".",
    ],
    { env: gitEnvironment(), timeout: 2500, maxBuffer: 32_000, windowsHide: true },
  );
  const commits = stdout
    .trim()
    .split(/\r?\n/)
    .flatMap((line) => {
      // A tab within the subject splits it too, so the rest is joined again with spaces. Empty
      // output gives one line with an empty hash, which fails the next test.
      const [hash = "", time = "", ...subject] = line.split("\t");
      // Hashes have 40 digits with SHA-1 and 64 with SHA-256. A commit may be dated up to five
      // minutes ahead; an unreadable time is NaN and fails the comparison.
      const isCommit = /^[0-9a-f]{40,64}$/.test(hash) && Date.parse(time) <= now + CLOCKS_DIFFER_MS;
      const text = redactTodayAgentText(subject.join(" ")).slice(0, MAX_SUBJECT).toWellFormed();
      return isCommit ? { time, line: `${time} | ${hash.slice(0, 12)} | ${text}` } : [];
    });
  const [newest] = commits;
  if (!newest) return undefined;
  // Says that the commits are real, but prove neither that the member wrote them nor that the work
  // was deployed or accepted.
  const proof = "以下是仓库的真实提交记录；不证明当前用户是作者，不等于已部署、已验收。";
  return {
    id: `local-git:${keyOf(path.resolve(folder))}`,
    origin: "Git",
    title: `${path.basename(folder)} · Git`,
    updatedAt: newest.time,
    excerpt: [proof, ...commits.map(({ line }) => line)].join("\n"),
  };
}

/**
 * Matches anywhere in the path, even within a word: tokenizer.docx is refused, and so is a
 * document in a folder named secrets.
 */
const SENSITIVE_PATH = /password|secret|credential|token|凭据|密码|密钥|令牌/i;

/**
 * Compares a whole first segment: from /a/docs, the file /a/docs2/x is "../docs2/x" and lies
 * outside, while a name such as "..notes" lies inside. On Windows, another drive gives an absolute
 * path.
 */
const isWithin = (root: string, file: string) => {
  const relative = path.relative(path.resolve(root), file);
  return !path.isAbsolute(relative) && relative.split(path.sep)[0] !== "..";
};

async function recentDocuments(
  { roots, otherAccessible, home }: LocalActivityOptions,
  readShortcutTarget: (file: string) => string | undefined,
  since: number,
  now: number,
): Promise<LocalActivity[]> {
  const folder = path.join(home, "AppData/Roaming/Microsoft/Windows/Recent");
  const entries = await readdir(folder, { withFileTypes: true });
  const shortcuts = entries
    .filter((entry) => entry.isFile() && /\.lnk$/i.test(entry.name))
    .slice(0, MAX_SHORTCUTS)
    .map(({ name }) => path.join(folder, name));
  // A shortcut that vanished gets NaN as its time, which fails both comparisons below.
  const dated = await Promise.all(
    shortcuts.map(async (file) => ({
      file,
      time: (await lstat(file).catch(() => undefined))?.mtimeMs ?? NaN,
    })),
  );
  const recent = dated
    .filter(({ time }) => time >= since && time <= now)
    .sort((one, other) => other.time - one.time)
    .slice(0, MAX_RECENT_SHORTCUTS);
  // Keyed by real path and filled from the newest shortcut on, so the first one found for a
  // document sets its time, and the order stays newest first.
  const documents = new Map<string, LocalActivity>();
  for (const { file, time } of recent) {
    try {
      const target = readShortcutTarget(file);
      const isDocument =
        target !== undefined &&
        path.isAbsolute(target) &&
        isTodayBriefDocumentFile(path.basename(target)) &&
        !target.split(/[/\\]/).some((segment) => segment.startsWith(".")) &&
        !SENSITIVE_PATH.test(target);
      if (!isDocument) continue;
      const real = await realpath(target);
      // Tests the real path, so a link in an opened folder doesn't bring in a document from
      // elsewhere unless other folders are allowed.
      if (documents.has(real) || !(otherAccessible || roots.some((root) => isWithin(root, real)))) continue;
      const name = path.basename(real);
      const updatedAt = new Date(time).toISOString();
      documents.set(real, {
        id: `local-recent:${keyOf(real)}`,
        origin: "Windows Recent",
        title: name,
        updatedAt,
        excerpt: `系统最近使用列表记录了文档 ${name}，记录时间 ${updatedAt}。只证明系统保留了使用记录，不证明阅读时长、编辑内容或完成工作。`,
      });
    } catch {
      // What the shortcut names may be gone.
    }
  }
  return [...documents.values()];
}

/**
 * Commits and recently used documents of the last week, from folders that the member has opened. Whatever can't be read
 * is left out. The brief doesn't use it: the consent to its folders covers the names of files only.
 */
export async function collectTodayLocalActivity(options: LocalActivityOptions): Promise<LocalActivity[]> {
  const { now = Date.now(), roots, otherAccessible, home, readShortcutTarget } = options;
  const since = now - WINDOW_MS;
  const others = otherAccessible ? await codexFolders(home, since).catch(() => []) : [];
  // The set keeps the first of equal paths, so opened folders come before the others when only six
  // are taken.
  const folders = [...new Set([...roots, ...others])].slice(0, MAX_REPOSITORIES);
  const histories: LocalActivity[] = [];
  for (let index = 0; index < folders.length; index += AT_A_TIME) {
    // Each folder catches its own failure; otherwise one without a repository would reject its
    // whole group of three. Promise.all keeps the order of the folders.
    const found = await Promise.all(
      folders
        .slice(index, index + AT_A_TIME)
        .map((folder) => gitHistory(folder, since, now).catch(() => undefined)),
    );
    histories.push(...found.filter((history) => history !== undefined));
  }
  const documents = readShortcutTarget
    ? await recentDocuments(options, readShortcutTarget, since, now).catch(() => [])
    : [];
  // Six folders may be read but four histories are kept, the first in folder order and not the
  // newest. With six documents, that makes ten entries at most.
  return [...histories.slice(0, MAX_GIT_ENTRIES), ...documents.slice(0, MAX_DOCUMENTS)];
}
