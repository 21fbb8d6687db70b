/*
 * Copies chosen files into the working directory's hidden area and hands agents descriptions of
 * those copies. Files enter by dialog, as bytes or by a native path, and are either copied
 * unchanged or read into memory and prepared as one batch. What is known of each copy is kept by
 * id in memory; when that is gone, the copy on disk is enough to recall it. Before a prompt is
 * sent, resolve takes over the user's corrections, applies the redaction policy once more to held
 * originals and rewrites copies that differ. Methods pass each other the directory's real path,
 * because entries are matched by it.
 */
import { createHmac, randomUUID } from "node:crypto";
import { lstat, readFile, realpath, rm, writeFile } from "node:fs/promises";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { validateDesensitizationFiles } from "@corvane/client-sdk/desensitization/files.ts";
import type { DesensitizationFile } from "@corvane/client-sdk/desensitization/types.ts";
import {
  isWorkbenchAttachmentRelativePath,
  MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES,
} from "@corvane/client-sdk/files/attachmentFiles.ts";
import { sameWorkbenchOwner, type WorkbenchOwnerScope } from "@corvane/client-sdk/identity/sessionScope.ts";
import { isCount, isUuid, present } from "@corvane/client-sdk/validation/values.ts";
import type { ShellDialogs } from "../../../../../platform/desktop-shell/index.ts";
import {
  desensitizationContextKey,
  desensitizationRequiresOriginals,
  prepareDesensitizationFiles,
} from "../../../../main/desensitization/gateway.ts";
import { currentWorkbenchAccess } from "../../../../main/identity/ownerAccess.ts";
import type {
  ResolvedWorkbenchAttachment,
  StoredPromptAttachment,
  WorkbenchAttachmentPort,
} from "../../../../main/workbench/filePorts.ts";
import type {
  StagedWorkbenchAttachment,
  WorkbenchByteFile,
  WorkbenchNativeFile,
} from "../../../../shared/workbench/files.ts";
import { writeFileAtomically } from "../../../files/atomicWrite.ts";
import { relativeSlashPath } from "../../../files/containment.ts";
import { sha256 } from "../../../files/digests.ts";
import { UNKNOWN_MEDIA_TYPE, workbenchAttachmentMediaType } from "@corvane/client-sdk/files/mediaTypes.ts";
import { HIDDEN_AREA, isDelivery, requireWorkbenchAttachmentName } from "../places.ts";
import { WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES } from "@corvane/client-sdk/files/previewMediaTypes.ts";
import {
  localFilePath,
  resolveWorkbenchResource,
  type ResolvedWorkbenchResource,
} from "../resolveResource.ts";
import {
  attachmentScopeDenied,
  attachmentUnavailable,
  copyPath,
  copyUnchanged,
  createCopyDirectory,
  findCopy,
  findMatchingSource,
  hasContent,
  inspectSource,
  isDirectCopy,
  removeCopy,
  type SourceFile,
} from "./copies.ts";
import { HeldOriginals, type HeldUnredactedFile, type UnredactedFile } from "./heldOriginals.ts";
import { AttachmentOrigins } from "./origins.ts";
import { OutdatedCopies } from "./outdatedCopies.ts";

/**
 * Beyond this the oldest former path is forgotten, and currentPath then returns it unchanged.
 */
const MAX_PREVIOUS_PATHS = 4096;

/**
 * What the port knows of one staged copy. Updates replace the whole entry in the map, so an object
 * already taken from it doesn't change underway.
 */
interface SelectedWorkbenchAttachment extends StoredPromptAttachment {
  /**
   * Whoever was signed in when the entry was made; undefined when no access scope applied.
   */
  readonly ownerScope: WorkbenchOwnerScope | undefined;
  /**
   * The real path of the working directory, compared as a string, so callers must resolve links
   * first.
   */
  readonly cwd: string;
  /** The copy's absolute path. */
  readonly path: string;
  /** The file that the copy came from, or the copy itself. */
  readonly sourcePath: string;
  /** When it was copied. After a restart, the copy's own time tells. */
  readonly copiedAt?: number;
  /** The copy's own time, where it is written again from what is held in memory. */
  readonly savedAt?: number | undefined;
}

