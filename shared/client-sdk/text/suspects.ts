import { INJECTIONS } from "./injection.ts";
import { withoutSensitiveData } from "./sensitiveData.ts";

/** No rule looks for any of its words. */
export const SUSPECT = "[left out: the workspace doesn't allow it]";

/** Without what the workspace's rules look for in texts. */
export const withoutSuspects = (text: string): string =>
  [...INJECTIONS.values()].reduce(
    (rest, injection) => rest.replaceAll(new RegExp(injection, "gi"), SUSPECT),
    withoutSensitiveData(text, SUSPECT),
  );
