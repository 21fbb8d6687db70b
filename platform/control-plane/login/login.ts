/*
 * Puts the login module together from its operations, migrations, authentication and handlers.
 * E-mail codes, passwords and sessions do their work in their own modules, and the handlers here
 * pass the plane on to them. Among the migrations, create-accounts has to run before
 * add-login-names, which alters the table it creates.
 */
import { loginOperations } from "@corvane/client-sdk/controlPlane/operations/login.ts";
import { passwordLoginOperations } from "@corvane/client-sdk/controlPlane/operations/passwordLogin.ts";
import { controlPlaneModule, ApiError } from "../module.ts";
import { accountMigration, loginNameMigration } from "./accounts.ts";
import { EmailCodes } from "./emailCodes.ts";
import { emailLogin, emailLoginOperations } from "./emailLogin.ts";
import { limitMigration } from "./limits.ts";
import { passwordLogin } from "./passwordLogin.ts";
import { passwordMigration } from "./passwords.ts";
import {
  bindToDesktop,
  callerOf,
  deletedLoginsMigration,
  endLoginSession,
  refreshLoginSession,
  ownDesktopMigration,
  replacedAtMigration,
  sessionMigration,
} from "./sessions.ts";

const { bindDesktopSessionV2, refreshSessionV1, logoutV1 } = loginOperations;

/** Accounts, and the ways to sign in to them. */
export const login = controlPlaneModule({
  name: "login",
  operations: {
    ...emailLoginOperations,
    ...passwordLoginOperations,
    bindDesktopSessionV2,
    refreshSessionV1,
    logoutV1,
  },
  migrations: {
    "create-accounts": accountMigration,
    "create-sessions": sessionMigration,
    "create-passwords": passwordMigration,
    "create-limits": limitMigration,
    "add-replaced-at": replacedAtMigration,
    "add-login-names": loginNameMigration,
    "create-deleted-logins": deletedLoginsMigration,
    "add-own-desktop": ownDesktopMigration,
  },
  // The last argument is true for logout alone, so callerOf can tell that operation from the
  // others.
  authenticate: (plane) => (token, operation) => callerOf(plane, token, operation === logoutV1),
  handlers: (plane) => {
    // Shared by both sets of handlers: challenges are held by the instance, so a code can be
    // proved only through the one that issued it.
    const codes = new EmailCodes(plane);
    return {
      ...emailLogin(plane, codes),
      ...passwordLogin(plane, codes),
      bindDesktopSessionV2: (caller) => bindToDesktop(plane, caller),
      refreshSessionV1: (_caller, { secret }) => refreshLoginSession(plane, secret),
      logoutV1(caller, { sessionId }) {
        // Callers can end only the session they are using. Any other id gets a 404, whether or not
        // such a session exists.
        if (sessionId !== caller.sessionId) throw new ApiError(404, "IDENTITY_SESSION_NOT_FOUND");
        endLoginSession(plane, sessionId);
      },
    };
  },
});
