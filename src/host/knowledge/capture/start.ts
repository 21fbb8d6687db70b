/*
 * Provides the capture service through a lazy factory, which imports the modules it needs itself
 * instead of at the top of the module.
 */
import { lazy } from "../../../shared/async/lazy.ts";
import type { StartStep } from "../../lifecycle/host.ts";
import { knowledgeCapture } from "../tokens.ts";

export const webCapture: StartStep = {
  name: "web capture",
  run(host) {
    const { shell, identity, environment } = host;
    const { CORVANE_DEV_WEB_HOSTS: localHosts } = environment;
    const service = lazy(async () => {
      const [{ KnowledgeCapture }, { captureWithShell }] = await Promise.all([
        import("../../../main/knowledge/capture/jobs.ts"),
        import("./captureWithShell.ts"),
      ]);
      // Local hosts need both the variable and the development variant; in any other variant the
      // fetcher stays undefined even when the variable is set.
      const fetcher =
        localHosts && identity.variant === "development"
          ? (await import("./network/localHosts.ts")).getWithLocalHosts(localHosts)
          : undefined;
      return new KnowledgeCapture(undefined, captureWithShell(shell, fetcher));
    });
    host.provide(knowledgeCapture, service);
  },
};