/**
 * A file already in memory that waits to be prepared and written. Its relative path still has the
 * user's folder names.
 */
interface ChosenFile {
  readonly file: UnredactedFile;
  readonly relativePath?: string;
  /** Finds the user's own file for what redaction made of this one. */
  readonly findSource: (prepared: DesensitizationFile) => string | Promise<string | undefined>;
}

/**
 * A sum that equals the limit passes. It is measured on what the user chose and again on what
 * redaction made of it.
 */
function requireTotalWithinLimit(sizes: readonly number[]): void {
  const total = sizes.reduce((sum, size) => sum + size, 0);
  if (total > MAX_WORKBENCH_ATTACHMENT_TOTAL_BYTES) throw new Error("WORKBENCH_ATTACHMENT_TOTAL_TOO_LARGE");
}

/**
 * No relative path means that the file was chosen by itself and not within a folder.
 */
const isValidRelativePath = (relativePath: string | undefined, name: string) =>
  relativePath === undefined || isWorkbenchAttachmentRelativePath(relativePath, name);

const isImageType = (mediaType: string) => WORKBENCH_IMAGE_PREVIEW_MEDIA_TYPES.has(mediaType);
const isImageName = (name: string) => isImageType(workbenchAttachmentMediaType(name));

/** One batch, so that redaction starts once and numbers its replacements alike in all files. */
async function prepare<
  Entry extends { readonly file: UnredactedFile; readonly output?: DesensitizationFile },
>(
  entries: readonly Entry[],
  enabled: boolean | undefined,
): Promise<(Entry & { readonly output: DesensitizationFile; readonly prepared: DesensitizationFile })[]> {
  // Files being staged have no output yet and go in as read. Held ones go in as what staging made
  // of them, so a redacted file isn't prepared from its original afresh.
  const inputs = entries.map(({ file, output }) => output ?? file);
  const outputs = await prepareDesensitizationFiles(undefined, inputs, enabled);
  return entries.map((entry, index) => {
    const output = outputs[index];
    // Outputs are matched to entries by position. One that is absent fails the batch before
    // anything of it is written.
    if (!output) throw attachmentUnavailable();
    const fileName = requireWorkbenchAttachmentName(output.fileName);
    // Without a known type, the new name decides: redacted.md becomes text/markdown.
    const isUntyped = output.mediaType === UNKNOWN_MEDIA_TYPE;
    const mediaType = isUntyped ? workbenchAttachmentMediaType(fileName) : output.mediaType;
    // The output stays as it came, to be held for a later preparation, while prepared has the
    // checked name and the derived type.
    return { ...entry, output, prepared: { ...output, fileName, mediaType } };
  });
}

/**
 * Picks the fields that may leave the host. The source path and the owner are left out, and the
 * copy's path becomes relative to the working directory.
 */
function describe({ id, mediaType, name, size, cwd, path: copy, relativePath }: SelectedWorkbenchAttachment) {
  return present({ id, mediaType, name, size, path: relativeSlashPath(cwd, copy), relativePath });
}

/** Agents aren't led to the user's own files, then. */
const isRedacting = async (enabled: boolean | undefined): Promise<boolean> =>
  enabled === true || (await desensitizationRequiresOriginals(undefined, enabled));

async function hasSameContent(
  one: ResolvedWorkbenchResource,
  other: ResolvedWorkbenchResource,
): Promise<boolean> {
  // Files of unequal length can't match, which saves reading them. "content" and "CONTENT" both
  // have 7 bytes, so there the digests decide.
  if (one.size !== other.size) return false;
  const [digest, otherDigest] = await Promise.all([sha256(one.path), sha256(other.path)]);
  return digest === otherDigest;
}

/**
 * Stages the files that the user has chosen as copies in the working directory's hidden area, redacted
 * when the policy requires it. The paths of the user's own files stay in the host.
 */
