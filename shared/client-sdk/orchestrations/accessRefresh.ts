import { deserializeOrchestrationApiError } from "./apiErrors.ts";
import type { OrchestrationWorkspaceAccess } from "./productRecords.ts";

/** Raised on the window by whatever changed the rights, or was refused because of them. */
const CHANGED = "cvn-orchestration-access-changed";

export const announceOrchestrationAccessChange = (target: EventTarget): boolean =>
  target.dispatchEvent(new Event(CHANGED));

const isDenied = (failure: unknown) =>
  [401, 403].includes(deserializeOrchestrationApiError(failure)?.status ?? 0);

/** Keeps `onChange` in step with the member's right to use orchestrations. Returns the way out. */
export function subscribeOrchestrationAccessRefresh(
  target: EventTarget,
  load: () => Promise<OrchestrationWorkspaceAccess>,
  onChange: (canAccess: boolean) => void,
  runAtOnce = true,
): () => void {
  let isActive = true;
  let isReading = false;
  /** The rights changed during a read, whose answer may be the old one. */
  let isOutdated = false;

  async function refresh(): Promise<void> {
    if (!isActive || isReading) return;
    isReading = true;
    let canAccess: boolean | undefined;
    try {
      ({ canAccess } = await load());
    } catch (failure) {
      if (isDenied(failure)) canAccess = false;
    }
    isReading = false;
    if (!isActive) return;
    if (isOutdated) {
      isOutdated = false;
      void refresh();
    } else if (canAccess !== undefined) onChange(canAccess);
  }
  const onFocus = () => void refresh();
  const onChanged = () => {
    isOutdated = isReading;
    void refresh();
  };
  target.addEventListener("focus", onFocus);
  target.addEventListener(CHANGED, onChanged);
  if (runAtOnce) void refresh();
  return () => {
    isActive = false;
    target.removeEventListener("focus", onFocus);
    target.removeEventListener(CHANGED, onChanged);
  };
}
