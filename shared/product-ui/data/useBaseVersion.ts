import { failureText } from "@corvane/client-sdk/errors/failures.ts";
import { useRef, useState } from "react";

export const isVersionConflict = (error: unknown): boolean =>
  /VERSION_(?:CONFLICT|CHANGED)$|^conflict$/.test(failureText(error));

/**
 * The version that a form was opened on, so that it cannot overwrite a change that the user has not seen.
 * Once they have been told of the conflict, saving again applies to the current version.
 */
export function useBaseVersion<Version>(
  current: Version,
): <Result>(write: (version: Version) => Promise<Result>) => Promise<Result> {
  const [base] = useState(current);
  const hasConflicted = useRef(false);
  return (write) =>
    write(hasConflicted.current ? current : base).catch((error: unknown) => {
      hasConflicted.current ||= isVersionConflict(error);
      throw error;
    });
}
