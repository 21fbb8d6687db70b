import type { Text } from "@codemirror/state";
import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { isUntitled, isUntitledNotePath } from "@corvane/client-sdk/personalWiki/paths.ts";
import type { EditorDocument } from "../../components/text/editor/editorDocument.ts";
import { createSignal } from "../../data/signal.ts";
import type { WikiDocument } from "../types.ts";

export interface NoteStatus {
  readonly phase: "saved" | "unsaved" | "failed";
  /** What another program has written since the edits began. Nothing is saved until the user has chosen. */
  readonly theirs?: WikiDocument;
  /** Another program has moved or deleted the file. */
  readonly isMissing?: boolean;
}

export interface NoteDraft {
  readonly body: string;
  readonly modifiedAt: string;
}

export interface NotePort {
  readonly save: (document: WikiDocument, body: string) => Promise<WikiDocument>;
  /** The file as it is now; nothing when it has not changed, null when it is gone. */
  readonly readChanged: (document: WikiDocument) => Promise<WikiDocument | undefined | null>;
  /** Keeps what isn't in the file yet, also through a crash. */
  readonly keepDraft: (document: WikiDocument, draft: NoteDraft | undefined) => void;
  readonly savesByItself: boolean;
  /** Gives the note its title as a name, unless something speaks against it, and moves its session there. */
  readonly nameByTitle: (document: WikiDocument) => Promise<void>;
}

const SAVE_DELAY_MS = 1000;
/** Somebody who types without a pause loses no more in a crash. */
const KEEP_DELAY_MS = 3000;

let sessions = 0;

