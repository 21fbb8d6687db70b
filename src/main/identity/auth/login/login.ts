/*
 * Joins the e-mail code and password operations into one object over the same core, passing each
 * group just the collaborators it needs. The password group is spread last, so a name used in both
 * would silently take its version.
 */
import type { DesktopAuthCore } from "../core.ts";
import type { DevelopmentCodeReader } from "./developmentCodes.ts";
import { emailCodeOperations } from "./emailCodes.ts";
import { passwordOperations } from "./passwords.ts";
import type { RememberedLoginStore } from "./rememberedLogin.ts";

export interface LoginCollaborators {
  readonly readDevelopmentCode?: DevelopmentCodeReader | undefined;
  /** Without it nothing is remembered. */
  readonly rememberedLogin?: RememberedLoginStore | undefined;
  readonly passwordClientVersion?: string | undefined;
}

/** All ways to sign in. */
export const loginOperations = (core: DesktopAuthCore, collaborators: LoginCollaborators) => ({
  ...emailCodeOperations(core, collaborators.readDevelopmentCode),
  ...passwordOperations(core, collaborators.rememberedLogin, collaborators.passwordClientVersion),
});
