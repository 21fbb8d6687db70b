/*
 * Plans at most one warm-up of the engine at a time. `schedule` drops the cases in which a run
 * would be pointless or memory is short, then starts a timer. When that fires, `#warm` looks again
 * at what may have changed and hands the run to the engine. One abort controller spans both
 * phases, so `cancel` stops a waiting timer and also signals a run that has already been handed
 * over.
 */
import { freemem, totalmem } from "node:os";
import type { DesensitizationPreference } from "@corvane/client-sdk/desensitization/governance.ts";
import { desensitizationEnginePolicy } from "@corvane/client-sdk/desensitization/policy.ts";
import type { RedactionCore } from "./core.ts";
import { supportsEnginePrewarm } from "./engine.ts";
import { isEngineDamaged } from "./engineDamage.ts";
import type { ComponentInstallation } from "./installer.ts";
import { processCancelled, scopeText, type DesensitizationScope } from "./scope.ts";

const DELAY_MS = 500;
const GIBIBYTE = 1024 ** 3;
/**
 * Both must hold: a machine with 16 GiB in total but half a GiB free gets no warm-up.
 */
const hasMemory = () => totalmem() >= 8 * GIBIBYTE && freemem() >= GIBIBYTE;

/** Has the engine load its language models before the first file needs them. */
export class EnginePrewarm {
  readonly #core: RedactionCore;
  #scheduled:
    | { readonly key: string; readonly abort: AbortController; readonly timer: NodeJS.Timeout }
    | undefined;

  constructor(core: RedactionCore) {
    this.#core = core;
  }

  schedule = (
    scope: DesensitizationScope,
    preference: DesensitizationPreference,
    installation: ComponentInstallation | undefined,
  ): void => {
    const { enabled, types } = desensitizationEnginePolicy(preference);
    const needsModels = [types.person, types.address, types.organization].some(
      (strategy) => strategy !== "off",
    );
    if (!installation || !supportsEnginePrewarm(installation) || !enabled || !needsModels) return;
    if (!hasMemory() || this.#core.activity.maintenance) return;
    const { directory, identity } = installation;
    const key = JSON.stringify([scopeText(scope), scope.locale, preference.version, directory, identity]);
    // The key stays after the timer has fired, so a repeated call with equal inputs neither
    // restarts the delay nor warms again until `cancel` or another key comes.
    if (this.#scheduled?.key === key) return;
    this.cancel();
    const abort = new AbortController();
    // Without `unref`, a waiting timer would keep the process alive.
    const timer = setTimeout(() => void this.#warm(scope, installation, abort.signal), DELAY_MS).unref();
    this.#scheduled = { key, abort, timer };
  };

  async #warm(scope: DesensitizationScope, installation: ComponentInstallation, signal: AbortSignal) {
    const { engine, activity, scopes } = this.#core;
    if (activity.preparing > 0 || !engine.idle) return;
    // A last look, given to the engine along with the run. The counters are read after `verify`,
    // since they can change while it is awaited.
    const beforeStart = async () => {
      await scopes.verify(scope);
      if (activity.preparing > 0 || activity.maintenance || signal.aborted) throw processCancelled();
    };
    // Without it, the first file only takes longer, unless the engine can't work at all.
    await engine
      .runWarm(installation, { warmup: true }, { scope: scopeText(scope), signal, beforeStart })
      .catch((failure: unknown) => isEngineDamaged(this.#core, failure));
  }

  cancel(): void {
    clearTimeout(this.#scheduled?.timer);
    this.#scheduled?.abort.abort(processCancelled());
    this.#scheduled = undefined;
  }
}
