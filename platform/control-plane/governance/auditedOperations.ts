import type { Operation } from "@corvane/client-sdk/controlPlane/operation.ts";
import { changedValues, type AuditValue } from "@corvane/client-sdk/governance/auditChanges.ts";
import type { AuditRiskLevel } from "@corvane/client-sdk/governance/vocabulary.ts";
import { isString, isTextList, valueAt } from "@corvane/client-sdk/validation/values.ts";
import type { ControlPlane, WorkspaceCaller } from "../module.ts";
import { findAppearance } from "../workspaces/membership.ts";
import { recordAudit, type AuditFieldName } from "./services.ts";

/**
 * What the audit log says of an operation that has succeeded. A module lists them as its `audits`; the
 * operation and its record then share one transaction, so its handler must be synchronous. Operations that
 * need more call `recordAudit` themselves.
 */
export interface OperationAudit {
  /** In lower case, such as "squad.deleted". */
  readonly action: string;
  readonly targetType: string;
  /** The argument that holds the target's id. Without it the result's `id` is taken. */
  readonly target?: string;
  /** How people know the target, asked before the operation. By default the `name` of the result. */
  readonly name?: (plane: ControlPlane, caller: WorkspaceCaller, targetId: string) => string | undefined;
  /** Members of the body that the record holds, or of the state, which by default counts whole. */
  readonly shows?: readonly AuditFieldName[];
  /** Read before the operation and after it: the record says what has changed, and from what to what. */
  readonly state?: (plane: ControlPlane, caller: WorkspaceCaller, targetId: string) => object | undefined;
  readonly riskLevel?: AuditRiskLevel;
}

function detailOf(value: unknown): AuditValue {
  if (isTextList(value)) return value.join(", ");
  return typeof value === "object" && value !== null
    ? JSON.stringify(value)
    : ((value ?? null) as AuditValue);
}

const detailsIn = (record: unknown, names: readonly string[]): Record<string, AuditValue> =>
  Object.fromEntries(names.map((name) => [name, detailOf(valueAt(record, name))]));

type Handler = (caller: never, ...values: readonly unknown[]) => unknown;

export function audited(
  plane: ControlPlane,
  operation: Operation,
  handler: Handler,
  { action, targetType, target, name, state, shows, riskLevel = "LOW" }: OperationAudit,
): Handler {
  const targetAt = target === undefined ? -1 : operation.arguments.indexOf(target);
  if (target !== undefined && targetAt === -1) throw new Error(`${action} has no argument ${target}.`);
  const bodyAt = operation.arguments.findIndex((each) => valueAt(each, "in") === "body");

  return (caller: WorkspaceCaller, ...values) =>
    plane.transaction(() => {
      const given = values[targetAt];
      // Who leaves a workspace has no name in it afterwards.
      const actorDisplayName = findAppearance(plane, caller.workspaceId, caller.actorId)?.displayName;
      const known = isString(given) ? name?.(plane, caller, given) : undefined;
      const read = () => {
        const current = state?.(plane, caller, isString(given) ? given : "") ?? {};
        return detailsIn(current, shows ?? Object.keys(current));
      };
      const earlier = state && read();
      const result = handler(caller as never, ...values);
      if (result instanceof Promise) throw new TypeError(`${action}: only a synchronous handler is audited.`);
      recordAudit(plane, caller, {
        action,
        targetType,
        actorDisplayName,
        targetId: [given, valueAt(result, "id")].find(isString) ?? caller.workspaceId,
        targetDisplayName: [known, valueAt(result, "name")].find(isString) ?? "",
        riskLevel,
        ...(earlier
          ? { changes: changedValues(earlier, read()) }
          : { payload: detailsIn(values[bodyAt], shows ?? []) }),
      });
      return { result };
    }).result;
}
