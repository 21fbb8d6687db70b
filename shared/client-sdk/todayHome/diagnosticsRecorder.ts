import { failureCode } from "../errors/failures.ts";
import type { TodayHomeDiagnostic } from "./diagnostics.ts";

interface DiagnosticsOptions {
  readonly surface: string;
  readonly context: () => Pick<TodayHomeDiagnostic, "workspaceId" | "locale">;
  readonly report: (diagnostic: TodayHomeDiagnostic) => void;
}

/** What takes longer is worth a line in the log, even when it succeeds. */
const SLOW_MS = 1000;

/** Records what went wrong on one showing of the home page, what was slow, and what the member pressed. */
export function createTodayHomeDiagnostics({ surface, context, report }: DiagnosticsOptions) {
  const viewId = crypto.randomUUID();
  function record(
    area: string,
    operation: string,
    outcome: Pick<TodayHomeDiagnostic, "outcome" | "durationMs" | "code">,
  ): void {
    const occurredAt = new Date().toISOString();
    const kind = "today-home.operation" as const;
    report({
      schemaVersion: 1,
      occurredAt,
      surface,
      kind,
      viewId,
      area,
      operation,
      ...outcome,
      ...context(),
    });
  }

  async function follow(area: string, operation: string, result: Promise<unknown>): Promise<void> {
    const start = performance.now();
    const durationMs = () => Math.round(performance.now() - start);
    try {
      await result;
      if (durationMs() >= SLOW_MS)
        record(area, operation, { outcome: "completed", durationMs: durationMs() });
    } catch (failure) {
      const code = failureCode(failure);
      const isCode = code !== undefined && code.length <= 120;
      record(area, operation, { outcome: "failed", durationMs: durationMs(), ...(isCode && { code }) });
    }
  }

  return {
    viewId,
    /** Something that happened at once. */
    mark: (area: string, operation: string) =>
      record(area, operation, { outcome: "completed", durationMs: 0 }),
    /** A group with the same operations, whose outcomes are recorded. */
    observe<Group extends object>(area: string, group: Group): Group {
      const observed = new Map<string | symbol, unknown>();
      // Not of the group itself: what is frozen can't be given out changed.
      return new Proxy({} as Group, {
        get(_, name) {
          const member: unknown = Reflect.get(group, name);
          if (typeof member !== "function" || typeof name !== "string") return member;
          const known = observed.get(name);
          if (known) return known;
          const call = (...values: unknown[]): unknown => {
            const result: unknown = Reflect.apply(member, group, values);
            if (result instanceof Promise) void follow(area, name, result);
            return result;
          };
          observed.set(name, call);
          return call;
        },
      });
    },
  };
}

export type TodayHomeDiagnostics = ReturnType<typeof createTodayHomeDiagnostics>;
