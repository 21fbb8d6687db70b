/**
 * Expands a compact list of requirement ranges into one record per identifier, all marked with
 * surface `D`.
 */
const REQUIREMENTS = `
  ID:1-3 ID:5-13 WORK:1-18 AI:1-7 KNOW:1-4 KNOW:6 RUN:1-6 RUN:8 EXEC:1 EXEC:3-4 EXEC:6-9 CHAT:1-4 GCHAT:1-3
  NOTIFY:1-3 FILE:1-3 AUTO:1-6 ORCH:1-5 VALUE:1-5 GIT:1-3 IM:1-2 GOV:1-9 USAGE:1-3 BILL:1-2 RT:1-3 DESK:1-9
  SET:1-2 OPS:2 OPS:5-8 X:1-11`;

/** The requirement identifiers that are registered for the desktop surface. */
export const desktopDomainRegistry = REQUIREMENTS.trim()
  .split(/\s+/)
  .flatMap((range) => {
    // `ID:5-13` yields nine records, CR-ID-005 to CR-ID-013. `KNOW:6` has no end, so the start
    // serves as both and yields one.
    const [area, first = "", last = first] = range.split(/[:-]/);
    return Array.from({ length: Number(last) - Number(first) + 1 }, (_, offset) => ({
      requirementId: `CR-${area}-${String(Number(first) + offset).padStart(3, "0")}`,
      surface: "D" as const,
    }));
  });