export class ShellWorkbenchAttachmentPort implements WorkbenchAttachmentPort {
  readonly #dialogs: Pick<ShellDialogs, "open">;
  /**
   * Records on disk which file a copy came from, so this outlasts a restart, unlike the maps
   * below.
   */
  readonly #origins: AttachmentOrigins;
  /**
   * Unredacted bytes, for a limited time and up to a limited size. A held file may be gone at any
   * later call, so users of this must cope with that.
   */
  readonly #originals = new HeldOriginals();
  /**
   * Field initialisers run before the constructor's body, when the origins aren't set yet; the
   * arrow function reads them at the time of the call instead.
   */
  readonly #outdated = new OutdatedCopies((copy) => this.#originOf(copy));
  /**
   * Empty after a restart, and filled again from the copies by restore and #recall.
   */
  readonly #selected = new Map<string, SelectedWorkbenchAttachment>();
  /** Attachment ids by the path that their copy had before it was prepared again, oldest first. */
  readonly #previousPaths = new Map<string, string>();
  /**
   * Keyed into the ids of folders, so that a name can't be found by hashing likely ones.
   */
  readonly #directorySalt = randomUUID();

  constructor(dialogs: Pick<ShellDialogs, "open">, originDirectory: string) {
    this.#dialogs = dialogs;
    this.#origins = new AttachmentOrigins(originDirectory);
  }

