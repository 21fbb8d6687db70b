/*
 * Offers one lazily built skills service in two places, among the host's services and as the
 * workbench's installer port, so both lead to the same object.
 */
import { lazy } from "../../shared/async/lazy.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";

export const skills: StartStep = {
  name: "skills",
  run(host) {
    const activityFile = host.memberFolder("skills/desktop-activity.sqlite", async (owner, file) => {
      const activity = new (await import("./activityStore.ts")).SkillActivityStore(file);
      activity.forget(owner);
      activity.dispose();
      return [];
    });
    // The import sits inside the callback, so this step registers the service without loading its
    // module.
    const service = lazy(async () =>
      (await import("./createService.ts")).createSkillsService(host, activityFile),
    );
    host.services.skills = service;
    host.provide(workbenchPorts.personalSkillInstaller, service);
  },
};
