/*
 * Keeps the bindings and waiting jobs in memory, and the bindings also in files. The maps go by
 * the bare message id, the files by a digest of owner, room and message, which is why a lookup
 * compares owner and room afterwards. A lookup tries the map first, then the file, whose binding
 * joins the map and has its folder approved. Saving writes files only: whoever makes a new binding
 * has to put it into the map.
 */
import {
  ownerScope,
  sameWorkbenchOwner,
  type WorkbenchOwnerScope,
} from "@corvane/client-sdk/identity/sessionScope.ts";
import type { StructuredHistoryEntry } from "@corvane/client-sdk/workbench/history.ts";
import { bindingDigest, isActiveBinding, type MessageExecutionBinding, type MessageJob } from "./binding.ts";
import type { RoomWorkbenchSetup } from "./ports.ts";

/** What this computer knows of the messages that it answers. */
export class RoomJournal {
  readonly #setup: Pick<RoomWorkbenchSetup, "files" | "directories">;
  /** Both go by the message. */
  readonly bindings = new Map<string, MessageExecutionBinding>();
  readonly queued = new Map<string, MessageJob>();
  /** Those in the folder "active". */
  readonly #marked = new Set<string>();

  constructor(setup: Pick<RoomWorkbenchSetup, "files" | "directories">) {
    this.#setup = setup;
  }

  activeIn(sessionId: string): MessageExecutionBinding[] {
    return [...this.bindings.values()].filter(
      (binding) => binding.sessionId === sessionId && isActiveBinding(binding),
    );
  }

  /**
   * The marker is written before an active binding and removed after a settled one. A crash in
   * between can leave a marker too many, but no active binding without one.
   */
  async save(binding: MessageExecutionBinding): Promise<void> {
    const { files } = this.#setup;
    const name = bindingDigest(binding);
    const isActive = isActiveBinding(binding);
    if (isActive && !this.#marked.has(name)) {
      await files.write("active", name, { owner: binding.owner });
      this.#marked.add(name);
    }
    await files.write("bindings", name, binding);
    // Removal doesn't ask #marked, since the marker may stem from an earlier run.
    if (!isActive) {
      await files.remove("active", name);
      this.#marked.delete(name);
    }
  }

  async restore(name: string): Promise<MessageExecutionBinding | undefined> {
    const stored = (await this.#setup.files.read("bindings", name)) as MessageExecutionBinding | undefined;
    if (!stored) return undefined;
    // Bindings are changed in place, so the one in the map wins over the copy just read. Otherwise
    // two callers could hold different states of one message.
    const known = this.bindings.get(stored.sourceMessageId);
    if (known) return known;
    this.bindings.set(stored.sourceMessageId, stored);
    this.approve(stored);
    return stored;
  }

  /** A crash may have come between its note and its turn. The queue begins it, and until then nothing is said of it. */
  async isWaiting(
    binding: MessageExecutionBinding,
    history: readonly StructuredHistoryEntry[],
  ): Promise<boolean> {
    // Any entry, end or failure shows that the turn is past waiting, which spares the read below.
    if (history.length > 0 || binding.ended || binding.failure !== undefined) return false;
    return (
      this.queued.has(binding.sourceMessageId) ||
      (await this.#setup.files.read("queued", bindingDigest(binding))) !== undefined
    );
  }

  /**
   * A binding found in the map skips the approval in restore, so callers that need the folder ask
   * for it themselves.
   */
  approve({ owner, directory: path, bookmark }: MessageExecutionBinding): void {
    this.#setup.directories.approve({ path, bookmark }, owner);
  }

  async find(owner: WorkbenchOwnerScope, roomId: string, sourceMessageId: string) {
    const binding =
      this.bindings.get(sourceMessageId) ??
      (await this.restore(bindingDigest({ owner, roomId, sourceMessageId })));
    // A message known from another room or owner throws, while an unknown one gives undefined.
    if (binding && (binding.roomId !== roomId || !sameWorkbenchOwner(ownerScope(owner), binding.owner)))
      throw new Error("WORKBENCH_RESUME_SCOPE_DENIED");
    return binding;
  }
}
