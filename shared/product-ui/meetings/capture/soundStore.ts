import { completed, createPageDatabase, settled } from "../../data/pageDatabase.ts";

/** The browser's database holds the sound of recordings that have no meeting yet, also across restarts. */

export interface SoundPiece {
  /** As the host takes it. */
  readonly audio: string;
  readonly samples: number;
}

export interface PlacedPiece extends SoundPiece {
  /** How many samples of the recording precede it. */
  readonly at: number;
}

export interface KeptRecording {
  /** Later ones sort behind. */
  readonly id: string;
  readonly startedAt: string;
  /** Once there is one, or from the start when the recording continues it. */
  readonly meetingId?: string | undefined;
  /** How many samples the meeting had before. */
  readonly base?: number | undefined;
  /** It went on in its meeting. Should the page go before that has all of it, its user can still continue it. */
  readonly isLive?: boolean | undefined;
}

export interface SoundStore {
  readonly list: () => Promise<readonly KeptRecording[]>;
  readonly save: (recording: KeptRecording) => Promise<void>;
  /** All at once, since a slow disk takes as long for one as for many. */
  readonly add: (id: string, pieces: readonly PlacedPiece[]) => Promise<void>;
  /** The first piece that begins there or later. */
  readonly next: (id: string, from: number) => Promise<PlacedPiece | undefined>;
  readonly remove: (id: string) => Promise<void>;
}

const database = createPageDatabase("cvn.unsent-recordings", (created) => {
  created.createObjectStore("recordings");
  created.createObjectStore("pieces");
});

/** Resolves when the disk has it. */
async function change(act: (recordings: IDBObjectStore, pieces: IDBObjectStore) => void): Promise<void> {
  const transaction = (await database()).transaction(["recordings", "pieces"], "readwrite", {
    durability: "strict",
  });
  const done = completed(transaction);
  act(transaction.objectStore("recordings"), transaction.objectStore("pieces"));
  await done;
}

/** The scope names the account and the workspace. */
export function createSoundStore(scope: string): SoundStore {
  const piecesOf = (id: string, from = 0) => IDBKeyRange.bound([scope, id, from], [scope, id, []]);
  return {
    async list() {
      const store = (await database()).transaction("recordings").objectStore("recordings");
      return settled<KeptRecording[]>(store.getAll(IDBKeyRange.bound([scope], [scope, []])));
    },
    save: (recording) =>
      change((recordings) => {
        recordings.put(recording, [scope, recording.id]);
      }),
    add: (id, added) =>
      change((_recordings, pieces) => {
        for (const piece of added) pieces.put(piece, [scope, id, piece.at]);
      }),
    async next(id, from) {
      const store = (await database()).transaction("pieces").objectStore("pieces");
      const cursor = await settled(store.openCursor(piecesOf(id, from)));
      return cursor?.value as PlacedPiece | undefined;
    },
    remove: (id) =>
      change((recordings, pieces) => {
        recordings.delete([scope, id]);
        pieces.delete(piecesOf(id));
      }),
  };
}