/** Notes are made here with such a heading. Those of other programs have none, or one of their own. */
const isMadeHere = ({ bodyMarkdown }: WikiDocument) =>
  isUntitled(/^# (.+)/.exec(bodyMarkdown)?.[1]?.trim() ?? "");

const isConflict = (failure: unknown) => failureText(failure).includes("VERSION_CONFLICT");

/** One open note: its text with the history, and how that text stands to the file. */
export class NoteSession {
  /** Stays when the note gets another name. */
  readonly id = String((sessions += 1));
  readonly editor: EditorDocument;
  readonly #port: NotePort;
  readonly #signal = createSignal();
  #document: WikiDocument;
  /** The text's version that is in the file. */
  #saved: number | undefined;
  #status: NoteStatus = { phase: "saved" };
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isAboutToKeep = false;
  #saving: Promise<void> | undefined;
  #isChecking = false;
  /** Whether the heading with which notes are made here has stood in it, until the note has a name. */
  #awaitsTitle = false;
  /** The title that was written here last, until the note has been named after it. */
  #newTitle: string | undefined;

  constructor(
    document: WikiDocument,
    port: NotePort,
    createEditor: (text: string, onChange: () => void) => EditorDocument,
    draft?: NoteDraft,
    /** Only the draft is left of the note. */
    isMissing = false,
  ) {
    this.#document = document;
    this.#port = port;
    if (draft && isMissing) {
      this.editor = createEditor(draft.body, () => this.#onChange());
      // Nothing that was typed is in any file.
      this.#status = { phase: "unsaved", isMissing };
      return;
    }
    this.editor = createEditor(document.bodyMarkdown, () => this.#onChange());
    this.#saved = this.editor.version;
    if (!draft) return;
    if (draft.body === document.bodyMarkdown) {
      // It was saved, and only the answer was lost. Later it would look like an edit of its own.
      queueMicrotask(() => port.keepDraft(document, undefined));
      return;
    }
    this.editor.replaceText(draft.body, true);
    this.#status = {
      phase: "unsaved",
      ...(draft.modifiedAt !== document.modifiedAt && { theirs: document }),
    };
    this.#onChange();
  }

  readonly subscribe = this.#signal.subscribe;
  readonly getStatus = (): NoteStatus => this.#status;

  readonly getPath = (): string => this.#document.path;

  readonly getContent = (): Text => this.editor.content;

  get document(): WikiDocument {
    return this.#document;
  }

  get isUnsaved(): boolean {
    return this.editor.version !== this.#saved;
  }

  #setStatus(next: NoteStatus): void {
    const { phase, theirs, isMissing } = this.#status;
    if (next.phase === phase && next.theirs === theirs && next.isMissing === isMissing) return;
    this.#status = next;
    this.#signal.emit();
  }

  #onChange(): void {
    if (this.#status.phase === "saved") this.#setStatus({ phase: "unsaved" });
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => {
      if (this.#port.savesByItself && !this.#status.theirs) void this.save();
      else this.#keepDraft();
    }, SAVE_DELAY_MS);
    if (this.#isAboutToKeep) return;
    this.#isAboutToKeep = true;
    setTimeout(() => {
      this.#isAboutToKeep = false;
      if (this.isUnsaved) this.#keepDraft();
    }, KEEP_DELAY_MS);
  }

  #keepDraft(): void {
    const { modifiedAt } = this.#document;
    this.#port.keepDraft(this.#document, this.isUnsaved ? { body: this.editor.text, modifiedAt } : undefined);
  }

  #settle(document: WikiDocument, saved: number): void {
    this.#document = document;
    this.#saved = saved;
    this.#setStatus({ phase: this.isUnsaved ? "unsaved" : "saved" });
    this.#port.keepDraft(document, undefined);
    this.#signal.emit();
  }

  /** Writes the text unless a conflict waits for the user. Never rejects; resolves to whether all is saved. */
  async save(): Promise<boolean> {
    clearTimeout(this.#timer);
    while (this.isUnsaved && !this.#status.theirs) {
      if (this.#saving) {
        await this.#saving;
        continue;
      }
      this.#saving = this.#write().finally(() => (this.#saving = undefined));
      await this.#saving;
      if (this.#status.phase === "failed") break;
    }
    void this.nameByTitle();
    return !this.isUnsaved;
  }

  /**
   * A note that nobody has named gets its first title as a name, once its writer has gone on from there. What
   * somebody else is writing there is left to them.
   */
  async nameByTitle(): Promise<void> {
    const document = this.#document;
    const { phase, theirs, isMissing } = this.#status;
    const isSettled = phase === "saved" && !theirs && !isMissing && !this.#saving;
    if (this.#newTitle === undefined || !isSettled || !this.#port.savesByItself) return;
    if (!isUntitledNotePath(document.path) || isUntitled(this.#newTitle) || this.editor.isAtTitle) return;
    const title = this.#newTitle;
    this.#newTitle = undefined;
    // What is typed meanwhile is saved under the new name.
    this.#saving = this.#port
      .nameByTitle(document)
      .catch(() => undefined)
      .finally(() => (this.#saving = undefined));
    await this.#saving;
    // The wiki may not know yet who links to the note, and names it later.
    if (isUntitledNotePath(this.#document.path)) this.#newTitle ??= title;
  }

  /** Its file has another name now. */
  move(path: string): void {
    if (path === this.#document.path) return;
    this.#port.keepDraft(this.#document, undefined);
    this.#document = { ...this.#document, path };
    if (this.isUnsaved) this.#keepDraft();
    this.#signal.emit();
  }

  /** For a page that may not live to see the answer. */
  leave(): void {
    if (!this.isUnsaved) return;
    this.#keepDraft();
    if (this.#port.savesByItself) void this.save();
  }

  async #write(): Promise<void> {
    const { version } = this.editor;
    this.#awaitsTitle ||= isMadeHere(this.#document);
    try {
      const saved = await this.#port.save(this.#document, this.editor.text);
      if (this.#awaitsTitle) this.#newTitle = saved.title;
      this.#settle(saved, version);
    } catch (failure) {
      this.#keepDraft();
      if (isConflict(failure)) await this.#read();
      if (!this.#status.theirs && this.isUnsaved) this.#setStatus({ ...this.#status, phase: "failed" });
    }
  }

  /** Looks whether another program has changed the file. */
  async check(): Promise<void> {
    if (this.#saving || this.#isChecking) return;
    this.#isChecking = true;
    const wasMissing = this.#status.isMissing;
    await this.#read(() => this.#saving !== undefined).finally(() => (this.#isChecking = false));
    // The disk may be back, or have room again.
    const { phase, isMissing } = this.#status;
    const waits = phase === "failed" || (wasMissing && phase === "unsaved");
    if (waits && !isMissing && this.#port.savesByItself) await this.save();
    else await this.nameByTitle();
  }

  async #read(isLate = () => false): Promise<void> {
    const known = this.#status.theirs ?? this.#document;
    const found = await this.#port.readChanged(known).catch(() => undefined);
    // A save that has begun or finished meanwhile knows better.
    if (isLate() || known !== (this.#status.theirs ?? this.#document)) return;
    if (found === null) this.#setStatus({ ...this.#status, isMissing: true });
    else if (found) this.receive(found);
    else if (this.#status.isMissing) this.#setStatus({ phase: this.#status.phase });
  }

  /** Takes what a page has read, which may be older than what another page has saved since. */
  offer(read: WikiDocument): void {
    if (this.#saving || read.modifiedAt === this.#document.modifiedAt) return;
    if (read.modifiedAt > this.#document.modifiedAt) this.receive(read);
    else void this.check();
  }

  /** Takes a newer version of the file. Own edits are never replaced. */
  receive(found: WikiDocument): void {
    if (found.modifiedAt === this.#document.modifiedAt) return;
    const isSameText = found.bodyMarkdown === this.editor.text;
    if (!isSameText && this.isUnsaved) {
      if (found.bodyMarkdown === this.#document.bodyMarkdown) this.#document = found;
      else this.#setStatus({ phase: "unsaved", theirs: found });
      return;
    }
    if (!isSameText) this.editor.replaceText(found.bodyMarkdown, false);
    this.#settle(found, this.editor.version);
  }

  /** Ends a conflict. The text that is given up can still be had back by undoing. */
  async resolve(choice: "mine" | "theirs"): Promise<boolean> {
    const { theirs } = this.#status;
    if (!theirs) return true;
    if (choice === "theirs") {
      this.editor.replaceText(theirs.bodyMarkdown, true);
      this.#settle(theirs, this.editor.version);
      return true;
    }
    this.#document = theirs;
    this.#setStatus({ phase: "unsaved" });
    return this.save();
  }

  /** Gives up what is not in the file. */
  discard(): void {
    clearTimeout(this.#timer);
    this.editor.replaceText((this.#status.theirs ?? this.#document).bodyMarkdown, true);
    this.#settle(this.#status.theirs ?? this.#document, this.editor.version);
  }
}