  async pick(cwd: string, desensitizationEnabled?: boolean): Promise<StagedWorkbenchAttachment[]> {
    const picked = await this.#dialogs.open({ select: "files" });
    // A cancelled dialog is an ordinary outcome and not an error, unlike an empty list given to
    // stage.
    if (picked.length === 0) return [];
    const root = await realpath(cwd);
    const isRequired = await desensitizationRequiresOriginals(undefined, desensitizationEnabled);
    // Files are copied unchanged only when neither the policy nor this request asks for redaction.
    // They aren't read into memory then, so no original is held for them.
    if (!isRequired && desensitizationEnabled !== true) {
      const staged: StagedWorkbenchAttachment[] = [];
      for (const file of picked) {
        const source = await inspectSource(file);
        const name = requireWorkbenchAttachmentName(path.basename(source.path));
        staged.push(await this.#copyNativeAttachment(root, source, name));
      }
      return staged;
    }

    const batch: { name: string; size: number }[] = [];
    const chosen: ChosenFile[] = [];
    for (const file of picked) {
      const { path: source, status } = await inspectSource(file);
      const fileName = path.basename(source);
      batch.push({ name: fileName, size: status.size });
      // Counts the files so far before this one is read, so a choice that is too large fails
      // without its last file being loaded.
      requireTotalWithinLimit(batch.map(({ size }) => size));
      if (isRequired) validateDesensitizationFiles(batch);
      const mediaType = workbenchAttachmentMediaType(fileName);
      const bytes = await readFile(source);
      chosen.push({
        file: { lineageId: randomUUID(), fileName, mediaType, bytes },
        // Certain without a comparison, since the host has read this very path.
        findSource: () => source,
      });
    }
    return this.#prepareAndWrite(root, chosen, desensitizationEnabled);
  }

  /**
   * Takes contents that the caller already has. The source path that comes with them is a mere
   * claim, tested against the bytes before it is recorded.
   */
  async stage(
    cwd: string,
    files: readonly WorkbenchByteFile[],
    desensitizationEnabled?: boolean,
  ): Promise<StagedWorkbenchAttachment[]> {
    if (files.length === 0) throw attachmentUnavailable();
    const root = await realpath(cwd);
    // Measured before the bytes are copied below, which would take the same room once more.
    requireTotalWithinLimit(files.map(({ bytes }) => bytes.byteLength));
    const chosen = files.map(({ name, mediaType, bytes, sourcePath, relativePath }): ChosenFile => {
      const fileName = requireWorkbenchAttachmentName(name);
      if (!isValidRelativePath(relativePath, fileName)) throw attachmentUnavailable();
      return {
        // A copy: the given bytes may be a view that would keep the whole request in memory.
        file: { lineageId: randomUUID(), fileName, mediaType, bytes: new Uint8Array(bytes) },
        relativePath,
        // Compares with the prepared name and bytes. When the claim doesn't hold, the copy is
        // recorded as its own source.
        findSource: (prepared) => findMatchingSource(sourcePath, prepared.fileName, prepared.bytes),
      };
    });
    return this.#prepareAndWrite(root, chosen, desensitizationEnabled);
  }

  /**
   * Gets a path in place of bytes, so the announced name and size must agree with what lies on
   * disk. Without redaction the file is copied directly; otherwise it is read and passed on to
   * stage.
   */
  async stageNative(
    cwd: string,
    file: WorkbenchNativeFile,
    desensitizationEnabled?: boolean,
  ): Promise<StagedWorkbenchAttachment[]> {
    const { sourcePath, size, relativePath } = file;
    const name = requireWorkbenchAttachmentName(file.name);
    // A file at an absolute path ending in a.md can't be announced as b.md, nor can a bare a.md be
    // given as the path.
    const isNamedAlike = path.isAbsolute(sourcePath) && path.basename(sourcePath) === name;
    if (!isNamedAlike || !isCount(size) || !isValidRelativePath(relativePath, name))
      throw attachmentUnavailable();
    const source = await inspectSource(sourcePath);
    // Another size means that the file isn't the one announced, or has changed since.
    if (source.status.size !== size) throw attachmentUnavailable();

    const isRequired = await desensitizationRequiresOriginals(undefined, desensitizationEnabled);
    if (!isRequired && desensitizationEnabled !== true) {
      return [await this.#copyNativeAttachment(await realpath(cwd), source, name, relativePath)];
    }
    // Checks name and size before the content is read.
    validateDesensitizationFiles([{ name, size }]);
    const bytes = await readFile(source.path);
    const mediaType = workbenchAttachmentMediaType(name);
    const byteFile = { name, mediaType, bytes, sourcePath: source.path, relativePath };
    return this.stage(cwd, [byteFile], desensitizationEnabled);
  }

  async discard(cwd: string, ids: readonly string[]): Promise<void> {
    const root = await realpath(cwd);
    for (const id of ids) {
      // Lets a copy from before a restart be removed too.
      if (!this.#selected.has(id)) await this.#recall(root, id);
      // Nothing is left of this id, so discarding twice passes quietly.
      if (!this.#selected.has(id)) continue;
      // Refuses another owner's attachment before anything is removed.
      const { path: copy } = this.#requireSelected(root, id);
      await removeCopy(copy, copyPath(root, id));
      // Forgotten after the removal, so that the id stays known when that fails and can be
      // discarded again.
      this.#selected.delete(id);
      this.#originals.drop(id);
    }
  }

  /**
   * Names the ids that the user has to choose again before they can be sent. A failure to recall
   * one counts as an answer and doesn't stop the rest.
   */
  async missing(cwd: string, ids: readonly string[], desensitizationEnabled?: boolean): Promise<string[]> {
    const root = await realpath(cwd);
    const scope = await desensitizationContextKey();
    const needsOriginals =
      desensitizationEnabled === true ||
      (await desensitizationRequiresOriginals(undefined, desensitizationEnabled));
    const missing: string[] = [];
    for (const id of ids) {
      // After a restart, a copy is known only by its place.
      if (!this.#selected.has(id)) await this.#recall(root, id).catch(() => undefined);
      const isKnown = this.#selected.get(id)?.cwd === root;
      const isHeld = this.#originals.get(id)?.scope === scope;
      // Without redaction a known copy is enough. With it, the original must also be held for the
      // current context, so an id can become missing merely because redaction was turned on.
      if (!isKnown || (needsOriginals && !isHeld)) missing.push(id);
    }
    return missing;
  }

  /**
   * Makes attachments ready to send, in the order of the ids. It recalls unknown ones, takes over
   * corrections, checks them all, prepares the held originals together and only then rewrites
   * copies.
   */
  async resolve(
    cwd: string,
    ids: readonly string[],
    desensitizationEnabled?: boolean,
  ): Promise<ResolvedWorkbenchAttachment[]> {
    const root = await realpath(cwd);
    for (const id of ids) if (!this.#selected.has(id)) await this.#recall(root, id);
    // Must come before the originals are read below: a corrected copy's original is dropped here,
    // or its bytes would be written over the user's change.
    await this.#takeCorrected(root, ids, desensitizationEnabled);
    const scope = await desensitizationContextKey();
    // Images whose originals are all at hand need no question: preparing them applies the policy anyway.
    const needsOriginals =
      ids.every((id) => this.#isHeldImage(id, scope)) ||
      (await desensitizationRequiresOriginals(undefined, desensitizationEnabled)) ||
      desensitizationEnabled === true;

    // Goes through all ids before any copy is rewritten, so one that is refused leaves the files
    // of the others as they are.
    const held = ids.flatMap((id) => {
      this.#requireSelected(root, id);
      const original = this.#originals.get(id);
      // An original held for another context is refused, not treated as absent, which would let
      // the copy go out without it.
      if (original && original.scope !== scope) throw attachmentScopeDenied();
      if (!original && needsOriginals) throw new Error("WORKBENCH_ATTACHMENT_RESELECT_REQUIRED");
      // Marks the original as recently used, so that others make room before it does.
      this.#originals.touch(id);
      return original ? [{ ...original, id }] : [];
    });
    // An attachment without a held original has no entry here and is sent as its copy stands,
    // which the check above allows only where originals aren't needed.
    const batch = new Map((await prepare(held, desensitizationEnabled)).map((entry) => [entry.id, entry]));

    const resolved: ResolvedWorkbenchAttachment[] = [];
    // Stays undefined until the first source is found, so the policy is asked at most once and not
    // at all without a source.
    let hidesSources: boolean | undefined;
    for (const id of ids) {
      let attachment = this.#requireSelected(root, id);
      // Tested right before use: what has meanwhile become a link, or no longer has the recorded
      // size, isn't sent.
      if (!(await isDirectCopy(attachment.path, attachment.size))) throw attachmentUnavailable();
      const entry = batch.get(id);
      // The replaced copy may have a new name and place, so the source and the address below are
      // taken from the updated entry.
      if (entry) attachment = await this.#replaceCopy(attachment, entry, entry.prepared);
      const source = await this.#sourceIn(root, attachment.path);
      if (source !== undefined) hidesSources ??= await isRedacting(desensitizationEnabled);
      const sourceUri = source === undefined || hidesSources ? undefined : pathToFileURL(source).href;
      resolved.push(
        present({ ...describe(attachment), uri: pathToFileURL(attachment.path).href, sourceUri }),
      );
    }
    return resolved;
  }

  /** The user may have opened and changed the copy itself, which leaves here only where nothing is redacted. */
  async #takeCorrected(cwd: string, ids: readonly string[], enabled: boolean | undefined): Promise<void> {
    const corrected: SelectedWorkbenchAttachment[] = [];
    for (const id of ids) {
      const attachment = this.#requireSelected(cwd, id);
      // Doesn't follow a link at the copy's own place, so a link isn't taken for a correction; it
      // is left for resolve to refuse.
      const status = await lstat(attachment.path).catch(() => undefined);
      if (!status?.isFile()) continue;
      const { size, mtimeMs: savedAt } = status;
      // A copy made directly from a native file has no recorded time, so its size alone tells:
      // "one" replaced by "resized" goes from 3 bytes to 7. Where a time is recorded, "CONTENT"
      // over "content" is noticed as well.
      if (size !== attachment.size || savedAt !== (attachment.savedAt ?? savedAt))
        corrected.push({ ...attachment, size, savedAt });
    }
    // With redaction the change stays out of the entry, and resolve continues with the held
    // original or refuses.
    if (corrected.length === 0 || enabled === true) return;
    if (await desensitizationRequiresOriginals(undefined, enabled)) return;
    for (const attachment of corrected) {
      this.#selected.set(attachment.id, attachment);
      // From here on the copy is the only version, and resolve has nothing to write over it.
      this.#originals.drop(attachment.id);
    }
  }

  /** From the copies alone: the user's own files are never authorised again after a restart. */
  async restore(cwd: string, attachments: readonly StoredPromptAttachment[]): Promise<void> {
    const root = await realpath(cwd);
    for (const { id, mediaType, size, relativePath, ...stored } of attachments) {
      const name = requireWorkbenchAttachmentName(stored.name);
      // These values come from a stored record and become part of a path, so an id such as ".."
      // must fail before one is built.
      if (!isValidRelativePath(relativePath, name) || !isUuid(id) || !isCount(size))
        throw attachmentScopeDenied();
      // Built anew from the id and the name; a path in the record itself isn't used.
      const copy = copyPath(root, id, relativePath ?? name);
      if (!(await isDirectCopy(copy))) throw attachmentScopeDenied();
      // Whether the user has changed it since shows by that, also when they try again.
      const savedAt = this.#selected.get(id)?.savedAt;
      // The record can't vouch for a source, so the copy stands in for it.
      const place = { cwd: root, path: copy, sourcePath: copy, savedAt };
      this.#select({ id, mediaType, name, size, relativePath, ...place });
    }
  }

  /** A draft may be sent long after its files were staged, and after a restart. */
  async #recall(root: string, id: string): Promise<void> {
    // What isn't a UUID doesn't reach the disk.
    const relativePath = isUuid(id) ? await findCopy(root, id) : undefined;
    // Stays silent; the caller finds the id unknown and decides what that means.
    if (relativePath === undefined) return;
    const name = path.posix.basename(relativePath);
    const { size } = await lstat(copyPath(root, id, relativePath));
    // A bare a.md was attached by itself and gets no relative path, while notes/day one/a.md keeps
    // its folders.
    const inFolder = relativePath === name ? undefined : relativePath;
    // Goes through restore, so that a recalled copy meets the same tests as a stored one. Size and
    // type are taken from the file, for lack of a record.
    await this.restore(root, [
      present({ id, name, size, mediaType: workbenchAttachmentMediaType(name), relativePath: inFolder }),
    ]);
  }

  /** Where an attachment lies that has moved since the path was recorded; any other path is unchanged. */
  async currentPath(cwd: string, input: string): Promise<string> {
    // Saves resolving the directory as long as no copy has moved.
    if (this.#previousPaths.size === 0) return input;
    const root = await realpath(cwd);
    const id = this.#previousPaths.get(path.resolve(root, input));
    // Applies the owner check, so a former path doesn't lead someone else to the copy. An
    // attachment discarded since is refused too.
    return id === undefined ? input : this.#requireSelected(root, id).path;
  }

  /** The real path of the file that a copy came from, which may lie anywhere, if it is still there. */
  async resolveRevealPath(copy: string): Promise<string | undefined> {
    // Memory comes first, then this run's entries, and the disk last.
    const source =
      this.#origins.cached(copy) ??
      this.#selected.values().find((attachment) => attachment.path === copy)?.sourcePath ??
      (await this.#origins.load(copy));
    // A source that can't be inspected any more counts as absent, and the caller gets undefined in
    // place of an error.
    return source === undefined ? undefined : (await inspectSource(source).catch(() => undefined))?.path;
  }

  /** Believes an agent about a delivery's source only when that lies in the directory and is identical. */
  async rememberDeliveryOrigin(cwd: string, copy: string, sourceUri: string): Promise<string | undefined> {
    try {
      const delivery = await resolveWorkbenchResource(cwd, copy);
      // Other files in the directory can't be given an origin this way.
      if (!isDelivery(delivery.relativePath)) return undefined;
      // Resolved against the working directory, so a source elsewhere fails and ends in the catch
      // below.
      const source = await resolveWorkbenchResource(cwd, localFilePath(sourceUri));
      // The name must agree as well as the bytes, or any identical file could be passed off as the
      // source.
      if (source.name !== delivery.name || !(await hasSameContent(source, delivery))) return undefined;
      await this.#origins.remember(delivery.path, source.path);
      return source.relativePath;
    } catch {
      // The origin is extra information, so a failure leaves it unrecorded and doesn't reach the
      // caller.
      return undefined;
    }
  }

  async outdated(...[cwd, attachments, reader, enabled]: Parameters<WorkbenchAttachmentPort["outdated"]>) {
    // Keyed by the copy's absolute path. Restored attachments have no time of copying, so the
    // lookup gives undefined for them as for unknown copies.
    const copiedAt = new Map(Array.from(this.#selected.values(), (each) => [each.path, each.copiedAt]));
    const root = await realpath(cwd);
    const found = await this.#outdated.find(root, attachments, reader, (copy) => copiedAt.get(copy));
    // The policy matters only when some result points into the folder, so it isn't asked
    // otherwise.
    if (!found.some(({ isInFolder }) => isInFolder) || !(await isRedacting(enabled))) return found;
    // Changed files are still named under redaction, but none is marked as lying where the agent
    // could read it.
    return found.map((each) => ({ ...each, isInFolder: false }));
  }

  async #originOf(copy: string): Promise<string | undefined> {
    return this.#origins.cached(copy) ?? this.#origins.load(copy);
  }

  /** The file in the directory that a copy came from. One that was redacted isn't identical, and stays unnamed. */
  async #sourceIn(cwd: string, copy: string): Promise<string | undefined> {
    const origin = await this.#originOf(copy);
    // A copy without a source is recorded as its own origin, which says nothing worth passing on.
    if (origin === undefined || origin === copy) return undefined;
    try {
      const source = await resolveWorkbenchResource(cwd, origin);
      // A file in the hidden area may itself be a copy, so it isn't given out as the user's file.
      const isHidden = source.relativePath.startsWith(`${HIDDEN_AREA}/`);
      // Compared at each call, so a source that has changed since the copying is no longer named.
      const isSame = !isHidden && (await hasSameContent(source, await resolveWorkbenchResource(cwd, copy)));
      return isSame ? source.path : undefined;
    } catch {
      return undefined;
    }
  }

  #select(attachment: Omit<SelectedWorkbenchAttachment, "ownerScope">): SelectedWorkbenchAttachment {
    // The owner is set here once; #takeCorrected and #replaceCopy spread the existing entry and so
    // keep it.
    const selected = { ...attachment, ownerScope: currentWorkbenchAccess()?.owner };
    this.#selected.set(selected.id, selected);
    return selected;
  }

  /**
   * The gate to an entry. An unknown id, another directory and another owner all give the same
   * error, so the caller can't tell which it was. Without a current owner, only the id and the
   * directory count.
   */
  #requireSelected(cwd: string, id: string): SelectedWorkbenchAttachment {
    const attachment = this.#selected.get(id);
    const owner = currentWorkbenchAccess()?.owner;
    if (attachment?.cwd !== cwd || (owner && !sameWorkbenchOwner(owner, attachment.ownerScope))) {
      throw attachmentScopeDenied();
    }
    return attachment;
  }

  #isHeldImage(id: string, scope: string): boolean {
    const attachment = this.#selected.get(id);
    const original = this.#originals.get(id);
    if (!attachment || original?.scope !== scope) return false;
    // Both the current name and the original one must be an image's, since preparing may have
    // changed the name.
    return isImageName(attachment.name) && isImageName(original.file.fileName);
  }

  /** The folder names of a redacted file never reach the agent: each gets a neutral id for this run. */
  #attachmentRelativePath(
    relativePath: string | undefined,
    prepared: DesensitizationFile,
  ): string | undefined {
    if (relativePath === undefined) return undefined;
    const folders = relativePath.split("/").slice(0, -1);
    // Hashes the path down to each folder and not its name alone. For a/b/x.md the ids come from
    // "a" and "a/b", so files in one folder stay together while two folders called b under
    // different parents differ.
    const neutralId = (_folder: string, index: number) =>
      createHmac("sha256", this.#directorySalt)
        .update(folders.slice(0, index + 1).join("/"))
        .digest("hex")
        .slice(0, 16);
    // Without redaction the folder names stay, but the file name is the prepared one in either
    // case.
    return [...(prepared.desensitization ? folders.map(neutralId) : folders), prepared.fileName].join("/");
  }

  async #copyNativeAttachment(
    cwd: string,
    source: SourceFile,
    name: string,
    relativePath?: string,
  ): Promise<StagedWorkbenchAttachment> {
    const id = randomUUID();
    const copy = copyPath(cwd, id, relativePath ?? name);
    await createCopyDirectory(cwd, copy);
    // Taken before the copying, so that a save while it runs has the later time.
    const copiedAt = Date.now();
    try {
      await copyUnchanged(source, copy);
      await this.#origins.remember(copy, source.path);
    } catch (error) {
      // Removes a partial copy, or one whose origin couldn't be recorded. A failure of the removal
      // is swallowed, so that the first error reaches the caller.
      await rm(copy, { force: true }).catch(() => undefined);
      throw error;
    }
    const { size } = source.status;
    const mediaType = workbenchAttachmentMediaType(name);
    const selected = this.#select({
      id,
      mediaType,
      name,
      size,
      relativePath,
      cwd,
      path: copy,
      sourcePath: source.path,
      copiedAt,
    });
    return { ...describe(selected), sourceSize: size };
  }

  async #prepareAndWrite(
    cwd: string,
    chosen: readonly ChosenFile[],
    enabled: boolean | undefined,
  ): Promise<StagedWorkbenchAttachment[]> {
    // The whole batch is prepared before the first copy is written, so a refused file leaves none
    // of the others behind.
    const batch = await prepare(chosen, enabled);
    // Measured again, since redaction can make a file longer.
    requireTotalWithinLimit(batch.map(({ prepared }) => prepared.bytes.byteLength));
    const scope = await desensitizationContextKey();
    const staged: StagedWorkbenchAttachment[] = [];
    for (const { file, output, prepared, findSource, relativePath: chosenPath } of batch) {
      const { fileName: name, mediaType, bytes } = prepared;
      const id = randomUUID();
      const relativePath = this.#attachmentRelativePath(chosenPath, prepared);
      const copy = copyPath(cwd, id, relativePath ?? name);
      await createCopyDirectory(cwd, copy);
      // The wx flag fails on anything that already lies there instead of overwriting it, and the
      // mode lets only the user's own account read the copy.
      await writeFile(copy, bytes, { flag: "wx", mode: 0o600 });
      // Holds the folder names as chosen, while the copy may lie under neutral ids; #replaceCopy
      // derives those again from the real names.
      this.#originals.hold(id, { file, output, relativePath: chosenPath, scope });
      const sourcePath = (await findSource(prepared)) ?? copy;
      const size = bytes.byteLength;
      // Read back from the disk, because #takeCorrected compares for equality and the file system
      // may store a time of its own.
      const { mtimeMs: savedAt } = await lstat(copy);
      const place = { cwd, path: copy, sourcePath, copiedAt: Date.now(), savedAt };
      const selected = this.#select({ id, mediaType, name, size, relativePath, ...place });
      await this.#origins.remember(copy, sourcePath);
      // The size before redaction, which can differ from the copy's: 7 against 3, for instance.
      staged.push({ ...describe(selected), sourceSize: file.bytes.byteLength });
    }
    return staged;
  }

