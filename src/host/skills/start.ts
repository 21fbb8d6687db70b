import { lazy } from "../../shared/async/lazy.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";

export const skills: StartStep = {
  name: "skills",
  run(host) {
    const service = lazy(async () => (await import("./createService.ts")).createSkillsService(host));
    host.services.skills = service;
    host.ownerData.push(async (owner) => {
      const activity = (await import("./createService.ts")).openSkillActivity(host);
      activity.forget(owner);
      activity.dispose();
      return [];
    });
    host.provide(workbenchPorts.personalSkillInstaller, service);
  },
};
