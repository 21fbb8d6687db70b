import type {
  EntryFieldFiles,
  OrchestrationEntryInputs,
} from "@corvane/client-sdk/messages/orchestrationInputs.ts";
import { createStore } from "../../../data/store.ts";

export interface EntryAnswer {
  readonly inputs: OrchestrationEntryInputs;
  readonly fieldFiles: EntryFieldFiles<File>;
}

export interface EntryQuestion {
  readonly orchestrationIds: readonly string[];
  /** What has been written goes to each of them. */
  readonly text: string;
  /** Otherwise a form that needs one asks for it. */
  readonly hasText: boolean;
  readonly answer: (answer: EntryAnswer | undefined) => void;
}

/** One at a time: a message waits for its question. */
export const entryQuestion = createStore<{ readonly current: EntryQuestion | undefined }>({
  current: undefined,
});

/**
 * What the orchestrations that a text mentions want to know beside it. Resolves with undefined when the user gives
 * up. The workspace's services show the question.
 */
export const askEntryAnswer = (
  orchestrationIds: readonly string[],
  text: string,
  hasText = text.trim() !== "",
): Promise<EntryAnswer | undefined> =>
  new Promise((resolve) => {
    entryQuestion.get().current?.answer(undefined);
    entryQuestion.set({
      current: {
        orchestrationIds,
        text,
        hasText,
        answer(given) {
          entryQuestion.set({ current: undefined });
          resolve(given);
        },
      },
    });
  });
