import { lazy } from "../../../shared/async/lazy.ts";
import { serviceToken, type StartStep } from "../../lifecycle/host.ts";
import { knowledgeCapture } from "../tokens.ts";
import type { SafeGet } from "./network/safeGet.ts";

/** Reads the web in place of the guarded fetcher, for which tests stand in with local servers. */
export const captureFetcher = serviceToken<SafeGet>("sourceUnavailable");

export const webCapture: StartStep = {
  name: "web capture",
  run(host) {
    const service = lazy(async () => {
      const [{ KnowledgeCapture }, { captureWithShell }] = await Promise.all([
        import("../../../main/knowledge/capture/jobs.ts"),
        import("./captureWithShell.ts"),
      ]);
      return new KnowledgeCapture(undefined, captureWithShell(host.shell, host.find(captureFetcher)));
    });
    host.provide(knowledgeCapture, service);
  },
};
