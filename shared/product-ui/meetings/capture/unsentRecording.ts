import type { KeptRecording, PlacedPiece, SoundPiece, SoundStore } from "./soundStore.ts";

/** About ten seconds. A full disk may still have room for some of what waits. */
const MAX_PIECES = 20;

/** A recording that has no meeting yet, or one that hasn't got all of it. What the disk can't take stays in the page. */
export class UnsentRecording {
  readonly #store: SoundStore | undefined;
  readonly #onSaved: () => void;
  readonly #unsaved = new Map<number, PlacedPiece>();
  #record: KeptRecording;
  /** Whether the disk knows of it. */
  #isStored: boolean;
  #end = 0;
  #saving: Promise<void> | undefined;

  constructor(
    store: SoundStore | undefined,
    record: KeptRecording,
    isStored = false,
    onSaved: () => void = () => undefined,
  ) {
    this.#store = store;
    this.#record = record;
    this.#isStored = isStored;
    this.#onSaved = onSaved;
  }

  get id(): string {
    return this.#record.id;
  }

  get startedAt(): string {
    return this.#record.startedAt;
  }

  get meetingId(): string | undefined {
    return this.#record.meetingId;
  }

  get isLive(): boolean {
    return this.#record.isLive === true;
  }

  /** What would be lost with the page. */
  get unsavedSamples(): number {
    return this.#unsaved.values().reduce((sum, { samples }) => sum + samples, 0);
  }

  add({ audio, samples }: SoundPiece): void {
    this.#unsaved.set(this.#end, { at: this.#end, audio, samples });
    this.#end += samples;
    this.#start();
  }

  /** Resolves once the disk has everything, or can't take it. */
  async settle(): Promise<void> {
    this.#start();
    while (this.#saving) await this.#saving;
  }

  /** The meeting that gets it from now on. Answers how much of this it already has. */
  async assign(meetingId: string, samples: number, isLive = false): Promise<number> {
    if (this.#record.meetingId !== meetingId || this.#record.base === undefined) {
      this.#record = { id: this.id, startedAt: this.startedAt, meetingId, base: samples, isLive };
      await this.#store?.save(this.#record).catch(() => undefined);
    }
    return samples - (this.#record.base ?? 0);
  }

  /** Its meeting is gone: it gets one of its own. */
  async release(): Promise<void> {
    this.#record = { id: this.id, startedAt: this.startedAt };
    await this.#store?.save(this.#record).catch(() => undefined);
  }

  async next(from: number): Promise<PlacedPiece | undefined> {
    // In this order, because pieces go from the page to the disk.
    const unsaved = this.#unsaved.values().find(({ at }) => at >= from);
    const saved = this.#isStored ? await this.#store?.next(this.id, from) : undefined;
    return saved && (!unsaved || saved.at <= unsaved.at) ? saved : unsaved;
  }

  async remove(): Promise<void> {
    this.#unsaved.clear();
    while (this.#saving) await this.#saving;
    if (this.#isStored) await this.#store?.remove(this.id);
  }

  #start(): void {
    if (!this.#store) this.#onSaved();
    if (this.#saving || !this.#store || this.#unsaved.size === 0) return;
    this.#saving = this.#save(this.#store).then((isSaved) => {
      this.#saving = undefined;
      this.#onSaved();
      // What fails is tried again with the next piece.
      if (isSaved) this.#start();
    });
  }

  async #save(store: SoundStore): Promise<boolean> {
    try {
      if (!this.#isStored) await store.save(this.#record);
      this.#isStored = true;
      const pieces = [...this.#unsaved.values().take(MAX_PIECES)];
      await store.add(this.id, pieces);
      for (const { at } of pieces) this.#unsaved.delete(at);
      return true;
    } catch {
      return false;
    }
  }
}
