/*
 * Puts the connection notice into the rail, imported only on demand.
 */
import { pageDomain } from "../routes/pageDomain.ts";

export const realtimeDomain = pageDomain({
  slots: { railTools: async () => (await import("./ConnectionNotice.tsx")).ConnectionNotice },
});
