import { execFile } from "node:child_process";
import { devNull } from "node:os";

/**
 * The folder may be somebody else's, and its configuration can name programs. So only commands that read the
 * index and objects run here (`status` and `diff` would run filters), without hooks, monitor or fetching.
 */
const SAFE_OPTIONS = ["--no-pager", "-c", `core.hooksPath=${devNull}`, "-c", "core.fsmonitor=false"];
const SAFE_ENVIRONMENT = {
  GIT_ALLOW_PROTOCOL: "none",
  GIT_NO_LAZY_FETCH: "1",
  GIT_NO_REPLACE_OBJECTS: "1",
  GIT_OPTIONAL_LOCKS: "0",
  GIT_TERMINAL_PROMPT: "0",
};
const MAX_OUTPUT_BYTES = 128 * 1024 * 1024;

export interface GitOutput {
  readonly stdout: Buffer;
  readonly stderr: Buffer;
  /** Of a command that has failed, or has more to say than `MAX_OUTPUT_BYTES`. */
  readonly failure: Error | undefined;
}

export function runGit(
  root: string,
  values: readonly string[],
  { input = "", signal }: { readonly input?: string; readonly signal?: AbortSignal } = {},
): Promise<GitOutput> {
  const inherited = Object.entries(process.env).filter(([name]) => !name.startsWith("GIT_"));
  return new Promise((resolve) => {
    const { stdin } = execFile(
      "git",
      [...SAFE_OPTIONS, "-C", root, ...values],
      {
        // Windows looks for the program in the working directory first.
        cwd: import.meta.dirname,
        env: { ...Object.fromEntries(inherited), ...SAFE_ENVIRONMENT },
        encoding: "buffer",
        maxBuffer: MAX_OUTPUT_BYTES,
        windowsHide: true,
        signal,
      },
      (error, stdout, stderr) => resolve({ stdout, stderr, failure: error ?? undefined }),
    );
    stdin?.on("error", () => undefined).end(input);
  });
}

async function git(root: string, values: readonly string[], input = ""): Promise<Buffer> {
  const { stdout, failure } = await runGit(root, values, { input });
  if (failure) throw failure;
  return stdout;
}

const entries = async (output: Promise<Buffer>) => (await output).toString().split("\0").filter(Boolean);

export async function readHead(root: string): Promise<{ topLevel: string; commit: string }> {
  const output = await git(root, ["rev-parse", "--show-toplevel", "--verify", "HEAD^{commit}"]);
  const [topLevel = "", commit = ""] = output.toString().split(/\r?\n/);
  return { topLevel, commit };
}

export async function listTree(root: string, commit: string) {
  return (await entries(git(root, ["ls-tree", "-r", "-z", "--long", "--full-tree", commit]))).map((entry) => {
    const tab = entry.indexOf("\t");
    const [mode = "", , objectId = "", size] = entry.slice(0, tab).split(/ +/);
    return { path: entry.slice(tab + 1), mode, objectId, size: Number(size) };
  });
}

/** Tracked files, and the others unless they are ignored. */
export const listWorkingTree = (root: string): Promise<string[]> =>
  entries(git(root, ["ls-files", "-z", "--cached", "--others", "--exclude-standard"]));

export async function readBlobs(root: string, objectIds: readonly string[]): Promise<Map<string, Buffer>> {
  const output = await git(root, ["cat-file", "--batch"], objectIds.map((id) => `${id}\n`).join(""));
  let position = 0;
  return new Map(
    objectIds.map((id) => {
      const start = output.indexOf("\n", position) + 1;
      const [, type, size] = output.toString("latin1", position, start - 1).split(" ");
      if (type !== "blob") throw new Error(`The object ${id} is missing.`);
      position = start + Number(size) + 1;
      return [id, output.subarray(start, position - 1)];
    }),
  );
}
