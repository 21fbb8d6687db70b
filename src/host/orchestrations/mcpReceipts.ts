/*
 * Keeps one file per call key, so that a tool call that may have had its effect is not made twice.
 * `invoke` first has `begin` create the empty file, then makes the call, then has `complete` put
 * the sealed output in its place. A later `invoke` with the same key finds that file and answers
 * from it without calling. Both marks live on disk and not in memory, so they also hold for
 * another instance on the same directory. `acknowledge` removes the file, after which the key
 * counts as new.
 */
import { createHash } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, open, readFile, rm, stat, writeFile } from "node:fs/promises";
import path from "node:path";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isWorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { parseJson, valueAt } from "@corvane/client-sdk/validation/values.ts";
import { moveWhenFree } from "@corvane/node/sharingFailures.ts";
import type { LocalMcpCallOutput } from "../../main/connectors/ports.ts";
import { workbenchOwnerDirectory } from "../../main/identity/ownerAccess.ts";
import type { LocalMcpReceipts } from "../../main/orchestrations/runs/localMcp.ts";
import { ApplicationDesensitizationSecureStorage } from "../files/sealedStorage.ts";

const outcomeUnknown: LocalMcpCallOutput = {
  out: null,
  result: { content: [] },
  is_error: true,
  error: "ORCHESTRATION_EXTERNAL_OUTCOME_UNKNOWN",
};

type Receipt =
  | { readonly state: "NEW" | "STARTED" }
  | { readonly state: "COMPLETED"; readonly output: LocalMcpCallOutput };

/** A name lasts only once its directory is flushed. Windows cannot do that, and does not need to. */
async function flushDirectory(directory: string): Promise<void> {
  try {
    await using handle = await open(directory, "r");
    await handle.sync();
  } catch {
    // See above.
  }
}

/**
 * An empty file says that a call has begun, a sealed one how it ended. What began and never ended may have had
 * its effect, so it is told as unknown and not made again.
 */
export class OrchestrationMcpReceipts implements LocalMcpReceipts {
  readonly #directory: string;
  readonly #storage: Pick<ApplicationDesensitizationSecureStorage, "encrypt" | "decrypt" | "isAvailable">;

  private constructor(directory: string, storage: ApplicationDesensitizationSecureStorage) {
    this.#directory = directory;
    this.#storage = storage;
  }

  static async open(directory: string): Promise<OrchestrationMcpReceipts> {
    const storage = await ApplicationDesensitizationSecureStorage.open(path.join(directory, "keys"));
    return new OrchestrationMcpReceipts(directory, storage);
  }

  /**
   * Goes by the file's presence alone, so a call that has ended counts as begun too, until it is
   * acknowledged.
   */
  async hasBegun(key: string): Promise<boolean> {
    return stat(this.#file(key)).then(
      () => true,
      () => false,
    );
  }

  async invoke(key: string, call: () => Promise<LocalMcpCallOutput>): Promise<LocalMcpCallOutput> {
    try {
      const receipt = await this.begin(key);
      if (receipt.state === "COMPLETED") return receipt.output;
      if (receipt.state === "STARTED") return outcomeUnknown;
      // If this rejects, `complete` is not reached and the empty file stays, so the next `invoke`
      // with the key finds `STARTED` and doesn't call again.
      const output = await call();
      await this.complete(key, output);
      return output;
    } catch (failure) {
      // Only codes: a message from elsewhere could quote arguments.
      const code = /^[A-Z][A-Z0-9_]+$/.exec(failureText(failure))?.[0] ?? "UNKNOWN";
      console.warn("ORCHESTRATION_LOCAL_MCP_CALL_FAILED", code);
      return outcomeUnknown;
    }
  }

  async begin(key: string): Promise<Receipt> {
    // Checked before the file is created, so that a call whose output couldn't be sealed is
    // neither marked nor made.
    if (!this.#storage.isAvailable()) throw new Error("ORCHESTRATION_MCP_RECEIPT_STORAGE_UNAVAILABLE");
    const file = this.#file(key);
    await mkdir(path.dirname(file), { recursive: true, mode: 0o700 });
    try {
      // `wx` fails when the file exists, so of two callers with one key a single one gets `NEW`.
      // The flush puts the mark on disk before the call can have an effect.
      await writeFile(file, "", { mode: 0o600, flag: "wx", flush: true });
    } catch (failure) {
      if ((failure as NodeJS.ErrnoException).code !== "EEXIST") throw failure;
      const sealed = await readFile(file);
      if (sealed.length === 0) return { state: "STARTED" };
      const output = JSON.parse(this.#storage.decrypt(sealed)) as LocalMcpCallOutput;
      return { state: "COMPLETED", output };
    }
    await flushDirectory(path.dirname(file));
    return { state: "NEW" };
  }

  async complete(key: string, output: LocalMcpCallOutput): Promise<void> {
    const file = this.#file(key);
    const temporary = `${file}.receipt`;
    // Written beside the mark and then moved over it: a stop in between leaves the empty file,
    // which reads as begun, and not half an output.
    await writeFile(temporary, this.#storage.encrypt(JSON.stringify(output)), { mode: 0o600, flush: true });
    await moveWhenFree(temporary, file);
  }

  acknowledge = (key: string): Promise<void> => rm(this.#file(key), { force: true });

  /** Filed by owner. Earlier releases kept all in one folder, and one from there must not be called again. */
  #file(key: string): string {
    const name = createHash("sha256").update(key).digest("hex");
    const earlier = path.join(this.#directory, name);
    // The owner is read from places 1 to 3 of a key that is a JSON array: `["x","t","w","a"]`
    // gives tenant `t`, workspace `w` and actor `a`. A key without a valid owner, such as the
    // plain word `done`, is filed directly in the root.
    const [tenantId, workspaceId, actorId] = [1, 2, 3].map((at) => valueAt(parseJson(key), String(at)));
    const owner = { tenantId, workspaceId, actorId };
    return !isWorkbenchOwnerScope(owner) || existsSync(earlier)
      ? earlier
      : path.join(workbenchOwnerDirectory(this.#directory, owner), name);
  }
}
