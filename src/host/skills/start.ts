import { lazy } from "../../shared/async/lazy.ts";
import type { StartStep } from "../lifecycle/host.ts";
import { workbenchPorts } from "../workbench/ports.ts";

export const skills: StartStep = {
  name: "skills",
  run(host) {
    const service = lazy(async () => (await import("./createService.ts")).createSkillsService(host));
    host.services.skills = service;
    host.provide(workbenchPorts.personalSkillInstaller, service);
  },
};
