/*
 * Turns the host's identity snapshots into a state, a message and, where it may help, a repair.
 * Snapshots come from a first read, from pushes and from repairs, and all end up in `identity`.
 * The first two pass through `take`, which ignores them while a repair runs.
 */
import { quickCreateErrorKey } from "@corvane/client-sdk/quickCreate/errorKeys.ts";
import {
  DAMAGED_MACHINE_IDENTITY_CODES,
  DAMAGED_REGISTRATION_CODES,
} from "@corvane/client-sdk/runtimeIdentity/damage.ts";
import { productToast } from "@corvane/product-ui/components/feedback/ProductToaster.tsx";
import { useMutation } from "@corvane/product-ui/data/useMutation.ts";
import { useTranslate } from "@corvane/product-ui/i18n/useTranslate.ts";
import type { LocalExecution } from "@corvane/product-ui/quickCreate/LocalExecutionAlert.tsx";
import { useEffect, useEffectEvent, useState } from "react";
import type { DesktopRuntimeIdentitySnapshot } from "../../shared/runtimeIdentity/snapshot.ts";
import { useBridge, useWorkspace } from "../data/pageContext.ts";

type Identity = Pick<DesktopRuntimeIdentitySnapshot, "state" | "workspaceId" | "failureCode">;

const NOT_READY = "DESKTOP_RUNTIME_IDENTITY_NOT_READY";
/**
 * The first alternative is a prefix that any ending may follow, the second must match to the end
 * of the code.
 */
const STORAGE_FAILURE = /^RUNTIME_(?:IDENTITY_LOCAL_STORAGE_|REGISTRATION_STATE_INVALID$)/;
const REPAIRABLE = [
  ...DAMAGED_MACHINE_IDENTITY_CODES,
  ...DAMAGED_REGISTRATION_CODES,
  "RUNTIME_REGISTRATION_DRAIN_REQUIRED",
  "RUNTIME_IDENTITY_REPAIR_ACTIVE_LEASES",
];

/** Follows this desktop's runtime identity for as long as the caller is mounted. */
export function useLocalExecution({ toastsDamage = true } = {}): LocalExecution {
  const t = useTranslate();
  const { runtimeIdentity } = useBridge();
  const { id: workspaceId } = useWorkspace();
  const [identity, setIdentity] = useState<Identity>();
  const [repairFailed, setRepairFailed] = useState(false);

  const repair = useMutation(async () => {
    try {
      // Set directly, as `take` would drop it while the repair is pending.
      setIdentity(await runtimeIdentity.repair(workspaceId));
      setRepairFailed(false);
      productToast.success(t("work.execution.identity.repaired"));
    } catch (failure) {
      setRepairFailed(true);
      // A failed repair may still have changed something, so the state is read again. If that
      // fails too, the last known one stays.
      await runtimeIdentity.snapshot().then(setIdentity, () => undefined);
      productToast.error(t(quickCreateErrorKey(failure)));
    }
  });
  // An effect event sees the current workspace and repair without a new subscription. A snapshot
  // that names no workspace counts as this one's; one of another workspace clears the identity,
  // which then shows as "checking".
  const take = useEffectEvent((snapshot: Identity) => {
    if (!repair.isPending)
      setIdentity((snapshot.workspaceId ?? workspaceId) === workspaceId ? snapshot : undefined);
  });
  useEffect(() => {
    // The first push or the unmount clears this, and the read's answer is then ignored.
    let awaitsRead = true;
    const unsubscribe = runtimeIdentity.onChanged((snapshot) => {
      // The read may predate this push.
      awaitsRead = false;
      take(snapshot);
    });
    runtimeIdentity.snapshot().then(
      (snapshot) => awaitsRead && take(snapshot),
      () => awaitsRead && take({ state: "FAILED", failureCode: NOT_READY }),
    );
    return () => {
      awaitsRead = false;
      unsubscribe();
    };
  }, [runtimeIdentity]);

  // Before any snapshot this gives "checking" and the message of `NOT_READY`, a code that
  // `STORAGE_FAILURE` does not match, so nothing is toasted.
  const { state = "STARTING", failureCode = NOT_READY } = identity ?? {};
  const message = t(quickCreateErrorKey(failureCode));
  useEffect(() => {
    if (toastsDamage && STORAGE_FAILURE.test(failureCode))
      productToast.error(message, { id: "desktop-local-execution-identity" });
  }, [toastsDamage, failureCode, message]);

  return {
    state:
      state === "READY"
        ? "available"
        : state === "STARTING" || state === "REGISTERING"
          ? "checking"
          : "unavailable",
    busy: repair.isPending,
    message,
    repair: repairFailed || REPAIRABLE.includes(failureCode) ? () => repair.mutate() : undefined,
  };
}
