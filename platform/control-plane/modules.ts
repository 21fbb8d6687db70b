import { guide } from "./guide/guide.ts";
import { login } from "./login/login.ts";
import { models } from "./models/models.ts";
import type { ControlPlaneModule } from "./module.ts";
import { workModules } from "./work/modules.ts";

/** Every subsystem, in an order in which none refers to the tables of a later one. */
export const modules: readonly ControlPlaneModule[] = [login, ...workModules, models, guide];
