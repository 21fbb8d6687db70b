import { useEffect } from "react";
import { useAccount, useBridge, useWorkspace } from "../data/pageContext.ts";
import { subscribeOstrelCliInstallationTasks } from "./cliInstallations.ts";

/** Follows the installations that signing in has begun, whatever page is open by then. */
export function InstallationTasks() {
  const { app } = useBridge();
  const { actorId, selectionVersion } = useAccount();
  const { id } = useWorkspace();
  useEffect(
    () => subscribeOstrelCliInstallationTasks(app.onOstrelCliInstallationProgress, actorId, id),
    [app, actorId, id, selectionVersion],
  );
  return undefined;
}