  async #replaceCopy(
    attachment: SelectedWorkbenchAttachment,
    original: HeldUnredactedFile,
    prepared: DesensitizationFile,
  ): Promise<SelectedWorkbenchAttachment> {
    const { id, cwd, path: current, sourcePath } = attachment;
    const { fileName: name, mediaType, bytes } = prepared;
    // The held path has the real folder names. The entry's own may already consist of neutral ids,
    // and hashing those again would move the copy at each call.
    const relativePath = this.#attachmentRelativePath(
      original.relativePath ?? attachment.relativePath,
      prepared,
    );
    const target = copyPath(cwd, id, relativePath ?? name);
    // Agents would take it for one that the user has saved anew.
    const isUnchanged =
      target === current && attachment.size === bytes.byteLength && (await hasContent(current, bytes));
    // Rewriting the same bytes would give the copy a newer time.
    if (!isUnchanged) {
      await createCopyDirectory(cwd, target);
      // By a rename, which replaces a link that lies at the target instead of following it.
      await writeFileAtomically(target, bytes);
      if (target !== current) {
        // Noted before the old copy goes, so that a path given out earlier can still be followed.
        // The new copy is already written by then.
        this.#rememberPreviousPath(current, id);
        await removeCopy(current, copyPath(cwd, id));
      }
      // Origins are recorded by the copy's path, so a new path needs its own record.
      await this.#origins.remember(target, sourcePath);
    }
    // Needed for an unchanged copy too, so the next resolve compares with the current time.
    const { mtimeMs: savedAt } = await lstat(target);
    const place = { path: target, relativePath, savedAt };
    const updated = { ...attachment, name, mediaType, size: bytes.byteLength, ...place };
    this.#selected.set(id, updated);
    return updated;
  }

  #rememberPreviousPath(previous: string, id: string): void {
    this.#previousPaths.set(previous, id);
    // A map keeps its keys in the order of insertion, so the first is the oldest. A copy that
    // moves twice has both former paths under its id, and each leads to its present place.
    const [oldest] = this.#previousPaths.keys();
    if (oldest && this.#previousPaths.size > MAX_PREVIOUS_PATHS) this.#previousPaths.delete(oldest);
  }
}
